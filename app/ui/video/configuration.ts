// Which server the page talks to, as its configuration says.
import { objectOf, stringOf } from '../../rules/records.ts';

export const normalizeBackendBase = (value: unknown): string =>
  String(value ?? '')
    .replace(/\s+/g, '')
    .replace(/\/+$/, '');

export interface ServerEntry {
  name: string;
  url: string;
}

/** What the configuration script may set before the page's own script runs; read afresh at every use. */
interface PageConfiguration {
  ROZUDOVU_SERVER_LIST?: unknown;
  ROZUDOVU_BACKEND_URL?: unknown;
  ROZUDOVU_DERODO_CONFIG?: {
    apiBaseUrl?: string;
    endpoint?: string;
    modelsEndpoint?: string;
    modelResolutions?: Record<string, unknown>;
    defaultResolution?: unknown;
  };
}

export const pageConfiguration = (): PageConfiguration => globalThis as PageConfiguration;

/** The address in a sample configuration that nobody has edited. */
const SAMPLE_BACKEND = /^https?:\/\/[^/]*\bworker\.example(?:[:/]|$)/i;

export function configuredServerList(): ServerEntry[] {
  const { ROZUDOVU_SERVER_LIST: list, ROZUDOVU_BACKEND_URL: single } = pageConfiguration();
  const servers = (Array.isArray(list) ? list : [])
    .map((entry, index) => {
      const { name, url } = objectOf(entry);
      return { name: stringOf(name).trim() || `server-${index + 1}`, url: normalizeBackendBase(stringOf(url)) };
    })
    .filter(server => server.url);
  if (servers.length) return servers;
  const url = normalizeBackendBase(stringOf(single));
  return [{ name: 'default', url: !url || SAMPLE_BACKEND.test(url) ? normalizeBackendBase(FIXED_BACKEND_BASE) : url }];
}

export const LOCAL_SERVER = 'http://127.0.0.1:8787';

export const openedFromFile = () => location.protocol === 'file:';

/** The page's own origin: where every choice of server ends when nothing else is configured. */
export const FIXED_BACKEND_BASE = openedFromFile() ? LOCAL_SERVER : location.origin;
