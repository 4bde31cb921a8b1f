import type { Protocol } from 'devtools-protocol/types/protocol.js';
import type { Browser } from './browser.ts';
import type { LoopbackProxy } from './proxy.ts';
import type { PageProtocol } from './protocol.ts';

/** A load that ended without a document. Its code is the browser's name for the reason, such as `ERR_ABORTED`. */
export class LoadError extends Error {
  readonly code: string;
  constructor(errorText: string, url: string) {
    const code = errorText.replace(/^net::/, '');
    super(`${code} loading '${url}'`);
    this.name = 'LoadError';
    this.code = code;
  }
}

export interface Page extends PageProtocol {
  readonly targetId: string;
  /**
   * Loads the browser's first document, and gives the browser the credential of the proxy. The request for the document starts
   * immediately, but the document reaches the page only after `prepared` has resolved.
   */
  firstLoad(url: string, prepared?: Promise<unknown>): Promise<void>;
}

/** Attaches to every new page. If `stopped`, a page does nothing until `Runtime.runIfWaitingForDebugger` is sent to it. */
export const attachToPages = ({ protocol }: Browser, stopped: boolean) =>
  protocol.send('Target.setAutoAttach', {
    autoAttach: true,
    waitForDebuggerOnStart: stopped,
    flatten: true,
    filter: [{ type: 'page' }],
  });

/** Waits for the browser's first page and attaches to it. */
export async function firstPage(browser: Browser, loopback: LoopbackProxy): Promise<Page> {
  const { protocol } = browser;
  const { sessionId, targetInfo } = await new Promise<Protocol.Target.AttachedToTargetEvent>((resolve, reject) => {
    protocol.on('Target.attachedToTarget', resolve);
    attachToPages(browser, false).catch(reject);
    browser.ended.then(() => reject(new Error('The browser ended without a page')));
  });
  const { targetId } = targetInfo;
  const page = protocol.session(sessionId);
  return {
    ...page,
    targetId,
    async firstLoad(url, prepared = Promise.resolve()) {
      await giveCredential(page, loopback, { urlPattern: 'https://*', resourceType: 'Document' }, async () => {
        const loading = page.send('Page.navigate', { url });
        // Wait for the paused request: only then has the browser finished its own first load, and we can answer its login prompt.
        // Navigation events can't tell this, because that first load sends them, too.
        await new Promise<unknown>(resolve => {
          const stop = page.on('Fetch.requestPaused', resolve);
          loading.then(resolve, resolve).then(stop);
        });
        // Turn `Fetch` off before the document arrives. Otherwise all its requests would go through the browser's main thread.
        loopback.release(() => Promise.all([page.send('Fetch.disable'), prepared]));
        const { errorText } = await loading;
        if (errorText) throw new LoadError(errorText, url);
      });
    },
  };
}

/**
 * Answers the browser's question for the proxy's credential while `work` makes a request. The browser then remembers the
 * credential. `Fetch` is off at all other times, because it slows every request of the page down.
 */
export async function giveCredential(
  page: PageProtocol,
  { credential }: LoopbackProxy,
  pattern: Protocol.Fetch.RequestPattern,
  work: () => Promise<unknown>,
): Promise<void> {
  const stops = [
    answerLoginPrompts(page, credential),
    page.on('Fetch.requestPaused', ({ requestId }) => {
      page.send('Fetch.continueRequest', { requestId }).catch(() => {});
    }),
  ];
  try {
    // Don't wait for this call: calls arrive in their order, and waiting would delay the window.
    page.send('Fetch.enable', { handleAuthRequests: true, patterns: [pattern] }).catch(() => {});
    await work();
  } finally {
    await page.send('Fetch.disable').catch(() => {});
    for (const stop of stops) stop();
  }
}

/** Gives the proxy's credential whenever it is asked for, and returns a function that stops this. */
export const answerLoginPrompts = (page: PageProtocol, credential: LoopbackProxy['credential']) =>
  page.on('Fetch.authRequired', ({ requestId, authChallenge }) => {
    // A server may ask as well, and must not learn the proxy's password.
    const authChallengeResponse: Protocol.Fetch.AuthChallengeResponse =
      authChallenge.source === 'Proxy' ? { response: 'ProvideCredentials', ...credential } : { response: 'CancelAuth' };
    page.send('Fetch.continueWithAuth', { requestId, authChallengeResponse }).catch(() => {});
  });
