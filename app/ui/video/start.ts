// The start of the video page, in its order: storage first, then the account, then what belongs to the account.
import { storedKeys } from '../../rules/stored-keys.ts';
import { initAuth } from './account/check.ts';
import { openConfigModal } from './account/dialog.tsx';
import { setAuthGateLocked } from './account/sign-in.ts';
import { bindVideoChannel, renderDurations, renderRatios, syncGenerateButtonState } from './credits.ts';
import { renderTasks } from './drawing.ts';
import { element } from './elements.ts';
import { bindTaskListUi } from './list/list.tsx';
import { selectedDerodoModel } from './models/catalog.ts';
import { authState, storageSet } from './state.ts';
import { handleGenerateClick } from './submit/queue.ts';
import { loadStoredTaskIndex, bindTaskRestoreScroll, restoreNextStoredTaskBatch } from './tasks/restore.ts';
import { restoreServerTaskHistory } from './tasks/history-sync.ts';

export async function init(): Promise<void> {
  bindTaskListUi();
  await initAuth();
  bindVideoChannel();
  renderRatios();
  renderDurations();
  element('count')?.addEventListener('change', syncGenerateButtonState);
  element('duration')?.addEventListener('change', () => {
    const model = selectedDerodoModel();
    if (model) storageSet(storedKeys.videoDuration(model), element('duration')?.value);
    syncGenerateButtonState();
  });
  element('generateBtn')?.addEventListener('click', () => void handleGenerateClick());
  const indexed = await loadStoredTaskIndex();
  bindTaskRestoreScroll();
  if (authState.authenticated && indexed) {
    restoreNextStoredTaskBatch().catch(() => undefined);
    restoreServerTaskHistory().catch(() => undefined);
  } else renderTasks();
  if (!authState.authenticated) {
    setAuthGateLocked(true);
    openConfigModal();
  }
  syncGenerateButtonState();
}
