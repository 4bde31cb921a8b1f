// Makes the task of a run's next shot and puts it into the video page's queue. A shot is prepared as soon as no task of its batch
// waits there, even if the cloud hasn't confirmed the previous shot yet. Shots that the cloud was too busy for don't count.
import { Failure, messageOf } from '../../../../rules/failure.ts';
import { own } from '../../../../rules/records.ts';
import { lockNames } from '../../../../rules/stored-keys.ts';
import { withLock } from '../../../kit/locks.ts';
import { isSaved } from '../../assets/helpers.ts';
import type { PageAsset } from '../../assets/state.ts';
import { assetListState } from '../../assets/store.ts';
import { projectEditor } from '../../composer/drafts.ts';
import { attachSavedPromptAssets, uploadAssetsToImageList, uploadAssetsToMediaList } from '../../composer/library-references.ts';
import { asksForSameVideo, batchMediaType, type ShotPlan } from '../../planning/shot-plan.ts';
import { requireGenerationProject } from '../../project.ts';
import { refusedAt } from '../../submit/batch/busy-cloud.ts';
import { findObstacle, cloudAccess } from '../../submit/batch/obstacles.ts';
import { isUploaded, prepareAutomationTask } from '../../submit/batch/references.ts';
import { enqueueTasks } from '../../submit/queue.ts';
import { batchIdOf, filterAutomationMedia } from '../../tasks/batch-references.ts';
import { flushTaskPersistence } from '../../tasks/entries.ts';
import { makeGenerationTask, type VideoTaskRecord } from '../../tasks/record.ts';
import { taskList } from '../../tasks/state.ts';
import type { BatchExecution, BatchRecord, BatchShot } from '../records/batch.ts';
import { taskFinder } from '../records/page-tasks.ts';
import { remainingExecution } from '../records/progress.ts';
import { type BatchRun, boundReferences, type PreparedReferences } from './run.ts';

const PREPARATION_MS = 120_000;

interface Preparation {
  batch: BatchRecord;
  execution: BatchExecution;
  shot: BatchShot;
  number: number;
  /** The fingerprint of the shot's plan when the run started. */
  fingerprint: string;
  signal: AbortSignal;
  /** Returns false after a pause, after the whole task list was cleared, and after a change of batch, project or account. */
  isWanted(): boolean;
}

function guard({ signal, isWanted, batch }: Preparation): void {
  signal.throwIfAborted();
  if (!isWanted()) throw new Failure('本镜准备已暂停');
  requireGenerationProject(batch.projectId);
}

/** Stops waiting when the signal aborts, because some steps of an upload ignore it. */
const untilAborted = (work: Promise<unknown>, signal: AbortSignal) =>
  Promise.race([work, new Promise(resolve => signal.addEventListener('abort', resolve, { once: true }))]);

async function prepareReferences(
  run: BatchRun,
  preparation: Preparation,
  assets: readonly PageAsset[],
): Promise<PreparedReferences> {
  const { batch, number, signal } = preparation;
  const before = run.prepared.get(batch) ?? { images: [], media: [] };
  // Assets that the library has saved are added again for each shot, so that a replaced file takes effect.
  const saved = new Set(assets.filter(isSaved).map(({ id }) => id));
  const isKept = (item: { assetId?: string; status?: string }) => item.status === 'ok' && !saved.has(item.assetId ?? '');
  const prepared = { images: before.images.filter(isKept), media: before.media.filter(isKept) };
  run.prepared.set(batch, prepared);
  const options = {
    automationContextId: batch.id,
    targetImages: prepared.images,
    targetMedia: prepared.media,
    renderFn: () => {},
    signal,
    isCurrent: () => !signal.aborted && preparation.isWanted(),
  };
  attachSavedPromptAssets(assets, options);

  const itemOf = (asset: PageAsset) => [...prepared.images, ...prepared.media].find(item => item.assetId === asset.id);
  for (const [index, asset] of assets.entries()) {
    if (itemOf(asset)) continue;
    run.session.say(`第 ${number} 镜 · 准备素材 ${index + 1}/${assets.length}：${asset.name}`);
    const upload = batchMediaType(asset) === 'image' ? uploadAssetsToImageList : uploadAssetsToMediaList;
    await untilAborted(upload([asset], options), signal).catch(() => undefined);
    guard(preparation);
    const item = itemOf(asset);
    if (!item || !isUploaded(item)) throw new Failure(`${asset.name}：素材准备失败`);
  }
  return prepared;
}

