// Loads and saves the draft that is shown. It saves only if the stored text is still the one that this window last read or wrote.
// If another window has changed the text, this window stops saving.
import type { AssetKind } from '../../../rules/asset-kinds.ts';
import { Failure, messageOf } from '../../../rules/failure.ts';
import { notice } from '../../../rules/notice.ts';
import { storedKeys } from '../../../rules/stored-keys.ts';
import type { DaveduImageComposer } from '../../kit/contracts/image.ts';
import { withUserMessage } from '../../kit/request.ts';
import { stored } from '../../kit/stored.ts';
import { freshDraft, parseDraft, type ScriptAssetDraft } from './draft.ts';

const FIRST_STATUS = '上传后，点击按钮开始推理。';

/** Tells an action whether the draft in which it began is still open. */
export interface Ticket {
  /** Returns false after that draft was closed, even if the user has opened it again since. */
  current(): boolean;
  /** Throws if the action must not continue. */
  guard(): void;
  /** Aborted when the draft is left. */
  signal: AbortSignal;
}

export class Workspace {
  /** The draft's key; empty without a project. */
  scope = '';
  draft: ScriptAssetDraft = freshDraft();
  /** What this window last read or wrote under the key. */
  lastKnown = '';
  conflict = false;
  /** True while a file is being read, or the user is asked whether to clear the draft. */
  editingBlocked = false;
  /** True while assets are being extracted from the script. */
  busy = false;
  stopAsked = false;
  filter: AssetKind | 'all' = 'all';
  page = 1;
  status = { text: FIRST_STATUS, isError: false };
  private visit = new AbortController();

  constructor(
    readonly composer: Pick<DaveduImageComposer, 'context' | 'useAssets'>,
    readonly redraw: () => void,
  ) {}

  get locked(): boolean {
    return this.busy || this.editingBlocked || !this.scope || this.conflict;
  }

  /** The script that the page's address names; empty for the project's main draft. */
  get scriptId(): string {
    return new URLSearchParams(location.search).get('script') ?? '';
  }

  private draftKey(): string {
    const { owner, projectId } = this.composer.context();
    if (!owner || !projectId) return '';
    return this.scriptId ? storedKeys.imageScriptText(owner, projectId, this.scriptId) : storedKeys.imageScript(owner, projectId);
  }

  say(text: string, isError = false): void {
    this.status = { text: notice.text(text), isError };
    this.redraw();
  }

  // ---- The scope

  /** Shows the draft that belongs to the current account, project and address. */
  followScope(): void {
    const key = this.draftKey();
    if (key === this.scope && key) return;
    this.leave();
    if (!key) {
      this.say('请先在首页选择或创建创作项目。');
      return;
    }
    this.scope = key;
    this.lastKnown = stored(key).get();
    const stopListening = stored(key).onChange(text => {
      if ((text ?? '') === this.lastKnown) return;
      this.enterConflict();
      this.say('另一页面已修改提取草稿，请刷新后继续。', true);
    });
    this.visit.signal.addEventListener('abort', stopListening);
    try {
      this.draft = parseDraft(this.lastKnown);
      const error = this.draft.work?.error;
      this.say(error || FIRST_STATUS, Boolean(error));
    } catch {
      // Saving is blocked, so that the user can still export the unreadable text.
      this.enterConflict();
      this.say('本地草稿无法读取，请先导出备份。', true);
    }
  }

  leave(): void {
    this.visit.abort();
    this.visit = new AbortController();
    this.stopAsked = true;
    this.scope = '';
    this.lastKnown = '';
    this.conflict = false;
    this.draft = freshDraft();
    this.show('all');
  }

  show(filter: Workspace['filter'], page = 1): void {
    this.filter = filter;
    this.page = page;
    this.redraw();
  }

  private enterConflict(): void {
    this.conflict = true;
    this.stopAsked = true;
  }

  ticket(): Ticket {
    const { scope } = this;
    const { signal } = this.visit;
    const guard = () => {
      if (!scope || scope !== this.scope || scope !== this.draftKey()) throw new Failure('请先选择创作项目，或返回原项目继续');
      if (signal.aborted) throw new Failure('项目已切换，请继续原任务查询结果');
      if (this.conflict) throw new Failure('另一页面已修改草稿，请刷新后继续');
    };
    return { current: () => !signal.aborted, guard, signal };
  }

  /** Runs an action and shows its error, unless the draft has been closed by then. */
  async attempt(action: (ticket: Ticket) => unknown): Promise<void> {
    const ticket = this.ticket();
    try {
      await action(ticket);
    } catch (error) {
      if (ticket.current()) this.say(messageOf(withUserMessage(error)), true);
    }
    this.redraw();
  }

  // ---- Saving

  save(): void {
    this.ticket().guard();
    const place = stored(this.scope);
    if (place.get() !== this.lastKnown) {
      this.enterConflict();
      throw new Failure('另一页面已修改草稿，已停止后续操作，请刷新后继续');
    }
    const text = JSON.stringify(this.draft);
    if (text !== this.lastKnown && !place.set(text)) throw new Failure('本机草稿空间不足，修改尚未保存');
    this.lastKnown = text;
    this.redraw();
  }

  /** Shows and saves another draft. If it can't be saved, the previous draft stays. */
  replace(draft: ScriptAssetDraft): void {
    const before = this.draft;
    this.draft = draft;
    try {
      this.save();
    } catch (error) {
      this.draft = before;
      throw error;
    }
  }

  /** Applies what the user has typed or ticked. The change stays on the screen even if it can't be saved. */
  async edit(change: (draft: ScriptAssetDraft) => unknown): Promise<void> {
    if (this.busy || this.editingBlocked) return;
    await this.attempt(({ guard }) => {
      guard();
      change(this.draft);
      this.save();
    });
  }
}
