// The switch of a batch's run in this page, and the way from the gate through the composer to the queue.
import { Failure } from '../../../../rules/failure.ts';
import { shared } from '../../../../rules/queue.ts';
import { own } from '../../../../rules/records.ts';
import { lockNames } from '../../../../rules/stored-keys.ts';
import type { TaskPresentation } from '../../../kit/contracts/video.ts';
import { whenFree } from '../../../kit/locks.ts';
import { onView } from '../../../kit/page/visible.ts';
import { signedInName } from '../../account/state.ts';
import { projectEditor } from '../../composer/drafts.ts';
import { element } from '../../elements.ts';
import { modelResolutionFor, validateTaskMedia } from '../../models/checks.ts';
import { selectedDerodoModel } from '../../models/chosen.ts';
import { videoModels } from '../../models/state.ts';
import { type Binding, bindingTriples } from '../../planning/binding-plan.ts';
import { currentGenerationProjectId } from '../../project.ts';
import { type Obstacle, wayToCloud } from '../../submit/batch/obstacles.ts';
import { queueConcurrency } from '../../submit/batch/pacing.ts';
import { prepareAutomationTask } from '../../submit/batch/references.ts';
import { processTaskQueue } from '../../submit/queue.ts';
import { batchIdOf } from '../../tasks/batch-references.ts';
import { flushTaskPersistence, persistTaskList } from '../../tasks/entries.ts';
import { claimTask, isClaimed, keysElsewhere, releaseTask } from '../../tasks/ownership.ts';
import type { AutomationReferences, ReferenceImageItem, ReferenceMediaItem, VideoTaskRecord } from '../../tasks/record.ts';
import { meetShots } from '../../tasks/restore.ts';
import { taskList } from '../../tasks/state.ts';
import { type BatchExecution, type BatchRecord, type BatchSettings, type BatchShot, freshBatch } from '../records/batch.ts';
import { attemptsOf } from '../records/page-tasks.ts';
import { runIsOver } from '../records/progress.ts';
import { changeControl, giveUpTasks, readControl, StoredBatch } from '../records/store.ts';
import type { BatchSession } from '../session.ts';
import { assetIdOf, shotOfCard } from './card-edit.ts';
import type { ComposerValue } from './composer-content.ts';
import { BatchGate } from './gate.ts';
import { BatchSubmitPreview } from './submit-preview.ts';

const USUAL_CONCURRENCY = 2;
const OBSTACLES: Record<Obstacle, string> = {
  line: '暂时连不上云端，恢复后自动继续，无需操作。',
  account: '登录已失效，本批已暂停。请重新登录，再打开批量挂机点击继续；未提交的分镜保持原样。',
  balance: '余额不足，本批已暂停。请充值后点击继续；未提交的分镜保持原样。',
  update: '新版已要求升级，本批已暂停。请完成更新后点击继续；未提交的分镜保持原样。',
};

/** The references of a run that are bound or uploaded already: an asset that many shots share is uploaded once. */
export interface PreparedReferences {
  images: ReferenceImageItem[];
  media: ReferenceMediaItem[];
}

