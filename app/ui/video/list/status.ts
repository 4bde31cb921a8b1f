// The state of a task as its card shows it, with a hint that says whether the finished video is saved on this computer.
import { readGlobal } from '../../../rules/globals.ts';
import { describe, pageTaskServices, savedVideoUrl, type TaskServices } from '../../../rules/task-presentation.ts';
import type { DaveduLocalResults } from '../../kit/contracts/projects.ts';
import type { TaskPresentation } from '../../kit/contracts/video.ts';
import { manualDownloadBridge } from '../downloads/addresses.ts';
import { type DownloadRecord, taskManualDownloadRecord } from '../downloads/records.ts';
import type { VideoTaskRecord } from '../tasks/record.ts';

export interface TaskStatus extends TaskPresentation {
  /** The hint leads to the works center. */
  worksLink?: boolean;
}

/** Services of the page and of the desktop program. Read once for each drawing, because thousands of cards need them. */
export interface CardContext {
  services: TaskServices;
  works: DaveduLocalResults | undefined;
  /** Whether the desktop program keeps records of downloads. */
  downloads: boolean;
}

export const readCardContext = (): CardContext => ({
  services: pageTaskServices(),
  works: readGlobal<DaveduLocalResults>(window.top, 'DaveduLocalResults'),
  downloads: manualDownloadBridge() !== null,
});

/** A video is saved by the computer that ordered it. One that only the cloud's history knows has to be downloaded. */
const wasOrderedHere = (task: VideoTaskRecord): boolean => Boolean(task.localId || task.localResult);

/** Whether the finished video is saved in its project's folder automatically, and plays from there. */
export const isSavedAutomatically = (task: VideoTaskRecord, { services }: CardContext): boolean =>
  Boolean(services.localFiles?.runtimeReady === true && services.projects?.enabled && task.projectId) && wasOrderedHere(task);

/** States in which the card shows whether the video is saved or downloaded. */
const FINISHED = new Set(['succeed', 'succeeded', 'completed']);

const SAVING_HINTS: Record<string, string> = {
  discarded: '本地文件已移除，可在上方作品中心查看其他作品',
  expired: '云端视频已过期，可在上方作品中心检查本地作品',
  error: '视频保存未完成，请重试保存；点击查看作品中心',
  missing: '视频保存未完成，请重试保存；点击查看作品中心',
};

const DOWNLOAD_HINTS: Partial<Record<DownloadRecord['state'], string>> = {
  completed: '已保存到本机，可打开文件夹查看。',
  downloading: '正在下载到所选文件夹，完成后可打开查看。',
  failed: '下载未完成，请重试。',
};

export function taskStatusMeta(task: VideoTaskRecord, context: CardContext = readCardContext()): TaskStatus {
  const { services, works, downloads } = context;
  const status = describe(task, services);
  if (!FINISHED.has(task.status) || services.upscale?.presentation?.(task)) return status;
  if (services.projects?.enabled && task.projectId && wasOrderedHere(task)) {
    // If the cloud no longer has the video, nothing can still be saving it.
    const underWay = task.historyArchived ? status.hint : '视频正在自动保存，点击查看作品中心';
    const hint = savedVideoUrl(task, services)
      ? '视频已自动保存到上方作品中心，点击查看'
      : (SAVING_HINTS[task.localResult?.state ?? ''] ?? underWay);
    return { ...status, hint, worksLink: typeof works?.open === 'function' };
  }
  if (task.historyArchived) return status;
  if (!downloads) return task.projectId && !wasOrderedHere(task) ? { ...status, hint: '请预览并及时下载保存作品。' } : status;
  return { ...status, hint: DOWNLOAD_HINTS[taskManualDownloadRecord(task).state] ?? '预览满意后点击下载保存到本机。' };
}
