import { once } from 'node:events';
import { type AddressInfo, createServer, type Socket } from 'node:net';
import { createIdentity, type Identity } from './certificate.ts';

/** What the browser needs of the proxy when it starts: its port and its certificate. */
export interface ProxyListener {
  readonly port: number;
  readonly identity: Identity;
  /** Hands over every connection, first those that have waited for somebody to attend to them. */
  onConnection(take: (socket: Socket) => void): void;
}

export async function listenForProxy(): Promise<ProxyListener> {
  const early: Socket[] = [];
  let take = (socket: Socket): void => void early.push(socket);
  const server = createServer({ pauseOnConnect: true, noDelay: true }, socket => {
    socket.on('error', () => {});
    take(socket);
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  return {
    port: (server.address() as AddressInfo).port,
    identity: createIdentity(),
    onConnection(next) {
      take = socket => {
        next(socket);
        socket.resume();
      };
      for (const socket of early.splice(0)) take(socket);
    },
  };
}
