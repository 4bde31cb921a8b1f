/**
 * Connects a program with a simulated cloud that runs in a test's process. So the cloud survives when the test kills the program,
 * and broken replies break a real connection. A header carries the address that each request was meant for.
 */
import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { Readable } from 'node:stream';
import { Agent } from 'undici';
import type { Fetch } from '../app/road/fetch.ts';
import { createWire } from '../app/road/wire.ts';

const ADDRESS_HEADER = 'x-simulated-address';

export interface RemoteEnd {
  /** The program reaches the simulated cloud at this address. */
  address: string;
  /** While it is true, connections break before a request is read: the cloud can't be reached. */
  unreachable: boolean;
  close(): Promise<void>;
}

export async function answerHttpRequest(
  incoming: IncomingMessage,
  outgoing: ServerResponse,
  cloud: Fetch,
  address: string,
  headers = incoming.headers as Record<string, string>,
): Promise<void> {
  const abort = new AbortController();
  outgoing.once('close', () => outgoing.writableFinished || abort.abort());
  const { method = 'GET' } = incoming;
  const body = method === 'GET' || method === 'HEAD' ? {} : { body: Readable.toWeb(incoming), duplex: 'half' };
  const { host: _host, connection: _connection, 'transfer-encoding': _coding, ...rest } = headers;
  try {
    const reply = await cloud(new Request(address, { method, headers: rest, signal: abort.signal, ...body } as RequestInit));
    outgoing.statusCode = reply.status;
    for (const [name, value] of reply.headers) if (name !== 'set-cookie') outgoing.setHeader(name, value);
    outgoing.setHeader('set-cookie', reply.headers.getSetCookie());
    outgoing.flushHeaders();
    for await (const part of (reply.body ?? []) as AsyncIterable<Uint8Array>) {
      if (!outgoing.write(part)) await once(outgoing, 'drain', { signal: abort.signal });
    }
    outgoing.end();
  } catch {
    // When the cloud breaks off its reply, the program must see a broken connection.
    outgoing.socket?.destroy();
  }
}

export async function serveCloud(cloud: Fetch): Promise<RemoteEnd> {
  const secret = `/${randomBytes(16).toString('hex')}`;
  const server = createServer(async (incoming, outgoing) => {
    const { [ADDRESS_HEADER]: address, ...headers } = incoming.headers as Record<string, string>;
    if (incoming.url !== secret || !address) return void outgoing.writeHead(404).end();
    if (end.unreachable) return void incoming.socket.destroy();
    await answerHttpRequest(incoming, outgoing, cloud, address, headers);
  });
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  const end: RemoteEnd = {
    address: `http://127.0.0.1:${(server.address() as AddressInfo).port}${secret}`,
    unreachable: false,
    async close() {
      server.closeAllConnections();
      await new Promise(resolve => server.close(resolve));
    },
  };
  return end;
}

/** The program's side: sends every request to the cloud at this address. */
export function remoteCloud(address: string): Fetch {
  const agent = new Agent({ connections: 64 });
  const wire = createWire(async () => ({ dispatcher: agent, throughProxy: false }));
  return request => {
    const headers = new Headers(request.headers);
    headers.set(ADDRESS_HEADER, request.url);
    const { method, signal, body } = request;
    return wire(new Request(address, { method, headers, signal, ...(body && { body, duplex: 'half' }) } as RequestInit));
  };
}
