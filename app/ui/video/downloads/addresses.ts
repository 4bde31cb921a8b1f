// The file names and addresses of downloaded videos. Single downloads, folder downloads and packages share them.
import { resourceOf } from '../../../rules/cloud-paths.ts';
import { Failure } from '../../../rules/failure.ts';
import { manualDownloadKey as keyOf } from '../../../rules/manual-downloads.ts';
import { taskPlaybackUrl } from '../../../rules/playback.ts';
import { pageTaskServices, savedVideoUrl } from '../../../rules/task-presentation.ts';
import type { DaveduDownloadSettings } from '../../kit/contracts/bridges.ts';
import { desktop } from '../../kit/desktop.ts';
import { localServerUrl } from '../configuration.ts';
import { pad2 } from '../dates.ts';
import { taskUsesDerodo } from '../tasks/keys.ts';
import { displayTaskNo } from '../tasks/numbers.ts';
import type { VideoTaskRecord } from '../tasks/record.ts';
import { taskList } from '../tasks/state.ts';

/** The desktop's download bridge, or null if it can't report the outcome of a download. */
export function manualDownloadBridge(): DaveduDownloadSettings | null {
  const bridge = desktop.downloads();
  return typeof bridge?.statuses === 'function' ? bridge : null;
}

const MAX_NUMBER_LENGTH = 16;

/** Returns "视频_", the day on which the task was made, and its number. */
export function normalizeVideoDownloadName(taskNo: unknown, of?: VideoTaskRecord): string {
  const label = String(taskNo ?? '').trim();
  const task = of ?? taskList.tasks.find(one => displayTaskNo(one) === label);
  const made = new Date(task?.time || Number.NaN);
  const day = Number.isNaN(made.getTime()) ? new Date() : made;
  const number = label
    .replaceAll('#', '')
    .replace(/[<>:"/\\|?*\x00-\x1f]/g, '_')
    .replace(/\s+/g, '')
    .slice(0, MAX_NUMBER_LENGTH);
  const date = `${day.getFullYear()}${pad2(day.getMonth() + 1)}${pad2(day.getDate())}`;
  return `视频_${date}_${number || String(Date.now()).slice(-6)}`;
}

const TASK_VIDEOS = new Set(['userVideo', 'adminVideo', 'siteVideo']);
const OLDER_LIBRARY_PATH = /^\/api\/desktop-library\/assets\/[^/]+\/content$/;

/** The address from which a video is saved: in the library, on the cloud, or through the cloud's relay for a supplier's video. */
export function videoDownloadUrl(videoUrl: string, taskNo: unknown, task?: VideoTaskRecord): string {
  const origin = new URL(localServerUrl('/'), location.href).origin;
  const filename = normalizeVideoDownloadName(taskNo, task);
  const asDownload = (address: string) => {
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
  const url = URL.canParse(source, location.href) ? new URL(source, location.href) : null;
  const own = url && resourceOf(url, origin);
  const inLibrary = own?.kind === 'libraryAsset' || (url?.origin === origin && OLDER_LIBRARY_PATH.test(url.pathname));
  if (own?.kind === 'upscaledVideo' || inLibrary) return asDownload(source);
  if (task?.parentTaskId && taskUsesDerodo(task))
    return asDownload(`${origin}/api/user/tasks/${encodeURIComponent(task.parentTaskId)}/content`);
  if (own && TASK_VIDEOS.has(own.kind)) return asDownload(source);
  if (own?.kind === 'relay' && own.id) return relay({ url: own.id, filename });
  return relay({ url: source, filename, media: 'video', inline: '0' });
}

/** Returns the same key for every address of one file. The desktop program keeps its download records under this key. */
export const manualDownloadKey = (address: string): string => keyOf(address, location.href);

export function taskManualDownloadUrl(task: VideoTaskRecord): string {
  const delivery = pageTaskServices().upscale?.primary?.(task);
  const source = taskPlaybackUrl(task) || (delivery ? '' : task.videoUrl);
  return source ? manualDownloadKey(videoDownloadUrl(source, displayTaskNo(task), task)) : '';
}
