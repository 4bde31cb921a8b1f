// The attachments of one conversation, and which of them go with the next message. The conversations of a task have the same
// scope: they share their files.
import { type EventDetails, pageEvent } from '../../../rules/events.ts';
import { Failure } from '../../../rules/failure.ts';
import { lockNames } from '../../../rules/stored-keys.ts';
import { pickProjectMedia, projectMediaFile } from '../../kit/assets/project-exchange.tsx';
import { withLock } from '../../kit/locks.ts';
import { siteConfirm } from '../../kit/site-dialogs.tsx';
import { type AssistantHost, failureText } from '../assistant/host.ts';
import { MB, readChatFile } from './read.ts';
import type { ChatFileStore, StoredChatFile } from './store.ts';
import { LONGEST_SOUND_SECONDS, transcribeFile } from './transcription.ts';

/**
 * This limit and the next hold for a scope. The conversations of a task therefore use them up
 * together.
 */
const MAX_FILES = 30;
const MAX_BYTES = 500 * MB;

/**
 * Keeps a list of the scope's files for display, while the store holds the records and the
 * conversation's document holds the ids chosen for the next message. Changes are announced by an
 * event, and `refresh` then reads the list again.
 */
export class ChatFiles {
  /** The scope's files as they were last listed. */
  files: StoredChatFile[] = [];
  importing = false;
  transcribing = false;
  /**
   * Numbers the calls of `refresh`, so that a slow one can see that a newer one has started.
   */
  private listings = 0;

  constructor(
    readonly host: AssistantHost,
    readonly store: ChatFileStore,
    private readonly scope: () => string,
  ) {
    // The scope is asked for at each event, because a conversation can move into or out of a task.
    // The listener goes away when the `host.life` signal aborts.
    const changed = (event: Event) => {
      const { owner, scope } = (event as CustomEvent<EventDetails['chat:files-changed']>).detail;
      if (owner === host.owner && scope === this.scope()) void host.attempt(() => this.refresh());
    };
    window.addEventListener('chat:files-changed', changed, { signal: host.life });
  }

  get working(): boolean {
    return this.importing || this.transcribing;
  }

  get inTask(): boolean {
    return this.scope().startsWith('task:');
  }

  /** The files of the message that is being sent or, if there is none, of the next message. */
  get selected(): StoredChatFile[] {
    // For a pending retry, the draft's files are shown and not those of the repeated message. Ids
    // without a listed file are skipped.
    const { pending, draftFiles = [] } = this.host.doc.value;
    const ids = pending && !pending.retryOf ? (pending.attachments ?? []).map(({ id }) => id) : draftFiles;
    return ids.flatMap(id => this.files.filter(file => file.id === id));
  }

  async refresh(): Promise<void> {
    const scope = this.scope();
    const listing = ++this.listings;
    const files = await this.store.list(scope);
    // Drops a result that no longer fits. If listing 1 ends after listing 2 has begun, 1 is not
    // the current number and the older list is ignored.
    if (this.host.dead || scope !== this.scope() || listing !== this.listings) return;
    this.files = files;
    this.host.redraw();
  }

  /** Takes the file out of the next message; it stays among the scope's files. */
  deselect(id: string): void {
    const value = this.host.doc.reload();
    this.host.save({ ...value, draftFiles: (value.draftFiles ?? []).filter(other => other !== id) });
    this.host.redraw();
  }

  /**
   * Adds the files one after another, because `add` checks the limits against what is already
   * stored. With 29 files kept and 3 chosen, the first is added and the other two are refused.
   */
  async import(files: readonly File[]): Promise<void> {
    const { host } = this;
    if (host.busy || host.doc.value.pending || this.importing) return host.status('请先完成当前请求或文件读取');
    const scope = this.scope();
    const failures: string[] = [];
    this.importing = true;
    host.render();
    try {
      for (const file of files) {
        host.guard();
        // Thrown outside the `catch` of a single file, so it ends the loop. Files that were added
        // before the move stay in the old scope.
        if (this.scope() !== scope) throw new Failure('对话已移动，请重新导入文件');
        // One unreadable file does not stop the rest; its message is collected under its name.
        await this.add(file, scope).catch(error => failures.push(`${file.name}：${failureText(error)}`));
      }
    } catch (error) {
      failures.push(failureText(error));
    }
    this.importing = false;
    if (host.dead) return;
    host.render();
    const added = `文件已加入${this.inTask ? '任务，同任务的对话可以引用。' : '对话。'}`;
    // A single failure replaces the success message, even if other files were added.
    host.status(failures.join('；') || added, failures.length > 0);
  }

