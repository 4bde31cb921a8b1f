/**
 * Explains why the cloud can't be reached, without recording any password, cookie, prompt or signed address. Failures of cloud
 * requests are reduced to safe details and kept in a short local log. A transport error carries the id of its log entry, so that
 * support can find it there.
 */
import { randomUUID } from 'node:crypto';
import { preparationFailure } from '../library/submission.ts';
import { readIfIntact, writeRecord } from '../disk/record-file.ts';
import { deadline } from '../rules/deadline.ts';
import { newestWriter, serial } from '../rules/queue.ts';
import type { ConnectionModeState } from './connection-mode.ts';
import type { Fetch } from './fetch.ts';
import { replyJson } from './whole-response.ts';
import { type ConnectionDiagnostic, networkFailure } from './network-failure.ts';
import { safeRequestDetails, safeVideoSaveDetails, type VideoSaveEvent } from './safe-details.ts';

export { diagnosticOf, networkFailure } from './network-failure.ts';
export type { ConnectionDiagnostic, NetworkFailure } from './network-failure.ts';
export { safeRequestDetails } from './safe-details.ts';
export type { VideoSaveEvent } from './safe-details.ts';

const KEPT_FAILURES = 200;
const LOOKUP_MS = 5000;
const PROBE_MS = 15_000;

interface ConnectionProbe {
  reachable: boolean;
  elapsedMs: number;
  /** Missing if no reply came, or one that isn't JSON. */
  status?: number;
  code?: string;
  category?: string;
  reason?: string;
}

interface ConnectionReport {
  schema: 1;
  at: string;
  origin: string;
  connectionMode?: ConnectionModeState;
  proxy: 'system-proxy' | 'direct' | 'unknown' | 'lookup-failed';
  dns: { resolved: boolean; code?: string; category?: string; reason?: string };
  probe: ConnectionProbe;
  failures: unknown[];
}

interface ConnectionDiagnosticsOptions {
  file: string;
  origin: string;
  networkFetch: Fetch;
  clientVersion?: string;
  /** The proxy rule for an address, such as "DIRECT". */
  resolveProxy?: (url: string) => Promise<string | undefined>;
  resolveHost?: (host: string) => Promise<unknown>;
  connectionMode?: () => ConnectionModeState;
}

export interface ConnectionDiagnostics {
  fetch: Fetch;
  /** Never fails because of the network: the report also holds what went wrong. */
  report(): Promise<ConnectionReport>;
  /** The body of the 422 reply to a paid request whose local preparation failed. */
  recordPreparation(request: Request, error: unknown): object;
  /** Returns the id of the log entry, or undefined if the event was dropped. Never fails. */
  recordVideoSave(entry: VideoSaveEvent): string | undefined;
  flush(): Promise<void>;
}

const now = () => new Date().toISOString();

