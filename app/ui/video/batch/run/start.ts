// Starts a run, resumes it, or retries its failed shots. References and credits are checked for the whole run before its first
// shot is prepared.
import { Failure, messageOf } from '../../../../rules/failure.ts';
import type { VideoServiceModel } from '../../../kit/contracts/video.ts';
import { authState, hasUnlimitedCredits, signedInName } from '../../account/state.ts';
import { currentFixedPrompt } from '../../composer/drafts.ts';
import { validateTaskMedia } from '../../models/checks.ts';
import { collectAdvancedOptions } from '../../models/selects.ts';
import type { ShotPlan } from '../../planning/shot-plan.ts';
import { requireGenerationProject } from '../../project.ts';
import { processTaskQueue } from '../../submit/queue.ts';
import type { TaskOptions } from '../../tasks/record.ts';
import { taskList } from '../../tasks/state.ts';
import { videoServiceCatalog } from '../../video-service/catalog.ts';
import { batchFallbackCost, batchFallbackOptions, type RunOptions } from '../records/attempts.ts';
import { type BatchRecord, type BatchSettings, type BatchShot, replaceShotTask } from '../records/batch.ts';
import { earlierVideos } from '../records/earlier-videos.ts';
import { batchProgress } from '../records/progress.ts';
import { giveUpTasks } from '../records/store.ts';
import { matchedPictures } from './matched-pictures.ts';
import { chooseBatchModel } from './model-dialog.tsx';
import type { BatchRun } from './run.ts';

interface StartOptions {
  retryOnly?: boolean;
  /** The one failed shot to retry. */
  shotId?: string;
}

interface Order {
  shots: BatchShot[];
  /** The `shots` that are made and paid for now: all of them, unless the user has left some out. */
  wanted?: BatchShot[];
  isRetry: boolean;
  isContinuation: boolean;
}

export const canAfford = (price: number): boolean => hasUnlimitedCredits() || !(Number(authState.user?.credits) < price);

/** The shots to start. Undefined if the click only continues the current run, or lets the backup model try failed tasks. */
function orderOf(run: BatchRun, batch: BatchRecord, { retryOnly = false, shotId }: StartOptions): Order | undefined {
  const attempts = run.session.attempts(batch);
  const progress = batchProgress(batch, attempts);
  if (!shotId && progress.rangeError) throw new Failure(progress.rangeError);
  const isContinuation = !retryOnly && !shotId && progress.continuationShots.length > 0;
  const range = isContinuation ? progress.continuationShots : progress.selected;
  const selection = shotId ? batch.shots.filter(({ id }) => id === shotId) : range;
  const fresh = selection.filter(shot => !shot.taskId);
  const isUnderWay = progress.waiting || progress.unfinished;
  if (retryOnly && isUnderWay) throw new Failure('请等待当前分镜提交完毕后重试失败分镜');
  if (!retryOnly && (isUnderWay || (!fresh.length && progress.needsFallback))) return undefined;
  if (batch.dirty) throw new Failure('请先重新识别分镜');
  const isRetry = retryOnly || !fresh.length;
  const shots = isRetry ? selection.filter(shot => attempts.canRetry(shot)) : fresh;
  if (!shots.length) throw new Failure('所选范围没有可运行分镜');
  return { shots, isRetry, isContinuation };
}

interface PlannedShot {
  number: number;
  plan: ShotPlan;
}

function checkReferences(shots: readonly PlannedShot[], options: RunOptions): void {
  for (const { number, plan } of shots) {
    const images = plan.bindings.filter(({ type }) => type === 'image').map(({ assetId: id, name }) => ({ id, name }));
    const media = plan.bindings.flatMap(({ assetId: id, name, type }) => (type === 'image' ? [] : [{ id, name, type }]));
    try {
      validateTaskMedia(options.model, images, media, options.video_aspect_ratio);
    } catch (error) {
      throw new Failure(`第 ${number} 镜：${messageOf(error)}`, { cause: error });
    }
  }
}

