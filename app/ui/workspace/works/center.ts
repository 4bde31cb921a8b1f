// The state and the operations of the works center while it is open. Each opening gets its own object, which belongs to one
// account and ends with the dialog.
import { Failure } from '../../../rules/failure.ts';
import { assetPages } from '../../kit/assets/asset-pages.ts';
import { LibrarySession } from '../../kit/assets/library-session.ts';
import { announceLibraryChange } from '../../kit/assets/library-signal.ts';
import { desktop } from '../../kit/desktop.ts';
import type { SkillLibraryView } from '../../kit/skills/view.tsx';
import {
  canvasNote,
  checkTrash,
  type FailedFile,
  inPortions,
  quoted,
  SAVED_FILES,
  type TrashOutcome,
  trash,
  type TrashCheck,
  unreachableNote,
} from '../../kit/trash.ts';
import { deletedText, type FailureGroup, failureList } from './failures.ts';
import { appendSkill, type Origin } from './insertion.ts';
import { type FileTab, type Filters, projectOptions, rows, type Snapshot, type Work, type WorkType } from './rows.ts';

const POST_MS = 120_000;
/** The number of files in one import request. Closing the dialog also stops the request that is running. */
const IMPORTS_AT_ONCE = 5;
const ACCOUNT_CHANGED = '账号已切换';

/** Kept when the dialog closes, so that the next opening loads only what has changed. */
const savedFiles = assetPages();

/**
 * The dialog side of the center: draw() is called for redraws as long as the session is alive, and
 * close() when the session finds another account.
 */
interface CenterOptions {
  owner: string;
  origin: Origin;
  filters: Filters;
  draw(): void;
  close(): void;
}

/**
 * Works on the library through one LibrarySession. An operation that changes files runs inside
 * session.run and then calls changed(), which reloads the list: refresh() checks the reply, take()
 * stores it, filter() derives the visible rows and draw() shows them.
 */
export class WorksCenter {
  readonly session: LibrarySession;
  /**
   * Replaced as a whole by filter(), which also brings `shown` and `selection` into line. Setting
   * it elsewhere would leave those two outdated.
   */
  filters: Filters;
  /**
   * Null until the first list has been read. take() puts in a new object each time.
   */
  snapshot: Snapshot | null = null;
  /**
   * Derived from `snapshot` and `filters` by filter().
   */
  shown: Work[] = [];
  projects: ReturnType<typeof projectOptions>;
  /**
   * Ids of works. After each filter() it holds only ids that are also in `shown`.
   */
  readonly selection = new Set<string>();
  /** Files that are being moved to the recycle bin. Their players are closed, because a player keeps its file in use. */
  beingTrashed: ReadonlySet<string> = new Set();
  /**
   * The root of the Skill library. It is made once per center, because skillView is also mounted
   * only once and keeps rendering into it.
   */
  readonly skillRoot = Object.assign(document.createElement('div'), { className: 'works-skills' });
  skillView: SkillLibraryView | null = null;
  /**
   * `of` is the status object that was current when the groups were made. Once session.status is
   * another object, the groups no longer count, so nobody has to clear them.
   */
  private failures: { of: object; groups: FailureGroup[] } | null = null;

  /**
   * The project options are first built without a snapshot, so the project filter has something to
   * offer before the files are read.
   */
  constructor(private readonly options: CenterOptions) {
    this.filters = options.filters;
    this.projects = projectOptions(null, this.filters.project);
    this.session = new LibrarySession({
      owner: options.owner,
      postMs: POST_MS,
      endedText: '文件窗口已关闭或账号已切换',
      draw: () => this.draw(),
      otherAccount() {
        options.close();
        return ACCOUNT_CHANGED;
      },
    });
  }

  private draw(): void {
    // A reply can still arrive after the session has ended, and it must not draw any more.
    if (this.session.signal.aborted) return;
    this.options.draw();
    // The Skill library isn't part of what options.draw() renders, so it needs its own call while
    // its type is chosen.
    if (this.filters.type === 'skill') this.skillView?.render();
  }

  /** The failed files that belong to the current message. */
  get failureGroups(): FailureGroup[] {
    // Compares object identity, not text: a new message with the same words still hides the old
    // groups.
    return this.failures?.of === this.session.status ? this.failures.groups : [];
  }

  // ---- What is shown

