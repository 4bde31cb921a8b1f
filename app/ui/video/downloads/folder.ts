// "一键下载": saves every chosen video as its own file, one after another. If one fails, it is reported and the others continue.
import { Failure } from '../../../rules/failure.ts';
import { desktop } from '../../kit/desktop.ts';
import { factsOf } from '../failure.ts';
import { setStatus, setStatusSuccess } from '../status-line.ts';
import { type DownloadItem, fetchDownloadBlob } from './chosen.ts';
import {
  ensureDirectoryPermission,
  type GrantedDirectory,
  isPickerClosed,
  isProtectedDirectoryError,
  pickDirectory,
  writeBlobToDirectory,
} from './directory.ts';
import { downloadErrorNotice } from './errors.ts';
import { grantedFolder } from './granted-folder.ts';
import { showDownloadNotice } from './notices.ts';
import { rememberFailedStart } from './records.ts';
import { triggerNativeVideoDownload } from './single.ts';

/**
 * `text` is already worded for the customer. `code` is kept so that an error thrown later can
 * still carry it.
 */
interface Failed {
  taskNo: string;
  text: string;
  code?: string;
}

const failed = ({ taskNo }: DownloadItem, error: unknown): Failed => ({
  taskNo,
  text: downloadErrorNotice(error),
  code: factsOf(error).code,
});

/**
 * An empty text removes the notice that is showing and empties the status line.
 */
function report(text: string, error = false): void {
  showDownloadNotice(text, error);
  setStatus(text, error);
}

/** Gives each video to the download manager. Returns null when the user chose no folder, or the account has changed. */
async function browserDownloadByLinks(videos: readonly DownloadItem[]): Promise<{ started: number; failures: Failed[] } | null> {
  const failures: Failed[] = [];
  let started = 0;
  for (const video of videos) {
    try {
      // One refusal ends the whole loop, because the missing folder or the changed account would
      // affect the remaining videos too.
      if (!(await triggerNativeVideoDownload(video.url, video.filename))) return null;
      started += 1;
      setStatus(`已开始下载：${started}/${videos.length}`);
    } catch (error) {
      const failure = failed(video, error);
      failures.push(failure);
      rememberFailedStart(video.url, failure.text);
    }
  }
  const [first] = failures;
  // Throws only if nothing started, and `runBackgroundDownload` then reopens the dialog. With 1
  // started and 2 failed, the caller gets both figures and reports them.
  if (!started && first) throw new Failure(first.text, { code: first.code });
  return { started, failures };
}

async function downloadOnDesktop(videos: readonly DownloadItem[]): Promise<void> {
  const outcome = await browserDownloadByLinks(videos);
  // Nothing went wrong here, so the notice about the running download is just taken away.
  if (!outcome) return report('');
  const { started, failures } = outcome;
  const [first] = failures;
  const rest = first ? `，另有 ${failures.length} 个失败：${first.text}` : '，首次下载请选择文件夹，保存结果见右侧提示。';
  report(`已发起 ${started} 个视频的下载${rest}`, Boolean(first));
}

async function downloadToDefaultFolder(videos: readonly DownloadItem[]): Promise<void> {
  const { started = 0, failures = [] } = (await browserDownloadByLinks(videos)) ?? {};
  const [first] = failures;
  if (first) report(`已开始下载 ${started} 个，另有 ${failures.length} 个未能下载：${first.text}`, true);
  else setStatusSuccess('目标文件夹受浏览器保护，已改用浏览器默认下载目录');
}

/**
 * Works through the videos one by one, so only one is being fetched at a time. Some failures end
 * in a report, but if all fail it throws.
 */
async function writeToDirectory(directory: GrantedDirectory, videos: readonly DownloadItem[]): Promise<void> {
  const failures: Failed[] = [];
  let done = 0;
  for (const video of videos) {
    try {
      // The video is fetched before the writing function is called, so a failed fetch leaves no
      // file in the folder.
      await writeBlobToDirectory(directory, video.filename, await fetchDownloadBlob(video.url));
      done += 1;
      setStatus(`写入文件夹中：${done}/${videos.length}`);
    } catch (error) {
      failures.push(failed(video, error));
      setStatus(`写入文件夹中：已完成 ${done}/${videos.length}，失败 ${failures.length} 个`, true);
    }
  }
  const [first] = failures;
  if (!first) return setStatusSuccess(`已下载到授权文件夹：${done} 个视频`);
  // For 2 videos that both failed, `done` is 0 and this throws. With one saved, the report below
  // names 1 saved and 1 failed, with the reason.
  if (!done) throw new Failure(`所选 ${videos.length} 个视频均下载失败：${first.text}`);
  const reasons = failures.map(({ taskNo, text }) => `任务 #${taskNo}：${text}`).join('；');
  report(`已下载到授权文件夹 ${done} 个，失败 ${failures.length} 个：${reasons}`, true);
}

/**
 * The desktop saves by itself, so no folder permission is needed there. In a browser the granted
 * folder is tried first, then the picker, then the default download folder.
 */
export async function downloadSelectedTasksToDirectory(videos: readonly DownloadItem[]): Promise<void> {
  if (!videos.length) throw new Failure('没有可下载的选中视频');
  if (desktop.downloads()) return downloadOnDesktop(videos);
  let directory: GrantedDirectory | null = null;
  try {
    // A remembered handle may have lost its permission, so the user may be asked here. If it isn't
    // granted, or there is no handle, the picker opens.
    const granted = await ensureDirectoryPermission(grantedFolder.directory, true);
    directory = granted ? grantedFolder.directory : await pickDirectory();
  } catch (error) {
    if (isPickerClosed(error)) return;
    // For a protected folder the error is dropped and `directory` stays null, which leads to the
    // default download folder. The same happens if the browser has no picker.
    if (!isProtectedDirectoryError(error)) throw error;
  }
  return directory ? writeToDirectory(directory, videos) : downloadToDefaultFolder(videos);
}
