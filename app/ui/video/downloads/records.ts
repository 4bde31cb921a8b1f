// The state of the downloads that the desktop program carries out. The program stores it, and the page keeps a copy, so
// that every card can say whether its video is being downloaded, saved, failed or missing.
import { onPageEvent } from '../../../rules/events.ts';
import type { DownloadNotice, DownloadStatus } from '../../../rules/manual-downloads.ts';
import { objectOf, stringOf } from '../../../rules/records.ts';
import { pageTaskServices, savedVideoUrl } from '../../../rules/task-presentation.ts';
import type { DaveduDownloadSettings } from '../../kit/contracts/bridges.ts';
import { bridgeMessage, localMode } from '../../kit/desktop.ts';
import { messageInReply, request } from '../../kit/request.ts';
import { signedInName } from '../account/state.ts';
import { taskListInView } from '../current-view.ts';
import { projectWorkspaceEnabled } from '../project.ts';
import { setStatus } from '../status-line.ts';
import type { VideoTaskRecord } from '../tasks/record.ts';
import { taskList } from '../tasks/state.ts';
import { manualDownloadBridge, manualDownloadKey, taskManualDownloadUrl } from './addresses.ts';
import { setPreviewDownloadNotice } from './notices.ts';

export interface DownloadRecord extends Partial<DownloadStatus> {
  state: DownloadStatus['state'];
  /** The id of the video's asset, if the video is in the media library. */
  legacyId?: string;
}

export const manualDownloadState = {
  owner: '',
  /** By download key. */
  items: new Map<string, DownloadRecord>(),
  /** Videos in the media library, by task id. */
  legacy: new Map<string, DownloadRecord>(),
  pending: null as Promise<void> | null,
  lastAt: 0,
  /** Goes up when `remember` stores a record. A refresh that began earlier must not overwrite that record. */
  revision: 0,
};

const LIBRARY_RESULTS = '/api/desktop-local/results';
const LIBRARY_TIMEOUT_MS = 15_000;
const REFRESH_GAP_MS = 5_000;
const KEYS_PER_CALL = 200;
const NONE: DownloadRecord = { state: 'none' };

function switchOwner(owner: string): void {
  if (manualDownloadState.owner === owner) return;
  Object.assign(manualDownloadState, { owner, items: new Map(), legacy: new Map(), lastAt: 0 });
}

const mayBeUpscaled = (task: VideoTaskRecord): boolean => Boolean(pageTaskServices().upscale?.primary?.(task));

const isSavedInProject = (task: VideoTaskRecord): boolean =>
  projectWorkspaceEnabled() && task.localResult?.state === 'saved' && (!mayBeUpscaled(task) || savedVideoUrl(task) !== '');

export function taskManualDownloadRecord(task: VideoTaskRecord): DownloadRecord {
  if (isSavedInProject(task)) {
    const { assetId, filePath, localVideoUrl } = task.localResult ?? {};
    return { state: 'completed', legacyId: stringOf(assetId), path: stringOf(filePath), url: stringOf(localVideoUrl) };
  }
  const { owner, items, legacy } = manualDownloadState;
  if (owner !== signedInName()) return NONE;
  const record = (items.size && items.get(taskManualDownloadUrl(task))) || NONE;
  // The library's copy may be the video from before it was upscaled.
  if (record.state === 'completed' || record.state === 'downloading' || mayBeUpscaled(task)) return record;
  return legacy.get(task.parentTaskId ?? '') ?? (record.state === 'cancelled' ? NONE : record);
}

function remember(key: string, record: DownloadRecord): void {
  switchOwner(signedInName());
  manualDownloadState.revision += 1;
  manualDownloadState.items.set(key, record);
}

/**
 * Records that a download couldn't be started. The desktop program doesn't know of it, so the next refresh removes the record. A
 * record of a saved video isn't replaced.
 */
export function rememberFailedStart(address: string, message: string): void {
  const url = manualDownloadKey(address);
  if (manualDownloadState.items.get(url)?.state === 'completed') return;
  remember(url, { url, state: 'failed', message });
  manualDownloadState.lastAt = Date.now();
  taskList.changed();
}

// ---- Asking the desktop program

async function libraryVideos(owner: string): Promise<Map<string, DownloadRecord>> {
  const videos = new Map<string, DownloadRecord>();
  const reply = await request(LIBRARY_RESULTS, { owner, timeoutMs: LIBRARY_TIMEOUT_MS }).catch(() => null);
  const assets = reply?.owner === owner && Array.isArray(reply.assets) ? reply.assets.map(objectOf) : [];
  for (const { id, taskId, fileState, filePath, dataUrl } of assets) {
    if (!taskId || fileState !== 'saved') continue;
    videos.set(stringOf(taskId), {
      state: 'completed',
      legacyId: stringOf(id),
      path: stringOf(filePath),
      url: stringOf(dataUrl),
    });
  }
  return videos;
}

