// Decides when a shot may be paid for again. A run pays again automatically only after a confirmed failure, and at most once for
// each failed task. A task with an uncertain outcome isn't a confirmed failure.
import { Failure } from '../../../../rules/failure.ts';
import { taskPrice } from '../../../../rules/prices.ts';
import { own } from '../../../../rules/records.ts';
import type { VideoServiceModel } from '../../../kit/contracts/video.ts';
import type { TaskOptions } from '../../tasks/record.ts';
import { type BatchControl, type BatchRecord, type BatchShot, replaceShotTask, taskIdsOf } from './batch.ts';

/** The parts of a task that these rules use. */
export interface Attempt {
  localId: string;
  status: string;
  projectId: string;
  sourceTaskId?: string;
  queueSeq?: number;
  options: TaskOptions;
  automationReferences: { batchId?: string; shotIndex?: number; fallbackOf?: string } | null;
  localResult?: { state?: string } | null;
  reconciliationRequired?: unknown;
  reconciliationPending?: unknown;
  reconciliation_required?: unknown;
}

export const hasFailed = (task: { status: string } | undefined): boolean =>
  task?.status === 'failed' || task?.status === 'submit_failed';

/**
 * True when the cloud has removed the finished video before it was saved on this computer. The video was paid for, so a run never
 * orders it again automatically. Only the user may.
 */
export const isExpired = (task: Pick<Attempt, 'status' | 'localResult'> | undefined): boolean =>
  task?.status === 'succeed' && task.localResult?.state === 'expired';

const isConfirmedFailure = (task: Attempt | undefined): boolean =>
  hasFailed(task) && !task?.reconciliationRequired && !task?.reconciliationPending && !task?.reconciliation_required;

// ---- The backup model

export function needsBatchFallback(task: Attempt, control: BatchControl): boolean {
  const { running, fallbackModel, fallbackResolution, fallbackAttempts = {} } = control;
  if (!running || !fallbackModel || !isConfirmedFailure(task)) return false;
  if (task.automationReferences?.fallbackOf || own(fallbackAttempts, task.localId)) return false;
  return task.options.model !== fallbackModel || Boolean(fallbackResolution && fallbackResolution !== task.options.resolution);
}

export type RunOptions = Required<Pick<TaskOptions, 'model' | 'resolution' | 'video_aspect_ratio' | 'duration_ms'>>;

/** Returns the options for a task of the backup model, without the advanced options: they belong to the first model. */
export function batchFallbackOptions(
  task: { options: TaskOptions },
  model: VideoServiceModel | undefined,
  chosen = '',
): RunOptions {
  if (!model) throw new Failure('备用模型已不可用');
  const { duration_ms = 0, video_aspect_ratio = '', resolution: former = '' } = task.options;
  if (!model.durations.includes(duration_ms / 1000) || !model.ratios.includes(video_aspect_ratio)) {
    throw new Failure('备用模型不支持原任务的时长或画面比例，请选择兼容模型');
  }
  const offered = model.variants.map(variant => variant.resolution);
  if (chosen && !offered.includes(chosen)) throw new Failure('备用模型的所选规格已不可用，请重新选择');
  const resolution = chosen || (offered.includes(former) ? former : offered[0]);
  if (!resolution) throw new Failure('备用模型没有可用分辨率');
  return { model: model.id, resolution, video_aspect_ratio, duration_ms };
}

type Priced = Pick<VideoServiceModel, 'billingMode' | 'variants'>;

/** The price of `count` tasks; 0 for a resolution that the model doesn't list. */
export const batchFallbackCost = ({ billingMode, variants }: Priced, options: TaskOptions, count = 1): number =>
  taskPrice(
    { billingMode, variants },
    { resolution: options.resolution ?? '', seconds: (options.duration_ms ?? 0) / 1000, count },
    0,
  );

// ---- The shots of a run

