// Moves assets and videos from the time before projects existed into a project. An asset is copied, and the original stays. A
// video task is assigned to the project, so that its video is saved there from then on.
import { Failure, messageOf } from '../../../rules/failure.ts';
import { isSkillAsset } from '../../../rules/library-items.ts';
import { objectOf, own } from '../../../rules/records.ts';
import { storedKeys } from '../../../rules/stored-keys.ts';
import { cut } from '../../../rules/text.ts';
import type { LibraryAsset, LocalProject } from '../../kit/contracts/projects.ts';
import { messageInReply, type RequestOptions, request } from '../../kit/request.ts';
import { type Stored, stored } from '../../kit/stored.ts';
import { persistTaskList } from '../tasks/entries.ts';
import type { VideoTaskRecord } from '../tasks/record.ts';
import { taskList } from '../tasks/state.ts';
import { pollSavedVideos, RESULTS } from '../versions/save-state.ts';

const REQUEST_MS = 30_000;
const UNREAD = '旧内容读取失败，请重试';

/**
 * The key identifies an item in the selection and in the stored records. Each read makes new item
 * objects, but the key stays the same.
 */
export type LegacyItem = { key: string; name: string } & (
  | { type: 'asset'; source: LibraryAsset }
  | { type: 'task'; source: VideoTaskRecord }
);

/** Written before the copy is saved, so that a second try uses the same id and makes no second copy. */
interface LegacyImportRecord {
  /**
   * The id of the copy, not of the original.
   */
  id: string;
  projectId: string;
  /**
   * The key of the original's item, which includes its version.
   */
  sourceKey: string;
  /**
   * True once the library has returned the saved copy. Until then the record only keeps the id for
   * another try, and the original stays in the list.
   */
  done: boolean;
}

/**
 * One record for each pair of original and project, so copying the same asset to a second project
 * gets its own id. The JSON array keeps the two parts apart whatever characters they contain.
 */
const attemptKey = (sourceKey: string, projectId: string) => JSON.stringify([sourceKey, projectId]);
const assetName = ({ name, originalName }: LibraryAsset) => name || String(originalName || '未命名素材');
/**
 * May be empty if the task has neither a number nor a prompt. Only the prompt is cut to the given
 * length.
 */
const taskName = (task: VideoTaskRecord, most: number) =>
  String(task.taskNoLabel || task.taskNo || cut(task.requestPrompt || task.prompt || '', most));

/** Skills and templates have no project because they belong to the account. */
const isOldAsset = (asset: LibraryAsset) => asset.projectId === '' && !isSkillAsset(asset);

/**
 * Canvas projects can't be chosen as a target. Without the projects object the list is empty.
 */
export const targetProjects = (): LocalProject[] =>
  window.DaveduProjects?.list().filter(({ projectKind }) => projectKind !== 'canvas') ?? [];

/** The old content of one account. */
export class OldContent {
  items: LegacyItem[] = [];
  /**
   * Holds keys, so the selection survives a new read. collect() removes the keys that are no
   * longer listed.
   */
  readonly selected = new Set<string>();
  target = '';
  error = '';
  message = '';
  /**
   * True while assign() runs. It keeps refresh() from replacing the assets in the meantime.
   */
  busy = false;
  loading = false;
  /**
   * The result of the last complete read plus the copies saved since then; empty after a failed
   * read.
   */
  private assets: LibraryAsset[] = [];
  private ended = false;
  private readonly ledger: Stored;
  private readonly stopFollowing: () => void;

  constructor(
    readonly owner: string,
    readonly draw: () => void,
  ) {
    this.ledger = stored(storedKeys.legacyImport(owner));
    // When the records change, the list is built again from the assets already read, without a
    // request.
    this.stopFollowing = this.ledger.onChange(() => this.collect());
  }

  /**
   * Final: an ended object never becomes current again, even if the same owner comes back.
   */
  end(): void {
    this.ended = true;
    this.stopFollowing();
  }

  /**
   * Checked after waiting for a request, because the account may have changed in the meantime.
   */
  private get isCurrent(): boolean {
    return !this.ended && window.DaveduProjects?.owner() === this.owner;
  }

  /** Read again each time, because another window may have changed the records. */
  private records(): Record<string, LegacyImportRecord> {
    try {
      return objectOf(JSON.parse(this.ledger.get() || '{}')) as Record<string, LegacyImportRecord>;
    } catch {
      // Unreadable records count as none. Originals that were already copied are then listed
      // again, and another copy gets a new id.
      return {};
    }
  }

