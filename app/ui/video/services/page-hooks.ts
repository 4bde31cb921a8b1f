// When the task list follows the cloud, and what the page answers when an update wants to reload it.
import { onPageEvent } from '../../../rules/events.ts';
import { isDiscarding, onPageUpdate } from '../../kit/page/restart.ts';
import { scheduleProjectEditorSave, saveProjectEditorDraft } from '../composer/project-draft.ts';
import { element, editor } from '../elements.ts';
import { syncVisibleTaskHistory } from '../tasks/history-sync.ts';
import { taskList } from '../tasks/list.ts';
import { submissionQueue } from '../submit/state.ts';
import { composer } from '../composer/content.ts';
import { assetLibrary } from '../assets/state.ts';

// ---- Composer draft and task history

const HISTORY_SYNC_MS = 15_000;

export function bindPageWork(): void {
  window.addEventListener('pagehide', () => {
    if (!isDiscarding()) saveProjectEditorDraft();
  });
  element('studioGenerateView')?.addEventListener('change', scheduleProjectEditorSave);

  for (const name of ['focus', 'online', 'hashchange']) window.addEventListener(name, syncVisibleTaskHistory);
  document.addEventListener('visibilitychange', syncVisibleTaskHistory);
  onPageEvent(window, 'workspace:visibility', ({ active }) => active && syncVisibleTaskHistory());
  setInterval(syncVisibleTaskHistory, HISTORY_SYNC_MS);
}

// ---- Quiet reload of the pages

const ENDED = new Set(['succeed', 'succeeded', 'failed', 'submit_failed', 'cancelled']);

/** Only a page on which nothing is begun and nothing runs may be reloaded without a word. */
const isIdle = (): boolean =>
  document.body.dataset.studioView === 'home' &&
  !submissionQueue.isGenerating &&
  !composer.images.length &&
  !composer.referenceMedia.length &&
  !editor()?.textContent?.trim() &&
  taskList.tasks.every(task => ENDED.has(String(task.status))) &&
  !taskList.taskClearInFlight &&
  !taskList.taskRestoreBatchRunning &&
  !assetLibrary.assetMutationBusy;

export const answerPageUpdates = (): void => onPageUpdate(isIdle);
