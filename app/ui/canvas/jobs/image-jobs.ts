// Generates pictures from a card. The job's id is chosen here, so a repeated request is for the same job and is paid only once.
import { Failure } from '../../../rules/failure.ts';
import { notice } from '../../../rules/notice.ts';
import { objectOf, own, stringOf } from '../../../rules/records.ts';
import { cut } from '../../../rules/text.ts';
import {
  type ImageGenerationConfig,
  type ImageGenerationJob,
  type ImageJobRequest,
  type ImageTier,
  imageRequest,
  isSurelyKnown,
  type JobFailure,
  jobImagePath,
  MAX_IMAGE_PROMPT,
  newImageJobId,
  watchImageJob,
} from '../../kit/image-job.ts';
import { isReferenceFile } from '../../kit/media/reference-image.ts';
import { orderImages } from '../../kit/ordered-images.ts';
import { type CanvasImageJob, type CanvasNode, isPending } from '../board/document.ts';
import type { JobResult } from '../board/editor.ts';
import { inputsOf, promptOf } from '../board/references.ts';
import { createImageCopies } from './image-copies.ts';
import { checkedCount, createWatchers, type GenerationApi, type Watch, type Watchers } from './watchers.ts';

const STEPS = 6;
const UPLOAD_MS = 45_000;
/**
 * A job ends as failed on one of these statuses, on a GET that is answered with 404, or when the
 * answer says that nothing was submitted. After any other failure it keeps its status, because the
 * cloud may still be working on it.
 */
const REFUSALS = [400, 402, 409, 410, 422];
const UNKNOWN = 404;

/** A service without tiers gets a single one, made of its own sizes and model. */
export function tiersOf({ resolutions, sizes = {}, model }: ImageGenerationConfig): Record<string, ImageTier> {
  return resolutions ?? { '1k': { label: '标准', sizes, model } };
}

/**
 * Picks the pictures whose index isn't in `job.applied` yet, since each state lists the finished
 * pictures anew. With `applied` [0] and pictures 0 and 1 in the state, only 1 is returned.
 */
function resultsOf(job: CanvasImageJob, { images = [] }: ImageGenerationJob): JobResult[] {
  const fresh = images.filter(({ index }) => !job.applied?.includes(index));
  return fresh.map(({ index, dataUrl }) => {
    const resultUrl = jobImagePath(job.id, index);
    // A relative address is resolved against the page. It must then have the page's origin and be
    // exactly the path made from this job's id and the index. One wrong address throws before
    // anything of this state is applied.
    const { origin, pathname } = new URL(dataUrl, location.href);
    if (origin !== location.origin || pathname !== resultUrl) throw new Failure('图片结果地址无效');
    return { index, resultUrl };
  });
}

/**
 * Counts the pictures in `job.applied`, not those in the cloud's answer. Three applied and one
 * failed give "已生成 3 张图片，1 张失败".
 */
function describe({ status, applied = [], failed, error }: CanvasImageJob): string {
  if (status === 'completed') return `已生成 ${applied.length} 张图片${failed ? `，${failed} 张失败` : ''}`;
  if (status === 'failed') return notice.error(error || '图片生成失败，请查看账单退款状态');
  return status === 'queued' ? '排队中…' : '正在生成图片…';
}

async function follow({ job, isNew, wanted, save, apply }: Watch<CanvasImageJob>, onResults: () => void): Promise<void> {
  async function onState(state: ImageGenerationJob): Promise<void> {
    // Results come before the status. If they can't be applied, the job keeps its old status, so
    // it isn't stored as completed without its pictures.
    if (!(await apply(resultsOf(job, state)))) return;
    const { status = '', error = '', failed = 0, failures = [] } = state;
    Object.assign(job, { status: status === 'rejected' || status === 'cancelled' ? 'failed' : status, error, failed });
    const reasons = failures.map(failure => notice.error(failure.error)).join('；');
    // Without reasons, the empty string adds nothing, not even the separator.
    job.message = describe(job) + (reasons && ` · ${reasons}`);
    onResults();
    await save();
  }

  // Notes the failure on the job and tells the watcher whether to go on asking. Only a lost
  // sign-in stops it. The job's status isn't touched then, so it can be taken up again later.
  async function onFailure({ error, method, status, videoSubmitted }: JobFailure): Promise<'query' | 'stop'> {
    const signedOut = status === 401 || status === 403;
    const isForgotten = method === 'GET' && status === UNKNOWN;
    if (REFUSALS.includes(status) || isForgotten || videoSubmitted === false)
      Object.assign(job, { status: 'failed', message: notice.error(error) });
    else job.message = signedOut ? '登录已失效，请重新登录后继续查看任务' : '连接中断，正在恢复任务…';
    // A failed save must not end the watching. The job in memory has its new message anyway.
    await save().catch(() => {});
    return signedOut ? 'stop' : 'query';
  }

  await watchImageJob({
    job: job.request,
    create: isNew,
    // A getter, so the job's age is judged whenever the value is read, not once at the start. A
    // job without `orderedAt` is not sent again.
    get resend() {
      return isSurelyKnown(job.orderedAt) ? 'always' : 'never';
    },
    wanted,
    onState,
    onFailure,
  });
}