function makeShotTask(
  { batch, execution, shot, number }: Preparation,
  plan: ShotPlan,
  prepared: PreparedReferences,
): VideoTaskRecord {
  const automationReferences = {
    bindingVersion: plan.bindingVersion,
    policyVersion: plan.policyVersion,
    reviewFingerprint: plan.fingerprint,
    contextId: batch.id,
    batchId: batch.id,
    shotIndex: number,
    sourceText: shot.text,
    ...boundReferences(plan.bindings),
  };
  const previousId = shot.history?.at(-1);
  const previous = taskFinder(batch)({ ...shot, taskId: previousId });
  const task = makeGenerationTask({
    taskNo: taskList.takeTaskNo(),
    prompt: shot.text,
    fixedPrompt: execution.fixedPrompt,
    requestPrompt: shot.text,
    styleRef: shot.styleRef,
    images: prepared.images,
    media: filterAutomationMedia(prepared.media, automationReferences),
    options: execution.options,
    automationReferences,
    projectId: batch.projectId,
    versionGroupId: previous && (previous.versionGroupId || previousId),
    sourceTaskId: previous && previousId,
  });
  prepareAutomationTask(task);
  return task;
}

async function queueShot(run: BatchRun, preparation: Preparation): Promise<void> {
  const { session } = run;
  const { batch, shot, number } = preparation;
  const unchangedPlan = (otherwise: string) => {
    guard(preparation);
    session.updateLibrary();
    const plan = session.plans.of(shot);
    if (!asksForSameVideo(plan.fingerprint, preparation.fingerprint)) throw new Failure(otherwise);
    return plan;
  };
  const { assets } = unchangedPlan('提示词或素材已变化，请重新匹配此镜后运行');
  const prepared = await prepareReferences(run, preparation, assets);
  // Hold the lock while the task and the shot's link to it are stored. Otherwise another page that runs the batch could make a
  // second task for the shot.
  const isQueued = await withLock(
    lockNames.batchTasks(batch.owner, batch.projectId),
    async () => {
      const plan = unchangedPlan('素材在本镜准备期间发生变化，请重新匹配');
      // No `await` may come between this check and putting the task into the queue: the shot could get another task in that time.
      session.sync();
      if (shot.taskId || batch.dirty || batch.execution !== preparation.execution) return false;
      const task = makeShotTask(preparation, plan, prepared);
      const statusText = `批量挂机：第 ${number} 镜显示两秒后提交`;
      if (!enqueueTasks([task], { generation: run.generations.get(batch), statusText }))
        throw new Failure('本镜未能加入提交队列');
      run.preview.ready(task);
      // Store the task before the shot's link to it: if the power fails between the two, the shot finds its task again. Link the
      // shot even if storing the task has failed, because another page could otherwise make a second task for the shot. If the
      // task is never stored and this page is closed, the shot waits forever.
      await flushTaskPersistence().catch(() => undefined);
      if (taskList.tasks.includes(task)) Object.assign(shot, { taskId: task.localId, preparationError: undefined });
      session.saveQuietly();
      return true;
    },
    preparation.signal,
  );
  // If the run has been stopped by now, the reason is on the screen and must stay there.
  if (isQueued && preparation.isWanted()) session.say(`第 ${number} 镜已准备好，左侧显示 2 秒后提交；提交后再准备下一镜。`);
}

/** Leaves the shot out of this run. The user can retry it later. */
function skipShot(run: BatchRun, { batch, execution, shot, number }: Preparation, error: unknown): void {
  const message = messageOf(error, '素材准备失败');
  execution.errors[shot.id] = shot.preparationError = message;
  run.session.say(`第 ${number} 镜未提交：${message}。继续下一镜。`, 'error');
  if (!run.session.saveQuietly()) run.abandon(batch);
}

