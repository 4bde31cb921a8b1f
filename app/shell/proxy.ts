import { createHash, randomBytes, timingSafeEqual } from 'node:crypto';
import { createServer, type IncomingMessage } from 'node:http';
import { createSecureServer } from 'node:http2';
import type { Socket } from 'node:net';
import type { Fetch } from '../road/fetch.ts';
import type { ProxyListener } from './proxy-listener.ts';
import { serve } from './serve.ts';

/**
 * A proxy on the loopback address, through which the window's requests enter this process. Any local program could connect, so
 * the proxy asks for a credential that is new at every start. The proxy answers https for every host itself, and each request is
 * a plain HTTP/2 stream.
 */
export interface LoopbackProxy {
  readonly credential: { username: string; password: string };
  /** Keeps new connections waiting until the program can give the credential. Otherwise the browser would ask the user for it. */
  hold(): void;
  /** Closes new connections immediately. */
  refuse(): void;
  /**
   * Asks the waiting connections for the credential: the program can answer now. `entered` is called at the window's first
   * request for a document, and the reply to that request waits until `entered` has finished.
   */
  release(entered?: () => Promise<unknown>): void;
  /** Accepts a second credential, for a private window. That window has its own cookies, and its requests go only to `answer`. */
  admitVisitor(answer: Fetch): { credential: LoopbackProxy['credential']; end(): void };
}

interface ProxyOptions {
  answer: Fetch;
  /** Called when a connection comes without the credential: the browser's network process may have restarted and lost it. */
  onForgotten(): void;
}

/** How much a page may send before this process has read it. With the usual 64 KiB, a large upload would mostly wait. */
const UPLOAD_WINDOW_BYTES = 4 * 1024 * 1024;

/**
 * The memory limit of a connection, in MB. Node also counts the unsent rest of replies that the page has cancelled. With the
 * usual limit, a few large replies would make all requests of the window fail until the next start.
 */
const NO_LIMIT = 1_000_000;

const CHALLENGE =
  'HTTP/1.1 407 Proxy Authentication Required\r\nProxy-Authenticate: Basic realm="desktop"\r\nContent-Length: 0\r\nConnection: close\r\n\r\n';

function createCredential(username: string) {
  const password = randomBytes(32).toString('base64url');
  const digest = (text: string) => createHash('sha256').update(text).digest();
  const expected = digest(`Basic ${Buffer.from(`${username}:${password}`).toString('base64')}`);
  return { credential: { username, password }, fits: (header = '') => timingSafeEqual(digest(header), expected) };
}

/** The proxy holds connections from the beginning, because the browser may be connecting already. */
export function openProxy(listener: ProxyListener, { answer, onForgotten }: ProxyOptions): LoopbackProxy {
  const { key, cert } = listener.identity;
  const own = createCredential('desktop');
  const visitor = createCredential('visitor');
  let answerVisitor: Fetch | null = null;

  let onEntry: (() => Promise<unknown>) | undefined;
  const admit: Fetch = request => {
    if (!onEntry || request.headers.get('sec-fetch-dest') !== 'document') return answer(request);
    const entered = onEntry();
    onEntry = undefined;
    return Promise.all([answer(request), entered]).then(([reply]) => reply);
  };

  function secureServer(onStream: ReturnType<typeof serve>) {
    // Without `ca`, Node would first read all its certificate authorities, though no certificate is checked here. Videos pass
    // through here too, so a fast cipher is used.
    const secure = createSecureServer({
      ...{ key, cert, ca: cert, ciphers: 'TLS_AES_128_GCM_SHA256' },
      settings: { initialWindowSize: UPLOAD_WINDOW_BYTES },
      maxSessionMemory: NO_LIMIT,
    });
    secure.on('session', session => session.setLocalWindowSize(2 * UPLOAD_WINDOW_BYTES));
    secure.on('stream', onStream);
    // A broken connection affects only its own requests.
    secure.on('tlsClientError', (_error, socket) => socket.destroy());
    secure.on('sessionError', () => {});
    return secure;
  }
  const ownServer = secureServer(serve(admit));
  let visitorServer: typeof ownServer | undefined;

  const proxy = createServer((_incoming, outgoing) => outgoing.writeHead(403).end());
  let waiting: Set<Socket> | null = new Set();
  let refusing = false;
  let known = false;

  proxy.on('connect', (request: IncomingMessage, socket: Socket) => {
    if (refusing) {
      socket.destroy();
      return;
    }
    if (waiting) {
      waiting.add(socket);
      return;
    }
    const header = request.headers['proxy-authorization'];
    const server = own.fits(header) ? ownServer : visitor.fits(header) ? visitorServer : undefined;
    if (server) {
      known ||= server === ownServer;
      listener.admit(socket);
      socket.write('HTTP/1.1 200 Connection Established\r\n\r\n');
      server.emit('connection', socket);
      return;
    }
    // A private window begins without a credential and has to be asked for its own.
    if (known && !header && !answerVisitor) {
      // The program can't give the browser the credential right now, so the browser would ask the user.
      socket.destroy();
      onForgotten();
      return;
    }
    socket.end(CHALLENGE);
  });
  listener.onConnection(socket => proxy.emit('connection', socket));

  return {
    credential: own.credential,
    admitVisitor(next) {
      answerVisitor = next;
      const passOn: Fetch = async request => answerVisitor?.(request) ?? new Response(null, { status: 403 });
      visitorServer ??= secureServer(serve(passOn, { cookies: true }));
      const end = () => {
        if (answerVisitor === next) answerVisitor = null;
      };
      return { credential: visitor.credential, end };
    },
    hold() {
      waiting ??= new Set();
      known = false;
    },
    refuse() {
      refusing = true;
      known = false;
    },
    release(entered) {
      onEntry = entered;
      refusing = false;
      // Don't close these connections without an answer. The window's first document may need one of them and could fail to load.
      for (const socket of waiting ?? []) socket.end(CHALLENGE);
      waiting = null;
    },
  };
}
