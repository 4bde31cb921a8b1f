import { createHash, randomBytes, timingSafeEqual } from 'node:crypto';
import { createServer, type IncomingMessage } from 'node:http';
import { createSecureServer } from 'node:http2';
import type { Socket } from 'node:net';
import type { Fetch } from '../road/fetch.ts';
import type { ProxyListener } from './proxy-listener.ts';
import { serve } from './serve.ts';

/**
 * The way by which the window's requests enter this process: a proxy on the loopback address. Every local program
 * can connect, so it accepts only the credential that was made for this start and given to the browser over its pipe.
 * TLS ends in the proxy, whatever the host, and each request is a plain HTTP/2 stream.
 */
export interface LoopbackProxy {
  readonly credential: { username: string; password: string };
  /** Keeps new connections waiting: the browser must not ask its user for the credential before somebody can answer. */
  hold(): void;
  /** Drops new connections at once. */
  refuse(): void;
  /**
   * Asks those that wait for the credential: somebody can answer now. The window's first request for a document
   * starts `entered`, and its reply waits for the end of that.
   */
  release(entered?: () => Promise<unknown>): void;
}

export interface ProxyOptions {
  answer: Fetch;
  /** The window connects without the credential it already had: its network process is a new one. */
  onForgotten(): void;
}

const CHALLENGE =
  'HTTP/1.1 407 Proxy Authentication Required\r\nProxy-Authenticate: Basic realm="desktop"\r\nContent-Length: 0\r\nConnection: close\r\n\r\n';

/** It begins by holding: the browser may be connecting already. */
export function openProxy(listener: ProxyListener, { answer, onForgotten }: ProxyOptions): LoopbackProxy {
  const { key, cert } = listener.identity;
  const credential = { username: 'desktop', password: randomBytes(32).toString('base64url') };
  const digest = (text: string) => createHash('sha256').update(text).digest();
  const pass = digest(`Basic ${Buffer.from(`${credential.username}:${credential.password}`).toString('base64')}`);
  const allowed = (header = '') => timingSafeEqual(digest(header), pass);

  let onEntry: (() => Promise<unknown>) | undefined;
  const admit: Fetch = request => {
    if (!onEntry || request.headers.get('sec-fetch-dest') !== 'document') return answer(request);
    const entered = onEntry();
    onEntry = undefined;
    return Promise.all([answer(request), entered]).then(([reply]) => reply);
  };

  // Told of no authority, the platform would first read all that it knows; nobody here has a certificate to check.
  // Every byte of every video passes here, and of the ciphers that all browsers know this is the quickest.
  const secure = createSecureServer({ key, cert, ca: cert, ciphers: 'TLS_AES_128_GCM_SHA256' });
  secure.on('stream', serve(admit));
  // A connection that breaks off concerns nobody but its own requests.
  secure.on('tlsClientError', (_error, socket) => socket.destroy());
  secure.on('sessionError', () => {});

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
    if (allowed(header)) {
      known = true;
      listener.admit(socket);
      socket.write('HTTP/1.1 200 Connection Established\r\n\r\n');
      secure.emit('connection', socket);
      return;
    }
    if (known && !header) {
      // Nobody can answer for the credential now: the browser would ask its user.
      socket.destroy();
      onForgotten();
      return;
    }
    socket.end(CHALLENGE);
  });
  listener.onConnection(socket => proxy.emit('connection', socket));

  return {
    credential,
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
      // The browser may have given one of them to the very request that is answered for, which would fail with it.
      for (const socket of waiting ?? []) socket.end(CHALLENGE);
      waiting = null;
    },
  };
}
