// Imports the batch's document, splits it into shots, and starts new batches. If a step fails, text and shots stay as they were.
import { Failure } from '../../../rules/failure.ts';
import { readScriptFile } from '../../kit/script-file.ts';
import { siteConfirm } from '../../kit/site-dialogs.tsx';
import {
  type BatchRecord,
  batchReplacementMessage,
  editedShots,
  emptyBatchDraft,
  hasContent,
  hasTasks,
  idForNewShots,
  newShots,
  type SplitMode,
} from './records/batch.ts';
import type { BatchSession } from './session.ts';
import { recognizeBatchWithAI } from './splitting/ai-split.ts';
import { BatchApiPicker } from './splitting/api-picker.ts';
import { manualBatchPrompts } from './splitting/by-markers.ts';
import { splitBatchPrompts } from './splitting/by-structure.ts';
import { MAX_CHARACTERS, type SplitResult } from './splitting/document.ts';

type MarkerRules = Pick<BatchRecord, 'startMarker' | 'endMarker' | 'markerPosition'>;

const HAS_TASKS = '当前批次已有任务，不能重新拆分。请先处理完后新建批次。';
/**
 * Looks only at the name, in upper or lower case. Whether the content parses is checked in
 * `shotsOfJsonFile`.
 */
const isJson = (file: File) => /\.json$/i.test(file.name);

/** White space around a marker doesn't count when a document is split. */
const rulesOf = ({ startMarker, endMarker, markerPosition }: MarkerRules) =>
  JSON.stringify([startMarker.trim(), endMarker.trim(), markerPosition]);

/** The question before new shots replace those of the batch. Empty if the user has changed none of them. */
function replacementQuestion(batch: BatchRecord): string {
  // With shots 2 and 5 changed, this gives "2、5". With none it gives an empty string, which `&&`
  // returns as the answer.
  const numbers = editedShots(batch).join('、');
  return numbers && `第 ${numbers} 镜有你改过的文字或素材，会被新的分镜替换。是否继续？`;
}

async function readPromptFile(file: File): Promise<{ name: string; text: string }> {
  // `a.json` is handed to the reader as `a.json.txt`, while the returned name stays the user's own
  // for labels and errors.
  const asText = isJson(file) ? new File([file], `${file.name}.txt`) : file;
  return { name: file.name, text: await readScriptFile(asText, { maxCharacters: MAX_CHARACTERS }) };
}

function shotsOfJsonFile({ name, text }: { name: string; text: string }): SplitResult['shots'] {
  try {
    // The parsed value is dropped, because `splitBatchPrompts` takes the text. This only stops
    // broken JSON from being split as if it were prose.
    JSON.parse(text);
  } catch {
    throw new Failure(`${name} 不是有效的 JSON，原批次已保留。`);
  }
  return splitBatchPrompts(text).shots;
}

/**
 * Long work runs in `session.act` and small settings in `session.edit`, so both do nothing while
 * the session is busy. New shots are prepared first and stored by a single `session.replace` near
 * the end, which is why an earlier failure leaves the batch's text and shots alone.
 */
export class BatchSource {
  readonly picker: BatchApiPicker;
  /** Cancels the AI split while one runs. */
  recognition: AbortController | undefined;

  constructor(private readonly session: BatchSession) {
    this.picker = new BatchApiPicker({
      scope: () => session.current,
      lock: work => session.act(work),
      changed: () => session.changed(),
    });
  }

  setMode(mode: SplitMode): void {
    this.session.edit(batch => {
      batch.mode = mode;
      // Not awaited, since `edit` takes a synchronous change and saves right after it.
      if (mode === 'ai') void this.picker.load();
      const hints = {
        manual: '填写开始和结束标记，切分完成后即可运行。',
        ai: '点击“AI 识别分镜”才会调用推理接口；现有分镜在新结果通过检查前保留。',
      };
      this.session.say(hints[mode], 'answer');
    });
  }

  setMarkers(rules: Partial<MarkerRules>): void {
    this.session.edit(batch => {
      // Must come before the assignment, while the batch still holds its old markers. The first
      // change records the rules that fit the shots and later ones keep them: 始 to 始始 to 始 ends
      // clean. After a text upload the batch is dirty with no recorded rules, so no markers can
      // match.
      const rulesBefore = batch.dirty ? batch.rulesBefore : rulesOf(batch);
      Object.assign(batch, rules, { markerRulesExplicit: true, rulesBefore });
      batch.dirty = rulesOf(batch) !== rulesBefore;
      const isReady = !batch.dirty && batch.shots.length > 0;
      const text = isReady ? '首尾规则已改回，现有分镜可以运行。' : '首尾规则已保存，点击“按首尾标记切分”应用。';
      this.session.say(text, 'answer');
    });
  }

  /** Asks the question, if there is one. Returns undefined if the user declines, or if the batch is busy or no longer shown. */
  private async confirmedBatch(question: (batch: BatchRecord) => string): Promise<BatchRecord | undefined> {
    const { session } = this;
    if (session.busy || !session.current) return undefined;
    // Syncs first, so that the question is about the batch as it is now, even if another page has
    // just replaced it.
    const batch = session.newest();
    const text = question(batch);
    if (text && !(await siteConfirm(text))) return undefined;
    // The dialog may stay open for long. Meanwhile another action may have started, or the project
    // or batch may have changed, and the answer wouldn't apply.
    return !session.busy && session.current === batch ? batch : undefined;
  }

