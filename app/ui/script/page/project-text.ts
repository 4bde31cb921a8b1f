// The script as one text in the project's own document: the desktop lays it into the project's folder, where it outlives the
// browser's profile, and the project's conversations read it.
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
  /** The document as it was last read or written. Another page may have changed it since: the library then refuses the next change. */
  let known: DocumentReply | undefined;
  /** A draft without a text has been cleared only when this page has seen one: after the loss of a profile it is merely new. */
  let hadText = false;

  /** Absent once another window has taken the draft over, or the session has ended. */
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
    /** Some seconds after the last call. Nobody waits for it, and the next save tries again what has failed. */
    follow(): void {
      if (!window.rozudovuLibrary?.isLocal()) return;
      hadText ||= Boolean(page.draft?.episodes.some(hasText));
      clearTimeout(timer);
      timer = setTimeout(() => inTurn(write).catch(() => {}), PAUSE_MS);
    },
  };
}
