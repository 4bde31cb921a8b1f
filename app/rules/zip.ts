import { crc32, readBounded } from './bytes.ts';
import { Failure } from './failure.ts';

/**
 * ZIP packages. The writer doesn't compress its entries and only refers to their data, so that a large package needs no second
 * copy. The reader gets packages from strangers: it relies on the directory, checks every local header against it, and repairs
 * nothing.
 */

export const SIGNATURES = { local: 0x04034b50, central: 0x02014b50, end: 0x06054b50 } as const;
const UTF8_NAMES = 0x0800;
/** `unzip` ignores the UTF-8 flag of names made on DOS. So names beyond ASCII are marked as made on Unix, with a file mode. */
const UNIX_VERSION = 0x0314;
const PLAIN_FILE = 0o100644 * 0x10000;
const SLICE_BYTES = 4 * 1024 * 1024;

export interface ZipProgress {
  loaded: number;
  total: number;
  /** Number of the entry, from 1. */
  index: number;
  count: number;
}

interface ZipOptions {
  /** The error text if the entries are too many or too large for the format. */
  tooLarge: string;
  /** Local time written into every entry; without it the field stays empty. */
  stamp?: Date;
  progress?: (progress: ZipProgress) => void;
}

/** A time as ZIP writes it: in local time and steps of two seconds. */
export const dosDateTime = (at: Date = new Date()): { time: number; date: number } => ({
  time: (at.getHours() << 11) | (at.getMinutes() << 5) | (at.getSeconds() >> 1),
  date: ((at.getFullYear() - 1980) << 9) | ((at.getMonth() + 1) << 5) | at.getDate(),
});

/** Writes little-endian numbers one after another. */
function record(
  size: number,
  write: (u16: (value: number) => void, u32: (value: number) => void) => void,
): Uint8Array<ArrayBuffer> {
  const data = new Uint8Array(size);
  const view = new DataView(data.buffer);
  let at = 0;
  write(
    value => {
      view.setUint16(at, value, true);
      at += 2;
    },
    value => {
      view.setUint32(at, value, true);
      at += 4;
    },
  );
  return data;
}

type Part = Uint8Array<ArrayBuffer>;

const turn = () => new Promise<void>(resolve => setTimeout(resolve));

/** Returns the data's CRC-32 checksum. Reads the data slice by slice. */
export async function checksumOf(data: Blob, onSlice: (slice: Part) => void): Promise<number> {
  let sum = 0;
  for (let at = 0; at < data.size; at += SLICE_BYTES) {
    const part = new Uint8Array(await data.slice(at, at + SLICE_BYTES).arrayBuffer());
    sum = crc32(part, sum);
    onSlice(part);
    await turn(); // lets the page redraw between two slices
  }
  return sum;
}

interface ZipEntry {
  name: string;
  data: Blob;
}

interface ZipHeaders {
  /** The header before an entry's data. Entries must follow one another without a gap. */
  entry(name: string, size: number, checksum: number): Part[];
  /** The directory, which is the end of the package. */
  end(): Part[];
}

/** Makes all parts of a package except the data of its entries. */
export function zipHeaders(stamp?: Date): ZipHeaders {
  const { time, date } = stamp ? dosDateTime(stamp) : { time: 0, date: 0 };
  const directory: Part[] = [];
  let count = 0;
  let offset = 0;
  let directorySize = 0;
  return {
    entry(text, size, checksum) {
      const name = new TextEncoder().encode(text);
      const common = (u16: (value: number) => void, u32: (value: number) => void) => {
        for (const value of [20, UTF8_NAMES, 0, time, date]) u16(value);
        for (const value of [checksum, size, size]) u32(value);
        u16(name.length);
        u16(0);
      };
      const local = record(30, (u16, u32) => {
        u32(SIGNATURES.local);
        common(u16, u32);
      });
      const isAscii = name.every(byte => byte < 0x80);
      const central = record(46, (u16, u32) => {
        u32(SIGNATURES.central);
        u16(isAscii ? 20 : UNIX_VERSION);
        common(u16, u32);
        for (let field = 0; field < 3; field++) u16(0);
        u32(isAscii ? 0 : PLAIN_FILE);
        u32(offset);
      });
      directory.push(central, name);
      count += 1;
      offset += 30 + name.length + size;
      directorySize += 46 + name.length;
      return [local, name];
    },
    end() {
      const end = record(22, (u16, u32) => {
        u32(SIGNATURES.end);
        for (const value of [0, 0, count, count]) u16(value);
        u32(directorySize);
        u32(offset);
      });
      return [...directory, end];
    },
  };
}

