import { isObject, objectOf, stringOf } from './records.ts';
import { statusWord } from './task-status.ts';
import { waitMs } from './waits.ts';

/** Reads the cloud's answers about a task. A field may be named `task_id` or `taskId`, and be at the top or inside `data`. */

/** Returns the first of these fields that isn't empty, first at the top and then inside `data`. */
export function fieldOf(value: unknown, ...names: string[]): unknown {
  const top = objectOf(value);
  for (const record of [top, objectOf(top['data'])])
    for (const name of names) if (record[name] !== undefined && record[name] !== null && record[name] !== '') return record[name];
  return undefined;
}

/**
 * The id of a task in an answer. `tracking` prefers the cloud's own tracking number, for following the task. That number doesn't
 * prove that the task was accepted: only the task's own id does.
 */
export function taskId(value: unknown, order: 'tracking' | 'accepted'): string {
  const ids = order === 'tracking' ? ['local_task_id', 'task_id', 'taskId', 'id'] : ['task_id', 'taskId', 'id'];
  return stringOf(fieldOf(value, ...ids)).trim();
}

interface TaskReply {
  /** Trimmed and in lower case. */
  status: string;
  /** True if the video is generated but can't be fetched yet. */
  pending: boolean;
  /** True while the cloud is still finding out whether the submission was accepted. */
  reconcile: boolean;
  /** False only if the cloud says that nothing was submitted and nothing charged. */
  videoSubmitted?: boolean;
  videoUrl: string;
  coverUrl: string;
  /** The cloud's original text. Before you show it to a user, pass it through notice.ts. */
  error: string;
  /** How long to wait before asking again for a pending result. */
  retryAfterMs: number;
}

export const isPending = (value: unknown): boolean => {
  const record = objectOf(value);
  const code = record['code'] ?? objectOf(record['error'])['code'];
  return record['result_pending'] === true || record['resultPending'] === true || statusWord(code) === 'video_result_pending';
};

export function taskReply(value: unknown): TaskReply {
  const record = objectOf(value);
  const sent = record['video_submitted'] ?? record['videoSubmitted'];
  const error = fieldOf(value, 'error', 'message');
  return {
    status: statusWord(fieldOf(value, 'status', 'state', 'generation_status')),
    pending: isPending(value),
    reconcile: record['reconciliation_required'] === true || record['submission_outcome_unknown'] === true,
    ...(typeof sent === 'boolean' ? { videoSubmitted: sent } : {}),
    videoUrl: stringOf(fieldOf(value, 'video_url', 'videoUrl', 'content_url', 'contentUrl')).trim(),
    coverUrl: stringOf(fieldOf(value, 'cover_url', 'coverUrl')).trim(),
    error: isObject(error) ? stringOf(error['message'] ?? error['code']) : stringOf(error),
    retryAfterMs: waitMs(record['retry_after'] ?? record['retryAfter'], { minMs: 1000, maxMs: 120_000, missingMs: 20_000 }),
  };
}
