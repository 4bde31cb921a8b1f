// A video goes to the download manager as it is.
import { messageOf } from '../../../rules/failure.ts';
import { customerErrorMessage } from '../../../rules/notice.ts';
import { savedVideoUrl } from '../../../rules/task-presentation.ts';
import { desktop } from '../../kit/desktop.ts';
import { downloadAddress } from '../../kit/media/save-file.ts';
import { factsOf } from '../failure.ts';
import {
  manualDownloadBridge,
  manualDownloadState,
  normalizeVideoDownloadName,
  taskManualDownloadUrl,
  videoDownloadUrl,
} from './addresses.ts';
import { authState } from '../state.ts';
import { projectWorkspaceEnabled } from '../tasks/project-scope.ts';
import { setStatus } from '../status-line.ts';
import type { VideoTaskRecord } from '../tasks/record.ts';

/** What the desktop knows of a video's file. */
export interface DownloadRecord {
  state: 'none' | 'downloading' | 'completed' | 'failed' | 'cancelled' | 'missing';
}

export function taskManualDownloadRecord(task: VideoTaskRecord): DownloadRecord {
  if (projectWorkspaceEnabled() && savedVideoUrl(task)) return { state: 'completed' };
  if (!manualDownloadState.items.size || manualDownloadState.owner !== authState.user?.username) return { state: 'none' };
  return manualDownloadState.items.get(taskManualDownloadUrl(task)) ?? { state: 'none' };
}

export function syncManualDownloadStates(_force?: boolean): void {}

type Notify = (text: string, error?: boolean) => void;

export async function downloadVideo(
  videoUrl: string,
  taskNo: string,
  notify: Notify = setStatus,
  { saveAs = false }: { saveAs?: boolean } = {},
): Promise<void> {
  if (!videoUrl) return;
  try {
    const address = new URL(videoDownloadUrl(videoUrl, taskNo), location.href);
    if (saveAs) address.searchParams.set('saveAs', '1');
    downloadAddress(address.href, `${normalizeVideoDownloadName(taskNo)}.mp4`);
    notify(
      desktop.downloads() ? '已发起下载，首次下载请选择文件夹；保存结果见右下角。' : '已开始下载视频，请查看浏览器下载列表。',
    );
  } catch (error) {
    notify(downloadErrorNotice(error), true);
  }
}

export async function openTaskDownloadFolder(task: VideoTaskRecord): Promise<void> {
  await manualDownloadBridge()
    ?.reveal(taskManualDownloadUrl(task))
    .catch((error: unknown) => setStatus(messageOf(error), true));
}

/** The video exists on the cloud and can't be read yet. */
export function isPendingVideo(error: unknown): boolean {
  const code = String(factsOf(error).code ?? '').toLowerCase();
  return (
    code === 'video_result_pending' ||
    code === 'video_task_processing' ||
    /成片.{0,12}(?:准备|处理中)|视频.{0,12}(?:尚未生成完成|生成中|处理中)/s.test(messageOf(error))
  );
}

/** What a customer reads of a video that couldn't be read. */
export function downloadErrorNotice(error: unknown): string {
  if (isPendingVideo(error)) return '成片仍在准备，请稍后重试。';
  const { status = 0, code } = factsOf(error);
  const message = messageOf(error, '下载失败，请稍后重试');
  return status >= 500 && !code && /^(?:下载请求失败|视频读取失败)/.test(message)
    ? `视频服务暂时无法连接（HTTP ${status}），请稍后重试；若模型列表也无法加载，请检查网络，或在应用菜单导出连接诊断。`
    : customerErrorMessage(message);
}

const NOTICE_MS = 4_500;
const ERROR_MS = 8_000;
let noticeTimer: ReturnType<typeof setTimeout> | undefined;

/** Says over the preview player what became of a download, for a while. */
export function setPreviewDownloadNotice(message: string, error = false): void {
  const frame = document.querySelector('#videoModal .screen');
  if (!frame) return;
  const notice = frame.querySelector<HTMLElement>('.download-notice') ?? document.createElement('p');
  notice.className = `download-notice toast ${error ? 'fail' : 'ok'}`;
  notice.role = 'status';
  notice.textContent = message;
  notice.hidden = !message;
  frame.append(notice);
  clearTimeout(noticeTimer);
  noticeTimer = setTimeout(() => (notice.hidden = true), error ? ERROR_MS : NOTICE_MS);
}

export function bindDownloadUi(): void {}
