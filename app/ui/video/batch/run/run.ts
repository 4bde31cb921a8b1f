// Switches the run of a batch on and off in this page, decides when its tasks may leave the queue, and stores what the user edits
// in the composer.
import { Failure } from '../../../../rules/failure.ts';
import { shared } from '../../../../rules/queue.ts';
import { own } from '../../../../rules/records.ts';
import { lockNames } from '../../../../rules/stored-keys.ts';
import type { TaskPresentation } from '../../../kit/contracts/video.ts';
import { withLock } from '../../../kit/locks.ts';
import { onViewChange } from '../../../kit/page/visible.ts';
import { signedInName } from '../../account/state.ts';
import { projectEditor } from '../../composer/drafts.ts';
import { element } from '../../elements.ts';
import { modelResolutionFor, validateTaskMedia } from '../../models/checks.ts';
import { selectedDerodoModel } from '../../models/chosen.ts';
import { videoModels } from '../../models/state.ts';
import { type Binding, bindingTriples } from '../../planning/binding-plan.ts';
import { currentGenerationProjectId } from '../../project.ts';
import { refusalNotice, refusedAt, wasRefused } from '../../submit/batch/busy-cloud.ts';
import { type Obstacle, cloudAccess } from '../../submit/batch/obstacles.ts';
import { queueConcurrency } from '../../submit/batch/pacing.ts';
import { prepareAutomationTask } from '../../submit/batch/references.ts';
import { processTaskQueue } from '../../submit/queue.ts';
import { batchIdOf } from '../../tasks/batch-references.ts';
import { flushTaskPersistence, persistTaskList } from '../../tasks/entries.ts';
import { claimTask, isClaimed, keysOfOtherPages, releaseTask } from '../../tasks/ownership.ts';
import { dropDeletedTask } from '../../tasks/polling.ts';
import {
  type AutomationReferences,
  type ReferenceImageItem,
  type ReferenceMediaItem,
  serializableTaskImages,
  serializableTaskMedia,
  type VideoTaskRecord,
} from '../../tasks/record.ts';
import { readShotsOfOtherPages } from '../../tasks/restore.ts';
import { taskList } from '../../tasks/state.ts';
import {
  type BatchExecution,
  type BatchRecord,
  type BatchSettings,
  type BatchShot,
  editShot,
  freshBatch,
} from '../records/batch.ts';
import { attemptsOf, taskFinder } from '../records/page-tasks.ts';
import { remainingExecution, runIsOver } from '../records/progress.ts';
import { changeControl, currentBatchId, giveUpTasks, readControl, StoredBatch } from '../records/store.ts';
import type { BatchSession } from '../session.ts';
import { assetIdOf, shotOfCard } from './card-edit.ts';
import type { ComposerValue } from './composer-content.ts';
import { AreaUse } from './composer-use.ts';
import { BatchGate } from './gate.ts';
import { BatchSubmitPreview } from './submit-preview.ts';

const USUAL_CONCURRENCY = 2;
const OBSTACLES: Record<Exclude<Obstacle, 'busy'>, string> = {
  line: '暂时连不上云端；恢复后自动继续，无需操作。',
  // This text stays until the run continues, so it must still be true after the user has signed in again.
  account: '本批因登录失效而暂停。重新登录后点击继续；未提交的分镜保持原样。',
  balance: '余额不足，本批已暂停。请充值后点击继续；未提交的分镜保持原样。',
  update: '新版已要求升级，本批已暂停。请完成更新后点击继续；未提交的分镜保持原样。',
};

/** The references that a run has prepared so far. They are kept, so that an asset used by many shots is uploaded only once. */
export interface PreparedReferences {
  images: ReferenceImageItem[];
  media: ReferenceMediaItem[];
}

