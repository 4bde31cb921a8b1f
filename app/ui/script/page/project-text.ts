// Saves the script as one text in the project's document. The desktop program puts that text into the project's folder, where it
// survives the loss of the browser's profile. The project's conversations read it too.
import { objectOf } from '../../../rules/records.ts';
import { MAX_SCRIPT } from '../../../rules/script/script-chunks.ts';
import { serial } from '../../../rules/queue.ts';
import { type DocumentReply, workflowRequest } from '../../kit/workflow/documents.ts';
import { hasText, wholeScript } from './episode-tools.ts';
import type { ScriptPage } from './page.ts';

const PAUSE_MS = 3000;

export type ProjectText = ReturnType<typeof createProjectText>;

export function createProjectText(page: ScriptPage) {
  const inTurn = serial();
  let timer: ReturnType<typeof setTimeout> | undefined;
  /**
   * The document as it was last read or written. Another page may have changed it since: the library then refuses the next
   * change.
   */
  let known: DocumentReply | undefined;
  /** True once this page has seen text. Before that, an empty draft may only mean that the browser's profile was lost. */
  let hadText = false;

  /** Returns what to write, or undefined if there is nothing, another window has changed the draft, or the session has ended. */
  const current = () => {
    const { draft } = page;
    if (!draft || page.dead || page.stopped()) return undefined;
    const text = wholeScript(draft, MAX_SCRIPT);
    return text || hadText ? { text, id: draft.id, draftRevision: page.doc?.revision } : undefined;
  };

  async function write(): Promise<void> {
    if (!current()) return;
    const path = `/${encodeURIComponent(page.projectId)}/draft`;
    const { owner } = page;
    const { revision, value } = (known ??= await workflowRequest<DocumentReply>(path, { owner }));
    const next = current();
    const before = objectOf(value);
    if (!next || before['text'] === next.text) return;
    known = undefined;
    const change = { revision, mutationId: crypto.randomUUID(), value: { assets: [], ...before, version: 1, ...next } };
    known = await workflowRequest(path, { owner, method: 'PUT', body: JSON.stringify(change) });
  }

  return {
    /** Writes some seconds after the last call. Nobody waits for the result: if it fails, the next save tries again. */
    follow(): void {
      if (!window.rozudovuLibrary?.isLocal()) return;
      hadText ||= Boolean(page.draft?.episodes.some(hasText));
      clearTimeout(timer);
      timer = setTimeout(() => inTurn(write).catch(() => {}), PAUSE_MS);
    },
  };
}
