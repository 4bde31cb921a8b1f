import type { SimulatedCloud } from './index.ts';
import { samplePassword } from './sample.ts';

// biome-ignore lint/suspicious/noExplicitAny: tests read replies freely
type Reply = { status: number; body: any; response: Response };

export interface Client {
  send(method: string, path: string, body?: unknown, headers?: Record<string, string>): Promise<Reply>;
  get(path: string, headers?: Record<string, string>): Promise<Reply>;
  post(path: string, body?: unknown, headers?: Record<string, string>): Promise<Reply>;
}

/** Speaks to a simulated cloud as a signed-in person. Without a name nobody is signed in. */
export async function client(cloud: SimulatedCloud, username?: string): Promise<Client> {
  let cookie = '';
  const send: Client['send'] = async (method, path, body, headers = {}) => {
    const response = await cloud.fetch(
      new Request(new URL(path, cloud.hosts.cloud), {
        method,
        headers: { ...(cookie ? { cookie } : {}), ...headers },
        ...(body === undefined ? {} : { body: body instanceof FormData ? body : JSON.stringify(body) }),
      }),
    );
    cookie = /^[^;]+/.exec(response.headers.get('set-cookie') ?? '')?.[0] ?? cookie;
    const json = response.headers.get('content-type')?.includes('json');
    return { status: response.status, body: json ? await response.json() : undefined, response };
  };
  const own: Client = {
    send,
    get: (path, headers) => send('GET', path, undefined, headers),
    post: (path, body, headers) => send('POST', path, body, headers),
  };
  if (username) await own.post('/auth/login', { username, password: samplePassword });
  return own;
}