/** Returns the bindings for a task, and the ids of the assets that the task may use. */
export function boundReferences(
  bindings: readonly Pick<Binding, 'assetId' | 'name' | 'type' | 'reason'>[],
): Pick<AutomationReferences, 'bindings' | 'allowedAssetIds' | 'allowedMediaAssetIds'> {
  return {
    bindings: bindings.map(binding => ({ ...binding })),
    allowedAssetIds: bindings.filter(({ type }) => type === 'image').map(({ assetId }) => assetId),
    allowedMediaAssetIds: bindings.filter(({ type }) => type !== 'image').map(({ assetId }) => assetId),
  };
}

export class BatchRun {
  readonly gate = new BatchGate();
  readonly preview: BatchSubmitPreview;
  /** Shows a shot to the user, who may then change what it refers to. */
  review: (shot: BatchShot) => void = () => {};
  /** Knows whether the user is busy in the shot review. */
  readonly reviewUse = new AreaUse(() => document.querySelector('#batchReviewDialog'));
  /** Aborts the preparation of a shot. Undefined while no shot is being prepared. */
  preparation: AbortController | undefined;
  /** The run whose shots this page prepares. Undefined again after the user has been told that the run has ended. */
  underWay: BatchExecution | undefined;
  readonly prepared = new WeakMap<BatchRecord, PreparedReferences>();
  /** `taskList.taskClearGeneration` when each batch was switched on. If the list is cleared after that, the run stops. */
  readonly generations = new WeakMap<BatchRecord, number>();
  /** The batches whose tasks were read since this page came into view. Before that, another page may have changed the tasks. */
  private read = new Set<string>();
  private readonly rereading = shared<void>();

  /** `start` is called when the user presses the composer's button to continue a batch. */
  constructor(
    readonly session: BatchSession,
    start: () => void,
  ) {
    this.preview = new BatchSubmitPreview({
      eligible: task => this.gate.eligibleTask(task),
      pause: task => this.pauseFor(task),
      submitTick: processTaskQueue,
      commit: (task, value) => this.commitComposerTask(task, value),
      resume: task => {
        // `start` would run the batch that has replaced the shown shot's own one.
        if (this.waitingStatus(task).isLeftBehind) this.gate.authoriseRetry(task);
        const grant = this.gate.grantOf(task);
        if (!grant) return start();
        grant.running = true;
        processTaskQueue();
        taskList.changed();
      },
    });
    const isUnsent = ({ status }: { status?: string }) => status === 'queued' || status === 'submitting';
    session.mayFinish = batch => this.isRunning(batch) && !session.attempts(batch).tasks.some(isUnsent);
    session.onReplaced = batch => this.preview.leave(batch.id);
    cloudAccess.onChange(() => this.handleObstacle());
    onViewChange(shown => void (shown ? readShotsOfOtherPages().catch(() => undefined) : this.letGo()));
  }

  /**
   * Whether the batch is switched on in this page. It stays on after the last shot, because a video that the user makes again may
   * still need the backup model.
   */
  isOn(batch: BatchRecord): boolean {
    return this.gate.runningControl(batch.id) !== undefined;
  }

  /** Whether the run has something left to do, and so can be paused. */
  isRunning(batch: BatchRecord): boolean {
    return this.isOn(batch) && !runIsOver(batch, this.session.attempts(batch));
  }

  /** Returns a message while the run waits for the cloud, and otherwise an empty text. The run continues automatically. */
  delay(batch: BatchRecord): string {
    if (!this.isRunning(batch)) return '';
    if (cloudAccess.obstacle === 'line') return OBSTACLES.line;
    // A refused shot holds up no other. As long as there are others, the panel says how they get on.
    const isHeldUp = cloudAccess.obstacle === 'busy' || !this.untriedItems(batch).length;
    if (!isHeldUp) return '';
    const taskOf = taskFinder(batch);
    const unprepared = new Set(remainingExecution(batch).map(({ id }) => id));
    // Leave out shots that the cloud has accepted after all, and shots whose card the user has deleted.
    const isWaiting = (shot: BatchShot) => {
      const task = taskOf(shot);
      return task ? !task.parentTaskId : unprepared.has(shot.id);
    };
    const places = batch.shots.flatMap((shot, index) => (isWaiting(shot) ? { batchId: batch.id, shotIndex: index + 1 } : []));
    const [latest = null] = places.filter(wasRefused).toSorted((a, b) => refusedAt(b) - refusedAt(a));
    return refusalNotice(latest);
  }

