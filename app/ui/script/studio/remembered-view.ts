// Remembers the step and the asset category across a reload of the page, until the window is closed.
import { isAssetKind } from '../../../rules/asset-kinds.ts';
import { sessionKeys } from '../../../rules/stored-keys.ts';
import { stored } from '../../kit/stored.ts';
import { needsScriptPreparation } from '../core/adaptation.ts';
import type { NovelScriptDraft } from '../core/types.ts';
import type { StudioStep } from './contract.ts';
import type { StudioSession } from './session.ts';

/**
 * Only a saved step found in this list is restored.
 */
const STEPS: readonly StudioStep[] = ['style', 'script', 'shots', 'assets', 'batch'];

/**
 * The preset with the id 'none' counts as no style, just like a missing choice.
 */
function hasStyle(draft: NovelScriptDraft): boolean {
  const choice = draft.studio?.styleChoice;
  return Boolean(choice) && !(choice?.type === 'preset' && choice.id === 'none');
}

function parsed(text: string): Record<string, unknown> {
  try {
    // The spread turns a stored `null` or number into an empty object, and text that isn't JSON
    // ends in the catch. The caller can read fields without further tests but must check their
    // values.
    return { ...JSON.parse(text) };
  } catch {
    return {};
  }
}

/** Returns a function to call at every redraw. The first call restores the view. Each call fits it to the draft and saves it. */
export function createViewMemory(session: StudioSession): (draft: NovelScriptDraft) => void {
  const { host, view } = session;
  const record = () => stored(sessionKeys.studioView(host.owner(), host.projectId), { session: true });
  // Undefined until the first call has finished, which is what triggers the restoring. Later it
  // holds the last text, so unchanged views aren't written again.
  let written: string | undefined;

  function restoreView(draft: NovelScriptDraft): void {
    const saved = parsed(record().get());
    // The record belongs to another draft, so the view stays as it is.
    if (saved.draftId !== draft.id) return;
    if (saved.filter === 'all' || isAssetKind(saved.filter)) view.filter = saved.filter;
    view.assetScope = saved.assetScope === 'all' ? 'all' : 'current';
    const step = STEPS.find(known => known === saved.step);
    if (step) session.restorePendingView = false;
    // Without a style the category and scope are restored, but the step isn't.
    if (!hasStyle(draft)) return;
    // A pending style forces the 'style' step. The caller then clears the flag, since this draft
    // has a style.
    view.stylePending = Boolean(saved.stylePending ?? saved.entryStylePending);
    view.step = view.stylePending ? 'style' : (step ?? 'style');
    const episode = session.episode();
    // An applied adaptation lets 'shots' through, while 'batch' is tested regardless. A saved
    // 'shots' without one becomes 'script' if the episode still needs preparation.
    const needsScreenplay = view.step === 'batch' || (view.step === 'shots' && !episode?.adaptation?.applied);
    if (needsScreenplay && needsScriptPreparation(episode)) view.step = 'script';
  }

  return draft => {
    if (written === undefined) restoreView(draft);
    if (hasStyle(draft)) view.stylePending = false;
    if (draft.episodes.length === 1) view.assetScope = 'current';
    const { step, stylePending, filter, assetScope } = view;
    const text = JSON.stringify({ draftId: draft.id, step, stylePending, filter, assetScope });
    if (text !== written) record().set(text);
    written = text;
  };
}
