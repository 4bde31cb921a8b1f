// Lets other pages order a video and ask for its state. The calling page must remember the order: the video page's own list and
// queue don't contain it.
import { resourcePath } from '../../../rules/cloud-paths.ts';
import { messageOf } from '../../../rules/failure.ts';
import { objectOf, stringOf } from '../../../rules/records.ts';
import { fieldOf } from '../../../rules/task-reply.ts';
import type { WorkflowVideoService } from '../../kit/contracts/video.ts';
import { factsOf } from '../failure.ts';
import { submitDerodoTask } from '../submit/submission.ts';
import {
  archivedOutcome,
  derodoFailureDetail,
  derodoReconciliationMessage,
  queryDerodoTask,
  upstreamFailureStatus,
} from '../tasks/query.ts';
import type { ReferenceMediaItem, VideoTaskRecord } from '../tasks/record.ts';
import { derodoVideoUrl } from '../tasks/video-address.ts';
import { throwUnlessSignedIn, whileSignedIn, ownedRequest, ownerHeader, ready, refused, requireSession } from './account.ts';
import { uploadReference } from './upload.ts';

type Service = WorkflowVideoService;

const KINDS: readonly string[] = ['image', 'video', 'audio'];
const SUCCESS = new Set(['SUCCEEDED', 'SUCCESS', 'COMPLETED']);
const PENDING_MS = 20_000;
const LOCAL_VIDEO_TIMEOUT_MS = 30_000;
const USUAL_WAIT_S = 10;
const LONGEST_WAIT_MS = 120_000;

export const prepareCanvas: Service['prepareCanvas'] = async (refs, { owner }) => {
  await ready(owner);
  const prepared: Awaited<ReturnType<Service['prepareCanvas']>> = { images: [], media: [] };
  for (const { id, name, type, blob } of refs) {
    if (!KINDS.includes(type) || !blob?.type.startsWith(`${type}/`)) throw refused('参考素材格式不正确');
    const upload = await uploadReference(owner, new File([blob], name, { type: blob.type }), type, '参考素材上传失败');
    prepared[type === 'image' ? 'images' : 'media'].push({ id, name, ...upload });
  }
  return prepared;
};

export const lookupCanvas: Service['lookupCanvas'] = async (key, { owner }) => {
  await ready(owner);
  return ownedRequest(owner, `/api/user/video-submission?key=${encodeURIComponent(key)}`);
};

function taskOf(
  { key, prompt, settings, images, media = [] }: Parameters<Service['submit']>[0],
  projectId = '',
): VideoTaskRecord {
  const { model, resolution, ratio, duration } = settings;
  return {
    ...{ localId: '', id: '', taskNo: '', taskNoLabel: '', versionGroupId: '', sourceTaskId: '', queueSeq: 0 },
    ...{ time: Date.now(), channel: 'derodo', count: 1, status: 'submitting', success: true, automationReferences: null },
    idempotencyKey: key,
    projectId,
    prompt,
    requestPrompt: prompt,
    // Copies, because the submission changes its references, and the caller's record must stay as it is.
    images: images.map(image => ({ ...image })),
    media: media.map(item => ({ ...item }) as ReferenceMediaItem),
    options: { model, resolution, video_aspect_ratio: ratio, duration_ms: duration * 1000 },
    workflowAutomation: true,
  };
}

export const submit: Service['submit'] = async (request, { owner, projectId }, { isActive } = {}) => {
  await ready(owner);
  // Without a key the submission would make its own, and the caller could never look it up.
  if (!request.key?.trim()) throw refused('缺少请求编号；视频尚未提交');
  await requireSession(owner, '账号已切换，队列已暂停');
  const stillWanted = () => {
    throwUnlessSignedIn(owner);
    return Boolean(isActive?.());
  };
  const sent = submitDerodoTask(taskOf(request, projectId), { isActive: stillWanted }).catch(error => {
    // The outcome is still being checked and there is no task id yet. The caller looks the task up by its key.
    if (messageOf(error) === derodoReconciliationMessage({ reconciliation_required: true })) return null;
    throw error;
  });
  const result = await whileSignedIn(owner, sent);
  return { taskId: result?.task_id || result?.id || '' };
};

/** Looks for a video that the cloud no longer has: if it is on this computer, the library serves it at the task's address. */
async function findLocalVideo(owner: string, taskId: string): ReturnType<Service['poll']> {
  const videoUrl = resourcePath({ kind: 'userVideo', id: taskId });
  const headers = { ...ownerHeader(owner), Range: 'bytes=0-63' };
  const signal = AbortSignal.timeout(LOCAL_VIDEO_TIMEOUT_MS);
  const reply = await whileSignedIn(owner, fetch(videoUrl, { headers, cache: 'no-store', signal }));
  if (reply.status === 404 || reply.status === 410) {
    const refusal = objectOf(await reply.json().catch(() => null));
    // The video was saved here, but its project's disk may be disconnected. It plays again once the disk is back.
    if (refusal.code === 'file_missing') return { state: 'succeeded', videoUrl };
    return { state: 'failed', error: derodoFailureDetail(refusal) };
  }
  void reply.body?.cancel().catch(() => {});
  return reply.ok ? { state: 'succeeded', videoUrl } : { state: 'processing', retryAfterMs: PENDING_MS };
}

export const poll: Service['poll'] = async (taskId, { owner }) => {
  await ready(owner);
  const query = queryDerodoTask(taskId).then(objectOf, error => {
    if (factsOf(error).status === 410) return null;
    throw error;
  });
  const answer = await whileSignedIn(owner, query);
  if (!answer || archivedOutcome(answer) === 'succeed') return findLocalVideo(owner, taskId);
  if (answer.reconciliation_required || answer.result_pending || answer.resultPending || answer.code === 'video_result_pending')
    return { state: 'processing', retryAfterMs: PENDING_MS };
  const status = stringOf(fieldOf(answer, 'status', 'generation_status')).toUpperCase();
  if (upstreamFailureStatus(status)) return { state: 'failed', error: derodoFailureDetail(answer, status) };
  const videoUrl = derodoVideoUrl(answer);
  if (SUCCESS.has(status) && videoUrl) return { state: 'succeeded', videoUrl };
  const retryAfterMs = Math.min(LONGEST_WAIT_MS, (Number(answer.retry_after) || USUAL_WAIT_S) * 1000);
  return { state: 'processing', progress: Number(fieldOf(answer, 'progress')) || 0, retryAfterMs };
};
