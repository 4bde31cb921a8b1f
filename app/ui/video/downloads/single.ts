// Gives one video to the download manager. The page first reads a few bytes of it, to be sure that there is a video.
import { deadline } from '../../../rules/deadline.ts';
import { Failure } from '../../../rules/failure.ts';
import { desktop } from '../../kit/desktop.ts';
import { downloadAddress } from '../../kit/media/save-file.ts';
import { signedInName } from '../account/state.ts';
import { setStatus } from '../status-line.ts';
import { manualDownloadBridge, manualDownloadKey, normalizeVideoDownloadName, videoDownloadUrl } from './addresses.ts';
import { downloadErrorNotice, requireVideoReply } from './errors.ts';
import { rememberFailedStart } from './records.ts';

export type Notify = (text: string, error?: boolean) => void;

const PROBE_MS = 20_000;

/** Addresses whose download is being started. */
export const videoDownloadsInProgress = new Set<string>();

/** Uses GET and not HEAD: only GET returns the reason of a refusal, and some signed addresses accept nothing else. */
async function probe(address: string): Promise<void> {
  const limit = deadline(undefined, { totalMs: PROBE_MS });
  try {
    const headers = { Range: 'bytes=0-63' };
    const reply = await fetch(address, { headers, credentials: 'include', cache: 'no-store', signal: limit.signal });
    await requireVideoReply(reply);
    const reader = reply.body?.getReader();
    const first = await reader?.read();
    reader?.cancel().catch(() => undefined);
    if (!first?.value?.length) throw new Failure('返回的视频文件为空，请稍后重试');
  } catch (error) {
    if (limit.signal.aborted) throw new Failure('视频连接超时，下载尚未开始，请检查网络后重试');
    throw error instanceof TypeError ? new Failure('视频连接中断，下载尚未开始，请检查网络后重试') : error;
  } finally {
    limit.close();
  }
}

/** Returns false when the user chose no folder, or the account has changed. */
export async function triggerNativeVideoDownload(address: string, filename: string): Promise<boolean> {
  const bridge = manualDownloadBridge();
  const owner = signedInName();
  // For an extra copy the desktop program itself asks for the folder.
  const isCopy = new URL(address, location.href).searchParams.get('saveAs') === '1';
  if (bridge && !isCopy && (await bridge.info()).askEveryTime && (await bridge.choose()).cancelled) return false;
  await probe(manualDownloadKey(address));
  if (bridge && signedInName() !== owner) return false;
  downloadAddress(address, filename || '视频下载');
  return true;
}

export function videoDownloadStartedMessage(): string {
  if (desktop.downloads()) return '已发起下载，首次下载请选择文件夹；保存结果见右侧提示。';
  if (desktop.files() || desktop.release()) return '已发起原视频下载，请在保存窗口中选择位置。';
  return '已开始下载视频，请查看浏览器下载列表。';
}

export async function downloadVideo(
  videoUrl: string,
  taskNo: string,
  notify: Notify = setStatus,
  { saveAs = false }: { saveAs?: boolean } = {},
): Promise<void> {
  if (!videoUrl) return;
  const url = new URL(videoDownloadUrl(videoUrl, taskNo));
  if (saveAs) url.searchParams.set('saveAs', '1');
  const address = url.href;
  if (videoDownloadsInProgress.has(address)) return;
  videoDownloadsInProgress.add(address);
  const owner = signedInName();
  try {
    notify('正在开始下载视频，请稍候…');
    const started = await triggerNativeVideoDownload(address, `${normalizeVideoDownloadName(taskNo)}.mp4`);
    notify(started ? videoDownloadStartedMessage() : '');
  } catch (error) {
    if (signedInName() !== owner) return notify('');
    const text = downloadErrorNotice(error);
    rememberFailedStart(address, text);
    notify(text, true);
  } finally {
    videoDownloadsInProgress.delete(address);
  }
}