  canSubmit(task: VideoTaskRecord): boolean {
    const isOver = this.gate.isGivenUp(task);
    if (!isOver && !this.gate.eligibleTask(task)) return false;
    // Other shots go first, unless this one is already in the composer: there it would keep the others from being shown.
    if (!isOver && !this.preview.shows(task) && this.isAfterOthers(task)) return false;
    if (!this.preview.visible(task)) void this.letGo();
    else if (!this.hasToReread(batchIdOf(task), isOver)) return this.preview.ready(task);
    return false;
  }

  /** The shots that are still to be prepared, without those that the cloud was too busy for. */
  untriedItems(batch: BatchRecord): BatchExecution['items'] {
    const numbers = new Map(batch.shots.map(({ id }, index) => [id, index + 1]));
    return remainingExecution(batch).filter(({ id }) => !wasRefused({ batchId: batch.id, shotIndex: numbers.get(id) }));
  }

  private isAfterOthers(task: VideoTaskRecord): boolean {
    const { current } = this.session;
    if (!wasRefused(task.automationReferences) || current?.id !== batchIdOf(task)) return false;
    return this.isOn(current) && this.untriedItems(current).length > 0;
  }

  /** Whether the batch's tasks must first be read from the disk again. If so, this starts the reading. */
  hasToReread(batchId: string, isOver = false): boolean {
    if (!isOver && this.read.has(batchId)) return false;
    // If the disk can't be read now, the next call tries again.
    this.rereading(batchId, () => this.reread(batchId)).catch(() => undefined);
    return true;
  }

  /** While this page is out of view, releases its waiting shots, so that another page can send them. */
  async letGo(): Promise<void> {
    const isAway = () => !this.preview.visible({ projectId: currentGenerationProjectId() });
    if (!isAway()) return;
    // A new set, because a reading that is still running adds to the old one, and must not count when the page comes back.
    this.read = new Set();
    const waiting = () => taskList.tasks.filter(task => task.status === 'queued' && batchIdOf(task) && isClaimed(task));
    if (!waiting().length) return;
    try {
      // Store edits first. Otherwise the other page would send the text from before the edit.
      await flushTaskPersistence();
      if (isAway()) waiting().forEach(releaseTask);
    } catch {
      // The shots stay with this page: only it knows their latest edits.
    }
  }

  private async reread(batchId: string): Promise<void> {
    const { read } = this;
    const before = keysOfOtherPages();
    await readShotsOfOtherPages();
    const held = [await before, await keysOfOtherPages()];
    // What was read while another page held a waiting shot may be out of date. The batch then doesn't count as read, and the next
    // call reads it again.
    const isHeld = (task: VideoTaskRecord) => held.some(keys => keys?.has(task.idempotencyKey));
    if (!taskList.tasks.some(task => task.status === 'queued' && batchIdOf(task) === batchId && isHeld(task))) read.add(batchId);
    for (const task of taskList.tasks) {
      if (task.status !== 'queued' || batchIdOf(task) !== batchId) continue;
      if (!this.gate.isGivenUp(task)) {
        this.restoreEdit(task);
        continue;
      }
      if (this.gate.isDeleted(task)) {
        dropDeletedTask(task);
        continue;
      }
      taskList.update(task, { status: 'submit_failed', success: false, error: '本镜已另行提交，此任务未发送' });
      releaseTask(task);
      persistTaskList();
    }
    processTaskQueue();
  }

  /** Gives a waiting task the user's last edit if the page was closed before the task list was stored with it. */
  private restoreEdit(task: VideoTaskRecord): void {
    const { shots } = this.storedBatch(task.projectId).batch;
    const edit = shots.find(({ taskEdit }) => taskEdit?.localId === task.localId)?.taskEdit;
    const contentOf = ({ automationReferences, fixedPrompt = '' }: typeof task | NonNullable<typeof edit>) =>
      JSON.stringify([automationReferences?.reviewFingerprint, fixedPrompt]);
    if (!edit || contentOf(edit) === contentOf(task)) return;
    taskList.update(task, edit);
    persistTaskList();
  }

