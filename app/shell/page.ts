import { setTimeout as pause } from 'node:timers/promises';
import type { Protocol } from 'devtools-protocol/types/protocol.js';
import type { Browser } from './browser.ts';
import type { Entrance } from './entrance.ts';
import type { PageProtocol } from './protocol.ts';

/** A load that ended without a document. Its code is the browser's own word for the reason, such as `ERR_ABORTED`. */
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
   * The first load of a browser: it also hands over the credential of the entrance. The document is fetched at once, but
   * comes into the page only when that is `prepared`.
   */
  firstLoad(url: string, prepared?: Promise<unknown>): Promise<void>;
}

/** Waits for the browser's first page and takes hold of it. */
export async function firstPage(browser: Browser, entrance: Entrance): Promise<Page> {
  const { protocol } = browser;
  const find = async () => {
    for (;;) {
      const { targetInfos } = await protocol.send('Target.getTargets');
      const page = targetInfos.find(target => target.type === 'page');
      if (page) return page.targetId;
      await pause(15);
    }
  };
  const targetId = await find();
  const { sessionId } = await protocol.send('Target.attachToTarget', { targetId, flatten: true });
  const page = protocol.session(sessionId);
  return {
    ...page,
    targetId,
    async firstLoad(url, prepared = Promise.resolve()) {
      const documents = { urlPattern: 'https://*', resourceType: 'Document' } as const;
      await introduce(page, entrance, [documents, { ...documents, requestStage: 'Response' }], prepared, async () => {
        const started = new Promise<void>(resolve => {
          const stop = page.on('Page.frameStartedNavigating', () => {
            stop();
            resolve();
          });
        });
        const loading = page.send('Page.navigate', { url });
        // Only now can the browser's question for the credential reach us, so only now may its connections go on.
        await Promise.race([started, loading]);
        entrance.release();
        const { errorText } = await loading;
        if (errorText) throw new LoadError(errorText, url);
      });
    },
  };
}

/**
 * Answers for the credential while `work` makes a request. The browser then remembers it. Replies that the patterns stop go on
 * when the page is `prepared`. The domain is off at all other times: each request of the page would pay for it.
 */
export async function introduce(
  page: PageProtocol,
  { credential }: Entrance,
  patterns: Protocol.Fetch.RequestPattern[],
  prepared: Promise<unknown>,
  work: () => Promise<unknown>,
): Promise<void> {
  const stops = [
    page.on('Fetch.authRequired', ({ requestId }) => {
      const authChallengeResponse = { response: 'ProvideCredentials' as const, ...credential };
      page.send('Fetch.continueWithAuth', { requestId, authChallengeResponse }).catch(() => {});
    }),
    page.on('Fetch.requestPaused', ({ requestId, responseStatusCode }) => {
      const ready = responseStatusCode === undefined ? Promise.resolve() : prepared;
      ready.then(() => page.send('Fetch.continueRequest', { requestId })).catch(() => {});
    }),
  ];
  try {
    // Not waited for: calls arrive in their order, and the window is waiting.
    page.send('Fetch.enable', { handleAuthRequests: true, patterns }).catch(() => {});
    await work();
  } finally {
    await page.send('Fetch.disable').catch(() => {});
    for (const stop of stops) stop();
  }
}