/** The size of an entry in the package: its data, and its two headers with its name in each. */
export const sizeInZip = (name: string, bytes: number): number => bytes + 76 + 2 * new TextEncoder().encode(name).length;

/** The format counts entries with 16 bits and bytes with 32. `size` is the size of all entries together. */
export function assertZipSize(count: number, size: number, tooLarge: string): void {
  if (count > 65_535 || size + 22 >= 0xffffffff) throw new Failure(tooLarge);
}

/** `bytes` is the size of the entries' data. */
export function assertZipFits(names: readonly string[], bytes: number, tooLarge: string): void {
  const size = names.reduce((sum, name) => sum + sizeInZip(name, 0), bytes);
  assertZipSize(names.length, size, tooLarge);
}

export async function writeZip(entries: readonly ZipEntry[], options: ZipOptions): Promise<Blob> {
  const total = entries.reduce((sum, entry) => sum + entry.data.size, 0);
  const names = entries.map(({ name }) => name);
  assertZipFits(names, total, options.tooLarge);

  const headers = zipHeaders(options.stamp);
  const files: (Blob | Part)[] = [];
  let loaded = 0;
  for (const [index, { name, data }] of entries.entries()) {
    const checksum = await checksumOf(data, slice => {
      loaded += slice.length;
      options.progress?.({ loaded, total, index: index + 1, count: entries.length });
    });
    files.push(...headers.entry(name, data.size, checksum), data);
  }
  return new Blob([...files, ...headers.end()], { type: 'application/zip' });
}

interface ZipLimits {
  /** Greatest size of the archive itself. */
  archive: number;
  entries: number;
  /** Greatest size of one unpacked entry, and of all together. */
  file: number;
  total: number;
}

/** Limits for packages that users import. */
export const PACKAGE_LIMITS: ZipLimits = {
  archive: 33 * 1024 * 1024,
  entries: 1024,
  file: 16 * 1024 * 1024,
  total: 32 * 1024 * 1024,
};

const refused = (message: string) => new Failure(message, { status: 400 });

export function assertArchiveSize(size: number, { archive }: ZipLimits = PACKAGE_LIMITS): void {
  if (size > archive) throw refused(`ZIP 文件过大（最多 ${Math.floor(archive / 1024 / 1024)} MiB）`);
}

const RESERVED_PART = /^(?:con|prn|aux|nul|com[1-9]|lpt[1-9])(?:\.|$)/i;

