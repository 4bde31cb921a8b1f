// The batch that this page shows, and what its operations share, such as the busy flag, the project's library and the notice.
import { Failure, messageOf } from '../../../rules/failure.ts';
import { pause } from '../../../rules/waits.ts';
import type { VideoServiceModel } from '../../kit/contracts/video.ts';
import { signedInName } from '../account/state.ts';
import { assetLibrary, type PageAsset } from '../assets/state.ts';
import { assetListState, loadAssets } from '../assets/store.ts';
import { projectEditor } from '../composer/drafts.ts';
import { PlanCache } from '../planning/plan-cache.ts';
import { currentGenerationProjectId } from '../project.ts';
import { Store } from '../store.ts';
import { ensureStoredTaskIndex, readShotsOfOtherPages } from '../tasks/restore.ts';
import { taskList } from '../tasks/state.ts';
import type { Attempt, BatchAttempts } from './records/attempts.ts';
import type { BatchControl, BatchRecord } from './records/batch.ts';
import { attemptsOf } from './records/page-tasks.ts';
import { changeControl, readControl, StoredBatch } from './records/store.ts';

export interface BatchNotice {
  text: string;
  /** `noticeLine` uses this to choose between the notice and the batch's state. */
  kind: 'plain' | 'answer' | 'error';
}

const SCOPE_CHANGED = '项目或账号已切换，请重新打开批量挂机';
const REPLACED = '批次已在另一页面更换，现已显示最新批次';
const PAGE_LOOK_MS = 50;

export class BatchSession extends Store {
  busy = false;
  notice: BatchNotice = { text: '', kind: 'plain' };
  /** The video models as they were last read. */
  catalog: VideoServiceModel[] = [];
  readonly plans = new PlanCache<PageAsset>();
  /** Whether the batch may stay on in this page after another has replaced it, because the backup model may still be needed. */
  mayFinish: (batch: BatchRecord) => boolean = () => false;
  /** Called when another batch has replaced this one in this page. */
  onReplaced: (batch: BatchRecord) => void = () => {};
  private stored: StoredBatch | undefined;
  private revision = 0;
  private warming: object | undefined;
  /** Ids of tasks that this page doesn't know and that it has already looked for on the disk. */
  private readonly sought = new Set<string>();

  get batch(): BatchRecord | undefined {
    return this.stored?.batch;
  }

  /** The batch, or undefined if another account is signed in or another project is open. */
  get current(): BatchRecord | undefined {
    const { batch } = this;
    return batch?.owner === signedInName() && batch.projectId === currentGenerationProjectId() ? batch : undefined;
  }

  // ---- Drawing

  say(text: string, kind: BatchNotice['kind'] = 'plain'): void {
    this.notice = { text, kind };
    this.changed();
  }

  fail(error: unknown): void {
    this.say(messageOf(error, '操作未完成，请重试'), 'error');
  }

  // ---- One operation at a time

  /** Ends the operations under way: each drops its result after its next wait. */
  interrupt(): void {
    this.revision++;
  }

  /** Returns a check for an operation that starts now. Call it after each wait to see whether the operation is still wanted. */
  watch(): () => boolean {
    const { revision } = this;
    return () => this.revision === revision && this.current !== undefined;
  }

  async whileBusy<T>(work: () => Promise<T>): Promise<T> {
    this.busy = true;
    this.changed();
    try {
      return await work();
    } finally {
      this.busy = false;
      this.changed();
    }
  }

  /** Runs a long action of the user. Does nothing while another one runs. A failure is shown as the notice. */
  async act(work: (batch: BatchRecord, isWanted: () => boolean) => Promise<void>): Promise<void> {
    const batch = this.current;
    if (this.busy || !batch) return;
    this.interrupt();
    await this.whileBusy(() => work(batch, this.watch())).catch(error => this.fail(error));
  }

  /** Changes the batch and saves it immediately. */
  edit(change: (batch: BatchRecord) => void): void {
    const batch = this.current;
    try {
      if (this.busy || !batch) return;
      change(batch);
      this.save();
    } catch (error) {
      this.fail(error);
    } finally {
      this.changed();
    }
  }

  // ---- The record

  /** Reads the stored batch of the account and project that `fresh` names. */
  load(fresh: BatchRecord): void {
    this.stored = new StoredBatch(fresh);
    this.showAnother();
  }