/** Returns the options for the run's tasks. Throws if the models, the references or the credits don't allow the run. */
function checkedOptions(
  batch: BatchRecord,
  settings: BatchSettings,
  shots: readonly PlannedShot[],
  catalog: readonly VideoServiceModel[],
): RunOptions {
  const { resolution, ratio, duration } = settings;
  const model = catalog.find(({ id }) => id === settings.model);
  const isOffered =
    model?.durations.includes(duration) &&
    model.ratios.includes(ratio) &&
    model.variants.some(one => one.resolution === resolution);
  if (!model || !isOffered) throw new Failure('请选择有效的模型、时长、比例和分辨率');
  const options = { model: model.id, resolution, video_aspect_ratio: ratio, duration_ms: duration * 1000 };

  const { fallbackModel, fallbackResolution } = batch;
  if (fallbackModel) {
    if (fallbackModel === model.id && (fallbackResolution || resolution) === resolution) {
      throw new Failure('备用模型请选与主模型不同的模型或规格');
    }
    const backup = catalog.find(({ id }) => id === fallbackModel);
    checkReferences(shots, batchFallbackOptions({ options }, backup, fallbackResolution));
  }
  checkReferences(shots, options);
  if (!canAfford(batchFallbackCost(model, options, shots.length)))
    throw new Failure('余额不足以运行此批，请减少分镜数量或充值后重试');
  return options;
}

/** Frees failed shots for new tasks. The backup model won't try the old tasks, and no page links them to a shot again. */
function releaseFailedShots(run: BatchRun, batch: BatchRecord, shots: readonly BatchShot[]): void {
  const attempts = run.session.attempts(batch);
  const replaced = shots.flatMap(shot => attempts.relatedIds(shot));
  giveUpTasks(batch.owner, batch.id, replaced);
  for (const shot of shots) replaceShotTask(shot, undefined);
}

function begin(run: BatchRun, batch: BatchRecord, order: Order, settings: BatchSettings, options: TaskOptions): void {
  const { session } = run;
  const { shots, wanted = shots } = order;
  const before = { ...batch, shots: batch.shots.map(shot => ({ ...shot })) };
  try {
    batch.settings = settings;
    if (order.isContinuation) {
      const numbers = shots.map(shot => batch.shots.indexOf(shot) + 1);
      Object.assign(batch, { runScope: 'range', runFrom: numbers[0], runTo: numbers.at(-1) });
    }
    // Free the shots that the user has left out, too. Otherwise the backup model would make them, at the user's cost.
    if (order.isRetry) releaseFailedShots(run, batch, shots);
    const items = wanted.map(shot => ({ id: shot.id, fingerprint: session.plans.of(shot).fingerprint }));
    const fixedPrompt = run.preview.held?.draft.fixedPrompt ?? currentFixedPrompt();
    // Always later than the previous run, even if the clock was set back, because all pages keep the latest run.
    const startedAt = Math.max(Date.now(), (before.execution?.startedAt ?? 0) + 1);
    batch.execution = { options, fixedPrompt, items, errors: {}, startedAt };
    run.prepared.delete(batch);
    session.save();
    run.setRunning(batch, true);
  } catch (error) {
    Object.assign(batch, { execution: undefined, runScope: undefined, runFrom: undefined, runTo: undefined }, before);
    void session.warmPlans();
    throw error;
  }
  session.say('逐镜运行已启动：准备当前镜，显示两秒后提交，再处理下一镜。');
}

