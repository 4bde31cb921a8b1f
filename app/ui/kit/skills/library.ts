// The account's Skills and prompt templates: the search, the open form, and what the buttons do.
import { Failure, messageOf } from '../../../rules/failure.ts';
import { type PackageFile, packageEditorContent, type SkillPackage, updatePackageContent } from '../../../rules/skill-package.ts';
import { cut } from '../../../rules/text.ts';
import { announceLibraryChange } from '../assets/library-signal.ts';
import { copyText } from '../copy.ts';
import { checkTrash, trash } from '../trash.ts';
import { createCloudCopy } from './cloud-copy.ts';
import { downloadSkill } from './download.ts';
import {
  entriesOf,
  isSiteSkill,
  namesOf,
  packageOf,
  type SkillEntry,
  type SkillLibraryHost,
  type SkillType,
  typeOf,
} from './entries.ts';
import { describeImport, type ImportedSkill, readSkillFile, readSkillFolder } from './file-import.ts';

/**
 * Limits both what can be typed as a name and what an import takes over as one.
 */
export const LONGEST_NAME = 160;
const ASSETS = '/api/library/assets';

interface EditorFields {
  name: string;
  type: SkillType;
  text: string;
}

export interface SkillEditor {
  kind: 'editor';
  /** Absent for a new entry. */
  entry?: SkillEntry;
  /** Chosen at the first try to save and then kept, so that a second try can't make a second entry. */
  id: string;
  fields: EditorFields;
  skillPackage: SkillPackage | null;
  /** Files of the entry that are missing on the disk. `skillPackage` doesn't contain them. */
  lost: string[];
  /**
   * The JSON of `fields` when the form opened, with which `isDirty` compares. The package isn't
   * part of it.
   */
  baseline: string;
}

export interface NoteForm {
  kind: 'note';
  entry: SkillEntry;
  fields: { text: string };
  baseline: string;
}

/**
 * Encoding keeps an id with a slash or a question mark within one segment of the path.
 */
const pathOf = (id: string) => `${ASSETS}/${encodeURIComponent(id)}`;

/** Compares text by text: packages of many megabytes would take long to encode as JSON. */
function isSameContent(one: SkillEntry, other?: SkillEntry): boolean {
  // A missing package counts as one without files. Files are compared by position, so the same
  // files in another order count as a difference.
  const [files, others] = [one, other].map(entry => entry?.skillPackage?.files ?? []) as [PackageFile[], PackageFile[]];
  return (
    one.name === other?.name &&
    one.prompt === other.prompt &&
    files.length === others.length &&
    files.every(({ path, data }, at) => path === others[at]?.path && data === others[at].data)
  );
}

/**
 * Holds what the library shows and changes it in place, then calls `draw`. Operations go through
 * `act`, which ties them to the session. A save writes, reads back, closes the form, and then
 * refreshes the list and starts the cloud copy.
 */
export class SkillLibrary {
  search = '';
  type: SkillType | '' = '';
  /**
   * While this isn't null, the cloud copy puts its syncs off.
   */
  form: SkillEditor | NoteForm | null = null;
  syncStatus = { text: '', failed: false };
  private readonly cloudCopy: ReturnType<typeof createCloudCopy>;

  constructor(
    readonly host: SkillLibraryHost,
    private readonly draw: () => void,
  ) {
    // The callbacks read `this.form` at the time of the call, so the copy sees a form that was
    // opened after this.
    this.cloudCopy = createCloudCopy(host, {
      isEditing: () => this.form !== null,
      show: (text, failed = false) => {
        this.syncStatus = { text, failed };
        draw();
      },
    });
  }

  // ---- The list and its buttons

  shown(): SkillEntry[] {
    // Upper and lower case are treated alike, and a match in the name, the text or the note is
    // enough.
    const wanted = this.search.trim().toLocaleLowerCase();
    const matches = ({ name, prompt, skillNote }: SkillEntry) =>
      [name, prompt, skillNote].some(text => text?.toLocaleLowerCase().includes(wanted));
    // The newest come first and entries without a date last. `filter` returns a new array, so
    // sorting leaves the source's order alone.
    return entriesOf(this.host)
      .filter(entry => (!this.type || typeOf(entry) === this.type) && (!wanted || matches(entry)))
      .sort((a, b) => (b.updatedAt ?? '').localeCompare(a.updatedAt ?? ''));
  }

