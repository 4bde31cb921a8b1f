/**
 * A second window, for pages that aren't ours. It is a private window of the same browser: its storage is separate and only in
 * memory, and the permissions that the profile refuses are refused here, too. It has a credential of its own for the proxy, so
 * its requests are never sent with the user's session. Its pages can't call the main process.
 */
import type { Protocol } from 'devtools-protocol/types/protocol.js';
import type { Fetch } from '../road/fetch.ts';
import type { Browser } from './browser.ts';
import { answerLoginPrompts, LoadError } from './page.ts';
import type { LoopbackProxy } from './proxy.ts';
import { DOCUMENT_KINDS } from './serve.ts';
import type { PrivateWindow, PrivateWindowOptions } from './types.ts';

const WORLD = 'desktop';
const OPEN_MS = 30_000;
const LOAD_MS = 45_000;

/** Stops what the protocol can't stop: addresses that the system would open in another program, and changes of the title. */
const guardScript = (title: string) => `
  navigation.addEventListener('navigate', event => {
    if (event.downloadRequest !== null || !event.destination.url.startsWith('https:')) event.preventDefault();
  });
  const keepTitle = () => { if (document.head && document.title !== ${JSON.stringify(title)}) document.title = ${JSON.stringify(title)}; };
  new MutationObserver(keepTitle).observe(document, { childList: true, subtree: true, characterData: true });`;

export interface WindowSource {
  browser: Browser;
  /** The main window's page. */
  parentTarget: string;
  loopback: LoopbackProxy;
  /** Makes the running browser open an empty private window. */
  requestWindow(browser: Browser, options: PrivateWindowOptions): Promise<void>;
  /**
   * Waits for the next window that no page has opened, and passes it to `take` instead of closing it. The window is still paused
   * then. Call this with null to stop waiting.
   */
  expect(take: ((window: Protocol.Target.AttachedToTargetEvent) => void) | null): void;
}

async function openEmptyWindow(
  source: WindowSource,
  options: PrivateWindowOptions,
): Promise<Protocol.Target.AttachedToTargetEvent> {
  let late: ReturnType<typeof setTimeout> | undefined;
  try {
    return await new Promise((resolve, reject) => {
      late = setTimeout(() => reject(new Error('The browser opened no private window')), OPEN_MS);
      source.expect(resolve);
      source.requestWindow(source.browser, options).catch(reject);
    });
  } finally {
    clearTimeout(late);
    source.expect(null);
  }
}

/** Puts the window in the middle of the main window. */
async function place(
  { browser: { protocol }, parentTarget }: WindowSource,
  targetId: string,
  size: PrivateWindowOptions['size'],
) {
  const { bounds } = await protocol.send('Browser.getWindowForTarget', { targetId: parentTarget });
  const { windowId } = await protocol.send('Browser.getWindowForTarget', { targetId });
  const { left = 0, top = 0, width = 0, height = 0 } = bounds;
  const own = size({ width, height });
  const corner = { left: left + Math.round((width - own.width) / 2), top: top + Math.round((height - own.height) / 2) };
  await protocol.send('Browser.setWindowBounds', { windowId, bounds: { ...own, ...corner } });
}

export async function openPrivateWindow(source: WindowSource, options: PrivateWindowOptions): Promise<PrivateWindow> {
  const { protocol } = source.browser;
  const { sessionId, targetInfo } = await openEmptyWindow(source, options);
  const { targetId } = targetInfo;
  const page = protocol.session(sessionId);

  // The program closes windows that this page opens. The first request of such a window may come earlier, so it is checked here.
  const answer: Fetch = async request =>
    DOCUMENT_KINDS.has(request.headers.get('sec-fetch-dest') ?? '') && !options.allows(request.url, false)
      ? new Response(null, { status: 204 })
      : options.network(request);
  const visit = source.loopback.admitVisitor(answer);

  const stops = [
    visit.end,
    answerLoginPrompts(page, visit.credential),
    page.on('Fetch.requestPaused', ({ requestId, request, frameId, resourceType }) => {
      const allowed = resourceType !== 'Document' || options.allows(request.url, frameId === targetId);
      // An aborted navigation leaves the page as it is, without an error page.
      const decided = allowed
        ? page.send('Fetch.continueRequest', { requestId })
        : page.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
      decided.catch(() => {});
    }),
    page.on('Page.javascriptDialogOpening', ({ type }) => {
      if (type === 'beforeunload') page.send('Page.handleJavaScriptDialog', { accept: true }).catch(() => {});
    }),
  ];
  const closed = new Promise<void>(resolve => {
    stops.push(protocol.on('Target.detachedFromTarget', detached => detached.sessionId === sessionId && resolve()));
    source.browser.ended.then(() => resolve());
  }).then(() => {
    for (const stop of stops) stop();
  });
  /** A call to a window that has closed never gets an answer, so this fails when the window closes. */
  const whileOpen = <T>(work: Promise<T>): Promise<T> =>
    Promise.race([work, closed.then(() => Promise.reject(new Error('The window has closed')))]);

  const close = () => {
    protocol.send('Target.closeTarget', { targetId }).catch(() => {});
    return closed;
  };

  try {
    await whileOpen(
      Promise.all([
        page.send('Page.enable'),
        page.send('Fetch.enable', { handleAuthRequests: true, patterns: [{ urlPattern: '*', resourceType: 'Document' }] }),
        page.send('Page.addScriptToEvaluateOnNewDocument', { source: guardScript(options.title), worldName: WORLD }),
        page.send('Page.addScriptToEvaluateOnNewDocument', { source: 'window.open = () => null' }),
        page.send('Page.setDownloadBehavior', { behavior: 'deny' }),
        page.send('Runtime.runIfWaitingForDebugger'),
        place(source, targetId, options.size).catch(() => {}),
      ]),
    );
  } catch (error) {
    await close();
    throw error;
  }

  return {
    closed,
    close,
    bringForward: () => void page.send('Page.bringToFront').catch(() => {}),

    async load(url, onDocument) {
      const late = setTimeout(close, LOAD_MS);
      try {
        let committed = false;
        const ready = new Promise<void>(resolve => {
          stops.push(
            page.on('Page.frameNavigated', ({ frame }) => {
              if (frame.id === targetId) committed = frame.url.startsWith('https:');
            }),
            page.on('Page.domContentEventFired', () => {
              if (!committed) return;
              onDocument();
              resolve();
            }),
          );
        });
        const { errorText } = await whileOpen(page.send('Page.navigate', { url }));
        if (errorText) throw new LoadError(errorText, url);
        await whileOpen(ready);
      } finally {
        clearTimeout(late);
      }
    },

    async runIsolated(expression) {
      const world = await whileOpen(page.send('Page.createIsolatedWorld', { frameId: targetId, worldName: WORLD }));
      const { exceptionDetails } = await whileOpen(
        page.send('Runtime.evaluate', { expression, contextId: world.executionContextId }),
      );
      if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    },
  };
}
