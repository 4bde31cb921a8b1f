/** The outermost end of the road: the real network, or a simulated cloud that lives in this process. */
import { lookup } from 'node:dns/promises';
import type { Agent, Dispatcher } from 'undici';
import type { ConnectionChoice } from './connection-mode.ts';
import type { Fetch } from './fetch.ts';
import { systemProxy } from './system-proxy.ts';
import { createWire } from './wire.ts';

export interface Network {
  /** One request, one reply: no cookies and no redirects. */
  exchange: Fetch;
  setProxy(mode: ConnectionChoice): void;
  /** "DIRECT", or a rule that names PROXY, HTTPS or SOCKS. */
  resolveProxy(url: string): Promise<string>;
  resolveHost(host: string): Promise<unknown>;
  /** Drops every connection, those in use too. */
  close(): Promise<void>;
}

interface NetworkOptions {
  proxyFor?: (url: string) => Promise<string>;
  /** Further certificate authorities to trust. */
  ca?: string | Buffer;
}

const PROXY_SCHEMES: Record<string, string> = { SOCKS: 'socks5', HTTPS: 'https' };

// An idle connection is given up before usual servers give it up, so that a paid request never leaves on a dead one.
const agentOptions = (ca: NetworkOptions['ca']): Agent.Options => ({
  connections: 64,
  allowH2: false,
  // Said outright, or a variable of the environment could switch the check off.
  connect: { timeout: 30_000, ca, rejectUnauthorized: true },
});

export function createNetwork({ proxyFor = systemProxy(), ca }: NetworkOptions = {}): Network {
  // Loading it holds this process up for a moment, best while the browser is still starting. A simulated cloud never needs it.
  const client = import('undici').then(({ Agent, ProxyAgent }) => ({ ProxyAgent, direct: new Agent(agentOptions(ca)) }));
  const proxies = new Map<string, Dispatcher>();
  let mode: ConnectionChoice = 'system';

  const through = async (rule: string): Promise<Dispatcher> => {
    const { direct, ProxyAgent } = await client;
    if (rule === 'DIRECT') return direct;
    let agent = proxies.get(rule);
    if (!agent) {
      const [kind, place] = rule.split(' ');
      const { connect, ...shared } = agentOptions(ca);
      const uri = `${PROXY_SCHEMES[kind ?? ''] ?? 'http'}://${place}`;
      agent = new ProxyAgent({ ...shared, uri, requestTls: connect as object, proxyTls: connect as object });
      proxies.set(rule, agent);
    }
    return agent;
  };
  const resolveProxy = async (url: string) => (mode === 'direct' ? 'DIRECT' : proxyFor(url));

  return {
    exchange: createWire(async url => {
      const rule = await resolveProxy(url.href);
      return { dispatcher: await through(rule), throughProxy: rule !== 'DIRECT' };
    }),
    setProxy: choice => void (mode = choice),
    resolveProxy,
    resolveHost: host => lookup(host),
    close: async () => void (await Promise.all([(await client).direct, ...proxies.values()].map(agent => agent.destroy()))),
  };
}

/** The simulated cloud in place of the network: everything above is the real road. */
export function simulatedNetwork(cloud: Fetch): Network {
  return {
    exchange: cloud,
    setProxy: () => {},
    resolveProxy: async () => 'DIRECT',
    resolveHost: async () => ({}),
    close: async () => {},
  };
}
