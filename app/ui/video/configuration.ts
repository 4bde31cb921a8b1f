// Which server the page talks to, as its configuration says.
import { objectOf, stringOf } from '../../rules/records.ts';
import { storedKeys } from '../../rules/stored-keys.ts';
import { storageGet } from './storage.ts';

export const normalizeBackendBase = (value: unknown): string =>
  String(value ?? '')
    .replace(/\s+/g, '')
    .replace(/\/+$/, '');

interface ServerEntry {
  name: string;
  url: string;
}

/** What the configuration script may set before the page's own script runs. These values are read again at every use. */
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

const LOCAL_SERVER = 'http://127.0.0.1:8787';

const openedFromFile = () => location.protocol === 'file:';

/** The server that is used when none is configured. */
export const FIXED_BACKEND_BASE = openedFromFile() ? LOCAL_SERVER : location.origin;

// ---- Servers and addresses

const isAbsolute = (path: string) => /^https?:\/\//i.test(path);

export function selectedServerName(): string {
  const servers = configuredServerList();
  const stored = storageGet(storedKeys.selectedServer);
  return (servers.find(server => server.name === stored) ?? servers[0])?.name ?? '';
}

export function selectedServer(): { name: string; url: string } {
  const servers = configuredServerList();
  const name = selectedServerName();
  return (
    servers.find(server => server.name === name) ??
    servers[0] ?? { name: 'default', url: normalizeBackendBase(FIXED_BACKEND_BASE) }
  );
}

export const backendBase = (): string => selectedServer().url;
export const configuredDefaultBackendBase = backendBase;

/** An address on the chosen server. */
export const apiUrl = (path: string): string => (isAbsolute(path) ? path : backendBase() + path);

/** An address on `FIXED_BACKEND_BASE`, whatever server is chosen. */
export function localServerUrl(path: string): string {
  if (isAbsolute(path) || !openedFromFile()) return path;
  return LOCAL_SERVER + (path.startsWith('/') ? path : `/${path}`);
}
