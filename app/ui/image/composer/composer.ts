// Keeps what the user has written and chosen in each project, and submits it.
import { Failure, messageOf } from '../../../rules/failure.ts';
import { type JsonObject, objectOf, stringOf } from '../../../rules/records.ts';
import { sessionKeys, storedKeys } from '../../../rules/stored-keys.ts';
import type { ImageReference } from '../../kit/contracts/image.ts';
import { MAX_IMAGE_PROMPT } from '../../kit/image-job.ts';
import { referenceOf, UPLOAD_FAILED } from '../../kit/media/reference-image.ts';
import { type Stored, stored } from '../../kit/stored.ts';
import { type ImageBatchEditor, type ImageBatchItem, MAX_BATCH_ROWS } from '../batch/editor.ts';
import type { ImageJobs } from '../jobs/jobs.ts';
import type { SubmissionLock } from '../jobs/submission-lock.ts';
import type { Session } from '../session.ts';
import { ReferenceSlot } from './reference-slot.ts';
import type { ImageChoices, ImageSettings } from './settings.ts';

export const COUNTS = ['1', '2', '3', '4'];
export const STEPS = { '4': '快速', '6': '标准', '8': '精细' };

/** How long the button shows that it has taken an order. A press in this time is meant for the same order. */
const ORDERED_MS = 3_000;

interface ComposerOptions {
  session: Session;
  settings: ImageSettings;
  batch: ImageBatchEditor;
  jobs: ImageJobs;
  lock: SubmissionLock;
  /** Inside the script studio, where only the resolution and the steps can be chosen. */
  embedded: boolean;
  /** Called when the first job of a submission is in the list. */
  onSubmitted(jobId: string): void;
}

function storedObject(place: Stored): JsonObject {
  try {
    return objectOf(JSON.parse(place.get()));
  } catch {
    return {};
  }
}

function usableReference(value: unknown): ImageReference | null {
  try {
    return referenceOf(value);
  } catch {
    return null;
  }
}

export class Composer {
  prompt = '';
  readonly slot = new ReferenceSlot({ timedOut: '参考图上传超时，请重新选择', failed: UPLOAD_FAILED }, () =>
    this.referenceChanged(),
  );
  /** True for a moment after each order, but only until the user changes something. */
  justOrdered = false;
  private orderedTimer = 0;
  /** The project that the draft belongs to; null outside a project. */
  private scope: { owner: string; projectId: string } | null = null;
  private readonly session: Session;

  constructor(private readonly options: ComposerOptions) {
    this.session = options.session;
  }

  get hasDraftScope(): boolean {
    return this.scope !== null && this.scope.owner === this.session.owner;
  }

  /** Names the draft that is shown; undefined outside a project. */
  get draftId(): string | undefined {
    return this.scope ? JSON.stringify(this.scope) : undefined;
  }

  get hasContent(): boolean {
    return this.prompt.trim() !== '' || this.slot.reference !== null;
  }

  /** Why the user can't submit right now; empty if they can. */
  get blockingError(): string {
    const { batch } = this.options;
    if (batch.active) return batch.blockingError();
    return this.slot.error || (this.slot.busy ? '请等待参考图上传完成' : '');
  }

  private edited(): void {
    this.justOrdered = false;
    this.saveImageProjectDraft();
    this.session.redraw('composer');
  }

  setPrompt(text: string): void {
    this.prompt = text;
    this.edited();
  }

  choose(change: Partial<ImageChoices>): void {
    this.options.settings.choose(change);
    this.edited();
  }

  // ---- The reference image

  /** Keeps the reference image through a reload. The script studio's frame shares this storage and must not change it. */
  private get referenceCopy(): Stored | null {
    const { owner } = this.session;
    return owner && !this.options.embedded ? stored(sessionKeys.imageReference(owner), { session: true }) : null;
  }

  private referenceChanged(): void {
    const { reference } = this.slot;
    if (reference) this.referenceCopy?.set(JSON.stringify(reference));
    else this.referenceCopy?.remove();
    this.edited();
  }

  async uploadReference(file: File): Promise<void> {
    if (this.session.owner) await this.slot.upload(file);
    else this.slot.refuse('请先登录后上传参考图');
  }

  clearReference(): void {
    this.slot.empty();
    this.referenceChanged();
  }

  // ---- The draft of a project

  /** Returns false if there is a draft and it couldn't be saved. */
  saveImageProjectDraft(): boolean {
    if (!this.scope || !this.hasDraftScope) return true;
    const place = stored(storedKeys.imageProjectDraft(this.scope.owner, this.scope.projectId));
    const { ratio, resolution, count, steps } = this.options.settings.choices;
    // The studio's frame may hold an old copy of the prompt, so it changes only the two values that can be chosen there.
    const draft = this.options.embedded
      ? { ...storedObject(place), resolution, steps }
      : { prompt: this.prompt, ratio, resolution, count, steps, referenceImage: this.slot.reference };
    return place.set(JSON.stringify(draft));
  }

