// Makes one image from a reply. The job is stored in the turn before it is sent. A stored job is looked up by its id before it
// may be sent again.
import { Failure } from '../../../rules/failure.ts';
import { cut } from '../../../rules/text.ts';
import { library, saveProjectMedia } from '../../kit/assets/project-exchange.tsx';
import { copyImage, type ImageToCopy } from '../../kit/image-copy.ts';
import {
  type ImageGenerationConfig,
  type ImageGenerationJob,
  type ImageRequestOptions,
  isSurelyKnown,
  jobImagePath,
  MAX_IMAGE_PROMPT,
  newImageJobId,
  readImageConfig,
  watchImageJob,
} from '../../kit/image-job.ts';
import { withLockIfFree, withLock } from '../../kit/locks.ts';
import { openWorkspaceImagePreview } from '../../kit/media/image-preview.tsx';
import { offerDownload } from '../../kit/media/save-file.ts';
import { noteOrderedImages } from '../../kit/ordered-images.ts';
import { messageInReply } from '../../kit/request.ts';
import { type AssistantImageJob, hasImageEnded, type ImageDraft, withImage } from '../assistant/conversation.ts';
import { type AssistantHost, failureText, inUseElsewhere } from '../assistant/host.ts';
import type { PaidRequest } from '../threads/paid-requests.ts';
import { type ChatImageStore, imageAddress, imageEnding } from './store.ts';

const REQUEST_MS = 105_000;
/** Until the price has been read, the user can't write. */
const PRICE_MS = 15_000;
/** A request that hasn't reached the cloud in this time never will. */
const ARRIVAL_MS = 10 * 60_000;
const IN_PROGRESS = ['processing', 'queued', 'pending'];
const FAILED = ['failed', 'rejected', 'cancelled'];
/** With these statuses the cloud refuses the order itself, so retrying can't help. */
const FINAL_REFUSALS = [400, 410, 422];
/** With these statuses asking again is useless: nobody is signed in, or the cloud doesn't know the job. */
const STOP_POLLING = [401, 403, 404, 410];

export interface ImageEditor extends ImageDraft {
  turnId: string;
  ratios: string[];
  resolution: string;
  model: string;
  /** Absent when the user's own provider bills the image. */
  price?: number;
}

const priceOf = ({ source, price, resolutions }: ImageGenerationConfig, resolution: string): number | undefined =>
  source === 'custom' ? undefined : (resolutions?.[resolution]?.price ?? price ?? 0);

export class ReplyImages {
  editor: ImageEditor | null = null;
  /** Ids of the jobs that are polled in the background, while the user can continue writing. */
  private readonly followed = new Set<string>();

  constructor(
    readonly host: AssistantHost,
    readonly store: ChatImageStore,
    private readonly keepPaid: (request: PaidRequest) => Promise<void>,
  ) {}

  private get requestOptions(): ImageRequestOptions {
    return { owner: this.host.owner, timeoutMs: REQUEST_MS, message: messageInReply };
  }

  /** Opens the turn's editor. If the image has been ordered already, continues its job or tells how the job ended. */
  async imageEditor(id: string): Promise<void> {
    const { host } = this;
    const { image, imagePrompt, answer } = host.turn(id);
    if (image?.status === 'completed') return host.status('图片已生成，可点击大图查看');
    if (image?.status === 'failed') return host.status('原图片任务已失败；请继续对话整理新一版提示词');
    if (image) return this.generateImage(id);
    const settings = await readImageConfig(this.requestOptions);
    host.guard();
    if (!settings?.configured) throw new Failure('平台服务尚未开通，请联系管理员');
    const [resolution = '1k', tier] = Object.entries(settings.resolutions ?? {})[0] ?? [];
    const ratios = Object.keys(tier?.sizes ?? settings.sizes ?? {});
    const draft = host.doc.value.imageDrafts?.[id];
    const ratio = ratios.find(one => one === draft?.ratio) ?? ratios[0];
    if (!ratio) throw new Failure('当前图片模型没有可用的画面比例');
    if (host.busy) return;
    const price = priceOf(settings, resolution);
    const model = settings.model || '生图模型';
    const prompt = draft?.prompt.trim() || imagePrompt || answer;
    this.editor = { turnId: id, prompt, ratio, ratios, resolution, model, price };
    host.redraw();
  }

