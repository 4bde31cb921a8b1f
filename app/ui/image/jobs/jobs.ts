// The page's image jobs. A job's records are stored before its creating request is sent, and that request is sent only once.
// Afterwards the job is only queried, even after a restart.
import { messageOf } from '../../../rules/failure.ts';
import { hasEnded, type ImageGenerationJob, type JobFailure, watchImageJob } from '../../kit/image-job.ts';
import { orderImages } from '../../kit/ordered-images.ts';
import { siteConfirm } from '../../kit/site-dialogs.tsx';
import type { ImageResultRecord } from '../records/record.ts';
import type { ImageResults } from '../records/results.ts';
import type { Session } from '../session.ts';
import { changesFromJob, createImageJob, type ImageOrder, orderedImageOf, requestOf, retryOrder } from './job-records.ts';

const FIRST_WAIT_MS = 2000;
/** A job that the cloud still doesn't know after this time counts as never submitted. */
const UNKNOWN_FOR_MS = 120_000;
const UNCERTAIN = '暂时无法查询原任务状态，正在继续核对；请勿重复生成。';

interface JobsOptions {
  session: Session;
  results: ImageResults;
  /** Called when an answer of the cloud has been written into the records. Images may be ready to be saved then. */
  onAnswer(): void;
  /** Called when the cloud answers that another account is signed in. */
  onOtherAccount(): void;
  /** Called when a retry is in the list, to show its card. */
  onRetry(jobId: string): void;
}

/** True if the cloud has certainly not carried out the creating request. */
function isRefusal({ method, status, code, requestState, videoSubmitted }: JobFailure): boolean {
  if (method !== 'POST') return false;
  if ([400, 402, 422].includes(status)) return videoSubmitted !== true;
  if (status === 503) return code === 'image_service_unavailable' && requestState === 'not_submitted' && videoSubmitted === false;
  return status >= 400 && status < 500 && videoSubmitted === false;
}

export class ImageJobs {
  /** One key for each watched job. It contains the session, so that a watcher of an ended session doesn't block the next one. */
  private readonly activeJobs = new Set<string>();
  /** Jobs that are being stored. Nothing may watch them yet, because their creating request would then never be sent. */
  private readonly unsent = new Set<string>();
  private readonly retryingImages = new Set<string>();
  private readonly session: Session;
  private readonly results: ImageResults;

  constructor(private readonly options: JobsOptions) {
    this.session = options.session;
    this.results = options.results;
  }

  get generating(): number {
    return this.activeJobs.size;
  }

  isRetrying(id: string): boolean {
    return this.retryingImages.has(id);
  }

  private visibleJobImages(jobId: string): ImageResultRecord[] {
    return [0, 1, 2, 3].flatMap(index => this.results.get(`${jobId}-${index}`) ?? []);
  }

  // ---- Submitting

  /** The records of new jobs in the current project. Nothing is listed, stored or sent yet. */
  prepare(orders: readonly ImageOrder[]): ImageResultRecord[] {
    const { owner, projects, library } = this.session;
    if (projects?.enabled) projects.requireCurrent();
    const projectId = library?.currentProject() ?? '';
    return orders.flatMap(order => createImageJob(order, { owner, projectId }));
  }

  /** Stores the records and then sends their jobs. Returns false if `stillWanted` has turned false and nothing was sent. */
  async submit(records: readonly ImageResultRecord[], stillWanted: () => boolean, after?: string): Promise<boolean> {
    for (const { jobId } of records) this.unsent.add(jobId);
    try {
      const add = async () => {
        if (stillWanted()) await this.results.add(records, after);
        return stillWanted();
      };
      if (!(await orderImages(records.map(orderedImageOf), add))) return false;
    } finally {
      for (const { jobId } of records) this.unsent.delete(jobId);
    }
    for (const record of records) if (record.index === 0) void this.watch(record, true);
    return true;
  }

  // ---- Watching

  resumePendingJobs(): void {
    for (const record of this.results.all)
      if (record.pending && record.jobProtocol === 1 && !this.unsent.has(record.jobId)) void this.watch(record, false);
  }

