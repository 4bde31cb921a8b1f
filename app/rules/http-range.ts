/** Byte ranges of HTTP, for serving files and for resuming transfers. */

interface ByteRange {
  start: number;
  /** Position of the last byte in the range. */
  end: number;
}

/** Reads the range that a `Range` header asks for. Lists of ranges, other units and empty ranges can't be satisfied. */
export function readRange(header: string | null, size: number): ByteRange | 'whole' | 'unsatisfiable' {
  if (header === null) return 'whole';
  const [, first, last] = /^bytes=(\d*)-(\d*)$/.exec(header) ?? [];
  if (first === undefined || last === undefined || (!first && !last)) return 'unsatisfiable';
  const start = first ? Number(first) : Math.max(0, size - Number(last));
  const end = first && last ? Math.min(Number(last), size - 1) : size - 1;
  const possible = Number.isSafeInteger(start) && Number.isSafeInteger(end) && start <= end && start < size;
  return possible ? { start, end } : 'unsatisfiable';
}

/** Reads the `Content-Range` of a partial reply. Returns null if it contradicts itself or doesn't give the size. */
export function contentRange(header: string | null): (ByteRange & { size: number }) | null {
  const match = /^bytes (\d+)-(\d+)\/(\d+)$/i.exec(header?.trim() ?? '');
  if (!match) return null;
  const [start, end, size] = match.slice(1).map(Number) as [number, number, number];
  return Number.isSafeInteger(size) && start <= end && end < size ? { start, end, size } : null;
}

/** Returns a strong ETag, which guarantees identical bytes. Returns an empty text for a weak or malformed ETag. */
export const strongTag = (header: string | null): string =>
  header !== null && /^"[\x21\x23-\x7e\x80-\xff]+"$/.test(header) ? header : '';
