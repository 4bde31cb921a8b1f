// Which queued batch tasks may leave the queue. Nothing here outlives the page: after a reload, and in a second video page over
// the same records, nothing is sent until the user resumes the batch there.
import { own } from '../../../../rules/records.ts';
import type { VideoServiceModel } from '../../../kit/contracts/video.ts';
import { signedInName } from '../../account/state.ts';
import { currentGenerationProjectId } from '../../project.ts';
import { taskIsActive } from '../../tasks/activity.ts';
import { batchIdOf } from '../../tasks/batch-references.ts';
import { releaseTask } from '../../tasks/ownership.ts';
import type { VideoTaskRecord } from '../../tasks/record.ts';
import { taskList } from '../../tasks/state.ts';
import type { BatchControl, BatchRecord } from '../records/batch.ts';
import { readControl, retireBatches } from '../records/store.ts';

/** Lets one regenerated task through, whatever its batch does. */
interface RetryGrant {
  running: boolean;
  owner: string;
  generation: number;
  /** What the batch's control record said then. */
  replacement: string | undefined;
}

const isCreativeProject = (id: string | undefined) =>
  window.DaveduProjects?.list().some(project => project.id === id && project.projectKind !== 'canvas') ?? false;

export class BatchGate {
  /** The batches that this page has switched on, each with the models that it knew then. */
  readonly authorised = new Map<string, VideoServiceModel[]>();
  private readonly grants = new WeakMap<VideoTaskRecord, RetryGrant>();

  /** The batch's control record while it runs in this page. */
  runningControl(batchId: string): BatchControl | undefined {
    const control = this.authorised.has(batchId) ? readControl(signedInName(), batchId) : undefined;
    return control?.running ? control : undefined;
  }

  /** The same, and only for a project that the account still has. */
  releasingControl(batchId: string): BatchControl | undefined {
    const control = this.runningControl(batchId);
    return control && isCreativeProject(control.projectId) ? control : undefined;
  }

  authoriseRetry(task: VideoTaskRecord): void {
    if (!batchIdOf(task) || task.projectId !== currentGenerationProjectId() || !taskIsActive(task)) return;
    const owner = signedInName();
    const { replacement } = readControl(owner, batchIdOf(task));
    this.grants.set(task, { running: true, owner, generation: taskList.taskClearGeneration, replacement });
  }

  /** The task's grant, while account and task list are those that it was given for, and no storyboard has taken its batch's turn. */
  grantOf(task: VideoTaskRecord): RetryGrant | undefined {
    const grant = this.grants.get(task);
    if (grant?.owner !== signedInName() || grant.generation !== taskList.taskClearGeneration) return undefined;
    return readControl(grant.owner, batchIdOf(task)).replacement === grant.replacement ? grant : undefined;
  }

  /**
   * The storyboard is about to run. Cards of earlier batches that were made anew in another page, and still wait there, are held from
   * now on. This page's own go on: the user has just been asked about their shots.
   */
  takeTurn(storyboard: BatchRecord): void {
    const granted = taskList.tasks.filter(task => this.grantOf(task));
    retireBatches(storyboard);
    for (const task of granted) {
      const grant = this.grants.get(task);
      if (grant) grant.replacement = readControl(grant.owner, batchIdOf(task)).replacement;
    }
  }

  /** Holds the batch's tasks back, and of the regenerated ones those that are given. Any page may go on with what waits. */
  stop(batchId: string, given: readonly VideoTaskRecord[]): void {
    this.authorised.delete(batchId);
    for (const task of given) {
      const grant = this.grants.get(task);
      if (grant) grant.running = false;
      if (task.status === 'queued') releaseTask(task);
    }
  }

  /** Its shot has been given another task, perhaps in another page. */
  isGivenUp(task: VideoTaskRecord): boolean {
    return own(readControl(signedInName(), batchIdOf(task)).fallbackAttempts ?? {}, task.localId) !== undefined;
  }

  eligibleTask(task: VideoTaskRecord): boolean {
    if (!taskIsActive(task) || this.isGivenUp(task)) return false;
    if (this.grantOf(task)?.running && task.projectId === currentGenerationProjectId()) return true;
    return this.releasingControl(batchIdOf(task))?.projectId === task.projectId;
  }
}
