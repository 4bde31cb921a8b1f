// What the project already has. A storyboard that is handed over again begins a new batch, which knows nothing of the videos that
// were made of the same shots: without a look at them they would be paid for again, unasked.
import { isObject, stringOf } from '../../../../rules/records.ts';
import { request } from '../../../kit/request.ts';
import { asksForTheSame } from '../../planning/shot-plan.ts';
import { batchIdOf } from '../../tasks/batch-references.ts';
import { readStoredTaskEntries } from '../../tasks/entries.ts';
import { taskStorageKey } from '../../tasks/keys.ts';
import type { VideoTaskRecord } from '../../tasks/record.ts';
import { DaveduTaskRecordStore } from '../../tasks/record-store.ts';
import { taskList } from '../../tasks/state.ts';
import { READ_MS, RESULTS } from '../../versions/save-state.ts';
import type { BatchRecord } from './batch.ts';

const WITHOUT_VIDEO = new Set(['failed', 'submit_failed', 'cancelled']);
/** The cloud has removed the video before it was saved, or the user has thrown it away. */
const GONE = new Set(['expired', 'discarded']);

/** The tasks of the project's videos that are gone, by the cloud's ids. */
async function lostVideos({ owner, projectId }: BatchRecord): Promise<ReadonlySet<string>> {
  type Reply = { owner?: string; results?: unknown[] };
  const path = `${RESULTS}?projectId=${encodeURIComponent(projectId)}`;
  const reply = await request<Reply>(path, { owner, timeoutMs: READ_MS }).catch((): Reply => ({}));
  const rows = reply.owner === owner ? (reply.results ?? []).filter(isObject) : [];
  return new Set(rows.filter(row => GONE.has(stringOf(row.state))).map(row => stringOf(row.taskId)));
}

/**
 * Tells by the fingerprint of a shot's plan whether the project has a video of it from elsewhere than this batch, finished or
 * under way. `willBeSent` tells of a task that waits.
 */
export async function earlierVideos(
  batch: BatchRecord,
  willBeSent: (task: VideoTaskRecord) => boolean,
): Promise<(fingerprint: string) => boolean> {
  const [lost, text] = await Promise.all([lostVideos(batch), DaveduTaskRecordStore.newest(taskStorageKey())]);
  const cards = new Set(taskList.tasks.map(({ localId }) => localId));
  const tasks = [
    ...taskList.tasks.filter(task => task.status !== 'queued' || willBeSent(task)),
    // Finished tasks become cards only by and by, and another page may have made some.
    ...readStoredTaskEntries(text).filter(({ localId, status }) => status !== 'queued' && !cards.has(localId)),
  ];
  const isOther = (task: (typeof tasks)[number]) => task.projectId === batch.projectId && batchIdOf(task) !== batch.id;

  // By their text, for comparing whole orders takes time.
  const orders = new Map<string, string[]>();
  for (const task of tasks) {
    const { reviewFingerprint, sourceText = '' } = task.automationReferences ?? {};
    if (!reviewFingerprint || !isOther(task) || WITHOUT_VIDEO.has(task.status) || lost.has(task.parentTaskId ?? '')) continue;
    orders.set(sourceText, [...(orders.get(sourceText) ?? []), reviewFingerprint]);
  }
  return fingerprint =>
    orders.get(JSON.parse(fingerprint).source)?.some(ordered => asksForTheSame(ordered, fingerprint)) ?? false;
}