  waitingStatus(task: VideoTaskRecord): TaskPresentation {
    const waiting = (text: string, hint: string): TaskPresentation => ({ text, badge: 'waiting', hint });
    if (!this.gate.eligibleTask(task)) {
      // A task that was given up is never sent: `reread` soon removes it or marks it as failed.
      const isLeftBehind = currentBatchId(signedInName(), task.projectId) !== batchIdOf(task) && !this.gate.isGivenUp(task);
      return isLeftBehind
        ? { ...waiting('批量已暂停', '所属批次已更换，此任务尚未提交；仍需要时点击“继续提交”，不需要时请删除。'), isLeftBehind }
        : waiting('批量已暂停', '原任务尚未提交，请打开批量挂机，点击继续；无需重抽。');
    }
    if (cloudAccess.obstacle === 'line') return waiting('等待云端恢复', OBSTACLES.line);
    if (wasRefused(task.automationReferences)) return waiting('稍后重试', refusalNotice(task.automationReferences));
    if (!this.preview.visible(task)) return waiting('等待页面展示', '回到生成视频页面后，将逐镜展示两秒再提交。');
    if (this.preview.isInUse) return waiting('等待逐镜提交', '生成框正在使用，停下几秒后继续逐镜提交。');
    return waiting('等待逐镜提交', '正在逐镜准备与展示，前序素材处理完成后自动提交。');
  }

  /** What to show for a task that was never submitted, while its shot waits for another one. Otherwise undefined. */
  retryStatus(task: VideoTaskRecord): TaskPresentation | undefined {
    const batch = this.session.current;
    const { automationReferences: place, localId } = task;
    const hint = refusalNotice(place);
    if (!hint || batch?.id !== batchIdOf(task) || !this.isOn(batch) || !this.gate.isGivenUp(task)) return undefined;
    const { taskId = localId } = batch.shots[(place?.shotIndex ?? 0) - 1] ?? {};
    return taskId === localId ? { text: '稍后重试', badge: 'waiting', hint } : undefined;
  }

  /** The user's own choices in the composer, even while a shot is shown there. */
  generatorSettings(): BatchSettings {
    const { draft, resolution } = this.preview.held ?? {};
    const model = draft ? draft.model : selectedDerodoModel();
    return {
      model,
      resolution: resolution || modelResolutionFor(model),
      ratio: draft?.ratio ?? videoModels.selectedRatio,
      duration: Number(draft?.duration ?? element('duration')?.value) / 1000 || 0,
      concurrency: queueConcurrency(USUAL_CONCURRENCY),
    };
  }

  // ---- The switch

  setRunning(batch: BatchRecord, running: boolean): void {
    // Stop before saving: saving fails when the store is full, and a run that costs money must stop anyway.
    if (!running) this.halt(batch.id);
    changeControl(batch.owner, batch.id, {
      running,
      projectId: batch.projectId,
      concurrency: batch.settings.concurrency || USUAL_CONCURRENCY,
      fallbackModel: batch.fallbackModel ?? '',
      fallbackResolution: batch.fallbackResolution ?? '',
    });
    if (!running) return;
    if (batch.studioTransferId) this.gate.takeTurn(batch);
    this.generations.set(batch, taskList.taskClearGeneration);
    this.gate.authorised.set(batch.id, this.session.catalog);
    this.redraw();
  }

  /**
   * Stores the user's choice of a backup model. It applies from the next start. A batch that is still on tries no backup model
   * until then: the user no longer wants the old one, and the new one would be paid for all earlier failures without a click.
   */
  chooseFallback(fallbackModel: string, fallbackResolution: string): void {
    this.session.edit(batch => {
      if (this.session.controls(batch).running) changeControl(batch.owner, batch.id, { fallbackModel: '' });
      Object.assign(batch, { fallbackModel, fallbackResolution });
    });
  }

