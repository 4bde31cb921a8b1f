/** The rules for a page bundle: which files it may hold, its identifier, and the build of the program that it is made for. */
import { createHash } from 'node:crypto';
import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { Failure } from '../../rules/failure.ts';
import { pageFiles, REQUIRED_PAGE_FILES } from '../../rules/page-files.ts';
import { isObject } from '../../rules/records.ts';
import { isHash, type PageBundleManifest } from '../../rules/releases.ts';

export const MAX_FILE = 24 * 2 ** 20;
export const MAX_TOTAL = 160 * 2 ** 20;
const MAX_FILES = 1500;
/** The manifest of the installed pages, in their own folder. */
export const BUNDLED_MANIFEST = 'bundled-ui-release.json';

export const hash = (data: Uint8Array | string): string => createHash('sha256').update(data).digest('hex');
export const digest = isHash;

const SEGMENT = /^[A-Za-z0-9][A-Za-z0-9_.-]*$/;
/** Windows opens a device for these names, whatever follows the first dot. */
const DEVICE = /^(con|prn|aux|nul|com\d|lpt\d)(\.|$)/i;
const PAGE_FILE = /\.(html|m?js|css|json|svg|png|jpe?g|webp|ico|woff2|wasm|bin|txt|webm|mp4|wav)$/;
/** Character maps, fonts and licences, below the reader's folder. */
const PDF_READER_FILE = /^(cmaps\/[^/]+\.bcmap|standard_fonts\/[^/]+\.(pfb|ttf)|([^/]+\/)?LICENSE(_[A-Z0-9_]+)?)$/;
const RESERVED = new Set(['release-manifest.json', BUNDLED_MANIFEST]);

/** Accepts names that mean the same file on every system, are inside the page folder, and are of a kind that pages use. */
export function assetName(name: unknown): name is string {
  if (typeof name !== 'string' || name.length > 180) return false;
  if (!name.split('/').every(part => SEGMENT.test(part) && !part.endsWith('.') && !DEVICE.test(part))) return false;
  const reader = pageFiles.pdfReaderFolder;
  const known = PAGE_FILE.test(name) || (name.startsWith(reader) && PDF_READER_FILE.test(name.slice(reader.length)));
  return known && !name.startsWith('desktop-updates/') && !RESERVED.has(name);
}

type Content = Pick<PageBundleManifest, 'schema' | 'runtime' | 'files'>;

/** The identifier of a bundle. Its files must be sorted by name. */
export const contentId = ({ schema, runtime, files }: Content): string => hash(JSON.stringify({ schema, runtime, files }));

/** Returns the manifest in its normal form, without unknown fields. With `runtime`, it must be made for that build. */
export function validateManifest(value: unknown, runtime?: string): PageBundleManifest {
  const given = (value ?? {}) as Partial<PageBundleManifest>;
  const listed = given.files;
  if (given.schema !== 1 || !digest(given.runtime) || !digest(given.id) || !isObject(listed))
    throw new Failure('页面更新清单无效');
  if (runtime !== undefined && given.runtime !== runtime) throw new Failure('页面更新需要不同的客户端版本');

  const names = Object.keys(listed).sort();
  if (!names.length || names.length > MAX_FILES) throw new Failure('页面更新文件数量无效');
  const files: PageBundleManifest['files'] = {};
  const seen = new Set<string>();
  let total = 0;
  for (const name of names) {
    const { sha256, size } = (listed[name] ?? {}) as Partial<PageBundleManifest['files'][string]>;
    const sized = Number.isSafeInteger(size) && size! >= 0 && size! <= MAX_FILE;
    if (!assetName(name) || seen.has(name.toLowerCase()) || !digest(sha256) || !sized) {
      throw new Failure(`页面更新文件无效：${name}`);
    }
    seen.add(name.toLowerCase());
    total += size!;
    files[name] = { sha256, size: size! };
  }
  if (total > MAX_TOTAL || REQUIRED_PAGE_FILES.some(name => !Object.hasOwn(files, name))) {
    throw new Failure('页面更新缺少入口或超出大小限制');
  }

  const content: Content = { schema: 1, runtime: given.runtime, files };
  if (contentId(content) !== given.id) throw new Failure('页面更新清单校验失败');
  return { ...content, id: given.id, ...(given.signature !== undefined && { signature: given.signature }) };
}

/** Program files in any folder, and the settings that they read at the start. */
const PROGRAM_FILE = /\.([cm]?js|ps1)$|^(config|package)\.json$/;
/** The pages themselves, the libraries, hidden files, and what only the demonstration needs. */
const SKIPPED = /^(ui$|node_modules$|\.|demo-)/;

/**
 * Identifies one build of the main process. Pages work only with the build that they were made for. `shell` is the version of
 * Node.js. The files are sorted by character codes, so that the system's language changes nothing.
 */
export async function runtimeFingerprint(folder: string, shell: string): Promise<string> {
  const files = await programFiles(folder);
  const entries = await Promise.all(files.map(async file => [file, hash(await readFile(join(folder, file)))]));
  return hash(JSON.stringify({ shell, entries }));
}

async function programFiles(folder: string, below = ''): Promise<string[]> {
  const entries = (await readdir(join(folder, below), { withFileTypes: true })).filter(({ name }) => !SKIPPED.test(name));
  const found: string[] = [];
  for (const entry of entries.sort((a, b) => (a.name < b.name ? -1 : 1))) {
    const path = below + entry.name;
    if (entry.isSymbolicLink()) throw new Failure('客户端运行文件不能是链接');
    if (entry.isDirectory()) found.push(...(await programFiles(folder, `${path}/`)));
    else if (entry.isFile() && PROGRAM_FILE.test(path)) found.push(path);
  }
  return found;
}