  /** Also removes hidden works from the selection, so that nobody deletes what they can't see. */
  filter(change: Partial<Filters> = {}): void {
    // Called without a change, this keeps the filters and only derives the rows again, as take()
    // needs after a new snapshot.
    this.filters = { ...this.filters, ...change };
    // Another tab or type starts with an empty selection. Other changes keep what stays visible:
    // with a and b selected and b and c shown afterwards, only b remains selected.
    if (change.tab || change.type) this.selection.clear();
    this.shown = this.snapshot ? rows(this.snapshot, this.filters) : [];
    const ids = new Set(this.shown.map(({ id }) => id));
    for (const id of this.selection) if (!ids.has(id)) this.selection.delete(id);
    this.draw();
  }

  showTab(tab: FileTab): void {
    this.filter({ tab });
    // While an operation runs, the message is its progress and has to stay.
    if (!this.session.busy) this.session.message('');
  }

  async showType(type: WorkType): Promise<void> {
    this.filter({ type });
    // filter() has already drawn the new type, so the user sees the switch before the library has
    // loaded.
    if (type === 'skill') await this.session.run(() => this.showSkills(), '正在打开个人 Skill 库…');
  }

  /**
   * Doesn't check the ids against `shown`. The next filter() drops those that aren't visible.
   */
  select(ids: readonly string[], selected: boolean): void {
    for (const id of ids) {
      if (selected) this.selection.add(id);
      else this.selection.delete(id);
    }
    this.draw();
  }

  /**
   * The projects are derived before filter() is called, because filter() draws and would otherwise
   * show the old options.
   */
  private take(snapshot: Snapshot): void {
    this.snapshot = snapshot;
    this.projects = projectOptions(snapshot, this.filters.project);
    this.filter();
  }

  /**
   * Doesn't call session.run itself, so that it can be one step of a longer operation such as
   * changed() or reload().
   */
  async refresh(): Promise<void> {
    const { session } = this;
    const reply: Partial<Snapshot> = await savedFiles.firstPage(session.owner, false, headers =>
      session.request(SAVED_FILES, { headers }),
    );
    // Missing downloads and projects count as empty, but a missing asset list is an error. It is
    // thrown before anything is stored, so the old list stays in place.
    const { assets, downloads = [], projects = [] } = reply;
    if (!Array.isArray(assets) || !Array.isArray(downloads)) throw new Failure('本地文件列表不完整，请重试');
    // The new object also detaches the failure groups of the previous message. take() draws right
    // afterwards.
    this.session.status = { text: '', error: false };
    // This reply doesn't bring the cloud works, so the ones already found are carried over. Its
    // other fields are kept too, among them confirmReferencedTrash, which confirmTrash() reads.
    this.take({ ...reply, assets, downloads, projects, cloud: this.snapshot?.cloud ?? [] });
  }

  /**
   * The refresh has to come first, because readCloud() leaves out the works that the current
   * snapshot has locally.
   */
  reload(): Promise<void> {
    return this.session.run(async () => {
      await this.refresh();
      if (this.filters.tab === 'cloud') await this.readCloud();
    }, '正在读取文件列表…');
  }

  // ---- Files

  private async changed(message: string): Promise<void> {
    // refresh() empties the status, so the message can only be set after it. If the refresh fails,
    // neither the announcement nor the message follows.
    await this.refresh();
    announceLibraryChange();
    this.session.message(message);
  }

  /**
   * Call this after changed(), whose refresh and message would otherwise replace the failure
   * message and hide its groups.
   */
  private reportFailures(outcome: TrashOutcome, action: 'trash' | 'keep'): void {
    const { session } = this;
    const { summary, groups } = failureList(outcome, action, this.snapshot?.assets ?? []);
    const ids = outcome.failed.map(({ id }) => id);
    // `action` is also the name of the method to call again. Only the failed files are sent: if 2
    // of 10 failed, the retry gets those 2 ids.
    session.retryAction = () => this[action](ids, '正在重试…');
    session.message(summary, true);
    // Reads the status after message() has set it, because failureGroups compares with exactly
    // that object.
    this.failures = { of: session.status, groups };
  }

  keep(chosen: readonly string[], label = '正在加入资产库…'): Promise<void> {
    return this.session.run(async () => {
      if (!chosen.length) throw new Failure('请先选择文件');
      const failed: FailedFile[] = [];
      // The portions are sent one after another. Files refused in a reply are collected and
      // reported at the end, while a request that throws ends the loop, and the remaining portions
      // aren't sent.
      for (const ids of inPortions(chosen)) {
        const reply = await this.session.fileAction<Partial<TrashOutcome>>({ action: 'keep', ids });
        failed.push(...(reply.failed ?? []));
      }
      await this.changed('已加入资产库，文件仍可在“全部文件”中查看。');
      // Replaces the success text that changed() has just set.
      if (failed.length) this.reportFailures({ deleted: [], withoutFile: [], failed }, 'keep');
    }, label);
  }

