import type { SimulatedCloud } from './index.ts';
import { SAMPLE_PASSWORD } from './account/accounts.ts';

export interface Reply {
  status: number;
  // biome-ignore lint/suspicious/noExplicitAny: tests read replies freely
  body: any;
  response: Response;
}

export interface Client {
  /** Works like `fetch` in a page: the address may be relative, and the session's cookie is sent along. */
  fetch(input: string | URL | Request, init?: RequestInit): Promise<Response>;
  send(method: string, path: string, body?: unknown, headers?: Record<string, string>): Promise<Reply>;
  get(path: string, headers?: Record<string, string>): Promise<Reply>;
  post(path: string, body?: unknown, headers?: Record<string, string>): Promise<Reply>;
}

/** Returns a client of a simulated cloud, signed in if a `username` is given. */
export async function client(cloud: Pick<SimulatedCloud, 'fetch' | 'hosts'>, username?: string): Promise<Client> {
  let cookie = '';
  const own: Client = {
    async fetch(input, init) {
      const request = new Request(input instanceof Request ? input : new URL(input, cloud.hosts.cloud), init);
      if (cookie) request.headers.set('cookie', cookie);
      const response = await cloud.fetch(request);
      const set = response.headers.get('set-cookie');
      if (set) cookie = /^[^;]*=[^;]+/.exec(set)?.[0] ?? '';
      return response;
    },
    async send(method, path, body, headers) {
      const response = await own.fetch(path, {
        method,
        headers,
        ...(body === undefined ? {} : { body: body instanceof FormData ? body : JSON.stringify(body) }),
      });
      const json = response.headers.get('content-type')?.includes('json');
      return { status: response.status, body: json ? await response.json() : undefined, response };
    },
    get: (path, headers) => own.send('GET', path, undefined, headers),
    post: (path, body, headers) => own.send('POST', path, body, headers),
  };
  if (username) await own.post('/auth/login', { username, password: SAMPLE_PASSWORD });
  return own;
}
