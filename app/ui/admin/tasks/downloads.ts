// Starts downloads one after another. The browser doesn't tell when a download has begun, so the next one waits for a fixed time.
// During that time the same task can't be downloaded again.
import { serial } from '../../../rules/queue.ts';
import { pause } from '../../../rules/waits.ts';
import { desktop } from '../../kit/desktop.ts';
import type { Message } from '../frame/parts.tsx';
import { taskVideoUrl } from './addresses.ts';
import { adminTaskMediaErrorMessage, probeAdminTaskMedia } from './probe.ts';
import { type AdminTaskRow, taskSelectionId } from './rows.ts';

const ADMIN_TASK_DOWNLOAD_INTERVAL = 3500;

/** The frame stays in the page: without it, a slow transfer could break before the desktop program has taken over. */
function startAdminTaskNativeDownload(url: string): void {
  const frame = Object.assign(document.createElement('iframe'), { hidden: true, src: url });
  frame.setAttribute('aria-hidden', 'true');
  document.body.append(frame);
}

function startedText(): string {
  if (desktop.videoDownloads()?.compatible) return '正在准备兼容视频，进度见右下角；准备完成后请选择保存位置。';
  return desktop.release() ? '已发起下载，请在保存窗口中选择位置。' : '已开始下载，请查看浏览器下载列表…';
}

export type TaskDownloads = ReturnType<typeof createTaskDownloads>;

export function createTaskDownloads(redraw: () => void) {
  const adminTaskDownloadQueue = serial();
  const adminTaskDownloads = new Set<string>();
  let waiting = 0;
  let adminTaskDownloadLastLaunch = 0;
  let notice: (Message & { id: string }) | null = null;

  function tell(id: string, text: string, kind?: 'fail'): void {
    notice = { id, text, kind };
    redraw();
  }

  async function launch(id: string, url: string): Promise<void> {
    await pause(Math.max(0, adminTaskDownloadLastLaunch + ADMIN_TASK_DOWNLOAD_INTERVAL - Date.now()));
    waiting -= 1;
    tell(id, '正在确认成片文件…');
    try {
      await probeAdminTaskMedia(url);
      startAdminTaskNativeDownload(url);
      tell(id, startedText());
    } catch (error) {
      tell(id, adminTaskMediaErrorMessage(error), 'fail');
    }
    adminTaskDownloadLastLaunch = Date.now();
    setTimeout(() => {
      adminTaskDownloads.delete(id);
      redraw();
    }, ADMIN_TASK_DOWNLOAD_INTERVAL);
  }

  return {
    notice: () => notice,
    isBusy: (row: AdminTaskRow) => adminTaskDownloads.has(taskSelectionId(row)),
    downloadAdminTask(row: AdminTaskRow): void {
      const id = taskSelectionId(row);
      if (!id || adminTaskDownloads.has(id)) return;
      const url = taskVideoUrl(row, 'download');
      if (!url) {
        tell(id, '视频地址无效或已过期', 'fail');
        return;
      }
      adminTaskDownloads.add(id);
      tell(id, waiting ? `已加入下载队列，前面还有 ${waiting} 个任务…` : '准备下载…');
      waiting += 1;
      void adminTaskDownloadQueue(() => launch(id, url));
    },
  };
}
