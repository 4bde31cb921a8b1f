/**
 * A Skill with other files beside it. Nothing in it is ever run. Only the text of its `SKILL.md` is read; every other file is
 * kept byte for byte. Pages and the main process use the same check.
 */
import { base64Size, fromBase64, isBase64, toBase64 } from './bytes.ts';
import { Failure } from './failure.ts';
import { isObject, objectOf } from './records.ts';
import { addedByMacOs, assertArchiveSize, foldPath, packagePath, readZip, writeZip } from './zip.ts';

export interface PackageFile {
  path: string;
  /** Base64. */
  data: string;
}

export interface SkillPackage {
  format: 1;
  entry: 'SKILL.md';
  files: PackageFile[];
}

export const PACKAGE_LIMITS = Object.freeze({ files: 512, total: 32 * 1024 * 1024, file: 16 * 1024 * 1024 });

const ENTRY = 'SKILL.md';
const refused = (message: string) => new Failure(message, { status: 400 });

export const encodeBytes = toBase64;

/** Files whose base64 was checked already. A package is checked many times, and checking megabytes each time would be slow. */
const checked = new WeakSet<object>();

/** Returns the file's data. Refuses invalid base64 and data that is too large. */
function dataOf(file: unknown): string {
  const { data } = objectOf(file);
  const isKnown = isObject(file) && checked.has(file);
  if (typeof data !== 'string' || data.length > Math.ceil(PACKAGE_LIMITS.file / 3) * 4 || (!isKnown && !isBase64(data)))
    throw refused('文件包内容编码无效或文件过大');
  if (isObject(file)) checked.add(file);
  return data;
}

export const decodeBytes = (data: unknown): Uint8Array<ArrayBuffer> => fromBase64(dataOf({ data }));

/**
 * Decodes UTF-16 if the data begins with its byte-order mark, and UTF-8 otherwise. Returns null if the data is invalid. With
 * `stream`, the data may end in the middle of a character.
 */
export function decodeMarkedText(data: Uint8Array, options: { stream?: boolean } = {}): string | null {
  const encoding =
    data[0] === 0xff && data[1] === 0xfe ? 'utf-16le' : data[0] === 0xfe && data[1] === 0xff ? 'utf-16be' : 'utf-8';
  try {
    return new TextDecoder(encoding, { fatal: true }).decode(data, options);
  } catch {
    return null;
  }
}

export const hasControlCharacters = (text: string): boolean => /[\x00-\x08\x0b\x0e-\x1f\x7f]/.test(text);

export function decodeSkillText(data: Uint8Array): string {
  const text = decodeMarkedText(data);
  if (text === null) throw refused('SKILL.md 须为 UTF-8 或带 BOM 的 UTF-16 文本');
  if (!text.trim() || hasControlCharacters(text)) throw refused('SKILL.md 不是有效文本');
  return text;
}

const skillTextOf = ({ files }: SkillPackage): string =>
  decodeSkillText(decodeBytes(files.find(({ path }) => path === ENTRY)?.data));