  filter(change: Partial<Pick<SkillLibrary, 'search' | 'type'>>): void {
    Object.assign(this, change);
    this.draw();
  }

  /** Runs an operation, and shows the message that it returns. */
  private act(label: string, work: () => Promise<string>): Promise<void> {
    // If the work fails, no message is set here and the error goes on to `session.run`.
    const { session } = this.host;
    return session.run(async () => session.message(await work()), label);
  }

  /**
   * Doesn't go through `act`, because `changed` calls this inside an operation that is already
   * running.
   */
  sync(): Promise<void> {
    return this.cloudCopy.sync();
  }

  /**
   * Must run after the form was closed, or the sync would be put off. A failed cloud copy shows in
   * `syncStatus` and doesn't turn a finished save into a failure, unless the session has ended.
   */
  private async changed(): Promise<void> {
    await this.host.refresh();
    announceLibraryChange();
    await this.sync();
  }

  reload(): Promise<void> {
    return this.host.session.run(() => this.host.refresh(), '正在读取个人库…');
  }

  use({ prompt = '' }: SkillEntry): Promise<void> {
    return this.act('正在填入内容…', async () => {
      await this.host.apply?.(prompt);
      return '已追加到当前编辑区，尚未提交生成。';
    });
  }

  copy({ prompt = '' }: SkillEntry): Promise<void> {
    return this.act('正在复制…', async () => {
      await copyText(prompt);
      return '已复制内容。';
    });
  }

  download(entry: SkillEntry): Promise<void> {
    return this.act('正在准备下载…', async () => {
      const { name, prompt = '' } = entry;
      // The ZIP file is made without the lost files, and the message then names them.
      const { skillPackage, lost } = packageOf(entry);
      await downloadSkill({ name, content: prompt, skillPackage });
      if (lost.length) return `已发起 ZIP 文件包下载，其中缺少已丢失的文件：${namesOf(lost)}。`;
      return skillPackage ? '已发起完整 ZIP 文件包下载。' : '已发起 Markdown 文件下载。';
    });
  }

  remove(entry: SkillEntry): Promise<void> {
    const { session } = this.host;
    const isReference = isSiteSkill(entry);
    return this.act('正在核对引用…', async () => {
      const check = await checkTrash(session.fileAction, [entry.id]);
      const { projects } = check;
      // A project may be reported more than once, so the `Set` names it once: 甲, 甲, 乙 becomes 甲、乙.
      const users = projects.length ? `引用项目：${[...new Set(projects)].join('、')}。删除后这些引用可能无法使用。` : '';
      const effect = isReference
        ? '这会移除本机个人库中的本站调用引用。'
        : '这会删除本机个人库中的这份文字记录；已复制到草稿中的内容和原始导入文件保留。';
      const agreed = await window.siteConfirm?.({
        variant: 'danger',
        title: `删除「${entry.name}」？`,
        description: users + effect,
        note: isReference ? '历史本站调用引用已停用，移除后无法恢复。' : '删除后无法从个人库恢复，建议先导出备份。',
        confirmText: '删除',
      });
      // Anything but a clear yes ends here, including a missing dialog. Nothing has been deleted
      // by then.
      if (!agreed) return '已取消删除。';
      const { deleted, failed } = await trash(session.fileAction, [entry.id], check);
      if (failed.length) throw new Failure(failed[0]?.error || '删除失败，请重试');
      // No reported failure isn't enough. The id must be among the deleted ones before success is
      // shown.
      if (!deleted.includes(entry.id)) throw new Failure('删除未获得确认，请刷新核对。');
      await this.changed();
      return isReference ? '已移除本站调用引用。' : '已删除个人库记录，原始导入文件保留。';
    });
  }

  // ---- The forms

