/**
 * State files of the main process. A record may be the only trace of paid work. So a write either replaces the whole file or
 * leaves the old file unchanged, even after a crash, on a full disk, or while a virus scanner blocks it.
 */
import { isUtf8, transcode } from 'node:buffer';
import { randomUUID } from 'node:crypto';
import { mkdir, open, readFile, rename, rm, stat } from 'node:fs/promises';
import { dirname } from 'node:path';
import { Failure } from '../rules/failure.ts';
import { objectOf } from '../rules/records.ts';
import { pause } from '../rules/waits.ts';

type DamageReason = 'all_zero' | 'invalid_json' | 'read_failed';

const DAMAGE_TEXTS: Record<DamageReason, string> = {
  all_zero: '记录文件全部为空字节',
  invalid_json: '文件内容不完整或格式异常',
  read_failed: '文件读取失败',
};

/** Thrown when a record can't be read. The file stays on the disk so that the user can repair it. */
export class LocalIndexFailure extends Error {
  readonly code: string;
  constructor(
    readonly localIndexReason: DamageReason,
    cause?: unknown,
  ) {
    super(`本地素材索引无法读取，请保留文件并重试（${DAMAGE_TEXTS[localIndexReason]}）`, { cause });
    const systemCode = localIndexReason === 'read_failed' ? (cause as NodeJS.ErrnoException | undefined)?.code : undefined;
    this.code = systemCode || `local_index_${localIndexReason}`;
  }
}

const codeOf = (error: unknown): string => (error as NodeJS.ErrnoException | undefined)?.code ?? '';
export const isMissing = (error: unknown): boolean => codeOf(error) === 'ENOENT';
export const isDiskFull = (error: unknown): boolean => ['ENOSPC', 'EDQUOT'].includes(codeOf(error));

/** Decodes UTF-8, for large records many times faster than TextDecoder. Only invalid bytes still go through TextDecoder. */
const decode = (bytes: Uint8Array): string =>
  bytes.length && isUtf8(bytes) ? transcode(bytes, 'utf8', 'ucs2').toString('ucs2') : new TextDecoder().decode(bytes);

/** Parses a record's bytes. Skips the byte-order mark that some editors add. */
export function parseRecord(bytes: Uint8Array): unknown {
  const content = bytes[0] === 0xef && bytes[1] === 0xbb && bytes[2] === 0xbf ? bytes.subarray(3) : bytes;
  try {
    return JSON.parse(decode(content));
  } catch (error) {
    throw new LocalIndexFailure(bytes.length > 0 && bytes.every(byte => byte === 0) ? 'all_zero' : 'invalid_json', error);
  }
}

/** Refuses records of a newer program version: they hold data that this version would lose when it writes them. */
export function refuseNewer(record: unknown, name: string): void {
  if (Number(objectOf(record)['version']) > 1) throw new Failure(`${name}版本不兼容，请更新客户端`);
}

/** Reads a record. Returns `missing` only if the file doesn't exist; other errors are thrown. */
export async function readRecord<T>(file: string, missing: T): Promise<T> {
  let bytes: Uint8Array;
  try {
    bytes = await readFile(file);
  } catch (error) {
    if (isMissing(error)) return missing;
    throw new LocalIndexFailure('read_failed', error);
  }
  return parseRecord(bytes) as T;
}

interface RecordCache<T> {
  (file: string, read: () => Promise<T>): Promise<T>;
  /** Stores the value that was just written to the file, so that it isn't read again. */
  keep(file: string, value: T): Promise<void>;
}

/**
 * Keeps one parsed copy of a record until its file changes, so that showing thousands of items doesn't parse the file thousands
 * of times. All callers share the copy, so nobody may change it.
 */
export function recordCache<T>(): RecordCache<T> {
  let kept: { stamp: string; value: Promise<T> } | undefined;
  const seen = new Set<string>();
  const stampOf = async (file: string) => {
    const entry = await stat(file, { bigint: true }).catch(() => null);
    if (entry) seen.add(file);
    const stamp = entry && [file, entry.ino, entry.size, entry.mtimeNs, entry.ctimeNs].join('|');
    return { stamp, age: entry ? Date.now() - Number(entry.ctimeMs) : 0 };
  };
  const parsed = async (file: string, read: () => Promise<T>) => {
    // Take the stamp before reading. The content may then be newer than its stamp, but never older.
    const { stamp, age } = await stampOf(file);
    if (!stamp) {
      // Fail if the library's disk isn't connected. Otherwise the program would begin a new, empty library in its place.
      const account = dirname(file);
      if (!(await stampOf(account)).stamp && (seen.has(file) || !(await stampOf(dirname(account))).stamp))
        throw new Failure('找不到素材库，请确认它所在的磁盘已连接后重试', { status: 503 });
      return read();
    }
    if (kept?.stamp === stamp) return kept.value;
    const mine = { stamp, value: read() };
    kept = mine;
    const drop = () => {
      if (kept === mine) kept = undefined;
    };
    // A file that has just changed may change again without getting a new time stamp, so don't keep its content.
    mine.value.then(age > 50 ? () => {} : drop, drop);
    return mine.value;
  };
  const keep = async (file: string, value: T) => {
    const { stamp } = await stampOf(file);
    kept = stamp ? { stamp, value: Promise.resolve(value) } : undefined;
  };
  return Object.assign(parsed, { keep });
}

