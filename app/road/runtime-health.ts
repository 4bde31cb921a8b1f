/**
 * A short record of crashes and hangs of the window, and of crashes of the graphics process, with the memory figures of that
 * moment. It holds numbers and fixed words only: no address, no account, no content. An event that can't be written is dropped.
 */
import { lstat } from 'node:fs/promises';
import { readIfIntact, writeRecord } from '../disk/record-file.ts';
import { serial } from '../rules/queue.ts';
import type { DesktopApp, DesktopWindow, ProcessGone } from '../shell/types.ts';

const KINDS = ['renderer-gone', 'renderer-unresponsive', 'renderer-responsive', 'gpu-gone'] as const;
/**
 * `unknown` isn't listed here: `sanitize` puts it in for any reason that it doesn't find.
 */
const REASONS = [
  'clean-exit',
  'abnormal-exit',
  'killed',
  'crashed',
  'oom',
  'launch-failed',
  'integrity-failure',
  'memory-eviction',
] as const;

interface HealthEvent {
  at: number;
  kind: (typeof KINDS)[number];
  reason: (typeof REASONS)[number] | 'unknown';
  exitCode: number;
  version: string;
  mainRssMiB: number;
  mainHeapMiB: number;
  processCount: number;
  workingSetMiB: number;
  privateMiB: number;
}

/**
 * Includes the event being added.
 */
const KEPT_EVENTS = 40;
/**
 * In bytes. A larger file counts as empty, so the next event replaces its content.
 */
const LARGEST_FILE = 64 * 1024;

/**
 * Missing, negative or infinite figures become 0, so a 0 in the record can also mean that the
 * figure wasn't known. 12.6 becomes 13.
 */
const amount = (value: unknown) => (typeof value === 'number' && Number.isFinite(value) && value >= 0 ? Math.round(value) : 0);

/** Keeps only the safe fields of an event. Undefined when the value isn't an event. */
export function sanitize(value: unknown): HealthEvent | undefined {
  const event = (value ?? {}) as Partial<Record<keyof HealthEvent, unknown>>;
  const kind = KINDS.find(one => one === event.kind);
  if (!kind) return undefined;
  // Builds a new object, so extra fields are dropped. The version must be three groups of digits:
  // `1.2.3` stays, `1.2.3-beta` becomes `unknown`.
  return {
    at: Number.isFinite(event.at) ? Number(event.at) : 0,
    kind,
    reason: REASONS.find(one => one === event.reason) ?? 'unknown',
    exitCode: Number.isInteger(event.exitCode) ? Number(event.exitCode) : 0,
    version: /^\d+\.\d+\.\d+$/.test(String(event.version)) ? String(event.version) : 'unknown',
    mainRssMiB: amount(event.mainRssMiB),
    mainHeapMiB: amount(event.mainHeapMiB),
    processCount: amount(event.processCount),
    workingSetMiB: amount(event.workingSetMiB),
    privateMiB: amount(event.privateMiB),
  };
}

interface RuntimeDiagnostics {
  watch(page: Pick<DesktopWindow, 'on'>): void;
  flush(): Promise<void>;
  close(): void;
}

interface RuntimeDiagnosticsOptions {
  app: Pick<DesktopApp, 'version' | 'metrics' | 'onGpuGone'>;
  file: string;
}

export function createRuntimeDiagnostics({ app, file }: RuntimeDiagnosticsOptions): RuntimeDiagnostics {
  // Adding an event means reading the file, appending and writing it back. Two such steps at once
  // would start from the same list, and one event would be lost.
  const inTurn = serial();
  // Holds the windows weakly, so remembering them doesn't keep closed ones in memory.
  const watched = new WeakSet<object>();
  let closed = false;

  const stored = async (): Promise<HealthEvent[]> => {
    // `lstat` doesn't follow links, so a link at this place isn't a regular file and gives an
    // empty list, as a missing file does.
    const place = await lstat(file).catch(() => undefined);
    if (!place?.isFile() || place.size > LARGEST_FILE) return [];
    const record = await readIfIntact<{ events?: unknown } | null>(file, null);
    // Stored events are checked again, because the file may have changed on disk. Invalid ones
    // vanish: `flatMap` adds nothing for an empty array.
    return Array.isArray(record?.events) ? record.events.flatMap(event => sanitize(event) ?? []) : [];
  };

  const record = (kind: HealthEvent['kind'], gone?: ProcessGone): void => {
    if (closed) return;
    // Time and memory are taken before the task is queued, so waiting behind other writes doesn't
    // shift them. The process figures are requested later, inside the task.
    const at = Date.now();
    const { rss, heapUsed } = process.memoryUsage();
    inTurn(async () => {
      // If the figures can't be had, the event is still recorded, with a process count and sums of
      // 0.
      const processes = await app.metrics().catch(() => []);
      const sum = (key: 'workingSetKiB' | 'privateKiB') => processes.reduce((total, one) => total + one[key], 0) / 1024;
      const event = sanitize({
        at,
        kind,
        ...gone,
        version: app.version,
        mainRssMiB: rss / 2 ** 20,
        mainHeapMiB: heapUsed / 2 ** 20,
        processCount: processes.length,
        workingSetMiB: sum('workingSetKiB'),
        privateMiB: sum('privateKiB'),
      });
      // `slice(-39)` keeps the 39 newest, and the new event makes 40. A shorter list is kept
      // whole.
      const events = [...(await stored()).slice(1 - KEPT_EVENTS), event];
      await writeRecord(file, { schema: 1, events }, { verify: false, indent: 0 });
    }).catch(() => {});
  };

  const stopWatching = app.onGpuGone(gone => record('gpu-gone', gone));
  return {
    watch(page) {
      // A second call for the same window would otherwise add its listeners again and record each
      // event twice.
      if (watched.has(page)) return;
      watched.add(page);
      page.on('gone', gone => record('renderer-gone', gone));
      page.on('unresponsive', () => record('renderer-unresponsive'));
      page.on('responsive', () => record('renderer-responsive'));
    },
    // An empty task in the same queue: its turn comes after the records already waiting.
    flush: () => inTurn(async () => {}),
    close() {
      // The window listeners stay attached, and this flag makes them do nothing. Records already
      // queued are still written.
      closed = true;
      stopWatching();
    },
  };
}