  async importFiles(files: readonly File[]): Promise<void> {
    const { session } = this;
    const question = (batch: BatchRecord) => (hasTasks(batch) ? batchReplacementMessage : replacementQuestion(batch));
    if (!files.length || !(await this.confirmedBatch(question))) return;
    await session.act(async (batch, isWanted) => {
      session.say(`正在读取 ${files.length} 个提示词文件…`);
      const read = [];
      // Reads one file after another, so the joined text and the shots keep the order of the
      // selection.
      for (const file of files) read.push(await readPromptFile(file));
      if (!isWanted()) return;
      const source = read.map(({ text }) => text).join('\n\n---\n\n');
      // The limit counts the separators too: two files of exactly half the limit are refused,
      // because the join adds 7 characters.
      if (source.length > MAX_CHARACTERS) throw new Failure('每批提示词最多 50 万字');
      // One text file among JSON files makes the whole import plain text that still needs a split.
      // Broken JSON throws here, before anything is replaced.
      const structured = files.every(isJson) ? newShots(read.flatMap(shotsOfJsonFile)) : undefined;
      if (structured) await session.reloadAssets(isWanted);
      if (!isWanted()) return;

      // Links tasks made in another page since the question, because the next line depends on
      // `hasTasks`. A batch with tasks isn't reused: the import starts from an empty draft.
      session.sync();
      const { execution: _execution, studioTransferId: _transfer, ...base } = hasTasks(batch) ? emptyBatchDraft(batch) : batch;
      const fileLabel = files.map(({ name }) => name).join('、');
      // The user has just agreed to lose the changes, so the split of the new text doesn't ask again.
      const shots = structured ?? base.shots.map(({ original: _original, ...shot }) => shot);
      // A text import keeps the old shots but marks them dirty until a split replaces them.
      // Clearing `rulesBefore` keeps `setMarkers` from declaring them valid again.
      session.replace({ ...base, id: idForNewShots(base), source, fileLabel, dirty: !structured, rulesBefore: undefined, shots });
      if (!structured)
        return session.say(`已读取 ${files.length} 个文件。请选择 AI 识别分镜，或填写首尾标记后手动切分。`, 'answer');
      // `replace` has already started this without waiting. This call takes over from it, so the
      // closing notice comes after the planning.
      await session.warmPlans();
      session.say(`已按 JSON 自带结构导入 ${structured.length} 个分镜，未调用 AI。`);
    });
  }

  private async recognize(batch: BatchRecord, guard: () => void, signal: AbortSignal): Promise<SplitResult> {
    const selection = await this.picker.selection();
    // Choosing the interface may take time, so check again before any text goes to the AI.
    guard();
    return recognizeBatchWithAI(batch.source, {
      selection,
      owner: batch.owner,
      projectId: batch.projectId,
      records: batch.aiRequests,
      save: () => this.session.save(),
      guard,
      signal,
      onProgress: text => this.session.say(text),
    });
  }

  analyze(): Promise<void> {
    const { session } = this;
    return session.act(async (batch, isWanted) => {
      // Only the AI split can be cancelled; a split by markers has no signal.
      const stop = batch.mode === 'ai' ? new AbortController() : undefined;
      // Syncs before looking, so a task made in another page counts too. It runs at the start and
      // again just before the shots are replaced.
      const refuseWithTasks = () => {
        session.sync();
        if (hasTasks(batch)) throw new Failure(HAS_TASKS);
      };
      refuseWithTasks();
      const { source } = batch;
      // Another page may have uploaded another text. The user would see that one, and pay for the shots of the old one.
      const guard = () => {
        if (!isWanted() || batch.source !== source) throw new Failure('项目或提示词已变化，识别结果未应用');
      };
      const question = replacementQuestion(batch);
      // The session is already busy here, so no other action can start while the dialog is open.
      if (question && !(await siteConfirm(question))) return;
      this.recognition = stop;
      try {
        const { shots, note } = stop
          ? await this.recognize(batch, guard, stop.signal)
          : manualBatchPrompts(batch.source, batch.startMarker, batch.endMarker, { position: batch.markerPosition });
        await session.reloadAssets(isWanted);
        // A cancel during the library reload would otherwise go unnoticed and the new shots would
        // still be stored.
        stop?.signal.throwIfAborted();
        refuseWithTasks();
        // Comes after the sync in `refuseWithTasks`, which brings in a text uploaded by another
        // page. In the other order the comparison could miss it.
        guard();
        const { execution: _execution, ...kept } = batch;
        session.replace({ ...kept, id: idForNewShots(batch), shots: newShots(shots), dirty: false });
        await session.warmPlans();
        session.say(`已识别 ${shots.length} 个分镜。${note}`);
      } catch (error) {
        // Only a cancel in a batch that is still wanted gets the cancel message. Other errors pass
        // through unchanged.
        if (!stop?.signal.aborted || !isWanted()) throw error;
        throw new Failure('已取消识别，原文和原有分镜保留。再次识别将优先恢复原请求。');
      } finally {
        this.recognition = undefined;
      }
    });
  }

  cancelRecognition(): void {
    // Does nothing if no AI split runs. The notice below shows at once, before the split has
    // stopped.
    this.recognition?.abort();
    this.session.say('已取消等待，原文和原有分镜保留；已发送的 AI 请求可在下次识别时恢复。');
  }

  /** The old batch's tasks stay as they are. */
  async newBatch(): Promise<void> {
    const clearing = '清空当前提示词并新建批次？已生成的视频和任务记录保留。';
    // Tasks come first, then any content. An empty batch is replaced without a question.
    const batch = await this.confirmedBatch(shown =>
      hasTasks(shown) ? batchReplacementMessage : hasContent(shown) ? clearing : '',
    );
    if (!batch) return;
    await this.session.act(async () => {
      this.session.sync();
      this.session.replace(emptyBatchDraft(batch));
      this.session.say('新批次已就绪，可以重新上传。');
    });
  }
}
