/** Byte ranges of HTTP, for those who serve files and for those who resume a transfer. */

interface ByteRange {
  start: number;
  /** Included. */
  end: number;
}

/** What a `Range` header asks of a file. Lists of ranges, other units and an empty tail can't be satisfied. */
export function readRange(header: string | null, size: number): ByteRange | 'whole' | 'unsatisfiable' {
  if (header === null) return 'whole';
  const [, first, last] = /^bytes=(\d*)-(\d*)$/.exec(header) ?? [];
  if (first === undefined || last === undefined || (!first && !last)) return 'unsatisfiable';
  const start = first ? Number(first) : Math.max(0, size - Number(last));
  const end = first && last ? Math.min(Number(last), size - 1) : size - 1;
  const possible = Number.isSafeInteger(start) && Number.isSafeInteger(end) && start <= end && start < size;
  return possible ? { start, end } : 'unsatisfiable';
}

/** Reads the `Content-Range` of a partial reply. Null if it contradicts itself or doesn't give the size. */
export function contentRange(header: string | null): (ByteRange & { size: number }) | null {
  const match = /^bytes (\d+)-(\d+)\/(\d+)$/i.exec(header?.trim() ?? '');
  if (!match) return null;
  const [start, end, size] = match.slice(1).map(Number) as [number, number, number];
  return Number.isSafeInteger(size) && start <= end && end < size ? { start, end, size } : null;
}

/** An entity tag that proves equality byte for byte; empty for a weak or malformed one. */
export const strongTag = (header: string | null): string =>
  header !== null && /^"[\x21\x23-\x7e\x80-\xff]+"$/.test(header) ? header : '';