export function createConnectionDiagnostics(options: ConnectionDiagnosticsOptions): ConnectionDiagnostics {
  const { origin, networkFetch, clientVersion = '' } = options;
  const inTurn = serial();
  // Without the cloud, many requests fail at the same time. Each write takes the latest list, after the previous write has ended.
  const file = newestWriter((list: unknown[]) => writeRecord(options.file, list, { verify: false }));
  let failures: unknown[] | undefined;

  const stored = async (): Promise<unknown[]> => {
    const list = await readIfIntact<unknown>(options.file, []);
    return Array.isArray(list) ? list : [];
  };

  /** A log that can't be written must not turn a request that went well into a failure. */
  const log = (entry: object): void => {
    inTurn(async () => {
      failures ??= await stored();
      failures = [...failures, entry].slice(-KEPT_FAILURES);
      file.put(failures).catch(() => {});
    }).catch(() => {});
  };
  const flush = () => inTurn(() => file.flush().catch(() => {}));

  const fetch: Fetch = async request => {
    const details = safeRequestDetails(request, origin);
    if (!details) return networkFetch(request);
    const started = performance.now();
    const elapsedMs = () => Math.round(performance.now() - started);
    try {
      const reply = await networkFetch(request);
      // A session check that says "signed out" is an answer, not a failure.
      if (reply.status >= 400 && !(reply.status === 401 && details.route === '/auth/me')) {
        const ray = reply.headers.get('cf-ray') ?? '';
        const { method, route, taskId } = details;
        log({
          at: now(),
          id: randomUUID(),
          method,
          route,
          taskId,
          source: 'http_response',
          status: reply.status,
          elapsedMs: elapsedMs(),
          ray: /^[A-Za-z0-9-]{1,100}$/.test(ray) ? ray : '',
        });
      }
      return reply;
    } catch (error) {
      if (request.signal.aborted) throw error;
      const connectionDiagnostic: ConnectionDiagnostic = { id: randomUUID(), ...networkFailure(error) };
      log({ at: now(), ...details, source: 'transport', elapsedMs: elapsedMs(), ...connectionDiagnostic });
      const caught = error as Partial<NodeJS.ErrnoException> | null | undefined;
      const marked = new Error(caught?.message || connectionDiagnostic.reason, { cause: error });
      marked.name = caught?.name || 'Error';
      throw Object.assign(marked, { code: caught?.code, connectionDiagnostic });
    }
  };

  const proxyOf = async (): Promise<ConnectionReport['proxy']> => {
    try {
      const rule = await withTimeLimit(async () => options.resolveProxy?.(origin));
      if (/PROXY|HTTPS|SOCKS/.test(rule ?? '')) return 'system-proxy';
      return rule === 'DIRECT' ? 'direct' : 'unknown';
    } catch {
      return 'lookup-failed';
    }
  };

  const dnsOf = async (): Promise<ConnectionReport['dns']> => {
    try {
      await withTimeLimit(async () => options.resolveHost?.(new URL(origin).hostname));
      return { resolved: true };
    } catch (error) {
      return { resolved: false, ...networkFailure(error) };
    }
  };

  const probe = async (): Promise<ConnectionProbe> => {
    const started = performance.now();
    const elapsedMs = () => Math.round(performance.now() - started);
    const limit = deadline(undefined, { totalMs: PROBE_MS, total: diagnosticTimeout });
    try {
      const reply = await limit.wait(() => fetch(new Request(`${origin}/auth/me`, { signal: limit.signal })));
      const data = (await limit.wait(() => replyJson(reply))) as { ok?: unknown; authenticated?: unknown } | undefined;
      if (data === undefined) throw new Error('The reply is no JSON');
      const reachable = (reply.ok && data?.ok === true) || (reply.status === 401 && data?.authenticated === false);
      return { reachable, status: reply.status, elapsedMs: elapsedMs() };
    } catch (error) {
      return { reachable: false, ...networkFailure(error), elapsedMs: elapsedMs() };
    } finally {
      limit.close();
    }
  };

  return {
    fetch,
    flush,
    async report() {
      const at = now();
      const [proxy, dns] = await Promise.all([proxyOf(), dnsOf()]);
      const tried = await probe();
      await flush();
      return {
        schema: 1,
        at,
        origin,
        ...(options.connectionMode && { connectionMode: options.connectionMode() }),
        proxy,
        dns,
        probe: tried,
        failures: (await stored()).slice(-KEPT_FAILURES),
      };
    },
    recordPreparation(request, error) {
      const failure = preparationFailure(error);
      const id = randomUUID();
      const details = safeRequestDetails(request, origin);
      if (details) {
        log({
          at: now(),
          id,
          ...details,
          source: 'local_preparation',
          stage: failure.stage,
          reasonCode: failure.reasonCode,
          elapsedMs: failure.elapsed_ms,
          attemptDispatched: false,
          ...(failure.video_submitted === false ? { videoSubmitted: false } : { submissionOutcomeUnknown: true }),
          systemCode: failure.systemCode,
          status: failure.preparationStatus,
          referenceIndex: failure.reference_index,
          referenceType: failure.reference_type,
        });
      }
      return { ...failure, diagnosticId: id };
    },
    recordVideoSave(entry) {
      try {
        const details = safeVideoSaveDetails(entry, clientVersion);
        if (!details) return undefined;
        const id = randomUUID();
        log({ at: now(), id, source: 'video_save', ...details });
        return id;
      } catch {
        return undefined;
      }
    },
  };
}

const diagnosticTimeout = () => Object.assign(new Error('diagnostic timeout'), { name: 'TimeoutError' });

async function withTimeLimit<T>(work: () => Promise<T>): Promise<T> {
  const limit = deadline(undefined, { totalMs: LOOKUP_MS, total: diagnosticTimeout });
  try {
    return await limit.wait(work);
  } finally {
    limit.close();
  }
}