async function startBatch(run: BatchRun, batch: BatchRecord, request: StartOptions, isWanted: () => boolean): Promise<void> {
  const { session } = run;
  const generation = taskList.taskClearGeneration;
  const isCurrent = () => isWanted() && taskList.taskClearGeneration === generation;
  const guard = () => {
    if (!isCurrent()) throw new Failure('准备已停止或项目已变化，尚未新增生成任务');
    requireGenerationProject(batch.projectId);
  };
  const readCatalog = async () => {
    const { models } = await videoServiceCatalog(batch.owner);
    guard();
    session.catalog = models;
  };
  await session.loadTasks(batch);
  guard();

  const order = orderOf(run, batch, request);
  if (!order) {
    await readCatalog();
    // Throws if another page has replaced this batch.
    session.sync();
    run.setRunning(batch, true);
    processTaskQueue();
    return session.say('已继续本批任务；失败分镜将按备用模型设置重试。');
  }

  session.say('正在检查本批素材与模型…');
  await session.reloadAssets(isCurrent);
  guard();
  await readCatalog();
  const { shots, isRetry } = order;
  await session.plans.warm(shots, isCurrent);
  guard();
  const numberOf = (shot: BatchShot) => batch.shots.indexOf(shot) + 1;
  const unbound = shots.filter(shot => session.plans.of(shot).unbound.length);
  const { bare, ambiguous } = matchedPictures(batch.studioTransferId ? shots : [], session.plans);
  const hasVideo = await earlierVideos(batch, task => run.gate.eligibleTask(task));
  guard();
  const earlier = shots.filter(shot => hasVideo(session.plans.of(shot).fingerprint));
  let wanted = shots;
  let looked: BatchShot | undefined;
  const composer = run.generatorSettings();
  const initial = batch.execution ? batch.settings : { ...composer, ratio: batch.ratio || composer.ratio };
  const settings = await chooseBatchModel(session.catalog, initial, {
    count: shots.length,
    retry: isRetry,
    unlimited: hasUnlimitedCredits(),
    unbound: { numbers: unbound.map(numberOf), look: number => void (looked = batch.shots[number - 1]) },
    earlier: {
      numbers: earlier.map(numberOf),
      leaveOut: () => void (wanted = shots.filter(shot => !earlier.includes(shot))),
    },
    bare: bare.map(numberOf),
    ambiguous: ambiguous.map(numberOf),
    isCurrent,
  });
  guard();
  if (!settings) {
    if (looked) run.review(looked);
    return session.say('已取消运行，提示词和素材已保留。', 'answer');
  }
  await session.plans.warm(shots, isCurrent);
  guard();

  // No `await` may come between this check and the start: the shots could get tasks in that time.
  session.sync();
  if (batch.dirty) throw new Failure('提示词已在另一页面修改，请先重新识别分镜');
  const attempts = session.attempts(batch);
  if (!shots.every(shot => (isRetry ? attempts.canRetry(shot) : !shot.taskId)))
    throw new Failure('分镜状态已变化，请检查最新结果后再试');
  const planned = wanted.map(shot => ({ number: numberOf(shot), plan: session.plans.of(shot) }));
  const options = checkedOptions(batch, settings, planned, session.catalog);
  const advanced = settings.model === composer.model ? collectAdvancedOptions({ notify: true }) : {};
  begin(run, batch, { ...order, wanted }, settings, { ...options, ...advanced });
}

/** Starts, resumes or retries the shown batch. A failure is shown as the panel's notice and never thrown. */
export async function start(run: BatchRun, request: StartOptions = {}): Promise<void> {
  const { session } = run;
  if (session.busy) return;
  try {
    if (!signedInName()) throw new Failure('请先登录');
    run.preview.flush();
  } catch (error) {
    run.preview.refuse(error);
    return session.fail(error);
  }
  await session.act(async (batch, isWanted) => {
    try {
      await startBatch(run, batch, request, isWanted);
    } catch (error) {
      if (session.current === batch) {
        // A retry that fails must not stop a run that still has shots to make.
        if (!request.retryOnly || !run.isRunning(batch)) run.abandon(batch);
        session.saveQuietly();
      }
      throw error;
    }
  });
}
