/*
 * Turns models and tasks into the JSON that programs get from the /v1 interface. The stage of a
 * task decides its status, its message and its extra fields, and whether it has a video address.
 * The functions only read the cloud's state, so a view is right for the moment it is built.
 */
import { API_LIMITS } from '../../app/rules/public-api.ts';
import type { Account } from '../account/accounts.ts';
import type { Json } from '../core/http.ts';
import type { Cloud } from '../index.ts';
import { type Model, ratiosOf } from '../video/catalog.ts';
import { expiryOf, type VideoTask } from '../video/tasks.ts';
import { MESSAGES } from '../video/video-views.ts';

/**
 * Throws a RangeError when the number isn't a valid time.
 */
export const isoTime = (ms: number) => new Date(ms).toISOString();

/**
 * Prices are worked out for the given account. A limit that is null becomes undefined, so JSON
 * leaves the field out.
 */
export const modelView = ({ catalog }: Cloud, account: Account, model: Model): Json => ({
  id: model.id,
  object: 'video.model',
  name: model.name,
  billingMode: model.billingMode,
  billing_mode: model.billingMode,
  resolutions: model.resolutions.map(tier => ({
    value: tier.resolution,
    label: tier.label,
    price: catalog.price(account, model, tier, true),
  })),
  durations: model.durations,
  supports_reference_audio: model.supportsAudio,
  supports_reference_video: model.supportsVideo,
  max_images: model.maxImages ?? undefined,
  max_audios: model.maxAudios ?? undefined,
  max_videos: model.maxVideos ?? undefined,
  allowed_ratios: ratiosOf(model),
  requires_media: model.requiresMedia,
});

export function taskView({ tasks, hosts }: Cloud, task: VideoTask): Json {
  const stage = tasks.stageOf(task);
  // Empty unless the video can be fetched now. An empty address also drops the download fields at
  // the end of the view.
  const url = stage === 'succeeded' && !tasks.archived(task) ? `${hosts.cloud}/v1/videos/${task.id}/content` : '';
  const expiry = isoTime(expiryOf(task));
  // All entries are built on each call, whatever the stage. So endsAt must be a valid time even
  // for a task that is still running.
  const byStage: Partial<Record<typeof stage, Json>> = {
    reconciling: { code: 'submission_unconfirmed', reconciliation_required: true },
    file: { code: 'video_result_pending', result_pending: true, retry_after: API_LIMITS.pendingRetrySeconds },
    succeeded: { completed_at: isoTime(task.endsAt), expires_at: expiry, result_expires_at: expiry },
    failed: { completed_at: isoTime(task.endsAt), ...(task.submittedNothing && { video_submitted: false }) },
  };
  // Callers see three states: each stage other than succeeded and failed is reported as
  // processing. The fields of the stage are spread after the common ones.
  return {
    id: task.id,
    object: 'video.task',
    model: task.modelId,
    status: stage === 'succeeded' || stage === 'failed' ? stage : 'processing',
    prompt: task.prompt,
    resolution: task.resolution,
    ratio: task.ratio,
    duration: task.duration,
    video_url: url,
    url,
    error: stage === 'failed' ? task.failure : '',
    message: MESSAGES[stage],
    local_task_id: task.id,
    local_task_id_type: 'request_tracking_id',
    amount: task.amount,
    created_at: isoTime(task.createdAt),
    ...byStage[stage],
    ...(url && { download_url: `${url}?download=1`, content_url_expires_at: expiry }),
  };
}