  private request<Reply>(path: string, options: RequestOptions = {}): Promise<Reply> {
    const words = { message: messageInReply, fallback: UNREAD, unreadableText: UNREAD };
    // The texts and the owner come after the caller's options, so a caller can't replace them.
    return request<Reply>(path, { ...options, ...words, owner: this.owner, timeoutMs: REQUEST_MS });
  }

  /** Lists what is in no project yet. This includes assets whose copies have been deleted. */
  collect(): void {
    const projects = new Set(window.DaveduProjects?.list().map(({ id }) => id));
    const places = new Map(this.assets.map(({ id, projectId }) => [id, projectId]));
    // A copy hides its original if it was finished, its project still exists and the asset is
    // still in that project. If copy c of asset:old:1 went to project p, places.get('c') must be
    // 'p'. After c is deleted the result is undefined, and the original is listed again.
    const copies = Object.values(this.records()).filter(
      record => record?.done && projects.has(record.projectId) && places.get(record.id) === record.projectId,
    );
    const items = new Map<string, LegacyItem>();
    for (const source of this.assets.filter(isOldAsset)) {
      // A missing version counts as 1. If an original goes from version 1 to 2, its key changes
      // from asset:old:1 to asset:old:2, so the copy of version 1 no longer hides it.
      const key = `asset:${source.id}:${source.version ?? 1}`;
      items.set(key, { key, type: 'asset', source, name: assetName(source) });
    }
    for (const { sourceKey } of copies) items.delete(sourceKey);
    for (const source of taskList.tasks) {
      const key = `task:${source.parentTaskId}`;
      // Tasks with the same parentTaskId appear as one item, represented by the first of them.
      // bind() later gives all of them the project.
      if (!source.projectId && source.parentTaskId && !items.has(key))
        items.set(key, { key, type: 'task', source, name: taskName(source, 50) || '旧视频任务' });
    }
    this.items = [...items.values()];
    for (const key of this.selected) if (!items.has(key)) this.selected.delete(key);
    this.draw();
  }

  /**
   * Returns the complete list or throws. With a partial list, a finished copy could be missing and
   * its original would be offered again.
   */
  private async listAssets(): Promise<LibraryAsset[]> {
    const found: LibraryAsset[] = [];
    const seen = new Set<unknown>();
    for (let offset: unknown = 0; offset !== undefined && offset !== null; ) {
      const path = `/api/library/assets?storage=local&review=kept&offset=${encodeURIComponent(String(offset))}`;
      // An offset that comes back a second time yields an empty page, which the next line rejects.
      // If page 0 leads to 200 and page 200 leads to 200 again, this fails instead of looping
      // forever.
      const page: { assets?: LibraryAsset[]; nextOffset?: unknown } = seen.has(offset) ? {} : await this.request(path);
      if (!Array.isArray(page.assets)) throw new Failure('素材列表未完整读取，请刷新重试');
      seen.add(offset);
      found.push(...page.assets);
      offset = page.nextOffset;
    }
    return found;
  }

  async refresh(): Promise<void> {
    if (this.busy || this.loading) return;
    this.loading = true;
    this.error = '';
    this.draw();
    try {
      this.assets = await this.listAssets();
    } catch (error) {
      this.error = messageOf(error, UNREAD);
      // After a failed read only tasks remain in the list, and collect() also drops the selected
      // assets.
      this.assets = [];
    }
    // Cleared before collect(), because collect() draws and would otherwise show the read as still
    // running.
    this.loading = false;
    if (this.isCurrent) this.collect();
  }

  private async copy(sourceKey: string, source: LibraryAsset, projectId: string): Promise<void> {
    // An earlier try for the same original and project has left its id in the records. Saving
    // under that id again replaces the copy instead of adding one.
    const id = own(this.records(), attemptKey(sourceKey, projectId))?.id || crypto.randomUUID();
    try {
      await this.copyAs(id, sourceKey, source, projectId);
    } catch (error) {
      // Other errors go to assign(), which reports them. After a change of account there is no
      // second try either, as it would save into the wrong library.
      if (objectOf(error).status !== 410 || !this.isCurrent) throw error;
      // The earlier copy is in the recycle bin, and the library refuses its id.
      await window.rozudovuLibrary?.discardPending(id);
      // The new id replaces the refused one in the record, because both tries have the same
      // attempt key.
      await this.copyAs(crypto.randomUUID(), sourceKey, source, projectId);
    }
  }

