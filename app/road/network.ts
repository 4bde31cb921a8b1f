/** Sends requests over the real network, or to a simulated cloud. */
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
  /** "DIRECT", or the kind and address of a proxy: "PROXY host:port", "HTTPS host:port" or "SOCKS host:port". */
  resolveProxy(url: string): Promise<string>;
  resolveHost(host: string): Promise<unknown>;
  /** Drops every connection, those in use too. */
  close(): Promise<void>;
}

interface NetworkOptions {
  proxyFor?: (url: string) => Promise<string>;
  /** Certificate authorities to trust instead of the usual ones. */
  ca?: string | Buffer;
}

const PROXY_SCHEMES: Record<string, string> = { SOCKS: 'socks5', HTTPS: 'https' };

// Keep undici's default for idle connections: it closes them sooner than most servers do. A paid request could otherwise be sent
// over a connection that the server has closed.
const agentOptions = (ca: NetworkOptions['ca']): Agent.Options => ({
  connections: 64,
  allowH2: false,
  // Without this line, an environment variable could switch the certificate check off.
  connect: { timeout: 30_000, ca, rejectUnauthorized: true },
});

export function createNetwork({ proxyFor = systemProxy(), ca }: NetworkOptions = {}): Network {
  // Loading undici blocks this process for a moment, so load it while the browser is starting. A simulated cloud doesn't need it.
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

/** Puts the simulated cloud in place of the network. All other layers stay the same. */
export function simulatedNetwork(cloud: Fetch): Network {
  return {
    exchange: cloud,
    setProxy: () => {},
    resolveProxy: async () => 'DIRECT',
    resolveHost: async () => ({}),
    close: async () => {},
  };
}