  /** Switches the run off and never throws, because the callers show the user a message of their own. */
  abandon(batch: BatchRecord): void {
    try {
      this.setRunning(batch, false);
    } catch {
      // The record may still say that the batch runs. But this page has stopped, and the record alone makes no page send tasks.
    }
  }

  private halt(batchId: string): void {
    this.gate.stop(
      batchId,
      taskList.tasks.filter(task => batchIdOf(task) === batchId),
    );
    this.preparation?.abort();
    this.preview.pause(batchId);
    this.redraw();
  }

  /**
   * Stops every run in this page, because of an obstacle or a sign-out. The next user hasn't asked for these runs, even if they
   * use the same account.
   */
  haltAll(): void {
    const waiting = taskList.tasks.filter(task => task.status === 'queued').map(batchIdOf);
    for (const batchId of new Set([...this.gate.authorised.keys(), ...waiting])) if (batchId) this.halt(batchId);
  }

  /** The button "暂停后续任务". Tasks that were already sent continue. */
  pause(): void {
    const batch = this.session.current;
    if (!batch) return;
    this.session.interrupt();
    this.abandon(batch);
    this.session.say('已暂停后续任务。已经发送的任务继续处理，可在任务列表查看结果。');
  }

  /**
   * After a broken connection, and when the cloud is no longer busy, the runs continue automatically, and `delay` tells the user.
   * Any other obstacle needs the user: the runs are paused, and the waiting shots stay as they are.
   */
  private handleObstacle(): void {
    const { obstacle } = cloudAccess;
    if (!obstacle || obstacle === 'line' || obstacle === 'busy') {
      this.session.changed();
      return;
    }
    const batch = this.session.current;
    const isOn = batch && this.isOn(batch);
    cloudAccess.set({ obstacle: '' });
    this.haltAll();
    if (!isOn) return;
    this.abandon(batch);
    this.session.say(OBSTACLES[obstacle], 'error');
  }

  /** Gives up a task that will never give a video, so that its shot can get another task. */
  freeShot(task: VideoTaskRecord, isDeleted = false): void {
    try {
      const batchId = batchIdOf(task) || this.batchNaming(task);
      if (batchId) this.giveUp(batchId, [task.localId], isDeleted);
    } catch {
      // The shot keeps its task. The user can retry it by hand.
    }
  }

  /** Finds the batch of a task without a batch id. A task has none if it was made by editing another task on its card. */
  private batchNaming({ localId, sourceTaskId, projectId }: VideoTaskRecord): string {
    if (!sourceTaskId) return '';
    const { batch } = this.storedBatch(projectId);
    return batch.shots.some(({ taskId }) => taskId === localId) ? batch.id : '';
  }

  private giveUp(batchId: string, localIds: readonly string[], areDeleted = false): void {
    const { fallbackAttempts = {} } = readControl(signedInName(), batchId);
    // Keep the entry of a fallback that may be under way. Without it the shot would look free, and could be paid for again.
    const isOpen = (id: string) => (own(fallbackAttempts, id)?.status ?? 'error') === 'error';
    giveUpTasks(signedInName(), batchId, localIds.filter(isOpen), areDeleted);
  }

  /** The project's batch as it is stored, whether the panel has been opened or not. */
  private storedBatch(projectId: string): StoredBatch {
    return new StoredBatch(freshBatch(signedInName(), projectId, this.generatorSettings()));
  }

