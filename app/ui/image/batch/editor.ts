// A batch of up to thirty prompts, made from a TXT file or from script assets. Each prompt can have a reference image. The batch
// is saved for the window's session, so it is still there after a reload.
import { isAssetKind } from '../../../rules/asset-kinds.ts';
import { Failure, messageOf } from '../../../rules/failure.ts';
import { isObject, type JsonObject, objectOf, stringOf } from '../../../rules/records.ts';
import { sessionKeys } from '../../../rules/stored-keys.ts';
import { cut } from '../../../rules/text.ts';
import type { ImageReference, ScriptAssetEntry } from '../../kit/contracts/image.ts';
import { mayDiscard } from '../../kit/design/dialog.tsx';
import { MAX_IMAGE_PROMPT } from '../../kit/image-job.ts';
import { referenceOf } from '../../kit/media/reference-image.ts';
import { latestRunOnly } from '../../kit/scope.ts';
import { stored } from '../../kit/stored.ts';
import { ReferenceSlot } from '../composer/reference-slot.ts';
import type { SourceAsset } from '../records/record.ts';
import { MAX_TEXT_BYTES, parsePromptText, readPromptFile } from './prompt-text.ts';

export const MAX_BATCH_ROWS = 30;
export const MAX_MARKER = 80;
const UPLOAD_TEXTS = { timedOut: '上传超时，请重新选择或移除参考图', failed: '上传失败，请重新选择或移除参考图' };

export interface ImageBatchTask {
  readonly id: string;
  prompt: string;
  /** The prompt as it was imported. */
  readonly original: string;
  readonly sourceAsset?: SourceAsset;
  readonly slot: ReferenceSlot;
}

export interface ImageBatchItem {
  prompt: string;
  sourceAsset?: SourceAsset;
  reference: ImageReference | null;
}

interface EditorOptions {
  onChange(): void;
  /** The user has cleared the batch. */
  onClear(): void;
}

const savedCopy = (scope: string) => stored(sessionKeys.imageBatch(scope), { session: true });

export class ImageBatchEditor {
  /** The account or project that the batch belongs to. Without one, the batch isn't saved. */
  scope = '';
  active = false;
  reading = false;
  fileName = '';
  startMarker = '';
  endMarker = '';
  rows: readonly ImageBatchTask[] = [];
  referenceEnabled = true;
  locked = false;
  storageWarning = '';
  private error = '';
  private sourceText = '';
  private readonly imports = latestRunOnly();

  constructor(private readonly options: EditorOptions) {}

  get count(): number {
    return this.rows.length;
  }

  /** Returns why the batch can't be submitted, or an empty text if nothing is wrong. */
  blockingError(): string {
    if (!this.active) return '';
    if (this.reading) return '正在读取 TXT 文件，请稍候';
    if (this.error) return this.error;
    if (!this.rows.length) return 'TXT 中没有有效提示词，请重新选择文件或调整标记';
    for (const [index, row] of this.rows.entries()) {
      const problem = this.problemOf(row);
      if (problem) return `第 ${index + 1} 条：${problem}`;
    }
    return '';
  }

  private problemOf({ prompt, slot }: ImageBatchTask): string {
    if (slot.busy) return '参考图正在上传';
    if (slot.error) return slot.error;
    if (!prompt.trim()) return '请输入提示词';
    if (prompt.trim().length > MAX_IMAGE_PROMPT) return '提示词不能超过 2048 个字符';
    return slot.reference && !this.referenceEnabled ? '当前接口不支持参考图，请移除后重试' : '';
  }

  snapshot(): ImageBatchItem[] {
    const blocked = this.blockingError();
    if (blocked) throw new Failure(blocked);
    return this.rows.map(({ prompt, sourceAsset, slot: { reference } }) => ({
      prompt: prompt.trim(),
      ...(sourceAsset && { sourceAsset }),
      reference: reference && { ...reference },
    }));
  }

