// Starts the video page: first the store of paid tasks, then the account, then what belongs to the account. If this fails, the
// user gets a sign-in dialog or a text that says what to do, not a blank page.
import { Failure } from '../../rules/failure.ts';
import { restoreTheme } from '../kit/page/theme.ts';
import { clearStartupWatchdog, initAuth, showStartup } from './account/check.ts';
import { showConfigMsg } from './account/form.ts';
import { openConfigModal } from './account/mode.ts';
import { setAuthGateLocked } from './account/sign-in.ts';
import { authState } from './account/state.ts';
import { bindAssetLibraryUi } from './assets/index.ts';
import { loadAssets } from './assets/store.ts';
import { bindComposerUi } from './composer/bind.ts';
import { projectEditor } from './composer/drafts.ts';
import { bindFixedPromptInput, switchProjectEditor } from './composer/project-draft.ts';
import { bindDownloadUi } from './downloads/dialog.tsx';
import { element } from './elements.ts';
import { bindTaskListUi } from './list/list.tsx';
import { bindVideoChannel } from './models/controls.ts';
import { renderDurations, renderRatios, setAdvancedOptions } from './models/selects.ts';
import { bindEditPromptUi } from './player/regenerate.tsx';
import { projectWorkspaceEnabled } from './project.ts';
import { loadAnnouncement } from './services/announcement.tsx';
import { handleGenerateClick } from './submit/generate.ts';
import { startTaskQueue } from './submit/queue.ts';
import { restoreServerTaskHistory } from './tasks/history-sync.ts';
import { bindTaskRestoreScroll, ensureStoredTaskIndex, restoreNextStoredTaskBatch } from './tasks/restore.ts';
import { taskList } from './tasks/state.ts';
import { bindWheelBoost } from './wheel.ts';

const STORE_MISSING = 'task_storage_module_unavailable';

/** Without the store of task records nothing may be read, written or paid for. */
function requireTaskStore(): void {
  const store = window.DaveduTaskRecordStore;
  const operations = ['ready', 'get', 'set', 'remove', 'flush'] as const;
  if (store && operations.every(name => typeof store[name] === 'function')) return;
  taskList.set({ taskStorageModuleUnavailable: true });
  throw new Failure('本机任务记录无法加载，请完整关闭并重开软件；如仍失败，请重新更新客户端。原记录保留。', {
    code: STORE_MISSING,
  });
}

/** Loads the open project's draft into the composer. Before that, the composer ignores changes of the project. */
async function enterProject(): Promise<void> {
  const projects = window.DaveduProjects;
  if (!projectWorkspaceEnabled() || !projects) return;
  // The page opens even if the list of projects can't be read. The project hub then shows the error and offers another try.
  await projects.ready().catch(() => undefined);
  projectEditor.set({ projectEditorInitialized: true });
  await switchProjectEditor();
}

export async function init(): Promise<void> {
  requireTaskStore();
  bindTaskListUi();
  startTaskQueue();
  await initAuth();
  // Tells the library and the projects which account is signed in.
  window.rozudovuLibrary?.setOwner(authState.user?.username ?? '');
  bindVideoChannel();
  renderRatios();
  renderDurations();
  element('generateBtn')?.addEventListener('click', () => void handleGenerateClick());
  bindComposerUi();
  bindFixedPromptInput();
  bindAssetLibraryUi();
  bindEditPromptUi();
  bindDownloadUi();
  setAdvancedOptions();
  await enterProject();
  await loadAssets();
  bindWheelBoost(element('editor'), 1.45);
  bindWheelBoost(element('taskList'), 1.65);
  bindWheelBoost(document.scrollingElement, 1.85);

  const indexed = await ensureStoredTaskIndex();
  bindTaskRestoreScroll();
  if (authState.authenticated && indexed) {
    restoreNextStoredTaskBatch().catch(() => undefined);
    restoreServerTaskHistory().catch(() => undefined);
  }
  if (!authState.authenticated) {
    setAuthGateLocked(true);
    openConfigModal();
  }
  await loadAnnouncement();
}

export function startFailed(error: unknown): void {
  console.error('Page initialization failed', error);
  const storeMissing = error instanceof Failure && error.code === STORE_MISSING;
  try {
    authState.set({ authenticated: false, user: null });
    document.documentElement.classList.remove('auth-checking');
    setAuthGateLocked(true);
    clearStartupWatchdog();
    openConfigModal();
    showConfigMsg(storeMissing ? error.message : '页面初始化失败，请更换网络节点或刷新后重试。', true);
  } catch {
    document.documentElement.classList.add('auth-checking');
    restoreTheme();
    showStartup(
      storeMissing ? '本机任务记录无法加载' : '页面初始化失败',
      storeMissing ? error.message : '请更换网络节点或关闭浏览器拦截扩展后重新加载。',
      true,
    );
  }
}
