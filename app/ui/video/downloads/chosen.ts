// The selected videos, which are downloaded into a folder or packed into one ZIP file.
import { taskPlaybackUrl } from '../../../rules/playback.ts';
import { taskSelectionKey } from '../tasks/keys.ts';
import { displayTaskNo } from '../tasks/numbers.ts';
import { currentProjectTasks } from '../tasks/project-scope.ts';
import type { VideoTaskRecord } from '../tasks/record.ts';
import { taskSelection } from '../tasks/selection.ts';
import { normalizeVideoDownloadName, videoDownloadUrl } from './addresses.ts';
import { fetchVideo } from './video-bytes.ts';

export interface DownloadItem {
  taskNo: string;
  taskId: string;
  url: string;
  filename: string;
}

export const selectedDownloadableTasks = (): VideoTaskRecord[] =>
  currentProjectTasks().filter(
    task => taskSelection.selectedTaskKeys.has(taskSelectionKey(task)) && task.status === 'succeed' && taskPlaybackUrl(task),
  );

export const selectedVideosForDownload = (): DownloadItem[] =>
  selectedDownloadableTasks().map(task => {
    const taskNo = displayTaskNo(task);
    return {
      taskNo,
      taskId: (task.parentTaskId || task.id).trim(),
      // The card's own download button uses the same address, so the card recognises this download.
      url: videoDownloadUrl(taskPlaybackUrl(task), taskNo, task),
      filename: `${normalizeVideoDownloadName(taskNo, task)}.mp4`,
    };
  });

export async function fetchDownloadBlob(address: string): Promise<Blob> {
  const { parts, type } = await fetchVideo(address);
  return new Blob(parts, { type });
}
