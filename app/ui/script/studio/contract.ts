// How the page, the studio and the studio's plug-ins use each other.
//
// The screen is one Preact tree drawn from the draft. No code updates a control directly: after a change, call `render`, and
// every component reads its values from the studio again.
import type { ComponentChildren, ComponentType } from 'preact';
import type { RequestProgress, SendRequest } from '../../kit/durable-request.ts';
import type {
  AssetKind,
  ManualSplitSnapshot,
  NovelScriptDraft,
  StudioAsset,
  StudioEpisode,
  StudioRunPlan,
} from '../core/types.ts';

export type { RequestProgress };
export type StudioStep = 'style' | 'script' | 'shots' | 'assets' | 'batch';
export type AssetFilter = 'all' | AssetKind;
export type IntakeMode = 'ai' | 'manual';
export type TaskScope = 'adaptation' | 'episodes' | 'shots' | 'batch' | 'assets' | `assets:${AssetKind}`;

/** What the page gives the studio. */
export interface StudioHost {
  readonly projectId: string;
  owner(): string;
  /** Undefined until the draft is loaded. Clearing or restoring it replaces this object, so compare the objects after a wait. */
  draft(): NovelScriptDraft | undefined;
  /** False after the session has ended, and while the page is being hidden. */
  active(): boolean;
  locked(): boolean;
  /** Throws if the draft must not be changed now: the account or project has changed, or another window has saved the draft. */
  guard(): void;
  /** Calls `guard`, makes the change, starts a save and redraws. Shows errors as status. Does nothing while the page is busy. */
  edit(change: () => void): void;
  /** `edit` for a keystroke: keystrokes that follow one another are saved together. */
  type(change: () => void): void;
  /** With `archiveCurrent`, the same write makes a restore point of what was stored before. */
  save(options?: { archiveCurrent?: boolean }): Promise<void>;
  /** Settles when every started save is written. */
  flush(): Promise<void>;
  /** Redraws the whole page, calling the studio's `beforeRender` first. Several calls in a row may cause one redraw. */
  render(): void;
  /** Reloads the model list for the studio's `task` and `purpose`. */
  models(): Promise<void>;
  /** Unless `syncProduction` is false, the page also hands the text to the studio's `showStatus`. */
  status(text: string, error?: boolean, syncProduction?: boolean): void;
  /** Removes a status text if it is still shown. */
  retract(text: string): void;
  download(name: string, content: string): void;
  request: SendRequest;
  busy(value: boolean): void;
  /** Checks the service for a paid action and gives the id of the model to use. */
  preflight(action: 'extract' | 'split' | 'analyze' | 'adapt', input: PreflightInput): Promise<string>;
}

export interface PreflightInput {
  extractionConfigVersion?: number;
  designVersion?: number;
  instructions?: string;
}

/** What an activity box shows. */
export interface Activity {
  active: boolean;
  state: 'idle' | 'running' | 'stopped' | 'finished' | 'error';
  label: string;
  badge: string;
  text: string;
  error: boolean;
}

/** One run of long work. A scope has at most one active task. */
export interface StudioTask extends Activity {
  readonly scope: TaskScope;
  /** True after the user, a conflict or the closing of the page has asked the task to stop. */
  stop: boolean;
  /** True after one parallel worker has failed. The others must end too. */
  halt: boolean;
  /** Aborted by a stop and by a halt. Every request of the task takes its signal. */
  readonly aborter: AbortController;
  plan?: StudioRunPlan;
  assetKind?: AssetKind;
  /** Sets the text and redraws. If `badge` changes too, set it first. */
  message(text: string, error?: boolean): void;
  progress(label: string, done: number, total: number): void;
}

/** Where the user is. Nothing of it is saved in the draft. */
export interface StudioView {
  step: StudioStep;
  /** True while no art style is chosen. The user can't open any other step then. */
  stylePending: boolean;
  filter: AssetFilter;
  assetScope: 'current' | 'all';
  /** True while the AI storyboard settings are shown. */
  aiOpen: boolean;
}

export interface WorkbenchState extends StudioView {
  draft: NovelScriptDraft | undefined;
  activeAssetKinds: AssetKind[];
  blocked: boolean;
  readyForAi: boolean;
  hasShotRequest: boolean;
}

/**
 * Given to every plug-in: the host, the studio's state, and its operations. A plug-in's factory may only store it, because the
 * operations don't work until the studio is built. Operations without a return value show their own failures.
 */
export interface StudioContext extends StudioHost {
  readonly view: Readonly<StudioView>;
  /** The open draft. The `assets` of its episodes are taken from the project's shared list. */
  draft(): NovelScriptDraft | undefined;
  episode(): StudioEpisode | undefined;
  /** True when nothing can be edited: `blocked` is true, or a task is changing what this step shows. */
  locked(): boolean;
  /** True while the page is locked, or an operation on an episode is being saved. */
  blocked(): boolean;
  /** True while an operation on an episode is being saved. */
  processing(): boolean;
  /** True while any task is active. The page then disables its own text fields, import, clear and model controls. */
  hasWork(): boolean;
  closed(): boolean;
  adaptationMode(): boolean;
  state(): WorkbenchState;
  /** Shows a text in the activity box and in the page's status line. */
  message(text: string, error?: boolean): void;
  /** Runs a handler and shows its failure through `message`. */
  attempt(work: () => unknown): void;

  /** Runs work as the task of a scope. Gives the finished task, or nothing when the start was refused. */
  start(work: (task: StudioTask) => Promise<void>, scope: TaskScope): Promise<StudioTask | undefined>;
  /** The latest task of a scope, running or ended. */
  taskOf(scope: TaskScope): StudioTask | undefined;
  stopAdaptation(): void;
  /** Announces an applied and saved adaptation. */
  completeAdaptation(episode: StudioEpisode): void;

