import { setTimeout as pause } from 'node:timers/promises';
import type { Protocol } from 'devtools-protocol/types/protocol.js';
import { type Browser, killBrowser } from './browser.ts';
import type { LoopbackProxy } from './proxy.ts';
import { type MinimisedWatch, watchMinimised } from './minimised.ts';
import { BINDING_NAME, type FromPage, ISOLATED_WORLD, PRIVATE_PATHS, type ToPage } from './messages.ts';
import { firstPage, attachToPages, giveCredential, LoadError, type Page } from './page.ts';
import { openPrivateWindow, type WindowSource } from './private-window.ts';
import { Signals } from './signals.ts';
import type { DesktopChannel, DesktopWindow, PrivateWindow, PrivateWindowOptions, Unsubscribe, WindowEvents } from './types.ts';
import { watchPage } from './watch.ts';

/** Events for the shell's own parts only. */
export interface InnerEvents extends WindowEvents {
  /** The user wants to close the window; it stays open. */
  'close-request': [];
  /** The browser has ended, although `destroy` wasn't called. */
  lost: [];
  /** The page hangs, so the close button does nothing: the browser can't ask the page whether it may close. */
  stuck: [];
  /** From a page; `trusted` when it is the main frame and shows the cloud origin. */
  message: [message: FromPage, trusted: boolean];
}

interface WindowOptions {
  origin: string;
  loopback: LoopbackProxy;
  scripts: { isolated: string; page: string };
  /** Starts the browser, also after a crash. `attempt` counts the starts until a window opens. */
  launch(attempt: number): Promise<Browser>;
  minimum: { width: number; height: number };
  /** Called when a frame wants to prevent the unload of the window. True if the user has already been asked. */
  mayUnload(): boolean;
}

export type EditCommand = 'undo' | 'redo' | 'cut' | 'copy' | 'paste' | 'selectAll';

interface Connection {
  browser: Browser;
  page: Page;
  /** Resolves when the start-up scripts and the permissions are in place. */
  prepared: Promise<unknown>;
  /** The isolated world of the shell's own script in each frame's current document, by context id. */
  worlds: Map<number, { frameId: string; origin: string }>;
  minimised: MinimisedWatch;
  loaded: boolean;
  gone: boolean;
  givingCredential: boolean;
}

/** A page that hangs doesn't answer `allowLeaving`, so a load waits no longer than this for the answer. */
const ALLOW_LEAVING_MS = 1000;
/** After the browser's network process has ended, its unanswered requests fail within this time. */
const OLD_REQUESTS_FAIL_MS = 300;
const WINDOW_TIMEOUT_MS = 20_000;

const SAME_DOCUMENT = Symbol('same document');

export class MainWindow implements DesktopWindow {
  #signals = new Signals<InnerEvents & { vetoed: [] }>();
  #connection: Connection | null = null;
  #url = '';
  #zoom = 0;
  #minimised = false;
  #leavings = 0;
  #destroyed = false;
  #responsive = true;
  #expected: Parameters<WindowSource['expect']>[0] = null;

  constructor(private readonly options: WindowOptions) {}

  on<E extends keyof InnerEvents>(event: E, listener: (...args: InnerEvents[E]) => void): Unsubscribe {
    return this.#signals.on(event, listener as never);
  }