  // ---- Rows

  private newRow(original: string, sourceAsset?: SourceAsset): ImageBatchTask {
    const slot = new ReferenceSlot(UPLOAD_TEXTS, () => this.notify());
    return { id: crypto.randomUUID(), prompt: original, original, sourceAsset, slot };
  }

  /** True if the user has reworded a prompt or chosen a reference image. */
  get changed(): boolean {
    return this.rows.some(({ prompt, original, slot }) => prompt !== original || !slot.isEmpty);
  }

  /** Asks first if the user has changed something. */
  private async mayDrop(): Promise<boolean> {
    const { rows } = this;
    if (this.locked || (this.changed && !(await mayDiscard()))) return false;
    // By now, the batch may have been submitted, or another project may be open.
    return !this.locked && rows === this.rows;
  }

  private setRows(rows: readonly ImageBatchTask[]): void {
    for (const row of this.rows) if (!rows.includes(row)) row.slot.empty();
    this.rows = rows;
  }

  setPrompt(row: ImageBatchTask, prompt: string): void {
    if (this.locked) return;
    row.prompt = prompt;
    this.notify();
  }

  get takesReferences(): boolean {
    return !this.locked && this.scope !== '' && this.referenceEnabled;
  }

  async pickReference(row: ImageBatchTask, file: File): Promise<void> {
    if (this.takesReferences && this.rows.includes(row)) await row.slot.upload(file);
  }

  removeReference(row: ImageBatchTask): void {
    if (this.locked) return;
    row.slot.empty();
    this.notify();
  }

  // ---- Beginning and ending a batch

  private drop(): void {
    this.imports.end();
    this.setRows([]);
    this.active = false;
    this.reading = false;
    this.error = '';
    this.sourceText = '';
    this.fileName = '';
    this.storageWarning = '';
  }

  /** The user may change the markers while the file is being read. The text is split by the latest ones. */
  async importFile(file: File): Promise<void> {
    if (!(await this.mayDrop())) return;
    this.drop();
    const { current } = this.imports.begin();
    this.active = true;
    this.reading = true;
    this.fileName = file.name;
    this.notify();
    try {
      const text = await readPromptFile(file);
      if (!current()) return;
      this.sourceText = text;
      this.parse();
    } catch (error) {
      if (!current()) return;
      this.error = messageOf(error, 'TXT 解析失败');
    }
    this.reading = false;
    this.notify();
  }

  /**
   * Splits the text again at every letter, but only until the user changes a row: one wrong letter must not cost them their work.
   * After that, new markers apply to the next file. A batch of script assets has no text to split.
   */
  updateMarkers(start: string, end: string): void {
    if (this.locked) return;
    this.startMarker = start;
    this.endMarker = end;
    if (this.sourceText && !this.changed) this.parse();
    this.notify();
  }

  private parse(): void {
    const prompts = parsePromptText(this.sourceText, this.startMarker, this.endMarker);
    if (!prompts.length) this.error = 'TXT 中没有有效提示词，请检查开始和结束标记';
    else if (prompts.length > MAX_BATCH_ROWS) this.error = '单次最多导入 30 条提示词';
    else if (prompts.some(({ length }) => length > MAX_IMAGE_PROMPT)) this.error = 'TXT 中每条提示词不能超过 2048 个字符';
    else this.error = '';
    this.setRows(this.error ? [] : prompts.map(prompt => this.newRow(prompt)));
  }

  importAssets(entries: readonly ScriptAssetEntry[]): void {
    if (this.locked || !this.scope) throw new Failure('请等待当前操作完成后重试');
    const isValid = ({ kind, prompt }: ScriptAssetEntry) =>
      isAssetKind(kind) && prompt?.trim() && prompt.length <= MAX_IMAGE_PROMPT;
    if (!entries.length || entries.length > MAX_BATCH_ROWS || !entries.every(isValid))
      throw new Failure('每次选择 1–30 项，每项提示词最多 2048 字');
    this.drop();
    this.active = true;
    this.startMarker = '';
    this.endMarker = '';
    this.fileName = `剧本资产 · ${entries.length} 项`;
    this.setRows(entries.map(({ name, kind, prompt }) => this.newRow(prompt, { name, kind })));
    this.notify();
  }