/** Returns the path unchanged if it is safe to create below a folder on every system. Otherwise throws. */
export function packagePath(value: unknown): string {
  if (typeof value !== 'string' || !value || value.length > 240 || /[\\<>:"|?*\x00-\x1f]/.test(value))
    throw refused('文件包路径无效');
  if (value.split('/').some(part => !part || part === '.' || part === '..' || /[. ]$/.test(part) || RESERVED_PART.test(part)))
    throw refused('文件包包含不安全路径');
  return value;
}

/** Paths that some systems treat as the same file have the same folded form. */
export const foldPath = (path: string): string => path.normalize('NFC').toLowerCase();

/** When macOS packs files, it adds an extra file for each of them. Returns true for the path of such an extra file. */
export const addedByMacOs = (path: string): boolean => /(?:^|\/)(?:__MACOSX\/|\._[^/]*$)/.test(path);

async function inflate(data: Uint8Array, size: number): Promise<Uint8Array> {
  const unpacked = new Blob([data as Uint8Array<ArrayBuffer>]).stream().pipeThrough(new DecompressionStream('deflate-raw'));
  return readBounded(unpacked as ReadableStream<Uint8Array>, size, () => refused('ZIP 解压长度异常')).catch(error => {
    // The error text of the decompressor isn't meant for users.
    throw error instanceof Failure ? error : refused('ZIP 文件校验失败');
  });
}

/** The position of the record that ends the directory, or -1. */
export function findEnd(view: DataView): number {
  for (let at = view.byteLength - 22; at >= Math.max(0, view.byteLength - 65_557); at--)
    if (view.getUint32(at, true) === SIGNATURES.end && at + 22 + view.getUint16(at + 20, true) === view.byteLength) return at;
  return -1;
}

const MADE_ON_UNIX = 3;

function decodeName(data: Uint8Array, flags: number, system: number | undefined): string {
  // Some programs on macOS and Linux write UTF-8 names without setting the flag for them.
  const encodings = flags & UTF8_NAMES ? ['utf-8'] : system === MADE_ON_UNIX ? ['utf-8', 'gb18030'] : ['gb18030'];
  for (const encoding of encodings) {
    try {
      return new TextDecoder(encoding, { fatal: true }).decode(data);
    } catch {
      // The next encoding may fit.
    }
  }
  throw refused('ZIP 文件名编码无效');
}

/** The files of a package in the order of its directory; folder entries are checked and left out. */
export async function readZip(
  data: Uint8Array,
  limits: ZipLimits = PACKAGE_LIMITS,
): Promise<{ path: string; data: Uint8Array }[]> {
  assertArchiveSize(data.length, limits);
  const view = new DataView(data.buffer, data.byteOffset, data.byteLength);
  const u16 = (at: number) => view.getUint16(at, true);
  const u32 = (at: number) => view.getUint32(at, true);
  const end = findEnd(view);
  if (end < 0) throw refused('ZIP 目录损坏');
  const count = u16(end + 10);
  const start = u32(end + 16);
  if (u16(end + 4) || u16(end + 6) || u16(end + 8) !== count || count > limits.entries || start + u32(end + 12) !== end)
    throw refused('不支持分卷、ZIP64 或过多文件的压缩包');

  const files: { path: string; data: Uint8Array }[] = [];
  const seen = new Set<string>();
  let total = 0;
  let at = start;
  for (let entry = 0; entry < count; entry++) {
    if (at + 46 > end || u32(at) !== SIGNATURES.central) throw refused('ZIP 文件目录无效');
    const flags = u16(at + 8);
    const method = u16(at + 10);
    const packed = u32(at + 20);
    const size = u32(at + 24);
    const nameSize = u16(at + 28);
    const next = at + 46 + nameSize + u16(at + 30) + u16(at + 32);
    const fileType = (u32(at + 38) >>> 16) & 0xf000;
    const mode = u32(at + 38) >>> 16;
    // Refuse links and devices: a link could lead out of the package's folder.
    if (next > end || flags & 1 || (method !== 0 && method !== 8) || (mode && ![0, 0x8000, 0x4000].includes(fileType)))
      throw refused('不支持加密、符号链接或此 ZIP 压缩格式');
    const nameBytes = data.subarray(at + 46, at + 46 + nameSize);
    const name = decodeName(nameBytes, flags, data[at + 5]);
    const folder = name.endsWith('/');
    const path = packagePath(folder ? name.slice(0, -1) : name);
    if (seen.has(foldPath(path))) throw refused('ZIP 包含重复路径');
    seen.add(foldPath(path));
    total += size;
    if (size > limits.file || total > limits.total) throw refused('ZIP 解压大小超过限制');

    const local = u32(at + 42);
    if (local + 30 > start || u32(local) !== SIGNATURES.local || u16(local + 6) !== flags || u16(local + 8) !== method)
      throw refused('ZIP 本地文件头无效');
    const begin = local + 30 + u16(local + 26) + u16(local + 28);
    const sameName = u16(local + 26) === nameSize && nameBytes.every((byte, index) => data[local + 30 + index] === byte);
    if (!sameName || begin + packed > start) throw refused('ZIP 文件范围无效');
    const raw = data.subarray(begin, begin + packed);
    const content = method === 8 ? await inflate(raw, size) : raw;
    if (content.length !== size || crc32(content) !== u32(at + 16)) throw refused('ZIP 文件校验失败');
    if (!folder) files.push({ path, data: content });
    at = next;
  }
  if (at !== end) throw refused('ZIP 目录长度无效');
  return files;
}
