/**
 * The session's own client: adds its cookies on the way out, keeps those that come back, and follows redirects unless the caller
 * wants to see them. What a page or another part of this process receives never carries `Set-Cookie`.
 */
import { inClass, urlOf } from '../rules/cloud-paths.ts';
import { Failure } from '../rules/failure.ts';
import type { DesktopApp } from '../shell/types.ts';
import type { CookieJar } from './cookies.ts';
import { type Fetch, stamp } from './fetch.ts';
import { withHeaders } from './whole-response.ts';

/** What the road's lowest layers share. */
interface NetworkSession {
  cookies: CookieJar;
}

const REDIRECTS = new Set([301, 302, 303, 307, 308]);
const MAX_REDIRECTS = 20;
/** All that another host may learn from a request that was meant for the first. */
const HARMLESS = ['accept', 'accept-language', 'if-modified-since', 'if-none-match', 'if-range', 'range', 'user-agent'];

/**
 * The request for a redirect's target, or null when its body would have to be sent again. The caller then gets the redirect; the
 * window follows it with the same body, and it is the idempotency key that keeps a paid request from counting twice.
 */
function redirected(request: Request, from: URL, to: URL, status: number): Request | null {
  const reads = request.method === 'GET' || request.method === 'HEAD';
  const becomesRead = status === 303 || (status < 303 && request.method === 'POST');
  if (!reads && !becomesRead && request.body) return null;
  const headers = new Headers(request.headers);
  if (from.origin !== to.origin) for (const name of [...headers.keys()]) if (!HARMLESS.includes(name)) headers.delete(name);
  if (!reads && becomesRead) for (const name of ['content-type', 'content-length', 'content-encoding']) headers.delete(name);
  const method = !reads && becomesRead ? 'GET' : request.method;
  return new Request(to.href, { method, headers, signal: request.signal, redirect: request.redirect });
}

/** A page can't say "omit" through the proxy. The public interface must see the key alone, or a session would stand in for it. */
const hasOwnKey = (request: Request) => request.headers.has('Authorization') && urlOf(request).pathname.startsWith('/v1/');

/** `exchange` is one request on the wire, by the network or by a simulated cloud. */
export function createSessionNetworkFetch(session: NetworkSession, exchange: Fetch): Fetch {
  const send = async (request: Request, url: URL): Promise<Response> => {
    const reply = await exchange(stamp(request, { Cookie: session.cookies.header(url) }));
    const set = reply.headers.getSetCookie();
    if (!set.length) return reply;
    session.cookies.take(url, set);
    return withHeaders(reply, { 'Set-Cookie': null });
  };

  const sendAnonymously = async (request: Request) => withHeaders(await exchange(request), { 'Set-Cookie': null });

  return async request => {
    let current = request;
    // Where another host sends a request is that host's choice, and must not happen in the user's name.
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

/** Whoever signs in or out and closes the program at once finds it as he left it. */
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
