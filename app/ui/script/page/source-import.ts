// A novel or screenplay file becomes one unconfirmed episode. A failed import leaves the draft as it was.
import { deadline } from '../../../rules/deadline.ts';
import { Failure } from '../../../rules/failure.ts';
import { splitName } from '../../../rules/file-names.ts';
import { cut } from '../../../rules/text.ts';
import { changeDraft, remember } from '../../kit/draft-change.ts';
import { publish } from '../../kit/publish.ts';
import { GARBLED, readScriptFile } from '../../kit/script-file.ts';
import { hasProduction } from '../core/adaptation.ts';
import { currentEpisode, importStudioSource } from '../core/episodes.ts';
import type { NovelScriptDraft, StudioEpisode } from '../core/types.ts';
import type { StudioContext } from '../studio/contract.ts';
import type { ScriptPage } from './page.ts';

/** How long each phase of an import took, for support. It holds no name and no text. */
interface ImportTrace {
  bytes: number;
  /**
   * `ms` is the time from the start of the import to the start of the phase, not the phase's
   * length. With phases at 0 and 420 and an `elapsedMs` of 600, the first took 420 ms and the
   * second 180 ms.
   */
  phases: { phase: string; ms: number }[];
  characters?: number;
  completed?: true;
  /**
   * Only the error's class name, since a message could contain the file's name.
   */
  error?: string;
  elapsedMs?: number;
}

declare global {
  interface PageGlobals {
    DaveduStudioImportDiagnostics?: ImportTrace[];
  }
}

const WAIT_MS = 30_000;
const KEPT_TRACES = 20;

/**
 * Ends the wait, not the work: `work` gets no signal, so after a timeout it may run on, and its
 * result is dropped.
 */
async function inTime<T>(work: () => Promise<T>, late: string): Promise<T> {
  const limit = deadline(undefined, { totalMs: WAIT_MS, total: () => new Failure(late) });
  try {
    return await limit.wait(work);
  } finally {
    limit.close();
  }
}

/** Shows the phase that an import is in, with its seconds, and keeps the trace. */
function followImport(page: ScriptPage, file: File) {
  const began = performance.now();
  const elapsed = () => Math.round(performance.now() - began);
  const trace: ImportTrace = { bytes: file.size, phases: [] };
  let timer = 0;
  return {
    trace,
    enter(phase: string) {
      // `elapsedMs` also marks the end. A file read that outlasts its limit can still call `enter`
      // after `end`, and would then start an interval that nothing clears.
      if (trace.elapsedMs !== undefined) return;
      const since = elapsed();
      trace.phases.push({ phase: phase.replace(file.name, '文件'), ms: since });
      page.status(phase);
      clearInterval(timer);
      // Counts from the start of this phase. If it began at 1200 ms and the import is now at 4300
      // ms, the status shows 3 seconds.
      timer = window.setInterval(() => page.status(`${phase}（${Math.round((elapsed() - since) / 1000)} 秒）`), 1000);
    },
    end() {
      clearInterval(timer);
      trace.elapsedMs = elapsed();
      publish('DaveduStudioImportDiagnostics', [...(window.DaveduStudioImportDiagnostics ?? []), trace].slice(-KEPT_TRACES));
    },
  };
}

/** Replaces the current episode if it is empty. Otherwise adds the imported one at the end. */
function addImported(draft: NovelScriptDraft, episodes: StudioEpisode[], name: string): void {
  const current = currentEpisode(draft);
  // Whitespace counts as empty, but an episode with a split or with production is kept even if its
  // script is blank. The imported episodes take over the processing mode of the one they replace.
  if (current && !current.script.trim() && !current.episodeSplit && !hasProduction(current)) {
    if (current.processingMode) for (const episode of episodes) episode.processingMode = current.processingMode;
    draft.episodes.splice(draft.episodes.indexOf(current), 1, ...episodes);
  } else {
    // Must come before the push: the old length is the index of the first imported episode. With
    // three episodes present, that is 3.
    draft.selected = draft.episodes.length;
    draft.episodes.push(...episodes);
  }
  draft.mode = 'script';
  draft.name ||= cut(name, 80);
}

async function runImport(page: ScriptPage, studio: StudioContext, file: File): Promise<void> {
  const { trace, enter, end } = followImport(page, file);
  try {
    enter(`正在读取 ${file.name}…`);
    let doubt = '';
    const onDoubt = () => {
      doubt = GARBLED;
    };
    const read = async () => {
      const text = await readScriptFile(file, { maxCharacters: Infinity, maxBytes: Infinity, onDoubt });
      if (page.saving()) enter('文件已读取，正在等待已有草稿保存…');
      return text;
    };
    // Saving and reading run at the same time, each with its own 30 seconds. The first failure
    // ends the import, and the draft hasn't been touched by then.
    const [, text] = await Promise.all([
      inTime(page.flush, '已有草稿保存等待过久，请保留此窗口，稍后再导入。'),
      inTime(read, '本地文件读取超时，请重新选择文件或把文件复制到本机后再导入。'),
    ]);
    trace.characters = text.length;
    // Take the draft only now, after the waits, so that the import changes the one the page
    // currently holds.
    const { draft } = page.guard();
    enter('文件已读取，正在整理原文…');
    const [name] = splitName(file.name);
    const episodes = importStudioSource(text, name);
    // The four names are the fields that `addImported` writes. A failed save can put back only
    // what is remembered here, so a further field changed there must be added to this list.
    await changeDraft(
      [remember(draft, 'episodes', 'selected', 'mode', 'name')],
      () => {
        addImported(draft, episodes, name);
        enter('原文已载入，正在更新编辑器…');
      },
      async () => {
        enter('原文已载入，正在保存到本机…');
        await page.save();
        page.guard();
      },
    );
    const byHand = studio.plugins.workbench.intakeMode() === 'manual';
    page.status((byHand ? '文件已导入，请核对切分预览后保存分镜。' : '网文已导入，请划分并确认每集原文范围。') + doubt);
    trace.completed = true;
  } catch (error) {
    trace.error = error instanceof Error ? error.name : 'Error';
    throw error;
  } finally {
    end();
  }
}

export const importSourceFile = (page: ScriptPage, studio: StudioContext, file: File): Promise<void> =>
  page.attempt(async () => {
    page.guard();
    if (page.busy || page.modelChanging || studio.hasWork()) throw new Failure('当前操作结束后再导入剧本');
    // The workbench may refuse to let go of typed text. The import then stops without an error,
    // before it takes the page for itself.
    if (!(await studio.plugins.workbench.releaseTypedText())) return;
    await page.exclusive(() => runImport(page, studio, file));
  });