  /** Stores another batch in place of the shown one, and shows it. */
  replace(next: BatchRecord): void {
    const stored = this.requireStored();
    const { batch } = stored;
    // Switch the old batch off, unless only the backup model may still have work for it. Otherwise another page could continue to
    // run it, or its shots could be sent when a busy cloud recovers, and the user would pay for both batches.
    if (next.id !== batch.id && this.controls(batch).running && !this.mayFinish(batch))
      changeControl(batch.owner, batch.id, { running: false });
    stored.replace(next);
    if (next.id !== batch.id) this.onReplaced(batch);
    this.showAnother();
  }

  private showAnother(): void {
    this.interrupt();
    this.updateLibrary();
    void this.warmPlans();
  }

  private requireStored(): StoredBatch {
    if (!this.stored || !this.current) throw new Failure(SCOPE_CHANGED);
    return this.stored;
  }

  private superseded(): never {
    this.showAnother();
    throw new Failure(REPLACED);
  }

  save(): void {
    if (!this.requireStored().save()) this.superseded();
  }

  /** Like `save`, but returns false instead of throwing. */
  saveQuietly(): boolean {
    try {
      this.save();
      return true;
    } catch {
      return false;
    }
  }

  /**
   * Links the shots to the tasks that were made for them, here or in another page. Call it directly before deciding whether to
   * submit a shot. Otherwise the user could pay for the shot twice.
   */
  sync(): void {
    const stored = this.requireStored();
    if (!stored.sync()) this.superseded();
    const { shots } = stored.batch;
    const attempts = this.attempts(stored.batch);
    // Before the task list has been read, every task would look deleted.
    const isListRead = taskList.taskStorageReadyKey !== '';
    if ([attempts.reunite(shots), isListRead && attempts.free(shots)].includes(true)) this.save();
  }

  /** Like `sync`, but if another page has replaced the batch, this shows the new one instead of throwing. */
  newest(): BatchRecord {
    const stored = this.requireStored();
    if (!stored.sync()) {
      this.showAnother();
      // The last notice was about the other batch.
      this.say(REPLACED);
    }
    this.sync();
    return stored.batch;
  }

  controls(batch: BatchRecord): BatchControl {
    return readControl(batch.owner, batch.id);
  }

  attempts(batch: BatchRecord): BatchAttempts<Attempt> {
    return attemptsOf(batch, this.controls(batch));
  }

  // ---- What the page knows

  /** Waits for the account's task list. Without it a submitted shot could look new, and be paid for again. */
  async loadTasks(batch: BatchRecord): Promise<void> {
    if (!(await ensureStoredTaskIndex())) throw new Failure('任务记录尚未读取完成，请点击同步记录重试，原记录保留');
    if (this.current !== batch) return;
    await readShotsOfOtherPages();
    if (this.current === batch) this.sync();
  }

  /**
   * Looks on the disk for tasks that another page has made for the shots. The cloud doesn't know these tasks before they are
   * sent. Each task is looked for once, and again each time this page comes back into view.
   */
  async seekTasks(isShown: boolean): Promise<void> {
    if (!isShown) this.sought.clear();
    const batch = this.current;
    if (!isShown || !batch || !taskList.taskStorageReadyKey) return;
    const attempts = this.attempts(batch);
    const unknown = batch.shots.flatMap(({ taskId = '' }) => (taskId && !attempts.knows(taskId) ? [taskId] : []));
    if (unknown.every(id => this.sought.has(id))) return;
    for (const id of unknown) this.sought.add(id);
    await readShotsOfOtherPages().catch(() => undefined);
    this.changed();
  }

  /** Throws if the library can't be read. If it counted as empty, shots would be paid for without their references. */
  async reloadAssets(isWanted: () => boolean): Promise<void> {
    // A page that is still starting empties its asset list once more when it enters the project. Wait for that.
    while (isWanted() && !projectEditor.projectEditorInitialized) await pause(PAGE_LOOK_MS);
    await loadAssets();
    if (!isWanted()) return;
    if (assetListState() === 'failed') throw new Failure('资产库读取失败');
    this.updateLibrary();
  }

  updateLibrary(): void {
    const { batch } = this;
    const library = assetLibrary.assets.filter(asset => asset.projectId === batch?.projectId);
    if (this.plans.use(library, batch?.voiceRoles ?? {})) void this.warmPlans();
  }

  /** Plans all unsubmitted shots ahead. A later call replaces an earlier one that is still running. */
  async warmPlans(): Promise<void> {
    const mine = {};
    this.warming = mine;
    const shots = this.batch?.shots.filter(shot => !shot.taskId) ?? [];
    await this.plans.warm(shots, () => this.warming === mine && this.current !== undefined);
    this.changed();
  }
}
