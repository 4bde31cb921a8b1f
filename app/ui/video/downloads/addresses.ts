// What single downloads, folder downloads and packages share: the addresses and names under which videos leave, and what is
// known of the downloads that the desktop carried out. The desktop is their keeper; the page only remembers its answers.
import { resourceOf } from '../../../rules/cloud-paths.ts';
import { databases, recordKeys } from '../../../rules/databases.ts';
import { onPageEvent } from '../../../rules/events.ts';
import { fileName } from '../../../rules/file-names.ts';
import { Failure } from '../../../rules/failure.ts';
import { manualDownloadKey as keyOf } from '../../../rules/manual-downloads.ts';
import { storedKeys } from '../../../rules/stored-keys.ts';
import { taskPlaybackUrl } from '../../../rules/playback.ts';
import { pageTaskServices, savedVideoUrl } from '../../../rules/task-presentation.ts';
import type { DaveduDownloadSettings } from '../../kit/contracts/bridges.ts';
import type { DownloadPreferences, DownloadStatus } from '../../../rules/manual-downloads.ts';
import { database } from '../../kit/database.ts';
import { desktop } from '../../kit/desktop.ts';
import { offerDownload } from '../../kit/media/save-file.ts';
import { localServerUrl, state, storageGet, taskUsesDerodo } from '../state.ts';
import { currentProjectTasks } from '../tasks/project-scope.ts';
import { displayTaskNo } from '../tasks/numbers.ts';
import { pad2 } from '../dates.ts';
import type { VideoTaskRecord } from '../tasks/record.ts';
import { taskSelectionKey } from '../tasks/keys.ts';

// ---- What the desktop reported

/** A video that was saved into the library before the desktop kept records of its own. */
export interface SavedEarlier {
  state: 'completed';
  legacyId: string;
  path: string;
  url: string;
}

export const manualDownloadState = {
  owner: '',
  /** By download key. */
  items: new Map<string, DownloadStatus>(),
  /** By task id. */
  legacy: new Map<string, SavedEarlier>(),
  pending: null as Promise<void> | null,
  lastAt: 0,
  /** Raised by every news: a refresh that began before must not overwrite it. */
  revision: 0,
};

/** Addresses whose download is being started. */
export const videoDownloadsInProgress = new Set<string>();

export const desktopDownloadSettings = (): DaveduDownloadSettings | null => desktop.downloads();

/** The same, when it also tells what became of downloads. */
export function manualDownloadBridge(): DaveduDownloadSettings | null {
  const bridge = desktopDownloadSettings();
  return typeof bridge?.statuses === 'function' ? bridge : null;
}

export function forgetDownloadsWithSession(): void {
  onPageEvent(window, 'workspace:session-end', () => {
    manualDownloadState.owner = '';
    manualDownloadState.items.clear();
    manualDownloadState.legacy.clear();
  });
}

// ---- Names and addresses

const SHORT_NAME = 16;