  /** Opens the window, still without a document. */
  async open(): Promise<void> {
    const { scripts } = this.options;
    const { browser, page } = await this.#launch();
    // Don't wait for these calls: the page's process answers some of them only when it has started, and by then the first
    // document is already being loaded.
    const prepared = Promise.all([
      page.send('Page.enable'),
      page.send('Runtime.enable'),
      page.send('Runtime.addBinding', { name: BINDING_NAME, executionContextName: ISOLATED_WORLD }),
      page.send('Page.addScriptToEvaluateOnNewDocument', { source: scripts.isolated, worldName: ISOLATED_WORLD }),
      page.send('Page.addScriptToEvaluateOnNewDocument', { source: scripts.page }),
      refuseWindows(browser, page.targetId, () => this.#expected),
      browser.protocol.send('Browser.setDownloadBehavior', { behavior: 'deny' }),
      browser.protocol.send('Browser.setPermission', {
        permission: { name: 'persistent-storage' },
        setting: 'granted',
        origin: this.options.origin,
      }),
      browser.protocol.send('Browser.setPermission', { permission: { name: 'display-capture' }, setting: 'denied' }),
    ]);
    prepared.catch(() => {});
    const connection: Connection = {
      browser,
      page,
      prepared,
      worlds: new Map(),
      minimised: watchMinimised(browser, page, minimised => this.#tellMinimised(minimised)),
      loaded: false,
      gone: false,
      givingCredential: false,
    };
    this.#listen(connection);
    this.#responsive = true;
    this.#minimised = false;
    this.#connection = connection;
  }

  /** Tries several times: while the browser of the last run is still ending, a new one with the same profile opens no window. */
  async #launch(): Promise<{ browser: Browser; page: Page }> {
    const { loopback, launch } = this.options;
    for (let attempt = 1; ; attempt++) {
      loopback.hold();
      const browser = await launch(attempt);
      const late = setTimeout(() => killBrowser(browser), WINDOW_TIMEOUT_MS);
      try {
        return { browser, page: await firstPage(browser, loopback) };
      } catch {
        if (attempt === 4) throw new Error('浏览器没有打开窗口，请检查 Chrome、Edge 或 Chromium 能否单独启动。');
        await pause(500 * attempt);
      } finally {
        clearTimeout(late);
      }
    }
  }

  /** Ends the browser without asking. Before it ends, the browser normally writes what the pages have stored to the disk. */
  async destroy(): Promise<void> {
    const browser = this.#connection?.browser;
    this.#destroyed = true;
    if (!browser) return;
    browser.protocol.send('Browser.close').catch(() => {});
    const late = setTimeout(() => killBrowser(browser), 5000);
    await browser.ended;
    clearTimeout(late);
  }

  /** Opens a second window of this browser; `requestWindow` tells the browser to open it. Only one can be opened at a time. */
  async openPrivate(requestWindow: WindowSource['requestWindow'], options: PrivateWindowOptions): Promise<PrivateWindow> {
    if (!this.#connection) throw new Error('The browser has ended');
    const { browser, page } = this.#connection;
    const expect: WindowSource['expect'] = take => {
      this.#expected = take;
    };
    return openPrivateWindow(
      { browser, parentTarget: page.targetId, loopback: this.options.loopback, requestWindow, expect },
      options,
    );
  }

  /** False after the browser has ended, until `open` is called again. */
  isOpen(): boolean {
    return this.#connection !== null;
  }

  isDestroyed(): boolean {
    return this.#destroyed;
  }

  /** False while the page's process is gone or doesn't answer. */
  isResponsive(): boolean {
    return this.#responsive && this.#connection?.gone === false;
  }

  url(): string {
    return this.#url;
  }

  async load(url: string): Promise<void> {
    const connection = this.#connection;
    if (this.#destroyed || !connection) return;
    const { page } = connection;
    const navigate = async () => {
      const { errorText, loaderId } = await page.send('Page.navigate', { url });
      if (errorText) throw new LoadError(errorText, url);
      // If only the fragment of the address differs, the document stays, and no load follows.
      return loaderId ? undefined : SAME_DOCUMENT;
    };
    // Even the first load may have to leave a page: the browser's error page, if the browser's own first load has failed.
    await this.#leave(connection, connection.loaded ? navigate : () => page.firstLoad(url, connection.prepared), url);
    connection.loaded = true;
  }

  async reload(): Promise<void> {
    const connection = this.#connection;
    if (this.#destroyed || !connection) return;
    // A page whose process has ended can't be reloaded, only loaded.
    if (connection.gone) return this.load(this.#url);
    // A script that never ends would also block the next document.
    if (!this.#responsive) connection.page.send('Runtime.terminateExecution').catch(() => {});
    await this.#leave(connection, () => connection.page.send('Page.reload', { ignoreCache: true }));
  }

  async run(source: string, ...args: unknown[]): Promise<unknown> {
    const connection = this.#connection;
    if (!connection || connection.gone || this.#destroyed) throw new Error('The page is gone');
    const evaluation = connection.page.send('Runtime.evaluate', {
      expression: `(${source})(${args.map(value => JSON.stringify(value) ?? 'undefined').join(',')})`,
      awaitPromise: true,
      returnByValue: true,
    });
    const { result, exceptionDetails } = await this.#unlessGone(evaluation);
    if (exceptionDetails) throw new Error(thrownText(exceptionDetails));
    return result.value;
  }

  push(channel: DesktopChannel, value?: unknown): void {
    this.deliver({ type: 'push', channel, value });
  }

  deliver(message: ToPage): void {
    this.#inMainFrame(`deliver(${JSON.stringify(message)})`);
  }

  bringForward(): void {
    this.#connection?.page.send('Page.bringToFront').catch(() => {});
  }

  minimize(): void {
    this.#connection?.minimised.expect();
    this.#resize(() => ({ windowState: 'minimized' }));
  }

  toggleFullScreen(): void {
    this.#resize(({ windowState }) => ({ windowState: windowState === 'fullscreen' ? 'normal' : 'fullscreen' }));
  }

  /** Changes the zoom by half a level, or resets it. As in browsers, each whole level is a fifth larger. */
  zoom(change: 'reset' | 'in' | 'out'): void {
    if (change === 'reset') this.#zoom = 0;
    else this.#zoom = Math.max(-3, Math.min(3, this.#zoom + (change === 'in' ? 0.5 : -0.5)));
    this.#inMainFrame(`setZoom(${1.2 ** this.#zoom})`);
  }

  /** Acts on the field that has the focus, in whichever frame it is. */
  edit(command: EditCommand): void {
    this.#connection?.page.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', commands: [command] }).catch(() => {});
  }

  #listen(connection: Connection): void {
    const { browser, page, worlds } = connection;
    const { targetId } = page;
    const { origin, minimum } = this.options;
    browser.ended.then(() => {
      this.#connection = null;
      connection.gone = true;
      this.#signals.emit(this.#destroyed ? 'closed' : 'lost');
    });

    page.on('Runtime.executionContextCreated', ({ context }) => {
      if (context.name === ISOLATED_WORLD) worlds.set(context.id, { frameId: context.auxData.frameId, origin: context.origin });
    });
    page.on('Runtime.executionContextDestroyed', ({ executionContextId }) => worlds.delete(executionContextId));
    page.on('Runtime.executionContextsCleared', () => worlds.clear());
    page.on('Runtime.exceptionThrown', ({ exceptionDetails: { executionContextId = 0 } }) => {
      // Ignore errors of our own script in the isolated world. Only errors of the page's scripts count.
      if (!worlds.has(executionContextId)) this.#signals.emit('script-error');
    });
    page.on('Runtime.bindingCalled', ({ payload, executionContextId }) => {
      const world = worlds.get(executionContextId);
      const message = JSON.parse(payload) as FromPage;
      if (message.type === 'resized') {
        this.#resize(({ windowState, width = 0, height = 0 }) =>
          windowState === 'normal' && (width < minimum.width || height < minimum.height)
            ? { width: Math.max(width, minimum.width), height: Math.max(height, minimum.height) }
            : null,
        );
      } else if (message.type === 'hidden') {
        connection.minimised.hidden(message.value);
      } else if (message.type === 'tabbed') {
        page.send('PWA.openCurrentPageInApp', { manifestId: `${origin}/` }).catch(() => {});
      } else this.#signals.emit('message', message, world?.frameId === targetId && world.origin === origin);
    });

    page.on('Page.frameNavigated', ({ frame }) => {
      if (frame.id !== targetId) return;
      connection.gone = false;
      this.#url = frame.url + (frame.urlFragment ?? '');
      this.#signals.emit('navigated');
    });
    page.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
      if (frameId === targetId) this.#url = url;
    });
    page.on('Page.loadEventFired', () => {
      // A document can keep the window open only after a user's gesture in it. Simulate one: otherwise the close button would
      // close the window without a question.
      page.send('Runtime.evaluate', { expression: '0', userGesture: true }).catch(() => {});
      if (this.#zoom) this.#inMainFrame(`setZoom(${1.2 ** this.#zoom})`);
      if (this.#minimised) this.#inMainFrame('setMinimised(true)');
      this.#signals.emit('loaded');
    });

    let navigating = false;
    page.on('Page.frameStartedNavigating', ({ frameId }) => {
      if (frameId === targetId) navigating = true;
    });
    page.on('Page.frameStoppedLoading', ({ frameId }) => {
      if (frameId === targetId) navigating = false;
    });
    page.on('Page.javascriptDialogOpening', ({ type, frameId }) => {
      if (type !== 'beforeunload') return;
      // The main frame asks when the user closes the window, or leaves the page in a way that `in-page/guard.ts` didn't cancel.
      const own = frameId === targetId;
      const accept = !own && this.options.mayUnload();
      // Answer immediately, so that the browser's own dialog is never shown.
      page.send('Page.handleJavaScriptDialog', { accept }).catch(() => {});
      if (!accept) this.#signals.emit('vetoed');
      if (own && !navigating) this.#signals.emit('close-request');
      if (!accept) navigating = false;
    });

    watchPage(browser, page, {
      gone: gone => {
        connection.gone = true;
        worlds.clear();
        this.#signals.emit('gone', gone);
      },
      stuck: () => this.#signals.emit('stuck'),
      responsive: responsive => {
        if (responsive === this.#responsive) return;
        this.#responsive = responsive;
        this.#signals.emit(responsive ? 'responsive' : 'unresponsive');
      },
    });
  }

  /** Runs a load that this process has started. The page doesn't ask whether it may be left. */
  async #leave(connection: Connection, go: () => Promise<unknown>, url = this.#url): Promise<void> {
    // Count first: otherwise an older load that ends now would switch the question on again.
    const mine = ++this.#leavings;
    await Promise.race([this.#inMainFrame('allowLeaving(true)'), pause(ALLOW_LEAVING_MS)]);
    try {
      await this.#untilLoaded(connection, go, url);
    } finally {
      // The document may have stayed, so it must ask again. But a newer load still needs the question switched off.
      if (mine === this.#leavings) this.#inMainFrame('allowLeaving(false)');
    }
  }

  async #untilLoaded(connection: Connection, go: () => Promise<unknown>, url: string): Promise<void> {
    const stops: Unsubscribe[] = [];
    const loaded = new Promise<void>((resolve, reject) => {
      stops.push(this.#signals.on('loaded', resolve));
      stops.push(this.#signals.on('vetoed', () => reject(new LoadError('ERR_ABORTED', url))));
      for (const end of ['lost', 'closed', 'gone'] as const) stops.push(this.#signals.on(end, () => reject(new Error(end))));
    });
    loaded.catch(() => {});
    try {
      if ((await Promise.race([go(), loaded])) !== SAME_DOCUMENT) await loaded;
    } catch (error) {
      this.#signals.emit('load-failed');
      // The window was lost. When it is opened again, its page is loaded again, too, so this load only counts as cancelled.
      if (connection !== this.#connection || !connection.browser.protocol.isOpen) throw new LoadError('ERR_ABORTED', url);
      throw connection.gone ? new LoadError('ERR_FAILED', url) : error;
    } finally {
      for (const stop of stops) stop();
    }
  }

  /** Rejects when the page's process ends, because the call then never gets an answer. */
  async #unlessGone<T>(work: Promise<T>): Promise<T> {
    const stops: Unsubscribe[] = [];
    const gone = new Promise<never>((_resolve, reject) => {
      for (const end of ['lost', 'closed', 'gone'] as const) {
        stops.push(this.#signals.on(end, () => reject(new Error('The page is gone'))));
      }
    });
    try {
      return await Promise.race([work, gone]);
    } finally {
      for (const stop of stops) stop();
    }
  }

  async #inMainFrame(expression: string): Promise<void> {
    const connection = this.#connection;
    if (!connection) return;
    for (const [contextId, { frameId }] of connection.worlds) {
      if (frameId !== connection.page.targetId) continue;
      await connection.page.send('Runtime.evaluate', { contextId, expression }).catch(() => {});
      return;
    }
  }

  #tellMinimised(value: boolean): void {
    this.#minimised = value;
    this.#inMainFrame(`setMinimised(${value})`);
    // For its pages, a minimised window stays visible, so they don't notice that the user is back. Tell them: they refresh their
    // data then.
    for (const contextId of value ? [] : (this.#connection?.worlds.keys() ?? []))
      this.#connection?.page.send('Runtime.evaluate', { contextId, expression: 'comeBack()' }).catch(() => {});
  }

  async #resize(change: (bounds: Protocol.Browser.Bounds) => Protocol.Browser.Bounds | null): Promise<void> {
    const connection = this.#connection;
    if (!connection) return;
    const { protocol } = connection.browser;
    try {
      const { windowId, bounds } = await protocol.send('Browser.getWindowForTarget', { targetId: connection.page.targetId });
      const next = change(bounds);
      if (next) await protocol.send('Browser.setWindowBounds', { windowId, bounds: next });
    } catch {
      // The window has closed by now.
    }
  }

  /** Gives the credential to the browser again when its network process has restarted. Unanswered requests are lost. */
  async giveCredentialAgain(): Promise<void> {
    const connection = this.#connection;
    if (!connection?.loaded || connection.givingCredential) return;
    connection.givingCredential = true;
    const { page } = connection;
    const { loopback } = this.options;
    const reach = async (): Promise<boolean> => {
      const expression = `fetch('${PRIVATE_PATHS.install}', { signal: AbortSignal.timeout(3000) }).then(() => true, () => false)`;
      return (await page.send('Runtime.evaluate', { expression, awaitPromise: true })).result.value === true;
    };
    // The proxy got a connection without the credential, but any program on this computer can open one. The browser has lost the
    // credential only if its page can't reach the proxy.
    if (!(await reach().catch(() => true))) {
      loopback.refuse();
      await giveCredential(page, loopback, { urlPattern: 'https://*' }, async () => {
        await page.send('Runtime.evaluate', { expression: '0' });
        // The browser would ask the user for the credential of older requests, so let them fail first.
        await pause(OLD_REQUESTS_FAIL_MS);
        loopback.release();
        await reach();
      }).catch(() => {});
      loopback.release();
    }
    connection.givingCredential = false;
  }
}

/** The message of what a page threw, without the engine's own words around it. */
function thrownText({ exception, text }: Protocol.Runtime.ExceptionDetails): string {
  const message = exception?.preview?.properties.find(property => property.name === 'message')?.value;
  const described = exception?.description?.split('\n    at ')[0] ?? exception?.value;
  return message ?? String(described ?? text).replace(/^(?:Uncaught )?(?:[A-Za-z]*Error: )?/, '');
}

/** Pages must not open windows. Closes any window that a page opens anyway. */
async function refuseWindows(
  browser: Browser,
  mainTarget: string,
  expected: () => Parameters<WindowSource['expect']>[0],
): Promise<void> {
  const { protocol } = browser;
  protocol.on('Target.attachedToTarget', async attached => {
    const { sessionId, targetInfo, waitingForDebugger } = attached;
    if (targetInfo.targetId === mainTarget || !waitingForDebugger) return;
    const take = expected();
    if (take) {
      const main = await protocol.send('Target.getTargetInfo', { targetId: mainTarget }).catch(() => null);
      if (main && main.targetInfo.browserContextId !== targetInfo.browserContextId) return take(attached);
    }
    // While the new window waits, the page that opened it is blocked.
    protocol.send('Runtime.runIfWaitingForDebugger', undefined, sessionId).catch(() => {});
    protocol.send('Target.closeTarget', { targetId: targetInfo.targetId }).catch(() => {});
  });
  await attachToPages(browser, true);
}