  /** Also called after submitting, so that the user doesn't pay for a batch twice. By then, another project may be open. */
  discard(scope: string): void {
    if (scope) savedCopy(scope).remove();
    if (scope !== this.scope) return;
    this.drop();
    this.notify();
  }

  async clear(): Promise<void> {
    if (!(await this.mayDrop())) return;
    this.startMarker = '';
    this.endMarker = '';
    this.discard(this.scope);
    this.options.onClear();
  }

  setReferenceEnabled(enabled: boolean): void {
    this.referenceEnabled = enabled;
    this.options.onChange();
  }

  setLocked(locked: boolean): void {
    this.locked = locked;
    this.options.onChange();
  }

  // ---- The saved copy

  private notify(): void {
    if (this.scope && !this.active) savedCopy(this.scope).remove();
    else if (this.scope) {
      const { sourceText, fileName, startMarker, endMarker, error, reading } = this;
      const tasks = this.rows.map(({ prompt, original, sourceAsset, slot }) => ({
        prompt,
        original,
        sourceAsset,
        reference: slot.reference,
        incomplete: slot.busy,
        error: slot.error,
      }));
      const kept = savedCopy(this.scope).set(
        JSON.stringify({ sourceText, fileName, startMarker, endMarker, error, reading, tasks }),
      );
      this.storageWarning = kept ? '' : '浏览器无法保存批量草稿，请勿在提交前刷新页面。';
    }
    this.options.onChange();
  }

  /** The saved copy of the previous scope stays and is restored when the user comes back to it. */
  setOwner(scope: string): void {
    if (scope === this.scope) return;
    this.locked = false;
    this.drop();
    this.startMarker = '';
    this.endMarker = '';
    this.scope = scope;
    if (scope) this.restore();
    this.options.onChange();
  }

  private restore(): void {
    let draft: JsonObject;
    try {
      draft = objectOf(JSON.parse(savedCopy(this.scope).get()));
    } catch {
      return;
    }
    const { sourceText, tasks } = draft;
    if (typeof sourceText !== 'string' || sourceText.length > MAX_TEXT_BYTES) return;
    if (!Array.isArray(tasks) || tasks.length > MAX_BATCH_ROWS) return;
    this.active = true;
    this.sourceText = sourceText;
    this.fileName = cut(stringOf(draft.fileName), 160) || '已恢复批量草稿';
    this.startMarker = cut(stringOf(draft.startMarker), MAX_MARKER);
    this.endMarker = cut(stringOf(draft.endMarker), MAX_MARKER);
    this.error = draft.reading ? 'TXT 导入未完成，请重新选择文件' : stringOf(draft.error);
    if (tasks.every(isObject)) this.setRows(tasks.map(task => this.restoredRow(task)));
    else this.error = '批量草稿无法恢复，请重新导入 TXT';
  }

  private restoredRow(task: JsonObject): ImageBatchTask {
    const { kind, name } = objectOf(task.sourceAsset);
    const sourceAsset = isAssetKind(kind) ? { kind, name: cut(stringOf(name), 120) } : undefined;
    const row = this.newRow(stringOf(task.original), sourceAsset);
    row.prompt = cut(stringOf(task.prompt), MAX_IMAGE_PROMPT);
    try {
      if (task.reference) row.slot.reference = referenceOf(task.reference);
      else if (task.incomplete || task.error) row.slot.error = '参考图上传未完成，请重新选择或移除';
    } catch {
      row.slot.error = '参考图地址无效，请重新选择或移除';
    }
    return row;
  }
}
