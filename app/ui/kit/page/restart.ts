// A page's answers to the two update gates: the restart of the application, and the quiet reload of the pages.
//
// A page that answers no restart is judged by its fields: what was typed or stands in them counts as unsaved. Below an element
// with `data-unsaved="false"` it doesn't: filters, and settings that are saved.
import type { RestartCheck } from '../contracts/page.ts';

/**
 * Lets this page's state be saved before a restart. Answering anything but true, or throwing, stops the restart; a thrown
 * text is shown. The check runs twice, the second time while writes are refused: write only what changed since.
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

/** The same for a component that lives in more than one page, or, like the works center, in the top window. */
export function addRestartCheck(check: RestartCheck, where: Window = window): () => void {
  const list = (where.DaveduUpdateRestartChecks ??= []);
  list.push(check);
  return () => {
    const at = list.indexOf(check);
    if (at >= 0) list.splice(at, 1);
  };
}

/** Says whether this page may be reloaded right now. A page that doesn't say so counts as busy. */
export function onPageUpdate(idle: () => boolean): void {
  window.DaveduUiUpdatePage = idle;
}

/** True while a prepared restart throws unsaved work away: a page then saves nothing as it goes. */
export function isDiscarding(): boolean {
  try {
    return (window.top as Window).DaveduUpdateRestart?.isDiscarding() === true;
  } catch {
    return false;
  }
}
