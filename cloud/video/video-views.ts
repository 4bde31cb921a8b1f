/*
 * Turns a stored task into the JSON that clients see: the reply at the task's own address and the
 * row in the history. Both ask for the stage first, which follows from the clock, and then add
 * billing, message and addresses to suit it. Nothing here changes a task, so a refund shows only
 * after `settle` has recorded it.
 */
import { money } from '../../app/rules/prices.ts';
import type { Json } from '../core/http.ts';
import type { Cloud } from '../index.ts';
import { expiryOf, type VideoTask } from './tasks.ts';

/** The forms in which lists and replies show a task. All of them are computed from the same record. */

/** The reply at a task's own address. */
export function taskReply(cloud: Cloud, task: VideoTask): Json {
  // Read the stage once and choose the whole reply by it, so that its status and its other fields
  // can't disagree.
  const stage = cloud.tasks.stageOf(task);
  const canvas = task.key.startsWith('canvas:');
  const base = { task_id: task.id, billing: billingOf(cloud, task) };
  // Whole seconds until the end, rounded up and kept between 1 and 120. With 4200 ms left this
  // gives 5, with 300,000 ms it gives 120, and a task that is just ending still gives 1, so a
  // client never retries without a pause.
  const left = Math.min(120, Math.max(1, Math.ceil((task.endsAt - cloud.clock.now()) / 1000)));
  const running = { ...base, status: 'PROCESSING', progress: progressOf(cloud, task), message: MESSAGES[stage] ?? '' };
  switch (stage) {
    case 'reconciling':
      return { ...running, processing_stage: 'submission_pending', reconciliation_required: true, local_task_id: task.id };
    case 'queued':
    case 'generating':
      return { ...running, processing_stage: stage };
    case 'file':
      // The video page reads `retry_after` only from a pending result, the canvas only from a running task. So each gets the form
      // that it reads.
      return canvas
        ? { ...running, processing_stage: 'generating', retry_after: left }
        : { ...running, processing_stage: '', result_pending: true, code: 'video_result_pending', retry_after: left };
    case 'failed':
      // An archived failure has its status in lower case and carries `chargeStatus`. A recent one
      // is in upper case, and says `video_submitted: false` only if the submission itself came to
      // nothing.
      return cloud.tasks.archived(task)
        ? { ...base, status: 'failed', history_archived: true, chargeStatus: base.billing.status, error: task.failure }
        : { ...base, status: 'FAILED', error: task.failure, ...(task.submittedNothing ? { video_submitted: false } : {}) };
    case 'succeeded':
      // After its expiry the task still counts as succeeded, but the reply has no addresses,
      // because the file is no longer kept.
      return cloud.tasks.archived(task)
        ? { ...base, status: 'succeeded', history_archived: true, media_expired: true, success_receipt: true }
        : {
            ...base,
            status: 'SUCCEEDED',
            processing_stage: '',
            message: '',
            progress: 100,
            ...(task.fault?.noAddress ? {} : { video_url: videoAddress(cloud, task), cover_url: coverAddress(cloud, task) }),
          };
  }
}

/**
 * Only the unfinished stages have a message. For the other two the lookup gives undefined, which
 * callers turn into an empty string.
 */
export const MESSAGES: Record<string, string> = {
  reconciling: '任务正在确认中，请稍候。',
  queued: '任务已受理，正在排队等待生成。',
  generating: '任务已受理，正在生成视频。',
  file: '视频已生成，正在准备文件。',
};

export const videoAddress = (cloud: Cloud, task: VideoTask) => `${cloud.hosts.cloud}/api/user/tasks/${task.id}/content`;
/** A cover has the address of an upload, with the task's id in its name. */
const coverAddress = (cloud: Cloud, task: VideoTask) =>
  `${cloud.hosts.cloud}/api/uploaded-image/uploads/${task.id.slice('task-'.length)}.jpg`;

/**
 * Percentage of the time from creation to end, at most 99, since 100 belongs to the succeeded
 * reply. With 20,000 ms in all, 5000 ms after creation gives 25. The limit also matters while a
 * submission is reconciling beyond its `endsAt`.
 */
function progressOf(cloud: Cloud, task: VideoTask): number {
  const whole = task.endsAt - task.createdAt;
  // A task that ends when it is created would divide by zero, so it gets 99 directly.
  return whole <= 0 ? 99 : Math.min(99, Math.floor(((cloud.clock.now() - task.createdAt) / whole) * 100));
}

/**
 * A refund returns the whole amount: a refunded task of 12 has expected 12, refunded 12 and actual
 * 0. A refunded task with amount 0 is `not_charged`, as no money moved. `free` depends on the role
 * that the account has now, not on the one it had at submission.
 */
export function billingOf(cloud: Cloud, task: VideoTask) {
  const refunded = task.refundedAt === undefined ? 0 : task.amount;
  const free = cloud.accounts.accounts.get(task.username)?.role === 'admin';
  const status = free ? 'free' : task.refundedAt !== undefined ? (task.amount ? 'refunded' : 'not_charged') : 'charged';
  return { expected: task.amount, actual: money(task.amount - refunded), refunded, status };
}

/**
 * One row of the history list. Unlike the reply at the task's address, it keeps its full form
 * after the expiry.
 */
export function historyRow(cloud: Cloud, task: VideoTask): Json {
  const stage = cloud.tasks.stageOf(task);
  const done = stage === 'succeeded';
  // The stage `file` isn't an end yet: such a row is `processing` with `result_pending`, and has
  // neither `completedAt` nor `expiresAt`.
  const ended = done || stage === 'failed';
  const billing = billingOf(cloud, task);
  const time = (ms: number) => new Date(ms).toISOString();
  return {
    taskId: task.id,
    clientRequestKey: task.key,
    status: stage === 'reconciling' ? 'reconciliation_required' : ended ? stage : 'processing',
    ...(stage === 'file' ? { result_pending: true } : {}),
    processing_stage: stage === 'queued' || stage === 'generating' ? stage : '',
    message: MESSAGES[stage] ?? '',
    ...(stage === 'failed' ? { error: task.failure } : {}),
    ...(done && !task.fault?.noAddress ? { videoUrl: videoAddress(cloud, task), coverUrl: coverAddress(cloud, task) } : {}),
    projectId: task.projectId,
    versionGroupId: task.versionGroupId,
    sourceTaskId: task.sourceTaskId,
    taskNo: task.taskNo,
    prompt: task.prompt,
    references: task.references,
    referencesRecorded: true,
    modelId: task.modelId,
    modelName: task.modelName,
    resolution: task.resolution,
    ratio: task.ratio,
    duration: task.duration,
    source: task.source,
    amount: task.amount,
    billing,
    chargeStatus: billing.status,
    createdAt: time(task.createdAt),
    ...(ended ? { completedAt: time(task.endsAt), expiresAt: time(expiryOf(task)) } : {}),
  };
}
