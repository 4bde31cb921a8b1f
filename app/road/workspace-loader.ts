/** Loads the main window's top-level documents. If that fails, the user is asked whether to try again. */
import { messageOf } from '../rules/failure.ts';
import type { DesktopWindow, MessageBox } from '../shell/types.ts';

interface WorkspaceLoaderOptions {
  getWindow(): DesktopWindow | null | undefined;
  /** Shows a native message box; resolves with the index of the pressed button. */
  showError(window: DesktopWindow, box: MessageBox): Promise<number>;
}

/** True if a load ended because a newer load or a download replaced it, or because the page refused to close. */
export function isNavigationCancelled(error: unknown): boolean {
  const { code, errno, message } = (error ?? {}) as { code?: unknown; errno?: unknown; message?: unknown };
  return code === 'ERR_ABORTED' || errno === -3 || /^ERR_ABORTED(?:\s|$)/.test(String(message ?? ''));
}

export function createWorkspaceLoader({ getWindow, showError }: WorkspaceLoaderOptions): (url: string) => Promise<void> {
  let revision = 0;
  return async function loadWorkspace(url) {
    const mine = ++revision;
    const window = getWindow();
    if (!window || window.isDestroyed()) return;
    const current = () => mine === revision && getWindow() === window && !window.isDestroyed();
    try {
      await window.load(url);
    } catch (error) {
      if (isNavigationCancelled(error) || !current()) return;
      const pressed = await showError(window, {
        type: 'error',
        title: '页面加载失败',
        message: '页面暂时无法打开，可以重试。',
        detail: messageOf(error, String(error)),
        buttons: ['重试', '关闭提示'],
        defaultId: 0,
        cancelId: 1,
      }).catch(() => 1);
      // Another load may have started while the message was open.
      if (pressed === 0 && current()) await loadWorkspace(url);
    }
  };
}