export function batchRunShots(batch: Pick<BatchRecord, 'shots' | 'runScope' | 'runFrom' | 'runTo'>): BatchShot[] {
  const { shots, runScope } = batch;
  if (runScope !== 'range') return shots;
  const [from, to] = [Number(batch.runFrom), Number(batch.runTo)];
  if (!Number.isInteger(from) || !Number.isInteger(to) || from < 1 || to < from || to > shots.length) {
    throw new Failure(`请填写有效分镜范围：1 至 ${shots.length}`);
  }
  return shots.slice(from - 1, to);
}

/** The parts of a batch that these rules use. `shots` may be missing when only failed tasks are looked for. */
export type AttemptedBatch = Pick<BatchRecord, 'id' | 'projectId' | 'execution'> & Partial<Pick<BatchRecord, 'shots'>>;

/** The tasks of one batch, and how they follow from each other. */
export class BatchAttempts<T extends Attempt> {
  readonly tasks: T[];
  private readonly byId: Map<string, T>;
  /**
   * Regenerations, retries and fallbacks, by the id of the task that they were made for. Some of them don't name their batch, so
   * they are missing in `tasks`: regenerations that the user has edited, and tasks from the cloud's history.
   */
  private readonly successors = new Map<string, T[]>();

  constructor(
    private readonly batch: AttemptedBatch,
    tasks: readonly T[],
    private readonly control: BatchControl = {},
  ) {
    const isOwn = (task: T) => task.automationReferences?.batchId === batch.id;
    const named = new Set(batch.shots?.flatMap(taskIdsOf));
    const known = tasks.filter(
      task => task.projectId === batch.projectId && (isOwn(task) || task.sourceTaskId || named.has(task.localId)),
    );
    this.tasks = known.filter(isOwn);
    this.byId = new Map(known.map(task => [task.localId, task]));
    for (const task of known) {
      for (const source of new Set([task.sourceTaskId, task.automationReferences?.fallbackOf])) {
        if (source) this.successors.set(source, [...(this.successors.get(source) ?? []), task]);
      }
    }
  }

  knows(localId: string): boolean {
    return this.byId.has(localId);
  }

  /** Whether any task may still give a video, or has an unknown outcome. */
  get areOpen(): boolean {
    return this.tasks.some(task => !isConfirmedFailure(task) && task.status !== 'succeed' && task.status !== 'cancelled');
  }

  /** The shot's own tasks and all that were made for them, at any depth. */
  relatedIds(shot: BatchShot): string[] {
    const ids = new Set(taskIdsOf(shot));
    for (const id of ids) for (const next of this.successors.get(id) ?? []) ids.add(next.localId);
    return [...ids];
  }

  canRetry(shot: BatchShot): boolean {
    const task = this.byId.get(shot.taskId ?? '');
    const failed = shot.taskId
      ? isConfirmedFailure(task) || isExpired(task)
      : shot.preparationError || own(this.batch.execution?.errors ?? {}, shot.id);
    return Boolean(failed) && this.relatedIds(shot).every(id => isExpired(this.byId.get(id)) || this.isOver(id));
  }

  /**
   * True when the task has failed, was cancelled or isn't known to this page. But a task isn't over while its fallback may still
   * give a video in another page.
   */
  private isOver(id: string): boolean {
    const task = this.byId.get(id);
    if (task && !isConfirmedFailure(task) && task.status !== 'cancelled') return false;
    const fallback = own(this.control.fallbackAttempts ?? {}, id);
    if (!fallback?.taskId || this.byId.has(fallback.taskId) || fallback.status === 'error') return true;
    return this.isGivenUp(fallback.taskId);
  }

  private isGivenUp = (id: string) => own(this.control.fallbackAttempts ?? {}, id)?.status === 'manual-retry';

  /**
   * The failed tasks that the backup model should try now. A task with a successor is left out, even if the control record has no
   * entry for it: the user may have made the task again, or the power may have failed before the entry was written.
   */
  dueForFallback(choice: BatchControl = {}): T[] {
    const control = { ...this.control, ...choice };
    return this.tasks.filter(task => needsBatchFallback(task, control) && !this.successors.has(task.localId));
  }

