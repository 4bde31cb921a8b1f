// Holds the open draft. The whole page reads and saves the draft through this object. After a wait, call `guard` again: it throws
// if the account or the project has changed, or if another window has changed the draft.
import { Failure, messageOf } from '../../../rules/failure.ts';
import { checkProject } from '../../kit/assets/project-exchange.tsx';
import { downloadSkillText } from '../../kit/media/save-text.ts';
import { failureText } from '../../kit/request.ts';
import type { NovelScriptDraft, StudioEpisode } from '../core/types.ts';
import type { NovelDocument, SaveOptions } from '../draft/document.ts';
import { bindDraft } from '../draft/draft.ts';

export const SAVING = '正在保存…';
export const SAVED = '项目已自动保存';
export const SAVE_FAILED = '项目保存失败';

/** A save writes the whole draft to the disk, so typing is saved at its next pause, or after a second. */
const TYPING_PAUSE_MS = 250;
const TYPING_LONGEST_MS = 1000;

interface PageListeners {
  draw(): void;
  /** A status text that the studio shows too. */
  status(text: string, error: boolean): void;
  saved(): void;
}

export class ScriptPage {
  owner = '';
  projectName = '';
  doc: NovelDocument | undefined;
  draft: NovelScriptDraft | undefined;
  load: { state: 'loading' | 'ready' } | { state: 'error'; message: string } = { state: 'loading' };
  /** True once the session has ended, or the page is closing. */
  dead = false;
  /** True when another window has changed the draft. The page must then be reloaded. */
  conflict = false;
  busy = false;
  modelChanging = false;
  statusLine = { text: '正在读取项目…', error: false };
  saveIndicator = '';

  private drawQueued = false;
  private replacing = false;
  /** Keystrokes that aren't saved yet. Without `episode`, they changed other parts of the draft. */
  private typing: { episode?: StudioEpisode; timer: number; since: number } | null = null;

  constructor(
    readonly projectId: string,
    private readonly listeners: PageListeners,
  ) {}

  /** Returns true if nothing can be saved until the page is reloaded. */
  stopped = (): boolean => this.conflict || Boolean(this.doc?.error);
  locked = (): boolean => !this.doc || this.dead || this.busy || this.modelChanging || this.stopped();
  /** Returns true if the user has typed since the last save began. */
  isTyping = (): boolean => this.typing !== null;
  saving = (): boolean => Boolean(this.typing || this.doc?.pending);

  /** Several calls in a row cause one redraw. */
  render = (): void => {
    if (this.drawQueued) return;
    this.drawQueued = true;
    queueMicrotask(() => {
      this.drawQueued = false;
      this.listeners.draw();
    });
  };

  status = (text: string, error = false, syncProduction = true): void => {
    this.statusLine = { text, error };
    if (syncProduction) this.listeners.status(text, error);
    this.render();
  };

  retract = (text: string): void => {
    if (this.statusLine.text === text) this.statusLine = { text: '', error: false };
  };

  report = (error: unknown): void => this.status(failureText(error), true);

  /** Throws if the draft must not be changed or saved now. */
  guard = (): { doc: NovelDocument; draft: NovelScriptDraft } => {
    const { doc, draft } = this;
    if (doc?.error) throw doc.error;
    if (this.conflict) throw new Failure('另一窗口已更新此草稿，请刷新后继续。');
    if (this.dead || !doc || !draft) throw new Failure('请先登录并选择创作项目');
    checkProject(this.owner, this.projectId);
    return { doc, draft };
  };

  /** Runs a handler and shows its failure. */
  attempt = async (work: () => unknown): Promise<void> => {
    try {
      await work();
    } catch (error) {
      this.report(error);
    }
  };

  setBusy = (value: boolean): void => {
    this.busy = value;
    this.render();
  };

  /** Locks the page while the work runs. Does nothing while other such work runs. */
  async exclusive(work: () => Promise<void>): Promise<void> {
    if (this.busy) return;
    this.setBusy(true);
    await this.attempt(work);
    this.setBusy(false);
  }

  /** Changes the draft and saves it. The `catch` may be empty, because `follow` has already shown why a save failed. */
  edit = (change: (draft: NovelScriptDraft) => void): void => this.change(change, () => void this.startSave().catch(() => {}));

  /** Like `edit`, but saves when the user pauses. Give the episode if only its title or text changes: that is faster to save. */
  type = (change: (draft: NovelScriptDraft) => void, episode?: StudioEpisode): void =>
    this.change(change, () => {
      if (this.typing && this.typing.episode !== episode) this.saveTyping();
      const since = this.typing?.since ?? performance.now();
      const wait = Math.min(TYPING_PAUSE_MS, since + TYPING_LONGEST_MS - performance.now());
      clearTimeout(this.typing?.timer);
      this.typing = { episode, since, timer: window.setTimeout(this.saveTyping, wait) };
      this.saveIndicator = SAVING;
    });

  private change(change: (draft: NovelScriptDraft) => void, startSave: () => void): void {
    try {
      const { draft } = this.guard();
      if (this.busy) return;
      change(draft);
      startSave();
    } catch (error) {
      this.report(error);
    } finally {
      this.render();
    }
  }

  /** Doesn't call `guard`: the keystrokes were checked as they came, and must be saved even while the session is ending. */
  saveTyping = (): void => {
    const { typing, doc, draft } = this;
    if (!typing || !doc || !draft) return;
    this.endTyping();
    try {
      const { episode } = typing;
      this.follow(episode ? doc.saveTyped(draft, episode) : doc.save(bindDraft(draft))).catch(() => {});
    } catch (error) {
      this.report(error);
    }
  };

  private endTyping(): void {
    clearTimeout(this.typing?.timer);
    this.typing = null;
  }

  save = async (options?: SaveOptions): Promise<void> => this.startSave(options);

  private startSave(options?: SaveOptions): Promise<void> {
    const { doc, draft } = this.guard();
    // While `replace` stores another draft, the old one must not be saved: it would overwrite the new draft.
    if (this.replacing) throw new Failure('当前项目已变化，请重新选择');
    return this.follow(doc.save(bindDraft(draft), options));
  }

  /** Stores another draft, then opens it in place of the current one. `keep` becomes a restore point. */
  async replace(next: NovelScriptDraft, keep?: NovelScriptDraft): Promise<void> {
    this.replacing = true;
    try {
      await this.follow(this.guard().doc.save(bindDraft(next), { archiveCurrent: Boolean(keep), archiveValue: keep }));
    } finally {
      this.replacing = false;
    }
    this.guard();
    this.draft = next;
    this.render();
  }

  flush = async (): Promise<void> => {
    this.saveTyping();
    await this.doc?.flush();
  };

  /** Shows the state of a save. Every save includes the text typed so far, so no timer has to save this text later. */
  private async follow(save: Promise<void>): Promise<void> {
    this.endTyping();
    this.saveIndicator = SAVING;
    this.render();
    try {
      await save;
      this.saveIndicator = this.saving() ? SAVING : SAVED;
      this.listeners.saved();
    } catch (error) {
      this.saveIndicator = SAVE_FAILED;
      this.status(`${messageOf(error)}；请保留此窗口，复制或下载尚未保存的内容。`, true);
      throw error;
    } finally {
      this.render();
    }
  }

  download = (name: string, content: string): void =>
    void this.attempt(() => {
      this.guard();
      downloadSkillText({ name, content });
      this.status('已发起下载，完成情况以下载提示为准。');
    });
}
