import { appendFileSync, mkdirSync, renameSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { objectOf } from '../../app/rules/records.ts';
import type { Json } from './http.ts';

/** One request as it reached the cloud, and how the cloud answered. Secrets appear as "set" or "empty". */
export interface LogEntry {
  number: number;
  /** Milliseconds of real time, not of the simulated clock. */
  at: number;
  end?: number;
  host: string;
  method: string;
  path: string;
  query: Record<string, string>;
  account: string;
  cookie: boolean;
  bearer: boolean;
  headers: Record<string, string>;
  /** JSON as parsed, or the fields and files of a form. */
  body?: unknown;
  bodyHash?: string;
  status?: number;
  code?: string;
  error?: string;
  bytesSent: number;
  /** Who ended the reply early. */
  broken?: 'client' | 'scenario';
  /** The id of the task, order or other record that this request created. */
  created?: string;
  /** For a repeated request: the id of the record that the first request created, or "refused". */
  replayOf?: string;
  /** For a refused request: its id or idempotency key. */
  refused?: string;
  /** True if the same idempotency key was used before with another body. */
  changedBody?: boolean;
  ledger: { kind: string; amount: number; wallet: string }[];
  scenarios: string[];
}

interface LogFilter {
  method?: string;
  path?: string | RegExp;
  key?: string;
  account?: string;
  status?: number;
}

export interface RequestLog {
  readonly entries: readonly LogEntry[];
  find(filter: LogFilter): LogEntry[];
  /** How many POSTs came for an idempotency key or a request id. */
  posts(key: string): number;
  /** Resolves once nothing more has come for `ms`. */
  quiet(ms: number, filter?: LogFilter): Promise<void>;
  clear(): void;
}

const LOGGED_HEADERS = [
  'idempotency-key',
  'x-workspace-owner',
  'x-client-machine',
  'x-script-stream',
  'x-script-progress',
  'range',
  'if-range',
  'if-none-match',
  'content-type',
  'user-agent',
];

const SECRET = /password|apikey|api_key|token|secret|merchantkey|credential|emailcode|activationcode|^key$/i;

export function withoutSecrets(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(withoutSecrets);
  if (typeof value !== 'object' || value === null) return value;
  return Object.fromEntries(
    Object.entries(value as Json).map(([name, item]) => [
      name,
      SECRET.test(name) && typeof item === 'string' ? (item ? 'set' : 'empty') : withoutSecrets(item),
    ]),
  );
}

/** Adds ended requests to `requests.jsonl`, one per line. It writes shortly afterwards, so that no reply waits for the file. */
export function openLogFile(folder: string) {
  const path = join(folder, 'requests.jsonl');
  mkdirSync(folder, { recursive: true });
  // The log of many starts must not fill the disk.
  if ((statSync(path, { throwIfNoEntry: false })?.size ?? 0) > 32 << 20) renameSync(path, `${path}.old`);
  const waiting: LogEntry[] = [];
  let timer: NodeJS.Timeout | undefined;
  const flush = () => {
    clearTimeout(timer);
    process.off('exit', flush);
    const lines = waiting.splice(0).map(entry => `${JSON.stringify(entry)}\n`);
    try {
      if (lines.length) appendFileSync(path, lines.join(''));
    } catch (error) {
      console.error('The simulated cloud could not write its log:', error);
    }
  };
  return {
    flush,
    add(entry: LogEntry) {
      if (waiting.push(entry) > 1) return;
      timer = setTimeout(flush, 250).unref();
      process.on('exit', flush);
    },
  };
}

export function createLog(limit: number, onEnd: (entry: LogEntry) => void = () => {}) {
  const entries: LogEntry[] = [];
  let number = 0;
  const fits = (entry: LogEntry, o: LogFilter) =>
    (o.method === undefined || entry.method === o.method) &&
    (o.path === undefined || (typeof o.path === 'string' ? entry.path === o.path : o.path.test(entry.path))) &&
    (o.key === undefined || entry.headers['idempotency-key'] === o.key || objectOf(entry.body).requestId === o.key) &&
    (o.account === undefined || entry.account === o.account) &&
    (o.status === undefined || entry.status === o.status);

  const log: RequestLog = {
    entries,
    find: filter => entries.filter(entry => fits(entry, filter)),
    posts: key => entries.filter(entry => fits(entry, { method: 'POST', key })).length,
    async quiet(ms, filter = {}) {
      const asked = Date.now();
      for (;;) {
        const last = entries.filter(entry => fits(entry, filter)).at(-1)?.at ?? 0;
        const left = Math.max(asked, last) + ms - Date.now();
        if (left <= 0) return;
        await new Promise(done => setTimeout(done, left));
      }
    },
    clear: () => void entries.splice(0),
  };

  return {
    log,
    begin(request: Request, url: URL): LogEntry {
      const headers: Record<string, string> = {};
      for (const [name, value] of request.headers)
        if (LOGGED_HEADERS.includes(name) || name.startsWith('x-davedu-')) headers[name] = value;
      const entry: LogEntry = {
        number: ++number,
        at: Date.now(),
        host: url.host,
        method: request.method,
        path: url.pathname,
        query: Object.fromEntries(url.searchParams),
        account: '',
        cookie: request.headers.has('cookie'),
        bearer: request.headers.has('authorization'),
        headers,
        bytesSent: 0,
        ledger: [],
        scenarios: [],
      };
      entries.push(entry);
      // A long demonstration must not fill the memory.
      if (entries.length > limit) entries.splice(0, entries.length - limit);
      return entry;
    },
    finish(entry: LogEntry) {
      if (entry.end !== undefined) return;
      entry.end = Date.now();
      onEnd(entry);
    },
  };
}