  /** Frees the shots whose tasks were given up, so that they can get another task. Returns true if any shot was freed. */
  free(shots: readonly BatchShot[]): boolean {
    const freed = shots.filter(shot => {
      const task = shot.taskId ? this.byId.get(shot.taskId) : undefined;
      // A task of the backup model stays with its shot. Otherwise the shot's next task could go to the backup model again.
      const isOpen = shot.taskId && this.isGivenUp(shot.taskId) && !task?.automationReferences?.fallbackOf;
      return isOpen && this.relatedIds(shot).every(id => this.isOver(id));
    });
    for (const shot of freed) {
      const id = shot.taskId ?? '';
      const wasDeleted = own(this.control.fallbackAttempts ?? {}, id)?.deleted ?? !this.byId.has(id);
      replaceShotTask(shot, undefined);
      // The user has deleted the shot's card, so this run doesn't make the shot again. The next run does.
      if (wasDeleted && this.batch.execution)
        this.batch.execution.errors[shot.id] = shot.preparationError = '任务已删除，下次运行时重新提交';
    }
    return freed.length > 0;
  }

  /**
   * Gives shots the tasks that were made for them, and returns whether any shot lacked one. The task list is stored before
   * anything is sent, the batch record a moment later. So after a power cut only the task may know that its shot is paid for.
   */
  reunite(shots: readonly BatchShot[]): boolean {
    let found = false;
    // Oldest first, so that a fallback finds its failed task in place.
    for (const { localId, automationReferences } of this.tasks.toSorted((a, b) => (a.queueSeq ?? 0) - (b.queueSeq ?? 0))) {
      const shot = shots[(automationReferences?.shotIndex ?? 0) - 1];
      if (!shot || this.isGivenUp(localId) || taskIdsOf(shot).includes(localId)) continue;
      if (shot.taskId && shot.taskId !== automationReferences?.fallbackOf) continue;
      replaceShotTask(shot, localId);
      found = true;
    }
    for (const shot of shots) {
      const successor = this.successorOf(shot);
      if (successor) replaceShotTask(shot, successor);
      found ||= successor !== undefined;
    }
    return found;
  }

  /** Returns the newer task that should become the shot's task. Undefined if the shot has a video or is waiting for one. */
  private successorOf(shot: BatchShot): string | undefined {
    const current = this.byId.get(shot.taskId ?? '');
    if (shot.taskId && !isConfirmedFailure(current) && !isExpired(current)) return undefined;
    const earlier = new Set(taskIdsOf(shot));
    const successors = this.relatedIds(shot).flatMap(id => {
      const task = this.byId.get(id);
      return task && !earlier.has(id) && !this.isGivenUp(id) && !this.isOver(id) ? [task] : [];
    });
    const hasVideo = (task: T) => task.status === 'succeed' && !isExpired(task);
    const best = successors.find(hasVideo) ?? successors.find(task => !isExpired(task));
    // An expired video was paid for too. A shot without a task takes it, so that no run orders the video again automatically.
    return (best ?? (shot.taskId ? undefined : successors[0]))?.localId;
  }

  /**
   * Called when the user has regenerated a card's video. If the card's shot has no video and isn't waiting for one, the new task
   * becomes the shot's task. Returns the earlier tasks that must be given up: no page may send them any more, or try the backup
   * model for them.
   */
  follow(shots: readonly BatchShot[], localId: string): string[] {
    const shot = shots.find(one => this.relatedIds(one).includes(localId));
    const current = this.byId.get(shot?.taskId ?? '');
    const isServed = current && current.localId !== localId && !isConfirmedFailure(current) && !isExpired(current);
    if (!shot || isServed) return [];
    const earlier = taskIdsOf(shot).filter(id => id !== localId);
    if (shot.taskId !== localId) replaceShotTask(shot, localId);
    // A task that this page doesn't know may still wait in another page.
    return earlier.filter(id => !this.byId.has(id) || isConfirmedFailure(this.byId.get(id)));
  }
}

export const retryableBatchShot = (
  shot: BatchShot,
  batch: BatchRecord,
  tasks: readonly Attempt[],
  control: BatchControl = {},
): boolean => new BatchAttempts(batch, tasks, control).canRetry(shot);