  private async watch(job: ImageResultRecord, create: boolean): Promise<void> {
    const { session } = this;
    const key = `${session.accountSessionVersion}:${job.jobId}`;
    if (this.activeJobs.has(key)) return;
    this.activeJobs.add(key);
    const scope = session.capture();
    let unknownSince: number | undefined;

    const fail = async (error: string) => {
      await this.applyJobResult(job.jobId, { status: 'failed', error, images: [] });
      return 'stop' as const;
    };
    const onFailure = (failure: JobFailure) => {
      const { status, method } = failure;
      if (status === 401 || status === 403) {
        session.setStatus('登录状态已过期，请重新登录；后台任务会继续运行。', 'error');
        return 'stop';
      }
      if (isRefusal(failure)) return fail(messageOf(failure.error));
      const isUnknown = method === 'GET' && status === 404 && !this.visibleJobImages(job.jobId).some(({ accepted }) => accepted);
      unknownSince = isUnknown ? (unknownSince ?? Date.now()) : undefined;
      if (unknownSince !== undefined && Date.now() - unknownSince >= UNKNOWN_FOR_MS)
        return fail('原任务未提交成功，可稍后重新生成');
      if (method === 'GET' && status === 409) this.options.onOtherAccount();
      session.setStatus(UNCERTAIN);
      return 'query';
    };

    try {
      await watchImageJob({
        job: requestOf(job),
        create,
        resend: 'never',
        firstWaitMs: FIRST_WAIT_MS,
        request: { owner: job.owner },
        wanted: () =>
          scope.current() && session.owner === job.owner && this.visibleJobImages(job.jobId).some(({ pending }) => pending),
        onState: state => {
          unknownSince = undefined;
          return this.applyJobResult(job.jobId, state);
        },
        onFailure,
      });
    } finally {
      this.activeJobs.delete(key);
    }
  }

  private async applyJobResult(jobId: string, state: ImageGenerationJob): Promise<void> {
    const { session, results } = this;
    const scope = session.capture();
    results.refreshDeletedResults((state.deletedIndexes ?? []).map(index => `${jobId}-${index}`));
    for (const record of this.visibleJobImages(jobId)) results.update(record.id, changesFromJob(state, record));
    const isStored = await results.persistResults().then(
      () => true,
      () => false,
    );
    if (!scope.current()) return;
    this.options.onAnswer();
    if (!isStored) {
      results.resultPersistencePending = true;
      session.setStatus('生成结果已收到，但本机记录保存失败；正在重试保存，请保留此页面。', 'error');
    } else if (hasEnded(state)) this.tellEnd(state);
  }

  private tellEnd({ status, credits, error, images = [], failed }: ImageGenerationJob): void {
    const { session } = this;
    if (typeof credits === 'number' && Number.isFinite(credits)) session.setCredits(credits);
    if (status === 'failed') session.setStatus(error || '生成失败，请重试', 'error');
    else session.setStatus(`生成完成：${images.length} 张成功${failed ? `，${failed} 张失败` : ''}`, 'success');
  }

  // ---- Making a failed image again

  /** Marks the record as being retried while `work` runs. */
  async whileRetrying(id: string, work: () => Promise<void>): Promise<void> {
    this.retryingImages.add(id);
    this.session.redraw('gallery');
    try {
      await work();
    } finally {
      this.retryingImages.delete(id);
      this.session.redraw('gallery');
    }
  }

  /** Asks first: a retry is a new job and is paid for. */
  async retryImageJob(id: string): Promise<void> {
    const { session, results } = this;
    const failed = results.get(id);
    if (!session.canManageImage(failed) || !failed.error || !failed.prompt || this.isRetrying(id)) return;
    await this.whileRetrying(id, async () => {
      const agreed = await siteConfirm({
        variant: 'image',
        title: '重新生成这张图片？',
        description: '使用原提示词、参考图和图片参数重新生成。',
        note: '将创建新任务，按当前价格计费。',
        confirmText: '确认重新生成',
        cancelText: '暂不生成',
      });
      const source = results.get(id);
      if (agreed && session.canManageImage(source)) await this.generateAgain(source);
    });
  }

  generateAgain(source: ImageResultRecord): Promise<void> {
    return this.generatePrompt(retryOrder(source), source);
  }

  /** Stores and sends one job. The records of a retry follow the failed one and take its name. */
  async generatePrompt(order: ImageOrder, source?: ImageResultRecord): Promise<void> {
    const { session, results } = this;
    if (!session.owner) return;
    const scope = session.capture();
    const records = this.prepare([order]).map(record =>
      source ? { ...record, name: source.name || record.name, retryOf: source.id, progressStatus: '正在提交…' } : record,
    );
    const jobId = records[0]?.jobId ?? '';
    if (source) results.update(source.id, { retryJobId: jobId });
    try {
      if (!(await this.submit(records, scope.current, source?.id))) return;
    } catch (error) {
      if (source && scope.current()) results.update(source.id, { retryJobId: source.retryJobId });
      throw error;
    }
    if (source) this.options.onRetry(jobId);
    session.setStatus(source ? '已创建重试任务，正在所定位的卡片中生成。' : '任务已提交，刷新页面后会自动继续查看进度。');
  }
}
