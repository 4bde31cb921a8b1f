import { createHash, randomBytes, timingSafeEqual } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingMessage } from 'node:http';
import { createSecureServer, type Http2ServerRequest, type Http2ServerResponse } from 'node:http2';
import type { AddressInfo, Socket } from 'node:net';
import { createIdentity } from './certificate.ts';

/**
 * The door through which the window's requests enter this process: a proxy on the loopback address. Every local program
 * can knock, so it opens only to the credential that was made for this start and given to the browser over its pipe.
 * Behind the door TLS ends, whatever the host, and each request is a plain HTTP/2 stream.
 */
export interface Entrance {
  readonly port: number;
  readonly fingerprint: string;
  readonly credential: { username: string; password: string };
  /** Keeps new connections waiting: the browser must not ask its user for the credential before somebody can answer. */
  hold(): void;
  /** Drops new connections at once. */
  refuse(): void;
  /** Drops those that wait; the browser makes them anew and can now be answered. */
  release(): void;
  close(): void;
}

export interface EntranceOptions {
  answer(incoming: Http2ServerRequest, outgoing: Http2ServerResponse): void;
  /** The window connects without the credential it already had: its network process is a new one. */
  onForgotten(): void;
}

export async function openEntrance({ answer, onForgotten }: EntranceOptions): Promise<Entrance> {
  const identity = createIdentity();
  const credential = { username: 'desktop', password: randomBytes(32).toString('base64url') };
  const digest = (text: string) => createHash('sha256').update(text).digest();
  const pass = digest(`Basic ${Buffer.from(`${credential.username}:${credential.password}`).toString('base64')}`);
  const allowed = (header = '') => timingSafeEqual(digest(header), pass);

  const secure = createSecureServer({ key: identity.key, cert: identity.cert }, answer);
  // A connection that breaks off concerns nobody but its own requests.
  secure.on('tlsClientError', (_error, socket) => socket.destroy());
  secure.on('sessionError', () => {});

  const door = createServer((_incoming, outgoing) => outgoing.writeHead(403).end());
  const inside = new Set<Socket>();
  let waiting: Set<Socket> | null = null;
  let refusing = false;
  let known = false;

  door.on('connect', (request: IncomingMessage, socket: Socket) => {
    socket.on('error', () => {});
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
      inside.add(socket);
      socket.once('close', () => inside.delete(socket));
      socket.setNoDelay(true);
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
    socket.end(
      'HTTP/1.1 407 Proxy Authentication Required\r\nProxy-Authenticate: Basic realm="desktop"\r\nContent-Length: 0\r\nConnection: close\r\n\r\n',
    );
  });
  door.listen(0, '127.0.0.1');
  await once(door, 'listening');

  return {
    port: (door.address() as AddressInfo).port,
    fingerprint: identity.fingerprint,
    credential,
    hold() {
      waiting ??= new Set();
      known = false;
    },
    refuse() {
      refusing = true;
      known = false;
    },
    release() {
      refusing = false;
      for (const socket of waiting ?? []) socket.destroy();
      waiting = null;
    },
    close() {
      for (const socket of [...(waiting ?? []), ...inside]) socket.destroy();
      door.close();
      door.closeAllConnections();
      secure.close();
    },
  };
}
