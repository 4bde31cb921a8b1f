// Finds out which shots of a batch already have a video in the project. A storyboard that is imported again becomes a new batch,
// which doesn't know the earlier batch's videos. Without this check the user would pay for them again without being asked.
import { isObject, stringOf } from '../../../../rules/records.ts';
import { request } from '../../../kit/request.ts';
import { asksForSameVideo } from '../../planning/shot-plan.ts';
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

export const hasVideo = ({ status, localResult }: VideoTaskRecord): boolean =>
  status === 'succeed' && !GONE.has(localResult?.state ?? '');

/** The cloud's ids of the project's tasks whose videos are gone. */
async function lostVideos({ owner, projectId }: BatchRecord): Promise<ReadonlySet<string>> {
  type Reply = { owner?: string; results?: unknown[] };
  const path = `${RESULTS}?projectId=${encodeURIComponent(projectId)}`;
  const reply = await request<Reply>(path, { owner, timeoutMs: READ_MS }).catch((): Reply => ({}));
  const rows = reply.owner === owner ? (reply.results ?? []).filter(isObject) : [];
  return new Set(rows.filter(row => GONE.has(stringOf(row.state))).map(row => stringOf(row.taskId)));
}

/**
 * Returns a function that takes the fingerprint of a shot's plan, and returns true if another batch of the project has already
 * made this video or is making it. A queued task counts only if `willBeSent` returns true for it.
 */
export async function earlierVideos(
  batch: BatchRecord,
  willBeSent: (task: VideoTaskRecord) => boolean,
): Promise<(fingerprint: string) => boolean> {
  const [lost, text] = await Promise.all([lostVideos(batch), DaveduTaskRecordStore.newest(taskStorageKey())]);
  const cards = new Set(taskList.tasks.map(({ localId }) => localId));
  const tasks = [
    ...taskList.tasks.filter(task => task.status !== 'queued' || willBeSent(task)),
    // The list isn't complete: stored tasks become cards a few at a time, and another page may have made more.
    ...readStoredTaskEntries(text).filter(({ localId, status }) => status !== 'queued' && !cards.has(localId)),
  ];
  const isOther = (task: (typeof tasks)[number]) => task.projectId === batch.projectId && batchIdOf(task) !== batch.id;

  // Grouped by text, because comparing whole fingerprints is slow.
  const orders = new Map<string, string[]>();
  for (const task of tasks) {
    const { reviewFingerprint, sourceText = '' } = task.automationReferences ?? {};
    if (!reviewFingerprint || !isOther(task) || WITHOUT_VIDEO.has(task.status) || lost.has(task.parentTaskId ?? '')) continue;
    orders.set(sourceText, [...(orders.get(sourceText) ?? []), reviewFingerprint]);
  }
  return fingerprint =>
    orders.get(JSON.parse(fingerprint).source)?.some(ordered => asksForSameVideo(ordered, fingerprint)) ?? false;
}