  private show(form: SkillLibrary['form']): void {
    this.form = form;
    this.draw();
    if (form) return;
    // Wait until the code that closes the form has set its own message.
    setTimeout(() => {
      // Another form may have been opened before this timer ran. The waiting work then stays put
      // off until that one closes.
      if (this.form) return;
      this.host.formClosed?.();
      this.cloudCopy.resume();
    });
  }

  /**
   * `more` is spread last, so what an entry or an import brings replaces the defaults for a new
   * entry.
   */
  private openEditor(fields: EditorFields, more: Partial<SkillEditor> = {}): void {
    const baseline = JSON.stringify(fields);
    this.show({ kind: 'editor', id: '', fields, skillPackage: null, lost: [], baseline, ...more });
  }

  create(): void {
    this.openEditor({ name: '', type: 'skill', text: '' });
  }

  /**
   * The editor gets the package from `packageOf`, so saving drops the lost files from the entry
   * for good. A lost `SKILL.md` is made again from the text.
   */
  edit(entry: SkillEntry): void {
    this.openEditor(
      { name: entry.name, type: typeOf(entry), text: entry.prompt ?? '' },
      { entry, id: entry.id, ...packageOf(entry) },
    );
  }

  editNote(entry: SkillEntry): void {
    const fields = { text: entry.skillNote ?? '' };
    this.show({ kind: 'note', entry, fields, baseline: JSON.stringify(fields) });
  }

  /**
   * Changes the fields in place. The form stays the same object, which `save` relies on, and the
   * keys keep their order, so text that is typed back to its first state no longer counts as
   * changed.
   */
  enter(fields: Partial<EditorFields>): void {
    if (this.form) Object.assign(this.form.fields, fields);
    this.draw();
  }

  isDirty(): boolean {
    return this.form !== null && JSON.stringify(this.form.fields) !== this.form.baseline;
  }

  async canLeave(): Promise<boolean> {
    if (!this.isDirty()) return true;
    const agreed = await window.siteConfirm?.({
      variant: 'notice',
      title: '放弃未保存的修改？',
      description: '尚未保存的内容会丢失，已保存的 Skill 不受影响。',
      confirmText: '放弃修改',
    });
    // The library may have left the page while the question was open.
    return agreed === true && this.host.root.isConnected;
  }

  discard(): void {
    this.show(null);
  }

  private takeImport({ content, skillPackage }: ImportedSkill, { name, type }: Omit<EditorFields, 'text'>): void {
    // Reading the file took time, so the session is checked again before a form opens.
    this.host.session.guard();
    this.openEditor({ name: cut(name, LONGEST_NAME), type, text: content }, { skillPackage });
  }

  importFile(file: File): Promise<void> {
    return this.act('正在读取文件…', async () => {
      const imported = await readSkillFile(file);
      this.takeImport(imported, describeImport(file.name, imported));
      return imported.attachmentOnly
        ? '文件已作为附件原样保留，请在正文补充使用说明。附件不会自动解析或执行。'
        : '已读取文件，核对后点击保存。';
    });
  }

  importFolder(files: readonly File[]): Promise<void> {
    return this.act('正在读取文件夹…', async () => {
      const imported = await readSkillFolder(files);
      // A folder is taken as a Skill and named after the first part of its first file's path. A
      // name declared in the text isn't used.
      this.takeImport(imported, { name: imported.name, type: 'skill' });
      return '已读取完整文件包，核对后保存。';
    });
  }

  private entryToSave(editor: SkillEditor): SkillEntry {
    const { entry, fields } = editor;
    const name = fields.name.trim();
    const prompt = packageEditorContent(editor.skillPackage, fields.text);
    // Checked before an id is chosen, so a refused form keeps its type changeable.
    if (!name || !prompt.trim()) throw new Failure('请填写名称和正文。');
    const skillPackage = updatePackageContent(editor.skillPackage, prompt);
    // The type becomes the beginning of the id, from which `typeOf` reads it later: a template
    // gets `template-` and a UUID.
    editor.id ||= `${fields.type}-${crypto.randomUUID()}`;
    const place = { projectId: entry?.projectId ?? '', inLibrary: true, reviewState: 'kept' };
    // The version goes along only for an existing entry. It tells the service on which state the
    // edit is based.
    return { id: editor.id, name, kind: 'prompt', prompt, skillPackage, ...place, ...(entry && { version: entry.version }) };
  }