  /** Returns what the user has agreed to. */
  private async confirmTrash(ids: readonly string[]): Promise<TrashCheck | undefined> {
    if (!ids.length) throw new Failure('请先选择文件');
    // Stops as well when no list has been read yet. The lines below rely on this, because they
    // read the snapshot's assets.
    if (this.snapshot?.confirmReferencedTrash !== true) throw new Failure('请重新打开开发版以启用确认删除功能。');
    // Done before the question, so that the question can name the projects that use the files.
    // trash() later receives the same result.
    const check = await checkTrash(this.session.fileAction, ids);
    const { used, projects, unreachable } = check;
    const usedNote = projects.length
      ? `其中 ${used} 份文件正在被${quoted(projects)}使用。删除后，这些项目可能无法预览或继续使用对应素材。你仍可确认删除。`
      : '';
    const chosen = new Set(ids);
    const files = this.snapshot.assets.filter(({ id }) => chosen.has(id));
    // Without siteConfirm the answer is undefined and counts as a refusal. In the description, +
    // binds tighter than ||, so the standard sentence appears only when both notes are empty.
    const agreed = await window.siteConfirm?.({
      variant: 'danger',
      title: `删除选中的 ${ids.length} 份文件？`,
      description: unreachableNote(check) + usedNote || '删除后将从文件列表移除，本机文件会放入系统回收站。',
      note: `不会删除项目，也不会取消已提交的生成任务。${canvasNote(files)}`,
      confirmText: usedNote || unreachable ? '仍然删除' : '确认删除',
    });
    return agreed ? check : undefined;
  }

  /**
   * First checks and asks, then deletes, reloads the list and reports. Until the user has agreed,
   * no file is touched and no player is closed.
   */
  trash(ids: readonly string[], label = '正在检查所选文件…'): Promise<void> {
    const { session } = this;
    return session.run(async () => {
      const check = await this.confirmTrash(ids);
      if (!check) return session.message('已取消删除。');
      // Has to be set before trash() sends its request, because an open player would keep its file
      // in use.
      this.beingTrashed = new Set(ids);
      session.message('正在移入回收站…');
      try {
        const outcome = await trash(session.fileAction, ids, check);
        // The short text claims that everything is in the recycle bin, so it is used only if each
        // deleted file really had a file on disk.
        await this.changed(outcome.withoutFile.length ? deletedText(outcome) : '已移入系统回收站。');
        if (outcome.failed.length) this.reportFailures(outcome, 'trash');
      } finally {
        // Also runs after a failure, or the players of the remaining files would stay closed.
        this.beingTrashed = new Set();
      }
    }, label);
  }

  /**
   * `renamed` is called only when both the request and the reload have succeeded, so the caller
   * can keep its input open after an error.
   */
  rename(id: string, name: string, renamed: () => void): Promise<void> {
    return this.session.run(async () => {
      await this.session.fileAction({ action: 'rename', ids: [id], name });
      await this.changed('名称已更新。');
      renamed();
    }, '正在重命名…');
  }

  reveal(id: string): Promise<void> {
    return this.session.run(async () => {
      await this.session.fileAction({ action: 'reveal', ids: [id] });
      this.session.message('已打开文件所在文件夹。');
    }, '正在定位文件…');
  }

  openFolder(): Promise<void> {
    return this.session.run(async () => {
      // The folder is opened through the desktop bridge, which isn't told the owner, so the
      // account is compared just before.
      if (!(await this.session.isSameAccount())) throw new Failure(ACCOUNT_CHANGED);
      await desktop.files()?.open();
      this.session.message('已打开原文件目录。');
    }, '正在打开目录…');
  }

  sendToJianying(): Promise<void> {
    const { session } = this;
    // Taken before the operation starts and in the order of the list, not in the order of
    // selection. Later clicks don't change what is exported.
    const items = this.shown.filter(({ id }) => this.selection.has(id));
    return session.run(async () => {
      const { exportSavedVideos } = await import('../../kit/media/jianying-library.ts');
      await exportSavedVideos({ items, owner: session.owner, signal: session.signal, status: text => session.message(text) });
    }, '正在准备导入剪映…');
  }

  // ---- What only the cloud has