  switchStep(step: StudioStep): void;
  selectEpisode(index: number): void;
  selectCategory(kind: AssetFilter): void;
  /** `value` is "all" or the id of an episode. */
  selectAssetScope(value: string): void;
  addEpisode(): void;
  deleteEpisode(episode: StudioEpisode | undefined): void;
  /** Goes to the episode's source in the intake dialog. */
  openEpisode(episode: StudioEpisode): void;
  showScreenplay(episode: StudioEpisode): void;
  openAiSource(options?: { keepSettings?: boolean }): void;
  /** Opens "AI 制作分镜". */
  openAi(): void;
  prepareAi(): void;
  /** "手动切分镜": checks the episode, then has the workbench open its manual tab. */
  openManual(): void;
  /** Called when the user has closed the intake dialog. */
  exitImport(): void;
  applyManual(snapshot: ManualSplitSnapshot): Promise<void>;

  /** Makes the `<select>` fields of another document (the embedded image page) open the studio's option dialog. */
  observeOptions(document: Document): void;
  /** The other plug-ins. Don't read it inside a factory. */
  readonly plugins: StudioPlugins;
}

export interface Plugin {
  unsaved(): boolean;
  close(): void;
}

/** Everything about characters, scenes, props and the art style. */
export interface AssetPanels extends Plugin {
  /** Called before every redraw: loads the style catalog, checks the library on the assets step, and the like. Must be fast. */
  update(): void;
  style: {
    name(): string;
    templateName(purpose: string): string;
    refresh(): void;
  };
  /** The style step. `ratio` is the studio's ratio field, for its header. */
  StylePanel: ComponentType<{ ratio: ComponentChildren; welcome?: ComponentChildren }>;
  /** The content of the fold "提取设置". `modelChoice` is the page's model field. */
  ExtractionSettings: ComponentType<{ modelChoice: ComponentChildren }>;
  /** Returns true if the kind is now selected, and false if that was refused. */
  selectKind(kind: AssetKind): Promise<boolean>;
  /** The media bar, the progress lines, and the row with `filters`, which are the studio's category buttons. */
  Tools: ComponentType<{ filters: ComponentChildren }>;
  /** `appearances` is the line "出场：…", given in the view of the whole project only. */
  AssetCard: ComponentType<{ asset: StudioAsset; appearances?: string }>;
  /** An asset's small picture, or an empty frame. */
  AssetPicture: ComponentType<{ asset: StudioAsset }>;
  /** Returns true if the review dialog has opened. */
  openReview(episode: StudioEpisode, kind?: AssetKind): boolean;
  openAsset(asset: StudioAsset): void;
  openLibrary(): void;
  /** The picker "选择分镜提示词". It shows what `apply` throws. */
  openShotSkills(
    current: { text: string; selected?: { id: string; name: string } },
    apply: (text: string, selected: { id: string; name: string } | undefined) => Promise<void>,
  ): void;
  closeShotSkills(): void;
}

interface AdaptationPanel extends Plugin {
  recover(episode: StudioEpisode): Promise<void>;
  resumePending(): Promise<void>;
}

export interface Workbench {
  /** The open tab of the intake dialog; null while it is closed. */
  intakeMode(): IntakeMode | null;
  open(mode: IntakeMode): void;
  /** Closes the intake dialog without asking the user. Typed text stays. */
  closeIntake(): void;
  /** Closes the intake dialog for the user, and asks first if typed text would be lost. */
  leaveIntake(): void;
  /** Asks the user before text typed on the manual tab is replaced. Returns false if the user wants to keep the text. */
  releaseTypedText(): Promise<boolean>;
  revealScreenplay(): void;
  /** Opens the dialog "提取资产 · 选择剧集". */
  openExtraction(): void;
  importBatch(payload: object): Promise<void>;
  prepareRestart(options: { discardUnsaved?: boolean }): Promise<void>;
  close(): void;
}

export interface StudioPlugins {
  assets: AssetPanels;
  adaptation: AdaptationPanel;
  manual: Plugin & {
    /** Switches to the selected episode, but keeps text that the user has typed. */
    open(): void;
    /** Returns true if the user has changed the text and the change isn't saved. */
    edited(): boolean;
    discard(): void;
  };
  template: Plugin & { open(): void };
  /** The button "修复片段拆分". Draws nothing while there is nothing to repair. */
  repair: { Button: ComponentType };
  workbench: Workbench;
}

/** What the page calls. `createScriptStudio` returns an object with these members and those of `StudioContext`. */
export interface StudioController {
  /** Called before a redraw: restores or remembers the view, and updates the asset panels. Draws nothing itself. */
  beforeRender(): void;
  /** Shows the page's status text in the studio's activity box. */
  showStatus(text: string, error: boolean): void;
  /** What the studio's activity box shows now. */
  activity(): Activity;
  receiveTransfer(): void;
  resumePending(): Promise<void>;
  recoverEpisode(episode: StudioEpisode): Promise<unknown>;
  recoverAdaptation(episode: StudioEpisode): Promise<void>;
  prepareRestart(options: { discardUnsaved?: boolean }): Promise<void>;
  requiresModel(): boolean;
  step(): StudioStep;
  task(): 'adapt' | 'extract' | 'split' | undefined;
  purpose(): 'assets' | 'storyboard' | 'reasoning';
  running(): boolean;
  stop(): void;
  /** Closes the studio and every plug-in. */
  close(): void;
  /** Returns true if the studio or a plug-in has unsaved input. */
  unsaved(): boolean;
}
