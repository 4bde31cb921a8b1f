/**
 * Sends requests with the session's cookies, keeps the cookies that come back, and follows redirects unless the caller wants to
 * see them. Replies are passed on without `Set-Cookie`, so neither pages nor other parts of this process see a cookie.
 */
import { inClass, urlOf } from '../rules/cloud-paths.ts';
import { Failure } from '../rules/failure.ts';
import type { DesktopApp } from '../shell/types.ts';
import type { CookieJar } from './cookies.ts';
import { type Fetch, setHeaders } from './fetch.ts';
import { withHeaders } from './whole-response.ts';

interface NetworkSession {
  cookies: CookieJar;
}

const REDIRECTS = new Set([301, 302, 303, 307, 308]);
const MAX_REDIRECTS = 20;
/** The only headers that are kept when a redirect leads to another host. */
const CROSS_HOST_HEADERS = ['accept', 'accept-language', 'if-modified-since', 'if-none-match', 'if-range', 'range', 'user-agent'];

/**
 * Returns the request for a redirect's target, or null if the request's body would have to be sent again. In that case, the
 * caller gets the redirect itself. The window follows it with the same body, and the idempotency key keeps a paid request from
 * counting twice.
 */
function redirected(request: Request, from: URL, to: URL, status: number): Request | null {
  const reads = request.method === 'GET' || request.method === 'HEAD';
  const becomesRead = status === 303 || (status < 303 && request.method === 'POST');
  if (!reads && !becomesRead && request.body) return null;
  const headers = new Headers(request.headers);
  if (from.origin !== to.origin)
    for (const name of [...headers.keys()]) if (!CROSS_HOST_HEADERS.includes(name)) headers.delete(name);
  if (!reads && becomesRead) for (const name of ['content-type', 'content-length', 'content-encoding']) headers.delete(name);
  const method = !reads && becomesRead ? 'GET' : request.method;
  return new Request(to.href, { method, headers, signal: request.signal, redirect: request.redirect });
}

/**
 * True for requests to the public API that have their own key. They are sent without cookies. Otherwise, the cloud could accept
 * the session instead of the key. The page can't leave the cookies out: its `credentials: 'omit'` doesn't reach this process.
 */
const hasOwnKey = (request: Request) => request.headers.has('Authorization') && urlOf(request).pathname.startsWith('/v1/');

/** `exchange` sends one request, over the network or to a simulated cloud. */
export function createSessionNetworkFetch(session: NetworkSession, exchange: Fetch): Fetch {
  const send = async (request: Request, url: URL): Promise<Response> => {
    const reply = await exchange(setHeaders(request, { Cookie: session.cookies.header(url) }));
    const set = reply.headers.getSetCookie();
    if (!set.length) return reply;
    session.cookies.take(url, set);
    return withHeaders(reply, { 'Set-Cookie': null });
  };

  const sendAnonymously = async (request: Request) => withHeaders(await exchange(request), { 'Set-Cookie': null });

  return async request => {
    let current = request;
    // No cookies after a redirect to another host: that host could redirect again, and so act in the user's name.
    let anonymous = request.credentials === 'omit' || hasOwnKey(request);
    for (let followed = 0; ; followed++) {
      const url = new URL(current.url);
      const reply = anonymous ? await sendAnonymously(current) : await send(current, url);
      const location = REDIRECTS.has(reply.status) ? reply.headers.get('location') : null;
      if (location === null || !URL.canParse(location, url.href)) return reply;
      const target = new URL(location, url);
      const next = request.redirect === 'follow' ? redirected(current, url, target, reply.status) : null;
      await reply.body?.cancel().catch(() => {});
      if (request.redirect === 'error' || followed === MAX_REDIRECTS) {
        throw new Failure('ERR_TOO_MANY_REDIRECTS', { code: 'ERR_TOO_MANY_REDIRECTS' });
      }
      if (target.protocol !== 'https:') throw new Failure('ERR_UNSAFE_REDIRECT', { code: 'ERR_UNSAFE_REDIRECT' });
      if (!next) {
        const headers = new Headers(reply.headers);
        headers.set('Location', target.href);
        return new Response(null, { status: reply.status, statusText: reply.statusText, headers });
      }
      anonymous ||= target.origin !== url.origin;
      current = next;
    }
  };
}

interface SessionPersistenceOptions {
  app: Pick<DesktopApp, 'holdQuit'>;
  session: NetworkSession;
  origin: string;
}

interface SessionPersistence {
  /** Writes the cookies to disk. */
  flush(): Promise<void>;
  fetch(request: Request, next: Fetch): Promise<Response>;
}

/** Saves the session when the program ends, and after each request that can change the account, such as a sign-in or sign-out. */
export function installSessionPersistence({ app, session, origin }: SessionPersistenceOptions): SessionPersistence {
  const flush = () => session.cookies.flush();
  const tried = (write = flush) => write().catch(() => console.warn('Unable to flush desktop session storage.'));
  app.holdQuit(tried);
  return {
    flush,
    async fetch(request, next) {
      const reply = await next(request);
      const url = urlOf(request);
      if (url.origin !== origin || !inClass(request, 'accountChange')) return reply;
      const signsOut = url.pathname === '/auth/logout' && reply.ok;
      await tried(signsOut ? () => session.cookies.forget() : flush);
      return reply;
    },
  };
}