  /**
   * Called when a save was refused. If the entry was changed elsewhere, the next save overwrites those changes. If the entry was
   * deleted, the next save creates a new one.
   */
  private async takeNewer(editor: SkillEditor, refusal: Failure): Promise<never> {
    // Ends in an error in every case, so the form stays open with the user's text. Opened at
    // version 3 and refused with 409, it finds version 4, adopts that entry, and the next save
    // sends 4.
    const { entry } = editor;
    if (!entry || (refusal.status !== 409 && refusal.status !== 404)) throw refusal;
    const { asset } = await this.host.session.request<{ asset?: SkillEntry }>(pathOf(entry.id)).catch((error: Failure) => {
      if (error.status !== 404) throw refusal;
      // Without an entry the next save is a POST, and without an id it gets a fresh one.
      Object.assign(editor, { entry: undefined, id: '' });
      throw new Failure('这份内容已在别处删除，再次保存会存为新的一份。');
    });
    // The stored version is the one the user edited, so the refusal had another reason and is
    // passed on.
    if (!asset || asset.version === entry.version) throw refusal;
    editor.entry = asset;
    throw new Failure('这份内容已在别处更新，再次保存会覆盖它。');
  }

  async save(editor: SkillEditor): Promise<void> {
    const { session } = this.host;
    let json: SkillEntry;
    try {
      // Done outside `act`, so a missing name or text is reported without starting an operation.
      // There is nothing to repeat, so an earlier retry is dropped too.
      json = this.entryToSave(editor);
    } catch (error) {
      session.retryAction = null;
      return session.message(messageOf(error), true);
    }
    await this.act('正在保存并核对内容…', async () => {
      // The entry decides, not the id, because a new entry keeps its id after a failed first try.
      const [path, method] = editor.entry ? [pathOf(json.id), 'PUT'] : [ASSETS, 'POST'];
      const written = await session
        .request<{ asset?: SkillEntry }>(path, { method, json })
        .catch(error => this.takeNewer(editor, error));
      const { asset } = await session.request<{ asset?: SkillEntry }>(pathOf(json.id));
      // An earlier try may have created the entry with an older text. Another POST wouldn't replace that text, but a PUT does.
      if (asset?.id === json.id) editor.entry = asset;
      // The write must confirm the id, and the copy read back must match what was sent. Otherwise
      // the form stays open and nothing is lost.
      if (written.asset?.id !== json.id || !isSameContent(json, asset))
        throw new Failure('保存结果未能核对，请保留内容并刷新后重试。');
      // Comes before `changed`, whose sync would find the form open and be put off.
      this.discard();
      await this.changed();
      return '已保存到个人 Skill 库。';
    });
    // Another try sends what the form holds by then.
    if (this.form === editor) session.retryAction = () => this.form === editor && this.save(editor);
  }

  saveNote({ entry, fields }: NoteForm): Promise<void> {
    const { session } = this.host;
    return this.act('正在保存备注…', async () => {
      // Notes have their own address and version, so saving one doesn't send the entry's text. An
      // entry without a note version starts at 0.
      const json = { note: fields.text, version: entry.skillNoteVersion ?? 0 };
      const written = await session.request<{ asset?: SkillEntry }>(`${pathOf(entry.id)}/note`, { method: 'PUT', json });
      const read = await session.request<{ asset?: SkillEntry }>(pathOf(entry.id));
      // Both the answer and the copy read back must hold the note. A missing asset counts as a
      // mismatch.
      if ([written, read].some(({ asset }) => asset?.skillNote !== json.note))
        throw new Failure('备注保存结果未能核对，请保留内容后重试。');
      this.discard();
      await this.changed();
      return json.note ? '备注已保存。' : '备注已清除。';
    });
  }
}
