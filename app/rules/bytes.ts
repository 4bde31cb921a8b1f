import { Failure } from './failure.ts';

const hex = (data: Uint8Array): string => Array.from(data, byte => byte.toString(16).padStart(2, '0')).join('');

/** SHA-256 in lower-case hexadecimal digits; a text is hashed as UTF-8. */
export async function sha256(data: Uint8Array | string): Promise<string> {
  const bytes = typeof data === 'string' ? new TextEncoder().encode(data) : data;
  return hex(new Uint8Array(await crypto.subtle.digest('SHA-256', bytes as Uint8Array<ArrayBuffer>)));
}

let table: Int32Array | null = null;

/** Eight rows of 256: row n holds what a byte adds to the checksum when n more bytes follow it. */
function crcTable(): Int32Array {
  if (table) return table;
  table = new Int32Array(8 * 256);
  for (let index = 0; index < table.length; index++) {
    let value = index < 256 ? index : table[index - 256]!;
    for (let bit = 0; bit < 8; bit++) value = value & 1 ? 0xedb88320 ^ (value >>> 1) : value >>> 1;
    table[index] = value;
  }
  return table;
}

/** The checksum that ZIP files use, computed eight bytes at a time. `seed` is the result for the bytes before these. */
export function crc32(data: Uint8Array, seed = 0): number {
  const known = crcTable();
  const view = new DataView(data.buffer, data.byteOffset, data.length);
  const ofWord = (word: number, row: number) =>
    known[row + 768 + (word & 255)]! ^
    known[row + 512 + ((word >>> 8) & 255)]! ^
    known[row + 256 + ((word >>> 16) & 255)]! ^
    known[row + (word >>> 24)]!;
  let value = ~seed;
  let at = 0;
  for (const last = data.length - 8; at <= last; at += 8)
    value = ofWord(value ^ view.getInt32(at, true), 1024) ^ ofWord(view.getInt32(at + 4, true), 0);
  for (; at < data.length; at++) value = known[(value ^ data[at]!) & 255]! ^ (value >>> 8);
  return ~value >>> 0;
}

export function toBase64(data: Uint8Array): string {
  let text = '';
  // In slices, because a function call takes only a limited number of arguments.
  for (let at = 0; at < data.length; at += 32_768) text += String.fromCharCode(...data.subarray(at, at + 32_768));
  return btoa(text);
}

/** Standard base64 with padding, and nothing else. An empty text is valid. */
export const isBase64 = (text: string): boolean => text.length % 4 === 0 && /^[A-Za-z0-9+/]*={0,2}$/.test(text);

/** The number of bytes in a valid base64 text. */
export const base64Size = (text: string): number =>
  (text.length / 4) * 3 - (text.endsWith('==') ? 2 : text.endsWith('=') ? 1 : 0);

export function fromBase64(text: string, message = '内容编码无效'): Uint8Array<ArrayBuffer> {
  if (!isBase64(text)) throw new Failure(message);
  const raw = atob(text);
  const data = new Uint8Array(raw.length);
  for (let index = 0; index < raw.length; index++) data[index] = raw.charCodeAt(index);
  return data;
}

const strict = (encoding: string, data: Uint8Array): string | null => {
  try {
    return new TextDecoder(encoding, { fatal: true }).decode(data);
  } catch {
    return null;
  }
};

/** Text in another old encoding is often valid GB18030 too, but it rarely decodes to common Chinese characters. */
function isLikelyGb18030(data: Uint8Array): boolean {
  let characters = 0;
  let common = 0;
  for (let at = 0; at < data.length; at++) {
    const lead = data[at]!;
    if (lead <= 0x80) continue;
    const trail = data[++at] ?? 0;
    if (trail < 0x40) at += 2; // four bytes in all
    characters++;
    if (trail >= 0xa1 && (lead === 0xa1 || lead === 0xa3 || (lead >= 0xb0 && lead <= 0xf7))) common++;
  }
  return common * 2 >= characters;
}

interface DecodeOptions {
  lines?: 'keep' | 'lf';
  message?: string;
  /** Called when the text was read as GB18030 and is probably in another encoding. */
  onDoubt?: () => void;
}

/**
 * Decodes a file of unknown encoding: UTF-16 by its byte-order mark, else UTF-8, else GB18030. Fails if the bytes don't fit,
 * instead of replacing characters. The byte-order mark isn't part of the text.
 */
export function decodeText(data: Uint8Array, options: DecodeOptions = {}): string {
  const wide = data[0] === 0xff && data[1] === 0xfe ? 'utf-16le' : data[0] === 0xfe && data[1] === 0xff ? 'utf-16be' : null;
  const modern = strict(wide ?? 'utf-8', data);
  const text = wide ? modern : (modern ?? strict('gb18030', data));
  if (text === null) throw new Failure(options.message ?? '文本编码无效');
  if (modern === null && !isLikelyGb18030(data)) options.onDoubt?.();
  return options.lines === 'lf' ? text.replace(/\r\n?/g, '\n') : text;
}

/** Reads a stream to its end, but never takes more than `maxBytes`. */
export async function readChunks(
  body: ReadableStream<Uint8Array>,
  take: (chunk: Uint8Array) => void,
  maxBytes: number,
  tooLarge: () => Error,
): Promise<void> {
  const reader = body.getReader();
  let size = 0;
  try {
    for (;;) {
      const { done, value } = await reader.read();
      if (done) break;
      size += value.byteLength;
      if (size > maxBytes) {
        reader.cancel().catch(() => {});
        throw tooLarge();
      }
      take(value);
    }
  } finally {
    reader.releaseLock();
  }
}

/** Reads a whole stream into memory, but never more than `maxBytes`. */
export async function readBounded(
  body: ReadableStream<Uint8Array>,
  maxBytes: number,
  tooLarge: () => Error,
): Promise<Uint8Array<ArrayBuffer>> {
  const chunks: Uint8Array[] = [];
  await readChunks(body, chunk => chunks.push(chunk), maxBytes, tooLarge);
  const data = new Uint8Array(chunks.reduce((size, { byteLength }) => size + byteLength, 0));
  let at = 0;
  for (const chunk of chunks) {
    data.set(chunk, at);
    at += chunk.byteLength;
  }
  return data;
}