  /**
   * Turns the chosen asset into a file and hands it to `import`, so the same limits and messages
   * apply. Closing the picker without a choice does nothing.
   */
  async importFromProject(): Promise<void> {
    const { owner, linkedProjectId } = this.host;
    const asset = await pickProjectMedia(owner, linkedProjectId);
    if (!asset) return;
    const file = await projectMediaFile(owner, linkedProjectId, asset);
    this.host.guard();
    await this.import([file]);
  }

  /** Returns false if the user decides to keep the file. */
  async remove(id: string): Promise<boolean> {
    if (this.host.busy || this.importing) throw new Failure('请等待当前操作完成');
    const confirmed = await siteConfirm({
      title: '从资料中移除这份文件？',
      description: '同任务的后续对话将不再读取此原文件，已有回复和摘要保留。',
      confirmText: '移除文件',
    });
    if (!confirmed) return false;
    // The draft is changed only after the store has removed the file, so a failed removal leaves
    // the message as it was. An id left in the draft would make `buildInput` throw `MissingFiles`.
    await this.store.remove(id);
    this.changed();
    this.deselect(id);
    return true;
  }

  /** Returns true if the file has been transcribed. */
  async transcribe(record: StoredChatFile, onStart: () => void): Promise<boolean> {
    if (this.transcribing) return false;
    // An unknown duration counts as 0 and passes this check.
    if ((record.duration ?? 0) > LONGEST_SOUND_SECONDS)
      throw new Failure('声音转录目前支持 120 秒以内的媒体，请剪短或导入字幕文件');
    const confirmed = await siteConfirm({
      variant: 'notice',
      title: '转录这份文件的声音？',
      description: '将音轨发送到你配置的字幕接口，按该服务商规则计费。已有转录结果会复用。',
      confirmText: '开始转录',
    });
    if (!confirmed) return false;
    const { host } = this;
    this.transcribing = true;
    host.redraw();
    try {
      const work = () => transcribeFile(this.store, record.id, () => host.guard(), onStart);
      // The lock is named after the account and the record, so it concerns this one file.
      await withLock(lockNames.chatTranscribe(host.owner, record.id), work);
      this.changed();
      return true;
    } finally {
      // Also runs when the transcription fails; otherwise `working` would stay true and further
      // attempts would return false at once.
      this.transcribing = false;
      host.redraw();
    }
  }

  /** Lists the files again in every open conversation that shares them. */
  changed(): void {
    // This object hears the event as well, which is how its own list is refreshed after a change.
    window.dispatchEvent(pageEvent('chat:files-changed', { owner: this.host.owner, scope: this.scope() }));
  }

  private async add(file: File, scope: string): Promise<void> {
    const { host, store } = this;
    // Asks the store instead of `files`, which may be older than the last import.
    const kept = await store.list(scope);
    if (kept.length >= MAX_FILES) throw new Failure('每个任务最多保留 30 份资料');
    // The sum starts with the new file's size: 480 MB kept plus 20 MB is exactly the limit and
    // passes. The check comes before reading, so a refused file costs no work.
    if (kept.reduce((sum, { size }) => sum + size, file.size) > MAX_BYTES)
      throw new Failure('本任务文件超过 500 MB，请移除不需要的资料');
    host.status(`正在读取 ${file.name}…`);
    const record = await readChatFile(file, text => host.status(text));
    host.guard();
    await store.put({ ...record, scope });
    this.changed();
    // Read again after the long wait, so that changes made to the draft meanwhile are not
    // overwritten. The set keeps an id from being listed twice.
    const value = host.doc.reload();
    host.save({ ...value, draftFiles: [...new Set([...(value.draftFiles ?? []), record.id])] });
    host.redraw();
  }
}
