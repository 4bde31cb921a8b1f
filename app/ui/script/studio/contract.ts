// How the page, the studio and the studio's plug-ins use each other.
//
// The screen is drawn from the draft. After a change, call `render`: the components then read their values again.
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
  /** Undefined until loaded. Clearing or restoring the draft gives a new object, so compare the objects after an `await`. */
  draft(): NovelScriptDraft | undefined;
  /** False once the session has ended or the page is closing. */
  active(): boolean;
  locked(): boolean;
  /** Throws if the draft must not be changed now, for example because another window has saved it. */
  guard(): void;
  /** Changes the draft and saves it. Errors appear in the status line. While the page is busy, the change isn't made. */
  edit(change: () => void): void;
  /** Like `edit`, but for typing: several keystrokes are saved together. */
  type(change: () => void): void;
  /** With `archiveCurrent`, the draft as it was last saved becomes a restore point. */
  save(options?: { archiveCurrent?: boolean }): Promise<void>;
  /** Saves typed text, and waits until all saves are done. */
  flush(): Promise<void>;
  /** Redraws the page soon. Several calls in a row cause one redraw. */
  render(): void;
  /** Reloads the list of models if the current step needs a model. */
  models(): Promise<void>;
  /** Unless `syncProduction` is false, the page also hands the text to the studio's `showStatus`. */
  status(text: string, error?: boolean, syncProduction?: boolean): void;
  /** Removes a status text if it is still shown. */
  retract(text: string): void;
  download(name: string, content: string): void;
  request: SendRequest;
  busy(value: boolean): void;
  /** Call this before a paid request. Throws if the service isn't ready; returns the id of the model to use. */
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
  /** True once the task has been asked to stop. */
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

/** Where the user is in the studio. The draft doesn't contain this. */
export interface StudioView {
  step: StudioStep;
  /** True while the user has to choose an art style first. Other steps can't be opened then. */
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
 * What a plug-in can use: the host, the studio's state, and its operations. Don't call the operations in a plug-in's factory,
 * because the studio isn't built yet. Operations such as `openAi` show their own failures.
 */
export interface StudioContext extends StudioHost {
  readonly view: Readonly<StudioView>;
  /** The open draft. The `assets` of its episodes are taken from the project's shared list. */
  draft(): NovelScriptDraft | undefined;
  episode(): StudioEpisode | undefined;
  /** True while the current step can't be edited. */
  locked(): boolean;
  /** True while the page is locked, or an operation on an episode is being saved. */
  blocked(): boolean;
  /** True while an operation on an episode is being saved. */
  processing(): boolean;
  /** True while any task is active. */
  hasWork(): boolean;
  closed(): boolean;
  adaptationMode(): boolean;
  state(): WorkbenchState;
  /** Shows a text in the activity box and in the page's status line. */
  message(text: string, error?: boolean): void;
  /** Runs a handler and shows its failure through `message`. */
  attempt(work: () => unknown): void;

  /** Runs the work as this scope's task. Returns the ended task, or undefined if the task couldn't start. */
  start(work: (task: StudioTask) => Promise<void>, scope: TaskScope): Promise<StudioTask | undefined>;
  /** The latest task of a scope, running or ended. */
  taskOf(scope: TaskScope): StudioTask | undefined;
  stopAdaptation(): void;
  /** Call this when an adaptation has been applied and saved. Shows the screenplay, or a notice that leads to it. */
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
  /** Shows the settings for an AI storyboard in the intake dialog, as the button "AI 制作分镜" does. */
  openAi(): void;
  prepareAi(): void;
  /** "手动切分镜": checks the episode, then has the workbench open its manual tab. */
  openManual(): void;
  /** Called after the intake dialog has closed. Leaves the step that needs it, because the next redraw would open it again. */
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

/** The panels for characters, scenes, props and the art style. */
export interface AssetPanels extends Plugin {
  /** Called before a redraw, so it must be fast. */
  update(): void;
  style: {
    name(): string;
    templateName(purpose: string): string;
    refresh(): void;
  };
  /** The style step. `ratio` is the field for the picture ratio, shown in the step's header. */
  StylePanel: ComponentType<{ ratio: ComponentChildren; welcome?: ComponentChildren }>;
  /** The content of the section "提取设置". `modelChoice` is the page's model field. */
  ExtractionSettings: ComponentType<{ modelChoice: ComponentChildren }>;
  /** Returns true if the kind is now selected, and false if that was refused. */
  selectKind(kind: AssetKind): Promise<boolean>;
  /** The tools above the assets. `filters` are the studio's category buttons. */
  Tools: ComponentType<{ filters: ComponentChildren }>;
  /** `appearances` is the line "出场：…". Only the view of the whole project shows this line. */
  AssetCard: ComponentType<{ asset: StudioAsset; appearances?: string }>;
  /** An asset's small picture. Without a picture, it shows the end of the asset's name. */
  AssetPicture: ComponentType<{ asset: StudioAsset }>;
  /** Returns true if the review dialog has opened. */
  openReview(episode: StudioEpisode, kind?: AssetKind): boolean;
  openAsset(asset: StudioAsset): void;
  openLibrary(): void;
  /** Opens the picker "选择分镜提示词". If `apply` fails, the picker shows the error. */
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
  /** The open tab of the intake dialog, where a text is imported and split. Null while the dialog is closed. */
  intakeMode(): IntakeMode | null;
  open(mode: IntakeMode): void;
  /** Closes the intake dialog without asking the user. Typed text stays. */
  closeIntake(): void;
  /** Called when the user closes the intake dialog. Asks first if typed text would be lost. */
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
