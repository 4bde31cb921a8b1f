// The account's library files on this computer. The user can move them to the recycle bin here.
import { Failure } from '../../../../rules/failure.ts';
import { isSkillAsset } from '../../../../rules/library-items.ts';
import { notice } from '../../../../rules/notice.ts';
import { announceLibraryChange } from '../../../kit/assets/library-signal.ts';
import type { ConfirmOptions } from '../../../kit/contracts/page.ts';
import { bridgeMessage, desktop } from '../../../kit/desktop.ts';
import { messageInReply, request } from '../../../kit/request.ts';
import { latestRunOnly } from '../../../kit/scope.ts';
import { canvasNote, inPortions, type TrashOutcome } from '../../../kit/trash.ts';
import { deletedText, failureList } from '../failures.ts';
import { kindOf, type Work } from '../rows.ts';

export type LocalFilter = 'all' | ReturnType<typeof kindOf>;

const UNCONFIRMED = '删除结果未确认，请刷新后重试';
const UNREAD = '文件列表读取失败';
const wordsOr = (text: string) => ({ message: messageInReply, fallback: text, unreadableText: text });

/** Texts and Skills have no file that the recycle bin could keep. And once a Skill is gone here, the cloud deletes its copy. */
function questionAbout(files: readonly Work[]): ConfirmOptions {
  // Decides the wording. With 1 text among 3 files, hasMedia is true and the note speaks of 1 of
  // them; with texts alone it speaks of the whole choice.
  const texts = files.filter(file => kindOf(file) === 'prompt');
  const hasMedia = texts.length < files.length;
  const notes: string[] = [];
  if (texts.length) {
    const which = hasMedia ? `其中 ${texts.length} 份文本或 Skill ` : '';
    notes.push(`${which}删除后无法恢复${texts.some(isSkillAsset) ? '，Skill 的云端副本也会删除' : ''}。`);
  }
  if (hasMedia)
    notes.push(`${texts.length ? '其他素材' : ''}可从系统回收站恢复文件。云端原素材和生成任务记录会保留。`, canvasNote(files));
  // One text in the choice is enough to avoid promising the recycle bin for everything.
  const several = texts.length ? '所选素材及其历史版本将一起删除。' : '所选素材及其历史版本将一起移入系统回收站。';
  return {
    variant: 'danger',
    title: files.length > 1 ? `删除 ${files.length} 份本地素材？` : '删除这份本地素材？',
    description: files.length > 1 ? several : `${files[0]?.name}，以及它的历史版本。`,
    note: notes.join(''),
    confirmText: texts.length ? '确认删除' : '移入回收站',
  };
}

/**
 * State behind the dialog. Buttons call attempt(), which runs load(), relocate() or remove() and
 * turns what they throw into the status. Changes become visible through draw(), either directly or
 * by say().
 */
export class LocalFiles {
  /** The account's files, or null until the first list has arrived. */
  assets: Work[] | null = null;
  /**
   * Empty while nobody is signed in. load() is the only place that changes it.
   */
  owner = '';
  folder = '';
  filter: LocalFilter = 'all';
  /**
   * Stays false until the desktop app has said that it can move files to the recycle bin.
   */
  canDelete = false;
  /** True while the user is asked about a deletion, and while it runs. */
  busy = false;
  /** While this is true, the players are closed, because a player keeps its file in use. */
  beingTrashed = false;
  status = { text: '', error: false };
  readonly selected = new Set<string>();
  /** Why a file's last deletion failed. */
  readonly errors = new Map<string, string>();
  readonly loads = latestRunOnly();

  constructor(private readonly draw: () => void) {}

  get shown(): Work[] {
    return (this.assets ?? []).filter(asset => this.filter === 'all' || kindOf(asset) === this.filter);
  }

  private say(text: string, error = false): void {
    this.status = { text, error };
    this.draw();
  }

  /**
   * Removes the previous message first, so that an old error doesn't stand beside a new action.
   */
  async attempt(action: () => unknown): Promise<void> {
    this.say('');
    try {
      await action();
    } catch (error) {
      this.say(notice.error(bridgeMessage(error)), true);
    }
  }

  show(filter: LocalFilter): void {
    this.filter = filter;
    // Otherwise files that the new filter hides would remain selected.
    this.selected.clear();
    this.draw();
  }

  select(files: readonly Work[], selected: boolean): void {
    for (const { id } of files) {
      if (selected) this.selected.add(id);
      else this.selected.delete(id);
    }
    this.draw();
  }