/** The bindings of a task, with the lists that allow nothing beside them. */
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
  /** Ends the preparation of a shot while one is under way. */
  preparation: AbortController | undefined;
  /** The run that this page prepares shots of, until it has told of its end. */
  underWay: BatchExecution | undefined;
  readonly prepared = new WeakMap<BatchRecord, PreparedReferences>();
  /** The task list that each batch was switched on for. */
  readonly generations = new WeakMap<BatchRecord, number>();
  /** The batches whose tasks were read since the page came into view: another one may have gone on with them until then. */
  private read = new Set<string>();
  private readonly rereading = shared<void>();

  /** `start` is what the composer's button does while a shot of the batch stands there. */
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
        const grant = this.gate.grantOf(task);
        if (!grant) return start();
        grant.running = true;
        processTaskQueue();
        taskList.changed();
      },
    });
    session.isRunningHere = batch => this.isRunning(batch);
    wayToCloud.onChange(() => this.meetObstacle());
    onView(shown => void (shown ? meetShots().catch(() => undefined) : this.letGo()));
  }

  /** The switch, which stays on after the run: a video that the user has made anew may need the backup model. */
  isOn(batch: BatchRecord): boolean {
    return this.gate.runningControl(batch.id) !== undefined;
  }

  /** Whether there is anything to pause. */
  isRunning(batch: BatchRecord): boolean {
    return this.isOn(batch) && !runIsOver(batch, this.session.attempts(batch));
  }

  /** What a run waits for that ends by itself. */
  delay(batch: BatchRecord): string {
    return wayToCloud.obstacle === 'line' && this.isRunning(batch) ? OBSTACLES.line : '';
  }

  canSubmit(task: VideoTaskRecord): boolean {
    const isOver = this.gate.isGivenUp(task);
    if (!isOver && !this.gate.eligibleTask(task)) return false;
    if (!this.preview.visible(task)) void this.letGo();
    else if (!this.hasToReread(batchIdOf(task), isOver)) return this.preview.ready(task);
    return false;
  }

  /** Whether the batch's tasks have to be read from the disk first, which is begun then. */
  hasToReread(batchId: string, isOver = false): boolean {
    if (!isOver && this.read.has(batchId)) return false;
    // A disk that can't be read now is asked again with the next look.
    this.rereading(batchId, () => this.reread(batchId)).catch(() => undefined);
    return true;
  }

  /** Gives the shots that wait here unseen to whichever page goes on with them. */
  async letGo(): Promise<void> {
    const isAway = () => !this.preview.visible({ projectId: currentGenerationProjectId() });
    if (!isAway()) return;
    // Not emptied: a reading that is still under way adds to the old one, and doesn't count for the page's return.
    this.read = new Set();
    const waiting = () => taskList.tasks.filter(task => task.status === 'queued' && batchIdOf(task) && isClaimed(task));
    if (!waiting().length) return;
    try {
      // Until an edit is on the disk, the other page would send what stood there before.
      await flushTaskPersistence();
      if (isAway()) waiting().forEach(releaseTask);
    } catch {
      // They stay with this page, which alone knows them as they are.
    }
  }

  private async reread(batchId: string): Promise<void> {
    const { read } = this;
    const before = keysElsewhere();
    await meetShots();
    const held = [await before, await keysElsewhere()];
    // The page that was left gives a waiting shot back once its record is on the disk: what was read before may be out of date.
    const isHeld = (task: VideoTaskRecord) => held.some(keys => keys?.has(task.idempotencyKey));
    if (!taskList.tasks.some(task => task.status === 'queued' && batchIdOf(task) === batchId && isHeld(task))) read.add(batchId);
    for (const task of taskList.tasks) {
      if (task.status !== 'queued' || batchIdOf(task) !== batchId || !this.gate.isGivenUp(task)) continue;
      taskList.update(task, { status: 'submit_failed', success: false, error: '本镜已另行提交，此任务未发送' });
      releaseTask(task);
      persistTaskList();
    }
    processTaskQueue();
  }

  waitingStatus(task: VideoTaskRecord): TaskPresentation {
    const waiting = (text: string, hint: string): TaskPresentation => ({ text, badge: 'waiting', hint });
    if (!this.gate.eligibleTask(task)) return waiting('批量已暂停', '原任务尚未提交，请打开批量挂机，点击继续；无需重抽。');
    if (wayToCloud.obstacle === 'line') return waiting('等待网络恢复', OBSTACLES.line);
    if (!this.preview.visible(task)) return waiting('等待页面展示', '回到生成视频页面后，将逐镜展示两秒再提交。');
    if (this.preview.isInUse) return waiting('等待逐镜提交', '生成框正在使用，停下几秒后继续逐镜提交。');
    return waiting('等待逐镜提交', '正在逐镜准备与展示，前序素材处理完成后自动提交。');
  }

  /** The user's own choices in the composer, also while a shot stands there. */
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

  /** Nothing switches a run off after its last shot: a later failure still gets its fallback. */
  setRunning(batch: BatchRecord, running: boolean): void {
    // A store that is full must not keep a paid run going.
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

  /** Switches off after a failure, which is the one to tell of. */
  abandon(batch: BatchRecord): void {
    try {
      this.setRunning(batch, false);
    } catch {
      // This page has stopped all the same, and no other one is authorised by it.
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

  /** Whoever signs in next, even the same account, has not asked for these runs. */
  haltAll(): void {
    const waiting = taskList.tasks.filter(task => task.status === 'queued').map(batchIdOf);
    for (const batchId of new Set([...this.gate.authorised.keys(), ...waiting])) if (batchId) this.halt(batchId);
  }

  /** "暂停后续任务". What has been sent goes on. */
  pause(): void {
    const batch = this.session.current;
    if (!batch) return;
    this.session.interrupt();
    this.abandon(batch);
    this.session.say('已暂停后续任务。已经发送的任务继续处理，可在任务列表查看结果。');
  }

  /** The line comes back by itself, which `delay` tells. Anything else needs the user, who finds every shot as it was. */
  private meetObstacle(): void {
    const { obstacle } = wayToCloud;
    if (!obstacle || obstacle === 'line') {
      this.session.changed();
      return;
    }
    const batch = this.session.current;
    const isOn = batch && this.isOn(batch);
    wayToCloud.set({ obstacle: '' });
    this.haltAll();
    if (!isOn) return;
    this.abandon(batch);
    this.session.say(OBSTACLES[obstacle], 'error');
  }

  /** The task will never give a video: its shot may have another. */
  freeShot(task: VideoTaskRecord, isDeleted = false): void {
    try {
      const batchId = batchIdOf(task) || this.batchNaming(task);
      if (batchId) this.giveUp(batchId, [task.localId], isDeleted);
    } catch {
      // The shot stays bound to a task that can be retried by hand.
    }
  }

  /** A task that was edited on its card doesn't name its batch. */
  private batchNaming({ localId, sourceTaskId, projectId }: VideoTaskRecord): string {
    if (!sourceTaskId) return '';
    const { batch } = this.storedBatch(projectId);
    return batch.shots.some(({ taskId }) => taskId === localId) ? batch.id : '';
  }

  private giveUp(batchId: string, localIds: readonly string[], areDeleted = false): void {
    const { fallbackAttempts = {} } = readControl(signedInName(), batchId);
    // A fallback that is under way for one of them must stay known.
    const isOpen = (id: string) => (own(fallbackAttempts, id)?.status ?? 'error') === 'error';
    giveUpTasks(signedInName(), batchId, localIds.filter(isOpen), areDeleted);
  }

  /** The project's batch as it is stored, whether the panel has been opened or not. */
  private storedBatch(projectId: string): StoredBatch {
    return new StoredBatch(freshBatch(signedInName(), projectId, this.generatorSettings()));
  }

  /** The user has made a card anew. It is let through whatever its batch does, and no page makes another task for its shot. */
  async takeRegenerated(task: VideoTaskRecord, isEdited = false): Promise<void> {
    this.gate.authoriseRetry(task);
    const owner = signedInName();
    const follow = async () => {
      // A shot that names a task of which the disk knows nothing would wait for it for ever.
      await flushTaskPersistence().catch(() => undefined);
      if (signedInName() !== owner || !taskList.tasks.includes(task)) return;
      const stored = this.storedBatch(task.projectId);
      const { batch } = stored;
      const earlier = attemptsOf(batch, readControl(owner, batch.id)).follow(batch.shots, task.localId);
      const shot = isEdited && batch.shots.find(({ taskId }) => taskId === task.localId);
      // Retried later, it would be sent as it was before.
      if (shot) Object.assign(shot, shotOfCard(task));
      stored.save();
      if (earlier.length) this.giveUp(batch.id, earlier);
    };
    // Should it fail, the task itself names the one that it was made for, which every page finds that reads it.
    await whenFree(lockNames.batchTasks(owner, task.projectId), follow).catch(() => undefined);
  }

  private pauseFor(task: VideoTaskRecord): void {
    const batchId = batchIdOf(task);
    this.gate.stop(batchId, [task]);
    try {
      if (readControl(signedInName(), batchId).running) changeControl(signedInName(), batchId, { running: false });
    } catch {
      // The gate is shut all the same.
    }
    this.redraw();
  }

  private redraw(): void {
    this.session.changed();
    taskList.changed();
  }

  // ---- An edit in the composer

  /** Changes task and shot only after the edit has passed every check that its submission will meet. */
  private commitComposerTask(task: VideoTaskRecord, { prompt, fixedPrompt, images, media }: ComposerValue): void {
    const references = task.automationReferences;
    // When the user changes the project, the composer still holds the one that is left: an edit is kept there for every page.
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

    // A card made anew has become the shot's task in the stored record, which a closed panel doesn't follow.
    const stored = this.storedBatch(task.projectId);
    // A shot doesn't name its task before that is on the disk.
    const isNew = stored.batch.id === references.batchId;
    const shot = stored.batch.shots.find(({ taskId }, index) =>
      taskId ? taskId === task.localId : isNew && index + 1 === references.shotIndex,
    );
    if (shot) {
      Object.assign(shot, { text: prompt, selection: bindings.map(({ assetId, name }) => ({ assetId, name })) });
      stored.save();
    }
    Object.assign(task, edited);
    claimTask(task);
    persistTaskList();
    this.redraw();
  }
}