/** "视频_", the day on which the task was made, and its number. */
export function normalizeVideoDownloadName(taskNo: unknown): string {
  const label = String(taskNo ?? '').trim();
  const task = state.tasks.find(one => displayTaskNo(one) === label);
  const made = new Date(task?.time || Number.NaN);
  const day = Number.isNaN(made.getTime()) ? new Date() : made;
  const number = label
    .replaceAll('#', '')
    .replace(/[<>:"/\\|?*\x00-\x1f]/g, '_')
    .replace(/\s+/g, '')
    .slice(0, SHORT_NAME);
  const date = `${day.getFullYear()}${pad2(day.getMonth() + 1)}${pad2(day.getDate())}`;
  return `视频_${date}_${number || String(Date.now()).slice(-6)}`;
}

const OWN_VIDEOS = new Set(['upscaledVideo', 'libraryAsset', 'userVideo', 'adminVideo', 'siteVideo']);

/** Where a task's video is fetched for saving: its own address as a download, or the cloud's relay for a supplier's address. */
export function videoDownloadUrl(videoUrl: string, taskNo: unknown, task?: VideoTaskRecord): string {
  const origin = new URL(localServerUrl('/'), location.href).origin;
  const filename = normalizeVideoDownloadName(taskNo);
  const asDownload = (address: string | URL) => {
    const url = new URL(address, location.href);
    url.searchParams.set('download', '1');
    url.searchParams.set('filename', filename);
    return url.href;
  };
  const relay = (query: Record<string, string>) => `${origin}/api/derodo-download?${new URLSearchParams(query)}`;

  let source = videoUrl;
  const services = pageTaskServices();
  const delivery = task && services.upscale?.primary?.(task);
  if (delivery) {
    if (delivery.status !== 'succeeded') throw new Failure('视频尚未完成，暂不能下载');
    source = savedVideoUrl(task, services) || String(delivery.contentUrl);
  }
  const own = URL.canParse(source, location.href) ? resourceOf(new URL(source, location.href), origin) : null;
  if (own?.kind === 'upscaledVideo' || own?.kind === 'libraryAsset') return asDownload(source);
  if (task?.parentTaskId && taskUsesDerodo(task))
    return asDownload(`${origin}/api/user/tasks/${encodeURIComponent(task.parentTaskId)}/content`);
  if (own && OWN_VIDEOS.has(own.kind)) return asDownload(source);
  if (own?.kind === 'relay' && own.id) return relay({ url: own.id, filename });
  return relay({ url: source, filename, media: 'video', inline: '0' });
}

/** The same for every way of asking for one file; the desktop keeps its records under it. */
export const manualDownloadKey = (address: string): string => keyOf(address, location.href);

export function taskManualDownloadUrl(task: VideoTaskRecord): string {
  const delivery = pageTaskServices().upscale?.primary?.(task);
  const source = taskPlaybackUrl(task) || (delivery ? '' : task.videoUrl);
  return source ? manualDownloadKey(videoDownloadUrl(source, displayTaskNo(task), task)) : '';
}

export const selectedDownloadableTasks = (): VideoTaskRecord[] =>
  currentProjectTasks().filter(
    task => state.selectedTaskKeys.has(taskSelectionKey(task)) && task.status === 'succeed' && taskPlaybackUrl(task),
  );

export const sanitizePackageName = (value: unknown): string => fileName(String(value ?? ''), 'package');

// ---- Texts

export const safeDownloadErrorText = (text: unknown): string =>
  String(text ?? '')
    .replace(/<[^>]*>/g, ' ')
    .replace(/https?:\/\/\S+/gi, '[地址已隐藏]')
    .replace(/\s+/g, ' ')
    .trim()
    .slice(0, 220);

const KB = 1024;

export function formatDownloadBytes(bytes: number): string {
  if (bytes < KB) return `${bytes} B`;
  if (bytes < KB ** 2) return `${(bytes / KB).toFixed(1)} KB`;
  if (bytes < KB ** 3) return `${(bytes / KB ** 2).toFixed(1)} MB`;
  return `${(bytes / KB ** 3).toFixed(2)} GB`;
}

// ---- Folder and file

const SAVED_AFTER_MS = 30_000;

export const triggerBlobDownload = (bytes: BlobPart, name: string): void =>
  offerDownload(new Blob([bytes]), name, SAVED_AFTER_MS);

/** The folder that a browser without the desktop was allowed to write to. */
export async function storedDownloadDirectoryHandle(): Promise<FileSystemDirectoryHandle | null> {
  try {
    const store = database<{ handles: FileSystemDirectoryHandle }>(databases.downloadHandles);
    return (await store.run(['handles'], 'readonly', tx => tx.get('handles', recordKeys.downloadHandle))) ?? null;
  } catch {
    return null;
  }
}

const pathField = () => document.querySelector<HTMLInputElement>('#downloadPathInput');

export function setDownloadPathDisplay(folder?: string | Pick<FileSystemHandle, 'name'> | null): void {
  const field = pathField();
  if (field) field.value = (typeof folder === 'string' ? folder : folder?.name) || storageGet(storedKeys.selectedDownloadDir);
}

export function showDesktopDownloadPath(info: DownloadPreferences): void {
  const field = pathField();
  if (!field) return;
  field.readOnly = true;
  field.value = info.askEveryTime ? '首次下载时选择文件夹，以后默认保存到这里' : info.folder;
}