  /**
   * Waits twice, for the desktop app and for the list, and checks its turn after each wait. A
   * newer load may have started meanwhile, and an older reply must not overwrite its result.
   */
  async load(): Promise<void> {
    const turn = this.loads.begin();
    const info = await desktop.files()?.info();
    if (!turn.current() || !info) return;
    const { owner } = info;
    // The previous account's files and errors must not stay while the new list is on its way.
    if (owner !== this.owner) {
      this.assets = null;
      this.errors.clear();
    }
    Object.assign(this, { owner, folder: info.folder, canDelete: info.canTrashLocalFiles === true });
    const path = '/api/library/assets?storage=local';
    // Without an owner no request is sent, and the list is simply empty.
    const { assets } = owner ? await request<{ assets?: Work[] }>(path, { owner, ...wordsOr(UNREAD) }) : { assets: [] };
    if (!turn.current()) return;
    if (!Array.isArray(assets)) throw new Failure(UNREAD);
    // After a change of account, or on the first load, nothing stays selected. Otherwise the ids
    // still in the list do: a and b selected, b and c returned, leaves b.
    const kept = new Set(this.assets ? assets.map(({ id }) => id) : []);
    for (const id of this.selected) if (!kept.has(id)) this.selected.delete(id);
    // Newest first, compared as text. Files without a time are compared as an empty string and
    // come last.
    this.assets = assets.sort((a, b) => String(b.updatedAt ?? '').localeCompare(String(a.updatedAt ?? '')));
    this.draw();
  }

  async relocate(): Promise<void> {
    const answer = await desktop.files()?.choose();
    // The list and folder are read again whatever the answer was, so the message below appears
    // beside the current folder.
    await this.load();
    if (answer?.previousFilesKept) this.say('文件已复制到新位置，旧文件夹保留。现有项目仍在使用旧文件夹，请勿删除。');
  }

  /**
   * Returns the final text instead of showing it, because remove() first reloads the list.
   */
  private async send(ids: string[], owner: string): Promise<string> {
    // `owner` was taken before the question was asked. The account may have changed while it was
    // open, and the ids belong to the earlier one.
    if ((await desktop.files()?.info())?.owner !== owner) throw new Failure('账号已切换，请刷新列表后重试');
    // Set before say(), whose redraw takes the players away before the first request.
    this.beingTrashed = true;
    this.say('正在移入回收站…');
    const outcome: TrashOutcome = { deleted: [], withoutFile: [], failed: [] };
    for (const portion of inPortions(ids)) {
      const options = { method: 'POST', json: { ids: portion }, owner, ...wordsOr(UNCONFIRMED) };
      const {
        ok,
        deleted,
        withoutFile = [],
        failed,
      } = await request<Partial<TrashOutcome> & { ok?: boolean }>('/api/desktop-storage/delete', options);
      // A reply without both lists proves nothing, so it isn't counted as success. Earlier
      // portions may already be deleted, which is why remove() reloads the list after an error.
      if (!ok || !Array.isArray(deleted) || !Array.isArray(failed)) throw new Failure(UNCONFIRMED);
      for (const id of deleted) this.errors.delete(id);
      for (const { id, error = '' } of failed) {
        // Failed files are selected again, so that the user can retry them at once, even if they
        // came from "delete all".
        this.selected.add(id);
        this.errors.set(id, error);
      }
      // Announced for each portion, because a later one may throw and the files of this one are
      // gone already.
      if (deleted.length) announceLibraryChange();
      outcome.deleted.push(...deleted);
      outcome.withoutFile.push(...withoutFile);
      outcome.failed.push(...failed);
    }
    const { deleted, failed } = outcome;
    if (!failed.length) return deletedText(outcome);
    const reasons = failureList(outcome, 'trash', this.assets ?? []).groups.map(({ reason }) => `${reason}。`);
    // A refusal with a code is one that the user can overrule there.
    if (failed.some(({ code }) => code)) reasons.push('如仍要删除，请到“作品中心”确认。');
    return `已删除 ${deleted.length} 份；${failed.length} 份未删除，仍保留在列表中，可重试。${reasons.join('')}`;
  }

  async remove(files: readonly Work[]): Promise<void> {
    // `busy` is set before the first wait, so a second press ends here.
    if (this.busy || !this.canDelete || !files.length) return;
    const { owner } = this;
    this.busy = true;
    this.draw();
    try {
      const agreed = await window.siteConfirm?.(questionAbout(files));
      if (!agreed) return;
      const ids = files.map(({ id }) => id);
      const outcome = await this.send(ids, owner);
      // Drops deleted files from the list and the selection, while failed ones keep both their
      // place and their mark.
      await this.load();
      this.say(outcome);
    } catch (error) {
      // Load the list again, because it shows which files were really deleted.
      await this.load().catch(() => undefined);
      // Passed on to attempt(), which shows it. A failed reload above is ignored, so that it can't
      // hide this first error.
      throw error;
    } finally {
      // Also reached when the user declines, so the buttons become usable again in every case.
      this.busy = false;
      this.beingTrashed = false;
      this.draw();
    }
  }
}
