import { once } from 'node:events';
import { type AddressInfo, createServer, type Socket } from 'node:net';
import { createIdentity, type Identity } from './certificate.ts';

/** The part of the proxy that must exist before the browser starts: its port and its certificate. */
export interface ProxyListener {
  readonly port: number;
  readonly identity: Identity;
  /** Passes every connection to `take`, beginning with those that came before this call. */
  onConnection(take: (socket: Socket) => void): void;
  /** Call this for a connection that has shown the credential. The connection then no longer counts towards the limit. */
  admit(socket: Socket): void;
}

/** Every user of this computer can connect. Without a limit, they could use up the file handles that saving needs. */
export const MAX_UNVERIFIED_CONNECTIONS = 64;

export async function listenForProxy(): Promise<ProxyListener> {
  const early: Socket[] = [];
  let take = (socket: Socket): void => void early.push(socket);
  const unverified = new Set<Socket>();
  const server = createServer({ pauseOnConnect: true, noDelay: true }, socket => {
    socket.on('error', () => {});
    socket.once('close', () => unverified.delete(socket));
    unverified.add(socket);
    // The browser shows its credential immediately, so the oldest connection isn't the browser's.
    const [oldest] = unverified;
    if (oldest && unverified.size > MAX_UNVERIFIED_CONNECTIONS) {
      unverified.delete(oldest);
      oldest.destroy();
    }
    take(socket);
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  return {
    port: (server.address() as AddressInfo).port,
    identity: createIdentity(),
    admit: socket => void unverified.delete(socket),
    onConnection(next) {
      take = socket => {
        next(socket);
        socket.resume();
      };
      for (const socket of early.splice(0)) take(socket);
    },
  };
}
