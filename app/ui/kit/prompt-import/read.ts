// Reads the prompts of a file. The file's name decides which reader is used.
import { Failure } from '../../../rules/failure.ts';
import { pageFiles } from '../../../rules/page-files.ts';
import { type PromptCandidate, promptCandidate, TEMPLATE_LIMIT } from '../../../rules/prompt-files.ts';
import { isPdfPasswordFailure, pdfPageText, withPdf } from '../media/pdf-text.ts';
import { readScriptFile } from '../script-file.ts';

export type WorkerAnswer = { rows: PromptCandidate[] } | { error: string };

const MIB = 1024 * 1024;
/**
 * Applies to PDF files and to the worker, each with its own timer. Word files are read without it.
 */
const TIME_LIMIT_MS = 30_000;
const PDF_LIMITS = { bytes: 20 * MIB, pages: 200, characters: 1_500_000 };

const cancelled = () => new DOMException('已取消导入', 'AbortError');

async function readPdf(file: File, maxCharacters: number, signal?: AbortSignal): Promise<string> {
  if (file.size > PDF_LIMITS.bytes) throw new Failure('PDF 最多 20 MiB，请拆分后导入');
  const timer = AbortSignal.timeout(TIME_LIMIT_MS);
  // The two signals are joined for the reader but also kept apart, so that the `catch` below can
  // tell a cancellation from a timeout.
  const stop = signal ? AbortSignal.any([signal, timer]) : timer;
  try {
    return await withPdf(file, stop, async pdf => {
      if (pdf.numPages > PDF_LIMITS.pages) throw new Failure('PDF 超过 200 页，请拆分后导入');
      let text = '';
      for (let number = 1; number <= pdf.numPages; number++) {
        stop.throwIfAborted();
        text += (number > 1 ? '\n\n' : '') + (await pdfPageText(pdf, number));
        // Checked after each page, so that an overlong PDF stops early. The separators count too:
        // two pages of 100 characters make 202.
        if (text.length > Math.min(maxCharacters, PDF_LIMITS.characters)) throw new Failure('PDF 正文过长，请拆分后导入');
      }
      if (!text.trim()) throw new Failure('PDF 没有可提取文字；扫描件请先识别为文字后导入');
      return text;
    });
  } catch (error) {
    // The signals are examined before the error, because an interrupted reader may fail with an
    // error of another kind. A cancellation takes precedence over a timeout.
    if (signal?.aborted) throw cancelled();
    if (timer.aborted) throw new Failure('PDF 读取超时，请拆分后导入');
    if (isPdfPasswordFailure(error)) throw new Failure('PDF 有密码，请解锁后导入');
    throw error instanceof Failure ? error : new Failure('PDF 读取失败，文件可能已损坏', { cause: error });
  }
}

async function readInWorker(file: File, signal?: AbortSignal): Promise<PromptCandidate[]> {
  let worker: Worker | undefined;
  let timer = 0;
  const done = new AbortController();
  try {
    return await new Promise((resolve, reject) => {
      const notStarted = () => reject(new Failure('提示词读取组件未能启动，请重新打开客户端后再试'));
      timer = window.setTimeout(() => reject(new Failure('提示词文件解析超时，请解压或拆成单个文本文件后重试')), TIME_LIMIT_MS);
      // The listener is bound to `done`, so it is removed from the caller's signal when this
      // reading ends.
      signal?.addEventListener('abort', () => reject(cancelled()), { signal: done.signal });
      try {
        worker = new Worker(`/${pageFiles.promptImportWorker}`, { type: 'module' });
        worker.onerror = notStarted;
        worker.onmessage = ({ data }: MessageEvent<WorkerAnswer>) =>
          'error' in data ? reject(new Failure(data.error)) : resolve(data.rows);
        worker.postMessage({ file });
      } catch {
        notStarted();
      }
    });
  } finally {
    // Runs after every outcome. Without `terminate`, the worker could go on unpacking after a
    // timeout or a cancellation.
    clearTimeout(timer);
    done.abort();
    worker?.terminate();
  }
}

/** `maxCharacters` applies only to PDF and Word files. For other files, the chooser tells the user which prompt is too long. */
export async function readPromptCandidates(
  file: File,
  { signal, maxCharacters = TEMPLATE_LIMIT }: { signal?: AbortSignal; maxCharacters?: number } = {},
): Promise<PromptCandidate[]> {
  // A signal that is already aborted doesn't fire 'abort' again, so the listener in `readInWorker`
  // would miss it.
  if (signal?.aborted) throw cancelled();
  if (/\.pdf$/i.test(file.name))
    return [promptCandidate(file.name, await readPdf(file, maxCharacters, signal), 'PDF 文字正文（不含图片）')];
  if (!/\.docx$/i.test(file.name)) return readInWorker(file, signal);
  const text = await readScriptFile(file, { maxCharacters, maxBytes: 16 * MIB });
  // `readScriptFile` doesn't get the signal, so a cancellation during the reading is noticed only
  // here.
  if (signal?.aborted) throw cancelled();
  return [promptCandidate(file.name, text, 'Word 正文')];
}