/** After the last shot of a run, tells the user which shots were not submitted. */
function reportRunEnd(run: BatchRun, batch: BatchRecord): void {
  if (!run.underWay || run.underWay !== batch.execution) return;
  const attempts = run.session.attempts(batch);
  const isOpen = attempts.tasks.some(({ status }) => status === 'queued' || status === 'submitting');
  if (isOpen || attempts.dueForFallback().length) return;
  // `free` records an error for each shot whose task the user has deleted. The next call reports these shots.
  if (attempts.free(batch.shots)) return void run.session.saveQuietly();
  const { items, errors } = run.underWay;
  run.underWay = undefined;
  const ofRun = new Set(items.map(({ id }) => id));
  const refused = new Set(attempts.tasks.filter(({ status }) => status === 'submit_failed').map(({ localId }) => localId));
  const skipped = batch.shots.flatMap(({ id, taskId = '' }, index) =>
    ofRun.has(id) && (own(errors, id) !== undefined || refused.has(taskId)) ? index + 1 : [],
  );
  if (skipped.length) run.session.say(`本次运行已结束，第 ${skipped.join('、')} 镜未提交，原因见“查看分镜”。`, 'error');
  else run.session.say('本次运行的分镜均已提交，结果可在任务列表查看。');
}

/** Prepares at most one shot. Errors of the preparation are handled here and not thrown. */
export async function prepareNextShot(run: BatchRun): Promise<void> {
  const { session } = run;
  const batch = session.current;
  if (session.busy || !batch?.execution || !run.isOn(batch) || taskList.taskClearInFlight || cloudAccess.obstacle) return;
  // Another page has uploaded another text. The user sees that text, and would pay for shots of the old one.
  if (batch.dirty) return;
  const lastRefusals = new Map(batch.shots.map(({ id }, index) => [id, refusedAt({ batchId: batch.id, shotIndex: index + 1 })]));
  const lastRefusal = ({ id }: { id: string }) => lastRefusals.get(id) ?? 0;
  // The shots take turns, so that one that the cloud always refuses doesn't keep the others from being tried.
  const [item] = remainingExecution(batch).toSorted((a, b) => lastRefusal(a) - lastRefusal(b));
  const shot = item && batch.shots.find(({ id }) => id === item.id);
  if (!item || !shot) return reportRunEnd(run, batch);
  const generation = taskList.taskClearGeneration;
  // `batch` isn't the object that the run was started with: it was read again after the panel had shown another project.
  if (!run.generations.has(batch)) return run.pause();
  if (run.generations.get(batch) !== generation) {
    run.abandon(batch);
    return session.say('任务列表已清理，后续分镜已暂停。');
  }
  const holdsBack = (task: VideoTaskRecord) =>
    task.status === 'queued' && batchIdOf(task) === batch.id && refusedAt(task.automationReferences) <= lastRefusal(item);
  if (taskList.tasks.some(holdsBack) || !run.preview.visible(batch)) return;
  if (run.hasToReread(batch.id)) return;
  // When the user comes back to a project, its library is empty for a moment, and every shot would look changed.
  if (projectEditor.projectEditorRestoring || assetListState() === 'reading') return;
  if (run.reviewUse.isActive) return;
  // Store now what the user has typed in the review: while a shot is being prepared, changes are refused. Without this the shot
  // would be paid for with its old text, although the screen shows the new one.
  run.reviewUse.commitTyped();
  if (session.current !== batch) return;

  const stop = new AbortController();
  const isCurrent = session.watch();
  const preparation: Preparation = {
    batch,
    execution: batch.execution,
    shot,
    number: batch.shots.indexOf(shot) + 1,
    fingerprint: item.fingerprint,
    signal: stop.signal,
    isWanted: () => isCurrent() && taskList.taskClearGeneration === generation && run.isOn(batch),
  };
  run.preparation = stop;
  run.underWay = batch.execution;
  const late = setTimeout(() => stop.abort(new Failure('本镜素材准备超时，请检查素材后重试')), PREPARATION_MS);
  await session.whileBusy(async () => {
    try {
      await queueShot(run, preparation);
    } catch (error) {
      // An error caused by a pause doesn't count as the shot's failure. The shot is prepared again when the run continues.
      const obstacle = preparation.isWanted() && (await findObstacle(shot, error));
      if (preparation.isWanted()) obstacle || skipShot(run, preparation, error);
      else if (session.batch !== batch) session.fail(error);
    } finally {
      clearTimeout(late);
      run.preparation = undefined;
    }
  });
}