  private async copyAs(id: string, sourceKey: string, source: LibraryAsset, projectId: string): Promise<void> {
    const attempt = attemptKey(sourceKey, projectId);
    const note = (done: boolean) => {
      // The records are read again right before writing, so that entries from another window are
      // kept and just this attempt is replaced.
      const records = { ...this.records(), [attempt]: { id, projectId, sourceKey, done } };
      if (!this.ledger.set(JSON.stringify(records))) throw new Failure('无法记录归类进度，请释放本机空间后重试');
    };
    // Must come before the save. If the answer is lost, the record still has the id. If the record
    // can't be written, the error stops the copy before anything is saved.
    note(false);
    const name = assetName(source);
    // Leave out the ids of the task or image that the original came from: a search for them must find the original, not the copy.
    const saved = await window.rozudovuLibrary?.save({
      ...{ id, name, projectId, kind: source.kind, prompt: source.prompt ?? '', originalName: source.originalName || name },
      ...{ dataUrl: source.dataUrl ?? '', favorite: Boolean(source.favorite) },
      ...{ allowDuplicate: true, localSaved: false, cloudSaved: false },
    });
    if (!saved) throw new Failure(UNREAD);
    note(true);
    // Lets collect() find the copy in its project, and so hide the original, before the library is
    // read again.
    this.assets.push(saved);
  }

  private async bind(task: VideoTaskRecord, projectId: string): Promise<void> {
    const { parentTaskId: taskId, idempotencyKey, versionGroupId = '', sourceTaskId = '' } = task;
    const json = { action: 'bind', projectId, taskId, versionGroupId, sourceTaskId, localResultName: taskName(task, 30) };
    // The server is asked first. If it refuses, the local tasks stay without a project and the
    // item remains in the list.
    await this.request(RESULTS, { method: 'POST', json: { ...json, requestKey: idempotencyKey || undefined } });
    if (!this.isCurrent) return;
    // Covers all tasks with this parent id, but leaves a project that is already set.
    for (const each of taskList.tasks) if (each.parentTaskId === taskId && !each.projectId) each.projectId = projectId;
    persistTaskList();
    taskList.changed();
  }

  /**
   * The target is looked up again each time, because its project may have been removed after the
   * user chose it.
   */
  get canAssign(): boolean {
    return !this.busy && !this.loading && this.selected.size > 0 && targetProjects().some(({ id }) => id === this.target);
  }

  /** Items that fail stay selected for another try, and don't stop the rest. */
  async assign(): Promise<void> {
    if (!this.canAssign) return;
    const { target } = this;
    // Target and items are fixed here, since the selection shrinks with each item that succeeds.
    const chosen = this.items.filter(({ key }) => this.selected.has(key));
    const failures: string[] = [];
    let done = 0;
    Object.assign(this, { busy: true, error: '', message: '正在归类…' });
    for (const item of chosen) {
      this.draw();
      try {
        await (item.type === 'asset' ? this.copy(item.key, item.source, target) : this.bind(item.source, target));
        done += 1;
        this.selected.delete(item.key);
      } catch (error) {
        failures.push(`${item.name}：${messageOf(error)}`);
      }
      // Once the account has changed, the remaining items are left alone and nothing more is
      // drawn.
      if (!this.isCurrent) return;
      this.message = `已归类 ${done} 项${failures.length ? `，失败 ${failures.length} 项` : ''}，正在继续…`;
    }
    const failed = failures.length ? `，失败 ${failures.length} 项，可保留选择后重试。` : '。';
    const saving = done && chosen.some(({ type }) => type === 'task') ? ' 视频保存进度可进入项目查看。' : '';
    // With three items chosen and one failed, the first line reports 2 done and 1 failed, and a
    // second line gives the name and the reason.
    this.message = [`已归类 ${done} 项${failed}${saving}`, ...failures].join('\n');
    // Must be cleared before refresh(), which returns at once while busy is set. collect() shows
    // the result right away from what is already known, and the read then confirms it.
    this.busy = false;
    this.collect();
    await Promise.all([pollSavedVideos(true), this.refresh()]);
  }
}
