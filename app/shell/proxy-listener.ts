import { once } from 'node:events';
import { type AddressInfo, createServer, type Socket } from 'node:net';
import { createIdentity, type Identity } from './certificate.ts';

/** What the browser needs of the proxy when it starts: its port and its certificate. */
export interface ProxyListener {
  readonly port: number;
  readonly identity: Identity;
  /** Hands over every connection, first those that have waited for somebody to attend to them. */
  onConnection(take: (socket: Socket) => void): void;
  /** The connection has shown the credential, and may stay for as long as it likes. */
  admit(socket: Socket): void;
}

/** Every user of this machine can connect. Without a bound he could use up the handles that saving needs. */
export const MOST_STRANGERS = 64;

export async function listenForProxy(): Promise<ProxyListener> {
  const early: Socket[] = [];
  let take = (socket: Socket): void => void early.push(socket);
  const strangers = new Set<Socket>();
  const server = createServer({ pauseOnConnect: true, noDelay: true }, socket => {
    socket.on('error', () => {});
    socket.once('close', () => strangers.delete(socket));
    strangers.add(socket);
    // The browser shows its credential at once, so the oldest is the one to go.
    const [oldest] = strangers;
    if (oldest && strangers.size > MOST_STRANGERS) {
      strangers.delete(oldest);
      oldest.destroy();
    }
    take(socket);
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  return {
    port: (server.address() as AddressInfo).port,
    identity: createIdentity(),
    admit: socket => void strangers.delete(socket),
    onConnection(next) {
      take = socket => {
        next(socket);
        socket.resume();
      };
      for (const socket of early.splice(0)) take(socket);
    },
  };
}