  async generateImage(id: string): Promise<void> {
    const { host } = this;
    if (host.busy) return;
    const work = async () => {
      if (host.busy) return;
      host.doc.reload();
      const stored = host.turn(id).image;
      if (stored && hasImageEnded(stored)) return host.render();
      const job = stored ?? this.newJob();
      if (!stored) {
        await this.checkPrice();
        this.saveImage(id, job);
      }
      host.busy = true;
      host.activity = { type: 'image', startedAt: Date.now() };
      host.render();
      try {
        await this.keepPaid({ turn: host.turn(id) });
        await noteOrderedImages([this.imageToCopy(job, 0)]);
        this.finish(id, job, await this.watch(id, job, !stored));
      } finally {
        host.busy = false;
        host.activity = null;
        host.render();
      }
    };
    await withLockIfFree(host.key, work, inUseElsewhere);
  }

  /** Throws if the price has gone up since the editor was opened, and shows the new one. */
  private async checkPrice(): Promise<void> {
    const { host, editor } = this;
    if (!editor) return;
    // Show that the assistant is busy: it takes no words now. `render` would also close the editor.
    host.busy = true;
    host.redraw();
    const settings = await readImageConfig({ ...this.requestOptions, timeoutMs: PRICE_MS }).finally(() => {
      host.busy = false;
    });
    host.guard();
    const price = (settings && priceOf(settings, editor.resolution)) ?? 0;
    // No price is shown for an API of the user's own.
    if (price <= (editor.price ?? 0)) return;
    editor.price = price;
    host.redraw();
    throw new Failure(`价格刚刚调整为 ¥${price}，尚未提交。如需继续，请再次点击生成。`);
  }

  /** Polls unfinished jobs in the background while the conversation is open. Never orders an image again. */
  followUnfinished(): void {
    const { host, followed } = this;
    if (host.activity?.type === 'image') return;
    for (const { id, image } of host.doc.value.history ?? []) {
      if (!image || hasImageEnded(image) || followed.has(image.payload.jobId)) continue;
      followed.add(image.payload.jobId);
      this.followJob(id, image)
        .catch(() => {})
        .finally(() => followed.delete(image.payload.jobId));
    }
  }

  private async followJob(id: string, job: AssistantImageJob): Promise<void> {
    const { host } = this;
    const hasEnded = ({ status = '' }: ImageGenerationJob) => status === 'completed' || FAILED.includes(status);
    let state: ImageGenerationJob = {};
    await watchImageJob({
      job: job.payload,
      create: false,
      resend: 'never',
      request: this.requestOptions,
      wanted: () => !host.dead && !hasEnded(state),
      onState(read) {
        state = read;
      },
      onFailure: ({ status }) => (STOP_POLLING.includes(status) ? 'stop' : 'query'),
    });
    if (!hasEnded(state)) return;
    // Wait until no reply is being written, here or in another window: that reply would fail if the document changed.
    const save = async () => {
      host.doc.reload();
      const { image } = host.turn(id);
      // By now the job may have been refused and replaced.
      if (image?.payload.jobId === job.payload.jobId && !hasImageEnded(image)) this.finish(id, image, state);
    };
    await withLock(host.key, save, host.life).finally(() => host.redraw());
  }

  async preview(id: string, index: number, shown?: Blob): Promise<void> {
    this.host.status('正在准备原图预览…');
    openWorkspaceImagePreview(await this.image(id, index, shown));
    this.host.status('');
  }

  async download(id: string, index: number, shown?: Blob): Promise<void> {
    this.host.status('正在准备原图下载…');
    const image = await this.image(id, index, shown);
    offerDownload(image, `创作图片-${id}.${imageEnding(image) ?? 'png'}`);
    this.host.status('图片已准备下载');
  }

  async saveToProject(id: string, index: number, shown?: Blob): Promise<void> {
    const { host } = this;
    await saveProjectMedia({
      owner: host.owner,
      projectId: host.linkedProjectId,
      blob: await this.image(id, index, shown),
      name: `对话图片-${id}-${index}.png`,
      id: `chat-image-${id}-${index}`,
      prompt: host.turn(id).imagePrompt ?? '',
    });
    host.status('已存入项目素材，可在生图、视频和画布中提取');
  }