  private async readCloud(): Promise<void> {
    const { session } = this;
    const found: Work[] = [];
    const seen = new Set<unknown>();
    // Follows nextOffset until it is undefined or null. A 0 doesn't end the loop, so the test
    // names both values instead of checking for falsy ones.
    for (let offset: unknown = 0; offset !== undefined && offset !== null; ) {
      // Prevents an endless loop. If the page at 0 names 50 and the page at 50 names 50 again, the
      // third round stops here.
      if (seen.has(offset)) throw new Failure('历史素材分页异常，请重试');
      seen.add(offset);
      const path = `/api/library/assets?storage=cloud&offset=${encodeURIComponent(String(offset))}`;
      const page = await session.request<{ assets?: Work[]; nextOffset?: unknown }>(path);
      if (!Array.isArray(page.assets)) throw new Failure('历史素材列表不完整，请重试');
      found.push(...page.assets);
      session.message(`正在读取历史素材，已读取 ${found.length} 份…`);
      offset = page.nextOffset;
    }
    // Without a snapshot this is an empty set, and every work found counts as not imported.
    const local = new Set(this.snapshot?.assets.map(({ id }) => id));
    const cloud = found.filter(({ id }) => !local.has(id));
    // The result is stored only next to a local list, which is why the callers refresh first.
    if (this.snapshot) this.take({ ...this.snapshot, cloud });
    session.message(`找到 ${cloud.length} 份尚未导入的历史素材。`);
  }

  /**
   * Shows the tab at once and reads the local list only if there is none yet.
   */
  showCloud(): Promise<void> {
    return this.session.run(async () => {
      this.filter({ tab: 'cloud' });
      if (!this.snapshot) await this.refresh();
      await this.readCloud();
    }, '正在读取历史素材…');
  }

  migrate(chosen: readonly string[], label = '正在导入…'): Promise<void> {
    const { session } = this;
    return session.run(async () => {
      if (!chosen.length) throw new Failure('请先选择历史素材');
      const failed: FailedFile[] = [];
      // `sent` counts the files asked for and moves the progress on; `saved` counts those the
      // replies confirm.
      let [sent, saved] = [0, 0];
      for (const ids of inPortions(chosen, IMPORTS_AT_ONCE)) {
        // With 12 files chosen, the portions read 1–5, 6–10 and 11–12 of 12.
        session.message(
          `正在导入并校验 ${sent + 1}–${sent + ids.length} / ${chosen.length}。关闭窗口将停止后续批次，已完成文件会保留。`,
        );
        const reply = await session.request<{ saved?: string[]; failed?: FailedFile[] }>('/api/desktop-local/migrate', {
          method: 'POST',
          json: { ids },
        });
        sent += ids.length;
        saved += reply.saved?.length ?? 0;
        failed.push(...(reply.failed ?? []));
      }
      // The text is empty because readCloud() writes its own progress next. The reload must come
      // before it, so that the works just imported drop out of the cloud list.
      await this.changed('');
      await this.readCloud();
      const again = failed.map(({ id }) => id);
      if (again.length) session.retryAction = () => this.migrate(again, '正在重试导入…');
      const left = again.length ? `未导入：${failed.map(({ error }) => error).join('；')}` : '';
      // Set last, because readCloud() ends with a message of its own. It counts as an error if at
      // least one file failed.
      session.message(`已导入 ${saved} 份，云端原件保留。${left}`, again.length > 0);
    }, label);
  }

  // ---- Skills

  private async applySkill(text: string): Promise<void> {
    if (text.includes('【本站Skill')) throw new Failure('此历史本站 Skill 已停用，请改用个人导入的 Skill。');
    // The Skill goes into a project page, so the account is checked first. appendSkill() then
    // checks the page and writes without waiting in between.
    if (!(await this.session.isSameAccount())) throw new Failure('账号已切换，请重新打开个人库。');
    appendSkill(this.options.origin, this.session.owner, text);
  }

  private async showSkills(): Promise<void> {
    const { session } = this;
    const { mountSkillLibrary } = await import('../../kit/skills/view.tsx');
    // The session may have ended while the code was loading, so it is checked again before
    // anything is mounted.
    session.guard();
    // Mounted on the first visit and reused on later ones. The callbacks read the snapshot and the
    // origin when they are called, so they don't hold an old list.
    this.skillView ??= mountSkillLibrary({
      root: this.skillRoot,
      session,
      refresh: () => this.refresh(),
      getAssets: () => this.snapshot?.assets ?? [],
      apply: text => this.applySkill(text),
    });
    // Renders the library before it gets the focus.
    this.draw();
    this.skillView.focus();
    await this.skillView.sync();
  }
}
