/** The proxy that a program under Wine uses. Requests to the real cloud's hosts reach the simulated cloud; all others fail. */
import { once } from 'node:events';
import { writeFile } from 'node:fs/promises';
import { createServer as createHttpServer } from 'node:http';
import { type AddressInfo, createServer } from 'node:net';
import { createSecureContext, TLSSocket } from 'node:tls';
import { createIdentity } from '../../../app/shell/certificate.ts';
import type { Fetch } from '../../../app/road/fetch.ts';
import { answerHttpRequest } from '../../../cloud/remote.ts';

export interface Internet {
  port: number;
  close(): void;
}

/** Starts the proxy. `certificates` is the file for the certificates that the program must trust. */
export async function openInternet(cloud: Fetch, hosts: string[], certificates: string): Promise<Internet> {
  const identities = new Map(hosts.map(host => [host, createIdentity(Date.now(), host)]));
  await writeFile(certificates, [...identities.values()].map(({ cert }) => cert).join(''));
  const sites = createHttpServer((incoming, outgoing) =>
    answerHttpRequest(incoming, outgoing, cloud, `https://${incoming.headers.host}${incoming.url}`),
  );
  const proxy = createServer(socket => {
    socket.on('error', () => {});
    socket.once('data', head => {
      const host = /^CONNECT ([^:\s]+):443 /.exec(head.toString('latin1'))?.[1] ?? '';
      const identity = identities.get(host);
      if (!identity) return void socket.end('HTTP/1.1 502 Bad Gateway\r\n\r\n');
      socket.write('HTTP/1.1 200 OK\r\n\r\n');
      const secure = new TLSSocket(socket, { isServer: true, secureContext: createSecureContext(identity) });
      secure.on('error', () => {});
      sites.emit('connection', secure);
    });
  });
  proxy.listen(0, '127.0.0.1');
  await once(proxy, 'listening');
  return {
    port: (proxy.address() as AddressInfo).port,
    close() {
      sites.closeAllConnections();
      proxy.close();
    },
  };
}
