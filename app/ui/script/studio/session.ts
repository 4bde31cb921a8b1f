// What all features of the studio share: where the user is, which tasks run, what is locked, and what the activity box says.
import { Failure } from '../../../rules/failure.ts';
import { failureText } from '../../kit/request.ts';
import { assetBatchFor, extractionKind, extractionLabel, extractionTaskScope } from '../assets/extraction/core.ts';
import { directStoryboard, needsScriptPreparation } from '../core/adaptation.ts';
import { bindSharedAssets } from '../core/catalog.ts';
import { episodePartition } from '../core/episodes.ts';
import { studioSettings } from '../core/settings.ts';
import type { AssetKind, NovelScriptDraft, StudioBatch, StudioEpisode } from '../core/types.ts';
import type { Activity, StudioHost, StudioPlugins, StudioTask, StudioView, TaskScope, WorkbenchState } from './contract.ts';
import { failedJob } from './job-states.ts';

const IDLE: Activity = { active: false, state: 'idle', label: '', badge: '', text: '', error: false };

export const isAssetScope = (scope: TaskScope): boolean => scope.startsWith('assets');
export const assetScopeOf = (kind: AssetKind | undefined): TaskScope => extractionTaskScope(kind) as TaskScope;
export const extractionTitle = (kind: AssetKind | undefined): string => `Davedu创作 · ${extractionLabel(kind)}提取`;

export class StudioSession {
  readonly view: StudioView = { step: 'style', stylePending: true, filter: 'all', assetScope: 'current', aiOpen: false };
  /** The latest task of each scope. */
  readonly tasks = new Map<TaskScope, StudioTask>();
  /** Ids of the episodes whose shot cards are folded. */
  readonly collapsedEpisodes = new Set<string>();
  /** Filled while the studio is built. */
  readonly plugins = {} as StudioPlugins;
  /** True while an operation on an episode is being saved. */
  processing = false;
  closed = false;
  /** While this is true and the style step is open, resuming interrupted work switches to the step of that work. */
  restorePendingView = true;
  allExtraction: { stop: boolean } | undefined;
  lastAssetTask: StudioTask | undefined;

  private box = IDLE;
  private displayedTask: StudioTask | undefined;
  private displayedScope = '';
  /** The last message that wasn't an error. Removed when `displayedScope` changes, for example when the assets are opened. */
  private told = '';

  constructor(readonly host: StudioHost) {}

  draft(): NovelScriptDraft | undefined {
    const draft = this.host.draft();
    if (draft) bindSharedAssets(draft);
    return draft;
  }

  /** Returns the open draft. Throws if there is none, or if it must not be changed now. */
  openDraft(): NovelScriptDraft {
    this.host.guard();
    const draft = this.draft();
    if (!draft) throw new Failure('请先登录并选择创作项目');
    return draft;
  }

  episode(): StudioEpisode | undefined {
    const draft = this.draft();
    return draft?.episodes[draft.selected];
  }

  /** True while the draft that a flow began with is the open one, and still has the episode. */
  holds(draft: NovelScriptDraft, episode?: StudioEpisode): boolean {
    return !this.closed && this.host.draft() === draft && (!episode || draft.episodes.includes(episode));
  }

  hasWork(): boolean {
    return this.allExtraction !== undefined || [...this.tasks.values()].some(task => task.active);
  }

  blocked(): boolean {
    return this.processing || this.host.locked();
  }

  /** On the shots and assets steps, a task locks editing only while the step shows it. Other tasks can run at the same time. */
  locked(): boolean {
    const ownTaskOnly = this.view.step === 'shots' || this.view.step === 'assets';
    return this.blocked() || (ownTaskOnly ? this.currentTask()?.active === true : this.hasWork());
  }

  extractionKind(): AssetKind {
    return extractionKind(this.host.draft()?.studio ?? {});
  }

  selectedAssetBatch(): StudioBatch | undefined {
    return this.view.filter === 'all' ? undefined : assetBatchFor(this.episode(), this.extractionKind());
  }

  taskScope(): TaskScope | 'assets:all' {
    const { step, filter } = this.view;
    if (step !== 'assets') return step === 'batch' ? 'batch' : 'shots';
    if (filter === 'all') return 'assets:all';
    const batch = this.selectedAssetBatch();
    return assetScopeOf(batch && !batch.assetKind ? undefined : this.extractionKind());
  }