/** Reads settings that may be lost without harm: a damaged file counts as missing. */
export const readIfIntact = <T>(file: string, missing: T): Promise<T> => readRecord(file, missing).catch(() => missing);

const BUSY_CODES = new Set(['EPERM', 'EACCES', 'EBUSY']);

/** Moves a finished file over another one. Tries again if another program blocks the target for a moment. */
export async function replaceFile(from: string, to: string): Promise<void> {
  for (let attempt = 1; ; attempt++) {
    try {
      return await rename(from, to);
    } catch (error) {
      if (attempt === 8 || !BUSY_CODES.has((error as NodeJS.ErrnoException).code ?? '')) throw error;
      await pause(Math.min(10 * 2 ** (attempt - 1), 500));
    }
  }
}

/** Flushes a folder. Otherwise a power cut could undo a rename in it. Windows has no call for that. */
export async function syncFolder(folder: string): Promise<void> {
  if (process.platform === 'win32') return;
  const handle = await open(folder, 'r').catch(() => undefined);
  await handle?.sync().catch(() => {});
  await handle?.close().catch(() => {});
}

interface WriteOptions {
  /** Read the written bytes back and compare them before the old file is replaced. On by default. */
  verify?: boolean;
  /** Permissions of the new file, e.g. 0o600 for secrets. */
  mode?: number;
  /** Runs after the new content is verified and before the old file is replaced. If it fails, the old file stays. */
  before?: () => Promise<void>;
}

/** A function gives a large record in pieces, so that the program isn't blocked. It is called again to verify the file. */
export type Content = Uint8Array | string | (() => Iterable<Uint8Array>);

const piecesOf = (content: Content): (() => Iterable<Uint8Array>) => {
  if (typeof content === 'function') return content;
  const bytes = typeof content === 'string' ? Buffer.from(content) : content;
  return () => [bytes];
};

async function writePieces(file: string, pieces: Iterable<Uint8Array>, mode?: number): Promise<void> {
  const handle = await open(file, 'wx', mode);
  try {
    for (const piece of pieces) await handle.writeFile(piece);
    await handle.sync();
  } finally {
    await handle.close();
  }
}

async function holds(file: string, pieces: Iterable<Uint8Array>): Promise<boolean> {
  const handle = await open(file, 'r');
  try {
    let at = 0;
    for (const piece of pieces) {
      const { bytesRead, buffer } = await handle.read(Buffer.allocUnsafe(piece.length), 0, piece.length, at);
      if (bytesRead !== piece.length || buffer.compare(piece)) return false;
      at += bytesRead;
    }
    return (await handle.stat()).size === at;
  } finally {
    await handle.close();
  }
}

export async function writeBytes(file: string, content: Content, options: WriteOptions = {}): Promise<void> {
  const pieces = piecesOf(content);
  const folder = dirname(file);
  const temporary = `${file}.${randomUUID()}.tmp`;
  await mkdir(folder, { recursive: true });
  try {
    await writePieces(temporary, pieces(), options.mode);
    if (options.verify !== false && !(await holds(temporary, pieces()))) {
      throw Object.assign(new Error('本地记录写入校验失败，原文件已保留'), { code: 'local_index_write_verification_failed' });
    }
    await options.before?.();
    await replaceFile(temporary, file);
    await syncFolder(folder);
  } finally {
    await rm(temporary, { force: true }).catch(() => {});
  }
}

/** Never adds a final line break, because marker files are compared with exactly this text. */
export const recordText = (value: unknown, indent: 0 | 2 = 2): string => JSON.stringify(value, null, indent);

export const writeRecord = (file: string, value: unknown, options: WriteOptions & { indent?: 0 | 2 } = {}): Promise<void> =>
  writeBytes(file, recordText(value, options.indent), options);
