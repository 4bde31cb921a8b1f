// Older boards may hold upscale jobs. This file asks the cloud how they went. It never submits one.
import { resourcePath } from '../../../rules/cloud-paths.ts';
import { Failure } from '../../../rules/failure.ts';
import { notice } from '../../../rules/notice.ts';
import { pause } from '../../../rules/waits.ts';
import { request } from '../../kit/request.ts';
import { type CanvasUpscaleJob, isPending } from '../board/document.ts';
import { createWatchers, type GenerationApi, type Watch, type Watchers } from './watchers.ts';

const READ_MS = 20_000;
const WAIT_MS = 15_000;
const READ_FAILED = '历史超分查询失败';

interface CloudUpscale {
  id: string;
  clientKey?: string;
  status: string;
  refunded?: boolean;
  attempt: number;
}

/**
 * Asks for the upscales of the source video and picks this job's own. A known id decides alone.
 * Otherwise the key sent with the request has to match, and an empty key matches nothing, so two
 * missing keys don't count as equal.
 */
async function readUpscale({ owner, sourceId, upscaleId, payload }: CanvasUpscaleJob): Promise<CloudUpscale | undefined> {
  const path = `/api/user/video-upscales?ids=${encodeURIComponent(sourceId)}`;
  const reply = await request<{ ok?: boolean; optionalJobs?: CloudUpscale[] }>(path, {
    owner,
    timeoutMs: READ_MS,
    fallback: READ_FAILED,
  });
  if (!reply.ok) throw new Failure(READ_FAILED);
  return reply.optionalJobs?.find(({ id, clientKey }) =>
    upscaleId ? id === upscaleId : clientKey && clientKey === payload?.requestId,
  );
}

/** Updates the job from the cloud. Returns false if the upscale's id is still unknown. */
async function check({ job, apply }: Watch<CanvasUpscaleJob>): Promise<boolean> {
  const found = await readUpscale(job);
  // Once found, the id is kept on the job, and later rounds search by it.
  job.upscaleId ||= found?.id;
  if (!job.upscaleId) {
    job.message = '自主超分已移除，此请求状态待核对；原视频和请求编号保留，不会重新提交';
    return false;
  }
  if (found?.status === 'succeeded') {
    const resultUrl = resourcePath({ kind: 'userVideo', id: `${found.id}-upscale-${found.attempt}` });
    // The job is completed only when the board has taken the video. Otherwise it keeps its status.
    if (await apply([{ index: 0, resultUrl }]))
      Object.assign(job, { status: 'completed', message: '视频超分完成，已新增视频节点' });
  } else if (found?.status === 'failed') {
    job.status = 'failed';
    job.message = found.refunded ? '视频超分失败，费用已退回' : '视频超分失败，请核对退款状态';
  } else job.message = found?.status === 'uncertain' ? '视频超分结果待核对，原视频已保留' : '视频超分处理中，原视频已保留';
  return true;
}

export const createCanvasUpscale = (api: GenerationApi): Watchers<CanvasUpscaleJob> =>
  createWatchers(api, 'upscaleJobs', async watch => {
    const { job } = watch;
    // A job without an owner is not asked about at all.
    while (job.owner && watch.wanted()) {
      // A failed query doesn't end the job. Its message is shown, and the loop goes on as after an
      // answer.
      const goesOn = await check(watch).catch(error => {
        job.message = notice.error(error);
        return true;
      });
      await watch.save().catch(() => {});
      // Without an id, further queries are given up, and the job keeps its status and the message
      // about it.
      if (!goesOn || !watch.current()) return;
      if (isPending(job)) await pause(WAIT_MS);
      else api.toast(job.message);
    }
  });
