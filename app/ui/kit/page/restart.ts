// What a page answers before an update: before the program restarts, and before the pages are reloaded in the background.
//
// If a page has no answer for a restart, any text in its fields counts as unsaved work. Put `data-unsaved="false"` on an element
// whose fields don't count, such as filters, or settings that are already saved.
import type { RestartCheck } from '../contracts/page.ts';

/**
 * Runs `check` before a restart, so that the page can save its state. The restart stops unless the check returns true. The
 * message of a thrown error is shown. The check runs twice. The second time every write is refused, and a refused write can stop
 * the restart. So write only if something has changed since the first time.
 */
export function onRestart(check: RestartCheck): () => void {
  checks.add(check);
  window.DaveduUpdateRestartPage = async ({ discardUnsaved = false } = {}) => {
    for (const each of checks) if ((await each({ discardUnsaved })) !== true) return false;
    return true;
  };
  return () => checks.delete(check);
}
const checks = new Set<RestartCheck>();

/** Like `onRestart`, for a component that is used by several pages or, like the works center, belongs to the top window. */
export function addRestartCheck(check: RestartCheck, where: Window = window): () => void {
  const list = (where.DaveduUpdateRestartChecks ??= []);
  list.push(check);
  return () => {
    const at = list.indexOf(check);
    if (at >= 0) list.splice(at, 1);
  };
}

/** Says whether this page may be reloaded right now. A page that doesn't say so counts as busy. */
export function allowPageUpdateWhen(idle: () => boolean): void {
  window.DaveduUiUpdatePage = idle;
}

/** True while the program restarts for an update and the user has agreed to lose unsaved work. */
export function isDiscarding(): boolean {
  try {
    return (window.top as Window).DaveduUpdateRestart?.isDiscarding() === true;
  } catch {
    return false;
  }
}
