/**
 * Stores the files of Skills. A Skill keeps all its versions, and these share nearly every file. So each file is stored once in
 * the account's folder, with its hash as its name, and the catalog contains only the hash. A file is written before the catalog
 * refers to it, and removed only when the catalog on the disk no longer refers to it. Pages and the cloud get the whole package.
 */
import { createHash } from 'node:crypto';
import { readdir, readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { writeBytes } from '../disk/record-file.ts';
import { own, setOwn } from '../rules/records.ts';
import type { PackageFile, SkillPackage } from '../rules/skill-package.ts';
import { type AssetVersion, type Catalog, dto, isSkillText, type LibraryAsset, type PageAsset } from './asset.ts';
import type { MediaLibrary } from './media-library.ts';
import { hashFile } from './proved-file.ts';

interface StoredFile {
  path: string;
  sha256: string;
}

/** A package in the catalog. A catalog from an older version contains the files themselves until it is written again. */
export interface StoredPackage extends Pick<SkillPackage, 'format' | 'entry'> {
  files: readonly (StoredFile | PackageFile)[];
}

/** A package as pages and the cloud get it. */
export interface WholePackage extends Pick<SkillPackage, 'format' | 'entry'> {
  /** `data` is null for a lost or damaged file. The other files are still shown, but the package isn't copied to the cloud. */
  files: { path: string; data: string | null }[];
}

const FOLDER = 'Skill文件';
const isStored = (file: StoredFile | PackageFile): file is StoredFile => !('data' in file);

const skillsOf = ({ assets }: Readonly<Catalog>): LibraryAsset[] =>
  Object.values(assets).filter(({ id }) => isSkillText('prompt', id));

const filesOf = (asset: LibraryAsset): (StoredFile | PackageFile)[] =>
  [asset, ...(asset.versions ?? [])].flatMap(({ skillPackage }) => skillPackage?.files ?? []);

const namedFiles = (assets: readonly LibraryAsset[]): Set<string> =>
  new Set(
    assets
      .flatMap(filesOf)
      .filter(isStored)
      .map(({ sha256 }) => sha256),
  );

const hashOf = (bytes: Uint8Array): string => createHash('sha256').update(bytes).digest('hex');

async function storeFile(library: MediaLibrary, owner: string, { path, data }: PackageFile): Promise<StoredFile> {
  const bytes = Buffer.from(data, 'base64');
  const sha256 = hashOf(bytes);
  const file = await library.resolve(owner, join(FOLDER, sha256));
  // A damaged file is replaced.
  const there = await hashFile(file).catch(() => null);
  if (there?.sha256 !== sha256) await writeBytes(file, bytes);
  return { path, sha256 };
}

/** Before a catalog is written: stores the files that it contains, and leaves only their hashes in it. */
export async function storeSkillFiles(library: MediaLibrary, owner: string, catalog: Catalog): Promise<void> {
  // A new version is in the catalog twice: as the current one and in the list of versions.
  const done = new Map<StoredPackage, StoredPackage>();
  const stored = async <Version extends AssetVersion>(version: Version): Promise<Version> => {
    const { skillPackage } = version;
    if (!skillPackage) return version;
    const files = [];
    if (!done.has(skillPackage)) {
      for (const file of skillPackage.files) files.push(isStored(file) ? file : await storeFile(library, owner, file));
      done.set(skillPackage, { ...skillPackage, files });
    }
    return { ...version, skillPackage: done.get(skillPackage) };
  };
  for (const asset of skillsOf(catalog)) {
    if (filesOf(asset).every(isStored)) continue;
    const versions = [];
    for (const version of asset.versions ?? []) versions.push(await stored(version));
    setOwn(catalog.assets, asset.id, { ...(await stored(asset)), ...(asset.versions && { versions }) });
  }
}

/** After a catalog was written: removes the files that only the previous catalog, `before`, referred to. */
export async function removeSkillFiles(
  library: MediaLibrary,
  owner: string,
  before: Readonly<Catalog>,
  now: Readonly<Catalog>,
): Promise<void> {
  const changed = skillsOf(before).filter(asset => own(now.assets, asset.id) !== asset);
  if (!changed.length) return;
  const needed = namedFiles(skillsOf(now));
  for (const sha256 of namedFiles(changed))
    if (!needed.has(sha256)) await rm(await library.resolve(owner, join(FOLDER, sha256)), { force: true });
}

/**
 * Removes what a stopped program left: incomplete files, and files that the catalog doesn't refer to. If the catalog refers to no
 * files at all, they stay: the real catalog may be missing and come back. Call it inside the write queue.
 */
export async function tidySkillFiles(library: MediaLibrary, owner: string): Promise<void> {
  const needed = namedFiles(skillsOf(await library.snapshot(owner)));
  if (!needed.size) return;
  const folder = await library.resolve(owner, FOLDER);
  for (const name of await readdir(folder).catch(() => []))
    if (/^[0-9a-f]{64}(?:\.[0-9a-f-]{36}\.tmp)?$/.test(name) && !needed.has(name)) await rm(join(folder, name), { force: true });
}

export async function wholePackage(
  library: MediaLibrary,
  owner: string,
  skillPackage: StoredPackage | undefined,
): Promise<WholePackage | undefined> {
  if (!skillPackage) return undefined;
  const { format, entry } = skillPackage;
  const read = async (sha256: string) => {
    const bytes = await readFile(await library.resolve(owner, join(FOLDER, sha256)));
    return hashOf(bytes) === sha256 ? bytes.toString('base64') : null;
  };
  const files: WholePackage['files'] = [];
  for (const file of skillPackage.files)
    files.push({ path: file.path, data: isStored(file) ? await read(file.sha256).catch(() => null) : file.data });
  return { format, entry, files };
}

/** An asset as a page gets it. */
export const pageAsset = async (library: MediaLibrary, owner: string, asset: AssetVersion): Promise<PageAsset> => ({
  ...dto(asset),
  skillPackage: await wholePackage(library, owner, asset.skillPackage),
});

/** Adds the files of a Skill to `text`, which is the JSON of its asset without the files. */
export const withPackage = (
  library: MediaLibrary,
  owner: string,
  { skillPackage }: AssetVersion,
  text: Buffer,
): Buffer | Promise<Buffer> =>
  skillPackage
    ? wholePackage(library, owner, skillPackage).then(whole =>
        Buffer.concat([text.subarray(0, -1), Buffer.from(`,"skillPackage":${JSON.stringify(whole)}}`)]),
      )
    : text;
