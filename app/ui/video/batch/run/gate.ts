// Decides which queued batch tasks may be sent. Its permissions are kept only in this page's memory. So after a reload, or in
// another video page, the user must first resume the batch.
import { own } from '../../../../rules/records.ts';
import type { VideoServiceModel } from '../../../kit/contracts/video.ts';
import { signedInName } from '../../account/state.ts';
import { currentGenerationProjectId } from '../../project.ts';
import { taskIsActive } from '../../tasks/activity.ts';
import { batchIdOf } from '../../tasks/batch-references.ts';
import { releaseTask } from '../../tasks/ownership.ts';
import type { VideoTaskRecord } from '../../tasks/record.ts';
import { taskList } from '../../tasks/state.ts';
import { groupKey } from '../../versions/groups.ts';
import { needsBatchFallback } from '../records/attempts.ts';
import type { BatchControl, BatchRecord, FallbackAttempt } from '../records/batch.ts';
import { hasVideo } from '../records/earlier-videos.ts';
import { readControl, stopOtherBatches } from '../records/store.ts';

/** Allows one regenerated task to be sent, whether its batch runs or not. */
interface RetryGrant {
  running: boolean;
  owner: string;
  generation: number;
  /** The value in the batch's control record when the permission was given. */
  replacement: string | undefined;
}

const isCreativeProject = (id: string | undefined) =>
  window.DaveduProjects?.list().some(project => project.id === id && project.projectKind !== 'canvas') ?? false;

/** Whether the task adds a version to a video that the user has. A storyboard makes such a video again only after asking. */
const addsVersion = (task: VideoTaskRecord) =>
  taskList.tasks.some(other => hasVideo(other) && groupKey(other) === groupKey(task));

export class BatchGate {
  /** The batches that this page has switched on, by id, each with the models that were known at that time. */
  readonly authorised = new Map<string, VideoServiceModel[]>();
  private readonly grants = new WeakMap<VideoTaskRecord, RetryGrant>();

  /** Returns the batch's control record, or undefined if the batch doesn't run in this page. */
  runningControl(batchId: string): BatchControl | undefined {
    const control = this.authorised.has(batchId) ? readControl(signedInName(), batchId) : undefined;
    return control?.running ? control : undefined;
  }

  /** Does the same as `runningControl`, but only if the account still has the batch's project. */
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

  /**
   * The task's grant. It ends when the account changes or the task list is cleared. If a storyboard takes its batch's place, only
   * further versions of finished videos keep theirs.
   */
  grantOf(task: VideoTaskRecord): RetryGrant | undefined {
    const grant = this.grants.get(task);
    if (grant?.owner !== signedInName() || grant.generation !== taskList.taskClearGeneration) return undefined;
    const isReplaced = readControl(grant.owner, batchIdOf(task)).replacement !== grant.replacement;
    return isReplaced && !addsVersion(task) ? undefined : grant;
  }

  /**
   * Called when a storyboard is about to run. Regenerated tasks of earlier batches that wait in another page are no longer sent,
   * except further versions of finished videos. Tasks that wait in this page are still sent: the dialog that starts the run has
   * just told the user about them.
   */
  takeTurn(storyboard: BatchRecord): void {
    const granted = taskList.tasks.filter(task => this.grantOf(task));
    stopOtherBatches(storyboard);
    for (const task of granted) {
      const grant = this.grants.get(task);
      if (grant) grant.replacement = readControl(grant.owner, batchIdOf(task)).replacement;
    }
  }

  /**
   * Stops sending the batch's tasks. The `given` tasks also lose the permission that they got when they were regenerated. Any
   * page may later send those that still wait.
   */
  stop(batchId: string, given: readonly VideoTaskRecord[]): void {
    this.authorised.delete(batchId);
    for (const task of given) {
      const grant = this.grants.get(task);
      if (grant) grant.running = false;
      if (task.status === 'queued') releaseTask(task);
    }
  }

  private attemptFor(task: VideoTaskRecord): FallbackAttempt | undefined {
    return own(readControl(signedInName(), batchIdOf(task)).fallbackAttempts ?? {}, task.localId);
  }

  /** True when the task was given up or has a fallback: its shot may have another task by now, perhaps from another page. */
  isGivenUp(task: VideoTaskRecord): boolean {
    return this.attemptFor(task) !== undefined;
  }

  /** True when the user has deleted the task's card, perhaps in another page. */
  isDeleted(task: VideoTaskRecord): boolean {
    return this.attemptFor(task)?.deleted === true;
  }

  /** Whether the backup model would make the task's video if the task failed now. */
  hasBackup(task: VideoTaskRecord): boolean {
    const control = this.releasingControl(batchIdOf(task));
    return control !== undefined && needsBatchFallback({ ...task, status: 'failed' }, control);
  }

  eligibleTask(task: VideoTaskRecord): boolean {
    if (!taskIsActive(task) || this.isGivenUp(task)) return false;
    if (this.grantOf(task)?.running && task.projectId === currentGenerationProjectId()) return true;
    return this.releasingControl(batchIdOf(task))?.projectId === task.projectId;
  }
}