  /** Call this while the session still has the old account. Otherwise the draft isn't saved. */
  leave(): void {
    // Before the cloud has said who is signed in, there is no other account to leave.
    if (!this.session.checked) return;
    this.saveImageProjectDraft();
    this.scope = null;
    this.prompt = '';
    this.slot.empty();
    this.session.redraw('composer');
  }

  enterAccount(): void {
    const { session, referenceCopy } = this;
    this.options.batch.setOwner(session.projects?.enabled ? '' : session.owner);
    this.slot.reference = referenceCopy && usableReference(storedObject(referenceCopy));
  }

  enterProject(projectId: string): void {
    const { settings, batch } = this.options;
    const { owner } = this.session;
    /** What the user wrote before the page knew whose draft it belongs to. */
    const early = this.scope?.owner ? '' : this.prompt;
    this.leave();
    this.referenceCopy?.remove();
    batch.setOwner(projectId && JSON.stringify([owner, projectId]));
    const draft = projectId ? storedObject(stored(storedKeys.imageProjectDraft(owner, projectId))) : {};
    const among = (values: string[], value: unknown, otherwise: string) =>
      values.find(one => one === stringOf(value)) ?? otherwise;
    this.prompt = [stringOf(draft.prompt), early].filter(Boolean).join('\n');
    this.slot.reference = settings.referencesAllowed ? usableReference(draft.referenceImage) : null;
    settings.choose({
      resolution: stringOf(draft.resolution) || '1k',
      ratio: stringOf(draft.ratio) || '1:1',
      count: among(COUNTS, draft.count, '1'),
      steps: among(Object.keys(STEPS), draft.steps, '4'),
    });
    this.scope = projectId ? { owner, projectId } : null;
  }

  // ---- Submitting

  private entries(): ImageBatchItem[] {
    const { batch, settings } = this.options;
    const { projects, owner } = this.session;
    if (projects?.enabled) projects.requireCurrent();
    if (!owner) throw new Failure('请先返回首页登录');
    if (!settings.config?.configured) throw new Failure('图片生成服务尚未配置');
    if (this.blockingError) throw new Failure(this.blockingError);
    const entries = batch.active ? batch.snapshot() : [{ prompt: this.prompt.trim(), reference: this.slot.reference }];
    if (!settings.selectedImageSize) throw new Failure('当前清晰度不支持所选比例，请更换清晰度或比例后再生成。');
    if (!entries.length || entries.some(({ prompt }) => !prompt)) {
      document.getElementById('imagePrompt')?.focus();
      throw new Failure('请输入图片提示词或选择 TXT 文件');
    }
    if (entries.length > MAX_BATCH_ROWS || entries.some(({ prompt }) => prompt.length > MAX_IMAGE_PROMPT))
      throw new Failure('最多 30 条任务，每条提示词不超过 2048 字符');
    return entries;
  }

  /** Locks the button for a moment. Each press in that time locks it again, so a user who keeps pressing pays once. */
  showOrdered(): void {
    this.justOrdered = true;
    clearTimeout(this.orderedTimer);
    this.orderedTimer = window.setTimeout(() => {
      this.justOrdered = false;
      this.session.redraw('composer');
    }, ORDERED_MS);
  }

  /** Submits one job for each prompt. All jobs are stored before the first one is sent. */
  async generateImages(): Promise<void> {
    const { session, settings, batch, jobs, lock } = this.options;
    if (lock.held || this.justOrdered) return;
    try {
      const entries = this.entries();
      const { ratio, resolution, count, steps } = settings.choices;
      const records = jobs.prepare(
        entries.map(entry => ({ ...entry, ratio, resolution, count: Number(count), steps: Number(steps) })),
      );
      const submittedBatch = batch.active ? batch.scope : null;
      await lock.hold(async isMine => {
        const sent = await jobs.submit(records, isMine).catch(error => {
          throw new Failure(`生成任务未提交，本机记录保存失败：${messageOf(error)}`);
        });
        if (!sent) return;
        if (submittedBatch !== null) batch.discard(submittedBatch);
        session.setStatus(`已保存 ${entries.length} 个生成任务，刷新后自动恢复进度。`);
        if (records[0]) this.options.onSubmitted(records[0].jobId);
        this.showOrdered();
      });
    } catch (error) {
      session.report(error, '提交失败，请重试');
    }
  }
}
