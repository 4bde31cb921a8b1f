// The state of the video history dialog: the rows loaded so far, the filter, the selection and the notice.
import { customerErrorMessage } from '../../../rules/notice.ts';
import { Store } from '../store.ts';
import type { TaskListFilter } from '../tasks/selection.ts';

/** One row of the account's video history. It also keeps the cloud's other fields. */
export interface HistoryTask {
  taskId: string;
  projectId: string;
  source: string;
  modelId: string;
  modelName: string;
  model: string;
  prompt: string;
  resolution: string;
  ratio: string;
  duration: number;
  status: 'queued' | 'processing' | 'succeeded' | 'failed' | 'reconciliation_required';
  videoUrl: string;
  coverUrl: string;
  error: string;
  amount: number | null;
  billing: object | null;
  chargeStatus: string;
  createdAt: string | number;
  updatedAt: string | number;
  completedAt: string | number;
  expiresAt: string | number;
  [field: string]: unknown;
}

class VideoHistory extends Store {
  readonly tasks: readonly HistoryTask[] = [];
  readonly nextCursor: string = '';
  readonly filter: TaskListFilter = 'all';
  readonly selectedTaskIds: Set<string> = new Set();
  readonly deleting: boolean = false;
  readonly loading: boolean = false;
  readonly loaded: boolean = false;
  /** Goes up with every read of the list. Only the latest read may change the rows. */
  readonly requestId: number = 0;
  /** Goes up when rows are removed or the list is read from the start. Answers to earlier requests are then ignored. */
  readonly generation: number = 0;
  readonly notice: string = '';
  readonly noticeIsError: boolean = false;
  readonly loadError: string = '';
  readonly refreshingIds: Set<string> = new Set();
}
export const userVideoHistoryState = new VideoHistory();

export function setUserVideoHistoryNotice(text: string, error = false): void {
  userVideoHistoryState.set({ notice: error ? customerErrorMessage(text) : text, noticeIsError: error });
}

/** Called before rows are removed, so that no running read or query brings them back. */
export function dropRunningHistoryWork(): void {
  userVideoHistoryState.set({
    generation: userVideoHistoryState.generation + 1,
    requestId: userVideoHistoryState.requestId + 1,
    loading: false,
  });
  userVideoHistoryState.refreshingIds?.clear();
}

export function removeHistoryRows(taskIds: Iterable<string>): void {
  const gone = new Set(taskIds);
  userVideoHistoryState.set({ tasks: userVideoHistoryState.tasks.filter(row => !gone.has(row.taskId)) });
  for (const id of gone) userVideoHistoryState.selectedTaskIds.delete(id);
}

export function clearUserVideoHistoryState(): void {
  dropRunningHistoryWork();
  userVideoHistoryState.selectedTaskIds.clear();
  userVideoHistoryState.set({ tasks: [], nextCursor: '', loaded: false, deleting: false, loadError: '' });
  setUserVideoHistoryNotice('');
}