  /** Keeps a copy of every image. A failure is ignored: the next time the conversation opens, it is tried again. */
  async keepAll(): Promise<void> {
    const { host, store } = this;
    const inProject = host.linkedProjectId !== '' && library().isLocal();
    const jobs = (host.doc.value.history ?? []).flatMap(({ image }) => image ?? []);
    for (const job of jobs)
      for (const [index, address] of (job.urls ?? []).entries()) {
        const made = { ...this.imageToCopy(job, index), address };
        await store.keep(address, inProject ? () => copyImage(library(), made) : undefined).catch(() => {});
      }
  }

  private imageToCopy({ payload: { jobId, prompt } }: AssistantImageJob, index: number): ImageToCopy {
    const { owner, linkedProjectId: projectId } = this.host;
    const name = `生成图片 · ${cut(prompt, 24)}`;
    return { owner, projectId, id: `${jobId}-${index}`, address: jobImagePath(jobId, index), name, prompt };
  }

  private async image(id: string, index: number, shown?: Blob): Promise<Blob> {
    const address = imageAddress(this.host.turn(id).image?.urls?.[index]);
    const image = shown ?? (await this.store.get(address));
    this.host.guard();
    return image;
  }

  private newJob(): AssistantImageJob {
    const { editor } = this;
    const prompt = editor?.prompt.trim();
    if (!editor || !prompt || prompt.length > MAX_IMAGE_PROMPT) throw new Failure('图片描述须为 1–2048 字，请编辑后再生成');
    const { ratio, resolution } = editor;
    const payload = { jobId: newImageJobId(), prompt, ratio, resolution, count: 1, steps: 6 };
    return { payload, orderedAt: Date.now(), status: 'processing' };
  }

  private saveImage(id: string, image?: AssistantImageJob): void {
    this.host.save(withImage(this.host.doc.reload(), id, image));
  }

  /** Removes a job that was never paid. The cloud may refuse its id forever, so the next order gets a new one. */
  private async dropJob(id: string): Promise<void> {
    this.saveImage(id);
    // Otherwise the next start would restore the job.
    await this.keepPaid({ turn: this.host.turn(id) }).catch(() => {});
  }

  private async watch(id: string, job: AssistantImageJob, create: boolean): Promise<ImageGenerationJob> {
    let state: ImageGenerationJob = { status: 'pending' };
    const orderedAt = job.orderedAt ?? this.host.turn(id).createdAt;
    const isKnown = isSurelyKnown(orderedAt);
    await watchImageJob({
      job: job.payload,
      create,
      resend: isKnown ? 'on-resume' : 'never',
      request: this.requestOptions,
      wanted: () => !this.host.dead && IN_PROGRESS.includes(state.status ?? ''),
      onState(read) {
        state = read;
      },
      onFailure: async ({ error, method, status, videoSubmitted }) => {
        const isForgotten = !isKnown && status === 404;
        if (isForgotten || (method === 'POST' && FINAL_REFUSALS.includes(status)))
          this.saveImage(id, { ...job, status: 'failed', error: failureText(error) });
        const isUnsubmitted = method === 'POST' && status >= 500 && videoSubmitted === false;
        // This attempt may still arrive, too, so the waiting time begins again.
        if (method === 'POST' && !isUnsubmitted && (!status || status >= 500))
          this.saveImage(id, { ...job, orderedAt: Date.now() });
        // After a lost answer, an earlier attempt may have been paid, or may still arrive. So the job stays for a while.
        const isUnpaid = videoSubmitted !== true && (create || Date.now() - orderedAt > ARRIVAL_MS);
        if ((method === 'POST' && status === 402 && isUnpaid) || (create && isUnsubmitted)) await this.dropJob(id);
        throw error;
      },
    });
    if (this.host.dead) throw new Failure('会话已结束');
    return state;
  }

  private finish(id: string, job: AssistantImageJob, { status = '', images, error }: ImageGenerationJob): void {
    this.host.guard();
    if (status !== 'completed' || !images?.length) {
      if (FAILED.includes(status)) this.saveImage(id, { ...job, status: 'failed', error: error || '图片生成失败' });
      throw new Failure(error || '图片结果未确认，请恢复原任务');
    }
    this.saveImage(id, { ...job, status: 'completed', urls: images.map(image => imageAddress(image.dataUrl)) });
    void this.keepAll();
  }
}