async function uploadReference(file: Blob | undefined, name: string): Promise<string> {
  if (!file) throw new Failure('参考图尚未上传或已丢失');
  if (!isReferenceFile(file)) throw new Failure('参考图须为 PNG、JPG 或 WebP，图片内容不能为空');
  const form = new FormData();
  form.append('file', file, name || 'reference.png');
  const reply = await imageRequest('/api/upload-image', { method: 'POST', form, timeoutMs: UPLOAD_MS });
  const address = stringOf(objectOf(objectOf(reply).image).url);
  if (!address) throw new Failure('参考图上传失败');
  return address;
}

export interface ImageJobs extends Watchers<CanvasImageJob> {
  /** Orders what the card says now. `checkPrice` may take a while, and throws if nothing may be ordered. */
  start(node: CanvasNode, settings: ImageGenerationConfig, checkPrice: () => Promise<void>): Promise<void>;
}

export function createCanvasGeneration(api: GenerationApi): ImageJobs {
  const { store } = api;
  const copyImages = createImageCopies(store);
  const watchers = createWatchers(api, 'imageJobs', watch => follow(watch, copyImages));

  // The order of the steps matters. The card is checked first, then the price, and only then is
  // the reference uploaded, so a refused order uploads nothing. The job is stored last, inside
  // `orderImages`.
  async function start(node: CanvasNode, settings: ImageGenerationConfig, checkPrice: () => Promise<void>): Promise<void> {
    api.assertProject();
    const { board } = store;
    if (!board) return;
    const last = watchers.state(node);
    if (last && isPending(last)) throw new Failure('这个节点正在生成，请等待完成');
    const inputs = inputsOf(board, node);
    // Read before the first wait, so words typed while the price is being checked don't get into
    // this order.
    const prompt = promptOf(node, inputs);
    if (!prompt || prompt.length > MAX_IMAGE_PROMPT) throw new Failure('请输入提示词，合并后的提示词不能超过 2048 字符');
    if (inputs.some(({ type }) => type !== 'text' && type !== 'image')) throw new Failure('图片生成只支持连接文字和图片参考节点');
    const [reference, another] = inputs.filter(({ type }) => type === 'image');
    if (another) throw new Failure('当前生图接口只支持 1 张参考图，请保留一张图片连接');
    if (reference && settings.referenceEnabled === false) throw new Failure('当前模型不支持参考图');
    const count = checkedCount(board, node, { count: '生成数量须为 1–4 张', full: '画布节点已达上限，请先清理或新建画布' });
    const { resolution = '1k', ratio = '1:1' } = node;
    // The service's own sizes form a '1k' tier beneath its listed tiers. If it lists only '2k', a
    // card can choose '1k' or '2k'. If it lists '1k' itself, the listed one wins.
    const tier = own({ ...tiersOf({ ...settings, resolutions: undefined }), ...settings.resolutions }, resolution);
    if (!settings.configured || !tier || !own(tier.sizes ?? {}, ratio))
      throw new Failure('当前模型不支持所选清晰度或比例，请重新选择');
    const model = tier.model || settings.model || '';
    // A card that names a model must get that very model. A card without one takes what the tier
    // or the service gives.
    if (node.model && node.model !== model) throw new Failure('生图模型已更新，请重新选择模型');

    const id = newImageJobId();
    const request: ImageJobRequest = {
      jobId: id,
      projectId: board.projectId || undefined,
      prompt,
      ratio,
      count,
      steps: STEPS,
      resolution,
    };
    await checkPrice();
    if (reference) request.referenceImage = await uploadReference(await store.loadMedia(reference), reference.name);
    // The addresses are known before any picture exists, since they depend only on the job's id
    // and the index. Indexes start at 0, but the names count from 1.
    const images = Array.from({ length: count }, (_, index) => ({
      owner: store.owner,
      projectId: board.projectId,
      id: `${id}-${index}`,
      address: jobImagePath(id, index),
      name: `生成图片 ${index + 1} · ${cut(prompt, 24)}`,
      prompt,
    }));
    await orderImages(images, async () => {
      // The board may have been closed or the card deleted during the price check and the upload.
      // Then no job begins.
      if (!store.holds(board) || !store.node(node.id)) return false;
      const { x, y } = node;
      await watchers.begin(board, {
        id,
        nodeId: node.id,
        request,
        orderedAt: Date.now(),
        status: 'queued',
        message: '正在提交…',
        applied: [],
        x,
        y,
        model,
      });
      return true;
    });
  }

  return {
    ...watchers,
    start,
    // Replaces the `resume` spread in above, so it has to come after `...watchers`. It also takes
    // up copies that were left unfinished.
    resume() {
      watchers.resume();
      copyImages();
    },
  };
}
