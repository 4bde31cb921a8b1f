// What this page has to finish or save before the program may restart for an update. A refusal says what to do first.
import { Failure } from '../../rules/failure.ts';
import type { RestartOptions } from '../kit/contracts/page.ts';
import { allowPageUpdateWhen, onRestart } from '../kit/page/restart.ts';
import { authState } from './account/state.ts';
import { assetLibrary } from './assets/state.ts';
import { projectEditor } from './composer/drafts.ts';
import { saveProjectEditorDraft, saveUnsavedProjects } from './composer/project-draft.ts';
import { composer } from './composer/state.ts';
import { editor } from './elements.ts';
import { hasUnsentEdit } from './player/regenerate.tsx';
import { submissionQueue } from './submit/state.ts';
import { flushTaskPersistence, persistTaskList } from './tasks/entries.ts';
import { taskList } from './tasks/state.ts';

/**
 * Views in which a restart may go on without `discardUnsaved`. A missing `studioView` becomes an
 * empty string and is refused.
 */
const RESTARTABLE_VIEWS = new Set(['home', 'generate', 'projects']);

/**
 * Throws for work that must finish first, whether or not the user gives up unsaved content. The
 * first match decides the text: with a task being submitted and an upload running, the user reads
 * about the task.
 */
function refuseWhileBusy(): void {
  const refuse = (text: string): never => {
    throw new Failure(text);
  };
  if (submissionQueue.isGenerating || taskList.tasks.some(task => task.status === 'submitting'))
    refuse('视频任务仍在准备或提交，请等待提交完成后再更新。');
  if (taskList.taskClearInFlight) refuse('视频任务记录正在清理或同步，请完成后再更新。');
  if (projectEditor.projectEditorRestoring) refuse('项目草稿正在读取，请读取完成后再更新。');
  if ([...composer.images, ...composer.referenceMedia].some(item => item.status === 'uploading'))
    refuse('参考素材仍在上传，请上传完成后再更新。');
  if (assetLibrary.assetMutationBusy) refuse('正在处理素材，请稍候');
}

/**
 * Signed out, there is no account whose list could be written, so this succeeds at once. The
 * caller supplies the text because the advice differs: only without `discardUnsaved` is the user
 * told to keep the window open.
 */
async function saveTasks(failure: string): Promise<void> {
  if (!authState.authenticated) return;
  if (!persistTaskList()) throw new Failure(failure);
  // `persistTaskList` reports only whether the list was accepted; the restart must also wait for
  // the flush.
  await flushTaskPersistence();
}

async function saveDraft(): Promise<void> {
  const scope = projectEditor.projectEditorScope;
  // A draft can be saved only with both an owner and a project. Without them an empty editor
  // passes, while text, images or other media refuse the restart.
  if (scope?.owner && scope.projectId) {
    // The draft is saved right below, so the delayed save is cancelled and its timer cleared.
    clearTimeout(projectEditor.projectEditorSaveTimer ?? undefined);
    projectEditor.set({ projectEditorSaveTimer: null });
    saveProjectEditorDraft();
    // Read after the save call, so that a promise which the save puts here is the one awaited.
    await projectEditor.projectDraftWrites;
  } else if (editor()?.textContent?.trim() || composer.images.length || composer.referenceMedia.length)
    throw new Failure('视频草稿尚未保存到项目，请先保存内容再更新。');
  // Runs even if the editor is empty, since other projects may still hold unsaved drafts.
  await saveUnsavedProjects();
}

async function mayRestart({ discardUnsaved }: RestartOptions): Promise<true> {
  refuseWhileBusy();
  if (discardUnsaved) {
    await saveTasks('任务记录未能保存，请稍后重试。');
    // The user has given up the drafts, so a failed write doesn't matter, but a running one may
    // still settle before the restart.
    await Promise.resolve(projectEditor.projectDraftWrites).catch(() => undefined);
    return true;
  }
  if (!RESTARTABLE_VIEWS.has(document.body.dataset.studioView ?? ''))
    throw new Failure('请先保存当前设置，并返回项目首页或生成视频页面后再更新。');
  if (hasUnsentEdit()) throw new Failure('“修改提示词”里有尚未提交的修改。可以返回提交，或选择放弃未保存内容并更新。');
  // Drafts go first: if one can't be saved, the refusal comes before the task list is written.
  await saveDraft();
  await saveTasks('任务记录未能保存，请保留当前窗口并稍后重试。');
  return true;
}

export const answerRestarts = (): void => void onRestart(mayRestart);

// ---- Quiet reload of the pages

/** Any other status keeps the page from being reloaded. */
const ENDED = new Set(['succeed', 'succeeded', 'failed', 'submit_failed', 'cancelled']);

/** The page may be reloaded without asking only if it has no input, no unsaved draft and no running work. */
const isIdle = (): boolean =>
  document.body.dataset.studioView === 'home' &&
  !submissionQueue.isGenerating &&
  !composer.images.length &&
  !composer.referenceMedia.length &&
  !editor()?.textContent?.trim() &&
  !projectEditor.unsavedProjects.size &&
  !hasUnsentEdit() &&
  taskList.tasks.every(task => ENDED.has(String(task.status))) &&
  !taskList.taskClearInFlight &&
  !taskList.taskRestoreBatchRunning &&
  !assetLibrary.assetMutationBusy;

/**
 * The function itself is handed over, not its result, so each question is answered from the state
 * at that moment.
 */
export const answerPageUpdates = (): void => allowPageUpdateWhen(isIdle);