  currentTask(): StudioTask | undefined {
    const scope = this.taskScope();
    if (scope !== 'assets:all') return this.tasks.get(scope);
    return [...this.tasks.values()].find(task => task.active && isAssetScope(task.scope)) ?? this.lastAssetTask;
  }

  adaptationMode(): boolean {
    const episode = this.episode();
    return this.view.step === 'script' && (!episode || (episode.inputKind === 'novel' && !directStoryboard(episode)));
  }

  splitsManually(): boolean {
    const draft = this.draft();
    return !draft || studioSettings(draft).splitMethod === 'manual';
  }

  readyForAi(): boolean {
    const episode = this.episode();
    return episodePartition(episode).ready && !needsScriptPreparation(episode);
  }

  state(): WorkbenchState {
    const extracting = [...this.tasks.values()].filter(task => task.active && !task.stop && isAssetScope(task.scope));
    const split = this.tasks.get('shots');
    return {
      ...this.view,
      draft: this.draft(),
      activeAssetKinds: extracting.map(task => task.assetKind ?? 'character'),
      blocked: this.blocked(),
      readyForAi: this.readyForAi(),
      hasShotRequest: this.episode()?.shotBatch?.complete === false || split?.active === true || split?.state === 'error',
    };
  }

  render(): void {
    if (!this.closed) this.host.render();
  }

  /** Edits the draft through the host. Does nothing while the session is locked. */
  change(edit: (draft: NovelScriptDraft) => void): void {
    if (this.locked()) return;
    this.host.edit(() => edit(this.openDraft()));
    this.render();
  }

  /** Runs a flow that saves and must not be disturbed: the whole page is locked until it ends. */
  async process(flow: () => Promise<void>): Promise<void> {
    this.processing = true;
    this.host.busy(true);
    try {
      await flow();
    } finally {
      this.processing = false;
      this.host.busy(false);
      this.render();
    }
  }

  attempt(work: () => unknown): void {
    const run = async () => work();
    run().catch(error => this.message(failureText(error), true));
  }

  message(text: string, error = false): void {
    if (this.closed) return;
    this.settleActivity();
    if (!this.box.active) this.box = error ? { ...this.box, state: 'error', badge: '需要处理' } : IDLE;
    this.showStatus(text, error);
    this.host.status(text, error, false);
    this.told = error ? '' : text;
    this.render();
  }

  /** Shows a text in the activity box, unless the box says why a task has failed and the text is only news. */
  showStatus(text: string, error: boolean): void {
    this.settleActivity();
    if (error || this.box.state !== 'error') this.box = { ...this.box, text, error };
  }

  activity(): Activity {
    return this.box;
  }

  /** Shows a task in the activity box; without one, empties the box. */
  showActivity(task?: StudioTask): void {
    const { active, state, label, badge, text, error } = task ?? IDLE;
    this.box = { active, state, label, badge, text, error };
    if (task) this.displayedTask = task;
  }

  /** Makes the activity box follow the view: another step or category shows its own task, another episode its own failure. */
  settleActivity(): void {
    const extracting = this.view.step === 'assets';
    const scope = extracting ? `${this.taskScope()} ${this.episode()?.id}` : this.taskScope();
    const task = this.currentTask();
    const moved = scope !== this.displayedScope;
    this.displayedScope = scope;
    if (moved && this.told) {
      this.host.retract(this.told);
      this.told = '';
    }
    if (moved && extracting && !task?.active && failedJob(this.selectedAssetBatch())?.failure) {
      // The last task of this kind may have been about another episode.
      this.box = this.storedExtraction();
      this.displayedTask = task;
    } else if (task) {
      if (moved || task !== this.displayedTask || task.active !== this.box.active) this.showActivity(task);
    } else if (moved) {
      this.box = extracting ? this.storedExtraction() : IDLE;
    }
  }

  /** Call this when the draft's record of an earlier run has changed. */
  refreshActivity(): void {
    if (this.view.step === 'assets') this.displayedScope = '';
    this.render();
  }

  /** The activity box for an earlier run, made from its record in the draft. */
  private storedExtraction(): Activity {
    const batch = this.selectedAssetBatch();
    const failure = failedJob(batch)?.failure;
    const label = extractionTitle(this.extractionKind());
    if (failure) return { ...IDLE, label, state: 'error', badge: '需要处理', text: failure.message, error: true };
    const unconfirmed = batch?.assetReview?.confirmed === false;
    return { ...IDLE, label, text: unconfirmed ? '当前类型的提取进度已保留，可继续查询或确认结果。' : '' };
  }
}