/** Tasks whose download records have been read from the desktop program. */
const asked = new WeakSet<VideoTaskRecord>();
let lateSync: ReturnType<typeof setTimeout> | undefined;

async function readRecords(bridge: DaveduDownloadSettings, owner: string): Promise<void> {
  const { revision } = manualDownloadState;
  const current = () => taskListInView() && signedInName() === owner && manualDownloadState.revision === revision;
  const tasks = taskList.tasks.filter(task => task.videoUrl && !isSavedInProject(task));
  const taskKeys = tasks.map(taskManualDownloadUrl);
  const keys = [...new Set(taskKeys)].filter(Boolean);

  const items = new Map<string, DownloadRecord>();
  for (let start = 0; start < keys.length; start += KEYS_PER_CALL) {
    const answer = await bridge.statuses(keys.slice(start, start + KEYS_PER_CALL));
    if (answer.owner !== owner || !current()) return;
    for (const record of answer.items) items.set(record.url, record);
  }
  const legacy = keys.length && localMode() ? await libraryVideos(owner) : new Map<string, DownloadRecord>();
  if (!current()) return;

  for (const [index, task] of tasks.entries()) if (taskKeys[index]) asked.add(task);
  const before = JSON.stringify([[...manualDownloadState.items], [...manualDownloadState.legacy]]);
  Object.assign(manualDownloadState, { items, legacy });
  if (JSON.stringify([[...items], [...legacy]]) !== before) taskList.changed();
}

export function syncManualDownloadStates(force = false): void {
  const bridge = manualDownloadBridge();
  const owner = signedInName();
  if (!bridge || !owner || !taskListInView()) return;
  switchOwner(owner);
  clearTimeout(lateSync);
  const wait = force ? 0 : manualDownloadState.lastAt + REFRESH_GAP_MS - Date.now();
  if (manualDownloadState.pending || wait > 0) {
    // Cards that came since the last refresh must not wait for the list's next change, which may never come.
    const isNew = (task: VideoTaskRecord) => task.videoUrl && task.localResult?.state !== 'saved' && !asked.has(task);
    if (taskList.tasks.some(isNew)) lateSync = setTimeout(syncManualDownloadStates, wait > 0 ? wait : REFRESH_GAP_MS);
    return;
  }
  manualDownloadState.lastAt = Date.now();
  manualDownloadState.pending = Promise.resolve()
    .then(() => readRecords(bridge, owner))
    // After a failure the cards stay as they are until the next refresh.
    .catch(() => undefined)
    .finally(() => {
      manualDownloadState.pending = null;
    });
}

function takeNotice(notice: DownloadNotice): void {
  if (!notice.owner || notice.owner !== signedInName()) return;
  // A file that a page made, such as a package, isn't the video of a task.
  if (notice.url.startsWith('blob:')) return;
  remember(notice.url, notice.savedState === 'completed' ? { ...notice, state: 'completed' } : notice);
  if (notice.silent || notice.state === 'cancelled') {
    setStatus('');
    setPreviewDownloadNotice('');
  }
  taskList.changed();
}

export function followDownloads(): void {
  onPageEvent(window, 'davedu:download-state', takeNotice);
  onPageEvent(window, 'workspace:session-end', () => switchOwner(''));
  onPageEvent(window, 'workspace:visibility', ({ active }) => active && syncManualDownloadStates(true));
  window.addEventListener('focus', () => syncManualDownloadStates(true));
}

// ---- Showing the file

export async function openTaskDownloadFolder(task: VideoTaskRecord): Promise<void> {
  const owner = signedInName();
  const { legacyId } = taskManualDownloadRecord(task);
  const key = taskManualDownloadUrl(task);
  try {
    if (legacyId) {
      const json = { action: 'reveal', ids: [legacyId] };
      await request(LIBRARY_RESULTS, { method: 'POST', json, owner, message: messageInReply, fallback: '文件已不可用' });
    } else await manualDownloadBridge()?.reveal(key);
  } catch (error) {
    if (signedInName() !== owner) return;
    if (task.localResult) task.localResult.state = 'missing';
    remember(taskManualDownloadUrl(task), { state: 'missing' });
    manualDownloadState.legacy.delete(task.parentTaskId ?? '');
    taskList.changed();
    setStatus(bridgeMessage(error), true);
  }
}
