import { EXIT_TEXTS, HANG_TEXTS } from '../bridges/exit-texts.ts';
import { pageFile } from '../rules/routes.ts';
import { isPicture, isTrusted } from './addresses.ts';
import type { Leaving } from './leaving.ts';
import type { FromPage } from './messages.ts';
import type { Channels, NativeDialogs } from './types.ts';
import type { MainWindow } from './window.ts';

interface GuardOptions {
  window: Pick<MainWindow, 'on' | 'run' | 'url' | 'isResponsive' | 'minimize' | 'open' | 'reload' | 'toggleFullScreen' | 'zoom'>;
  origin: string;
  leaving: Leaving;
  channels: Channels;
  dialogs: NativeDialogs;
  loadWorkspace(url: string): Promise<void>;
  openExternal(url: string): Promise<void>;
  confirmRefresh(): Promise<void>;
  popUpMenu(): void;
  download(url: string, name: string): Promise<void>;
  quit(): void;
  /** How long the page may take to say that its exit dialog is open. */
  confirmMs?: number;
}

type ExitAnswer = 'continue' | 'minimize' | 'exit';
const isExitAnswer = (value: unknown): value is ExitAnswer => value === 'continue' || value === 'minimize' || value === 'exit';

const CRASH_RELOAD_LIMIT = { count: 3, withinMs: 60_000 };

/**
 * Keeps the window on the workspace: decides what happens when a page starts a navigation, handles the window's keys, and asks
 * the user before the window closes. Returns the handler of close requests, which the menu's quit entry calls, too.
 */
export function installGuards(options: GuardOptions): () => void {
  const { window, origin, leaving, channels, dialogs, loadWorkspace, openExternal } = options;

  const preview = (url: string) =>
    window
      .run('url => typeof openWorkspaceImagePreview === "function" && void openWorkspaceImagePreview(url)', url)
      .catch(() => {});
  const onWorkspace = () => isTrusted(window.url(), origin) && pageFile(URL.parse(window.url())?.pathname ?? '') !== null;

  /* ---------- Leaving ---------- */

  const respond = (answer: ExitAnswer) => {
    if (answer === 'minimize') window.minimize();
    if (answer === 'exit') {
      leaving.exiting = true;
      options.quit();
    } else leaving.closing = false;
  };

  let askingNatively: Promise<ExitAnswer> | null = null;
  /** Asks in a system dialog whether to exit, for when the page can't show its own exit dialog. */
  const askNatively = (): Promise<ExitAnswer> => {
    const answers: ExitAnswer[] = ['continue', 'minimize', 'exit'];
    askingNatively ??= dialogs
      .message({
        type: 'question',
        title: EXIT_TEXTS.title,
        message: EXIT_TEXTS.title,
        detail: EXIT_TEXTS.description,
        buttons: [EXIT_TEXTS.continue, EXIT_TEXTS.minimize, EXIT_TEXTS.exit],
        defaultId: 0,
        cancelId: 0,
      })
      // If no dialog can be shown, exit: otherwise the window could never be closed.
      .then(
        index => answers[index] ?? 'continue',
        (): ExitAnswer => 'exit',
      )
      .finally(() => {
        askingNatively = null;
      });
    return askingNatively;
  };

  /** If the system dialog is open already, the call that opened it handles the answer. */
  const native = () => {
    if (!askingNatively) askNatively().then(respond);
  };

  let confirmation: ReturnType<typeof setTimeout> | undefined;
  const requestClose = () => {
    if (leaving.exiting) return;
    if (window.isResponsive() && !onWorkspace()) {
      // A picture or an error page has no exit dialog. The user wants to leave that page, not the program.
      leaving.closing = false;
      loadWorkspace(`${origin}/`);
      return;
    }
    leaving.closing = true;
    if (!window.isResponsive()) return native();
    // Send this even if the page's dialog is open: if the page no longer answers, the system dialog asks.
    channels.push('desktop:exit-request');
    clearTimeout(confirmation);
    confirmation = setTimeout(native, options.confirmMs ?? 3000);
  };
  window.on('close-request', requestClose);
  channels.listen('desktop:exit-response', answer => {
    if (isExitAnswer(answer) && leaving.closing) respond(answer);
  });

  // While a page hangs, a click on the close button goes unnoticed. So tell the user what is wrong, and offer to exit.
  let toldOfHang = false;
  window.on('stuck', async () => {
    if (leaving.exiting || toldOfHang) return;
    toldOfHang = true;
    const box = { title: HANG_TEXTS.title, message: HANG_TEXTS.title, detail: HANG_TEXTS.description };
    const buttons = [HANG_TEXTS.wait, EXIT_TEXTS.exit];
    const pressed = await dialogs.message({ ...box, type: 'warning', buttons, defaultId: 0, cancelId: 0 }).catch(() => 0);
    toldOfHang = false;
    if (pressed === 1) respond('exit');
  });

  // The browser ended without asking the user: its page had crashed or hung, or the browser was ended from outside.
  window.on('lost', async () => {
    clearTimeout(confirmation);
    if (leaving.exiting) return;
    const url = window.url();
    const answer = await askNatively();
    if (answer === 'exit') return respond(answer);
    try {
      await window.open();
      leaving.closing = false;
      await loadWorkspace(isTrusted(url, origin) ? url : `${origin}/`);
      if (answer === 'minimize') window.minimize();
    } catch {
      respond('exit');
    }
  });

  let crashes: number[] = [];
  window.on('gone', () => {
    const now = Date.now();
    crashes = [...crashes.filter(at => now - at < CRASH_RELOAD_LIMIT.withinMs), now];
    // After the reload, the workspace shows the same page again, because the address names it.
    if (crashes.length <= CRASH_RELOAD_LIMIT.count) loadWorkspace(isTrusted(window.url(), origin) ? window.url() : `${origin}/`);
  });

  window.on('loaded', () => {
    leaving.refreshApproved = false;
    leaving.closing = false;
  });
  window.on('load-failed', () => {
    leaving.refreshApproved = false;
  });

  /* ---------- What pages start ---------- */

  const navigate = ({ url, main, reload }: Extract<FromPage, { type: 'navigate' }>) => {
    if (reload && main) window.reload().catch(() => {});
    else if (isPicture(url, origin)) preview(url);
    else if (!main) return;
    else if (isTrusted(url, origin)) loadWorkspace(url);
    else openExternal(url);
  };

  const keys: Record<Extract<FromPage, { type: 'key' }>['action'], () => unknown> = {
    home: () => loadWorkspace(`${origin}/`),
    // A picture or an error page can't ask, and has nothing to lose.
    refresh: () => (onWorkspace() ? options.confirmRefresh() : loadWorkspace(`${origin}/`)),
    'full-screen': () => window.toggleFullScreen(),
    'zoom-reset': () => window.zoom('reset'),
    'zoom-in': () => window.zoom('in'),
    'zoom-out': () => window.zoom('out'),
    menu: () => options.popUpMenu(),
    quit: requestClose,
  };

  window.on('message', (message, trusted) => {
    if (message.type === 'navigate') navigate(message);
    else if (message.type === 'open') navigate({ type: 'navigate', url: message.url, main: true, reload: false });
    else if (message.type === 'key') keys[message.action]?.();
    else if (message.type === 'download') options.download(message.url, message.name).catch(() => {});
    else if (message.type === 'exit-shown' && trusted) {
      clearTimeout(confirmation);
      // The page's dialog may appear after the system dialog was answered. Now the page's dialog counts.
      leaving.closing = true;
    }
  });

  return requestClose;
}
