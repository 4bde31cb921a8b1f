// The script as one text in the project's own document: the desktop lays it into the project's folder, where it outlives the
// browser's profile, and the project's conversations read it.
import { objectOf } from '../../../rules/records.ts';
import { MAX_SCRIPT } from '../../../rules/script/script-chunks.ts';
import { serial } from '../../../rules/queue.ts';
import { type DocumentReply, workflowRequest } from '../../kit/workflow/documents.ts';
import { wholeScript } from './episode-tools.ts';
import type { ScriptPage } from './page.ts';

const PAUSE_MS = 3000;

export type ProjectText = ReturnType<typeof createProjectText>;

export function createProjectText(page: ScriptPage) {
  const inTurn = serial();
  let timer: ReturnType<typeof setTimeout> | undefined;
  /** What the document is known to hold. */
  let stored = '';

  /** The draft may have been changed, replaced or taken over by another window during any wait. */
  const current = () => {
    const { draft } = page;
    const text = draft && !page.dead && !page.stopped() ? wholeScript(draft, MAX_SCRIPT) : '';
    return draft && text && text !== stored ? { text, id: draft.id } : undefined;
  };

  async function write(): Promise<void> {
    if (!current()) return;
    const { owner } = page;
    const path = `/${encodeURIComponent(page.projectId)}/draft`;
    const document = await workflowRequest<DocumentReply>(path, { owner });
    const next = current();
    if (!next) return;
    const before = objectOf(document.value);
    if (before['text'] !== next.text) {
      const value = { assets: [], ...before, version: 1, ...next };
      const change = { revision: document.revision, mutationId: crypto.randomUUID(), value };
      await workflowRequest(path, { owner, method: 'PUT', body: JSON.stringify(change) });
    }
    stored = next.text;
  }

  return {
    /** Some seconds after the last call. Nobody waits for it, and the next save tries again what has failed. */
    follow(): void {
      if (!window.rozudovuLibrary?.isLocal()) return;
      clearTimeout(timer);
      timer = setTimeout(() => inTurn(write).catch(() => {}), PAUSE_MS);
    },
  };
}