/** Returns the package with only its known fields, or null for no package. If `text` is given, `SKILL.md` must be equal to it. */
export function validateSkillPackage(value: unknown, text?: string): SkillPackage | null {
  if (value === null || value === undefined) return null;
  const files = isObject(value) ? value['files'] : null;
  if (
    !isObject(value) ||
    value['format'] !== 1 ||
    value['entry'] !== ENTRY ||
    !Array.isArray(files) ||
    !files.length ||
    files.length > PACKAGE_LIMITS.files
  )
    throw refused('Skill 文件包格式无效或文件超过 512 个');

  const seen = new Set<string>();
  const kept: PackageFile[] = [];
  let total = 0;
  let skill: string | null = null;
  for (const file of files as unknown[]) {
    const path = packagePath(isObject(file) ? file['path'] : null);
    if (seen.has(foldPath(path))) throw refused('文件包存在重复路径');
    seen.add(foldPath(path));
    const data = dataOf(file);
    const size = base64Size(data);
    total += size;
    if (size > PACKAGE_LIMITS.file || total > PACKAGE_LIMITS.total)
      throw refused('文件包单文件不能超过 16 MiB，总大小不能超过 32 MiB');
    if (path === ENTRY) skill = decodeSkillText(fromBase64(data));
    const known = { path, data };
    checked.add(known);
    kept.push(known);
  }
  for (const path of seen)
    for (let at = path.indexOf('/'); at > 0; at = path.indexOf('/', at + 1))
      if (seen.has(path.slice(0, at))) throw refused('文件包目录与文件重名');
  if (skill === null) throw refused('文件包根目录缺少 SKILL.md');
  if (text !== undefined && skill !== text) throw refused('SKILL.md 与正文不一致，请重新导入或保存');
  return { format: 1, entry: ENTRY, files: kept };
}

/** Returns the package with `text` in its `SKILL.md`. If the text is unchanged, its original bytes stay. */
export function updatePackageContent(value: unknown, text: string): SkillPackage | null {
  const current = validateSkillPackage(value);
  if (!current) return null;
  if (skillTextOf(current) === text) return current;
  const data = encodeBytes(new TextEncoder().encode(text));
  const files = current.files.map(file => (file.path === ENTRY ? { path: ENTRY, data } : file));
  return validateSkillPackage({ ...current, files }, text);
}

/** Returns the text to store. A text box changes all line endings to line feeds; that alone isn't an edit. */
export function packageEditorContent(value: unknown, edited: string): string {
  const current = validateSkillPackage(value);
  if (!current) return edited;
  const original = skillTextOf(current);
  const withLineFeeds = (text: string) => text.replace(/\r\n?/g, '\n');
  return withLineFeeds(original) === withLineFeeds(edited) ? original : edited;
}

interface ReadPackage {
  skillPackage: SkillPackage;
  content: string;
}

/** Errors for valid files that contain no Skill. */
export const NO_SKILL_TEXTS = { empty: '文件包为空', noEntry: '请选择单个 Skill 文件夹，根目录须有 SKILL.md' } as const;

/** Makes a package from files. `SKILL.md` must be at the top, or in one folder that contains all the files. */
export function packageFromFiles(given: readonly PackageFile[]): ReadPackage {
  const paths = given.map(({ path }) => packagePath(path));
  if (!paths[0]) throw refused(NO_SKILL_TEXTS.empty);
  const folder = paths.includes(ENTRY) ? '' : `${paths[0].split('/')[0]}/`;
  if (!paths.includes(folder + ENTRY) || !paths.every(path => path.startsWith(folder))) throw refused(NO_SKILL_TEXTS.noEntry);
  const files = given.map(({ path, data }) => ({ path: path.slice(folder.length), data }));
  const skillPackage: SkillPackage = { format: 1, entry: ENTRY, files };
  validateSkillPackage(skillPackage);
  return { skillPackage, content: skillTextOf(skillPackage) };
}

export function skillPackageZip(value: SkillPackage): Promise<Blob> {
  const files = validateSkillPackage(value)?.files ?? [];
  const entries = files.map(({ path, data }) => ({ name: path, data: new Blob([decodeBytes(data)]) }));
  return writeZip(entries, { tooLarge: 'Skill 文件包格式无效或文件超过 512 个' });
}

export async function readSkillZip(file: Pick<File, 'name' | 'size' | 'arrayBuffer'>): Promise<ReadPackage & { name: string }> {
  assertArchiveSize(file.size);
  const entries = await readZip(new Uint8Array(await file.arrayBuffer()));
  const files = entries.filter(({ path }) => !addedByMacOs(path)).map(({ path, data }) => ({ path, data: encodeBytes(data) }));
  return { ...packageFromFiles(files), name: file.name.replace(/\.zip$/i, '') };
}