  /**
   * Called when the user has regenerated a task on its card, or lets a waiting one go on there. The task is sent whether its batch
   * runs or not. If the shot has no video, the task becomes the shot's task, so that no page makes another one.
   */
  async takeRegenerated(task: VideoTaskRecord, isEdited = false): Promise<void> {
    this.gate.authoriseRetry(task);
    taskList.changed();
    const owner = signedInName();
    const follow = async () => {
      // Store the task first: a shot that is linked to a task that was never stored would wait for it forever.
      await flushTaskPersistence().catch(() => undefined);
      if (signedInName() !== owner || !taskList.tasks.includes(task)) return;
      const stored = this.storedBatch(task.projectId);
      const { batch } = stored;
      const earlier = attemptsOf(batch, readControl(owner, batch.id)).follow(batch.shots, task.localId);
      const shot = isEdited && batch.shots.find(({ taskId }) => taskId === task.localId);
      // Give the shot the edited prompt. Otherwise a later retry would send the old one.
      if (shot) editShot(shot, shotOfCard(task));
      stored.save();
      if (earlier.length) this.giveUp(batch.id, earlier);
    };
    // If this fails, the link can be restored later, because the new task also stores the id of the old one.
    await withLock(lockNames.batchTasks(owner, task.projectId), follow).catch(() => undefined);
  }

  private pauseFor(task: VideoTaskRecord): void {
    const batchId = batchIdOf(task);
    this.gate.stop(batchId, [task]);
    try {
      if (readControl(signedInName(), batchId).running) changeControl(signedInName(), batchId, { running: false });
    } catch {
      // The run has stopped in this page in any case.
    }
    this.redraw();
  }

  private redraw(): void {
    this.session.changed();
    taskList.changed();
  }

  // ---- An edit in the composer

  /** Changes the task and its shot, but only after the edit has passed the checks. */
  private commitComposerTask(task: VideoTaskRecord, { prompt, fixedPrompt, images, media }: ComposerValue): void {
    const references = task.automationReferences;
    // Use the composer's project, not the current one: while the user changes projects, the composer still holds a shot of the
    // old project, and the edit must be kept.
    const { owner, projectId } = projectEditor.projectEditorScope ?? {};
    const isHeld = owner === signedInName() && projectId === task.projectId;
    if (!references || !isHeld || task.status !== 'queued' || !taskList.tasks.includes(task))
      throw new Failure('任务状态已变化，修改未提交');
    if (!prompt.trim()) throw new Failure('请填写提示词');

    const bind = <T extends ReferenceImageItem | ReferenceMediaItem>(item: T) => ({
      ...item,
      assetId: assetIdOf(item),
      automationContextId: references.contextId,
    });
    const lists = { images: images.map(image => ({ ...bind(image), type: 'image' as const })), media: media.map(bind) };
    const bindings = [...lists.images, ...lists.media].map(({ assetId, name, type }) => ({
      assetId,
      name,
      type,
      reason: '生成框中调整',
    }));
    const reviewFingerprint = JSON.stringify({ source: prompt, bindings: bindingTriples(bindings) });
    const automationReferences = { ...references, ...boundReferences(bindings), sourceText: prompt, reviewFingerprint };
    const edited: VideoTaskRecord = { ...task, ...lists, prompt, fixedPrompt, automationReferences };
    validateTaskMedia(task.options.model ?? '', edited.images, edited.media, task.options.video_aspect_ratio ?? '');
    prepareAutomationTask(edited);

    // Use the stored batch, not the shown one: while the panel is closed, regenerated tasks are entered only in the stored one.
    const stored = this.storedBatch(task.projectId);
    // A new task is stored before its shot gets a link to it. While there is no link, the shot is found by its number.
    const isNew = stored.batch.id === references.batchId;
    const shot = stored.batch.shots.find(({ taskId }, index) =>
      taskId ? taskId === task.localId : isNew && index + 1 === references.shotIndex,
    );
    if (shot) {
      editShot(shot, { text: prompt, selection: bindings.map(({ assetId, name }) => ({ assetId, name })) });
      const { localId, requestPrompt } = edited;
      const sent = { images: serializableTaskImages(edited.images), media: serializableTaskMedia(edited.media) };
      shot.taskEdit = { localId, prompt, requestPrompt, fixedPrompt, automationReferences, ...sent };
      stored.save();
    }
    Object.assign(task, edited);
    claimTask(task);
    persistTaskList();
    this.redraw();
  }
}
