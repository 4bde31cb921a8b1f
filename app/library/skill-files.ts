/**
 * The files of Skills. A Skill keeps all its versions, and these share nearly every file, so each lies once in the account's folder,
 * called by its hash, and the catalog names it. A file is there before the catalog names it, and goes only when the catalog on the
 * disk no longer does. Pages and the cloud get the whole package.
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

/** As the catalog has it. Older catalogs hold the files themselves, until they are written again. */
export interface StoredPackage extends Pick<SkillPackage, 'format' | 'entry'> {
  files: readonly (StoredFile | PackageFile)[];
}

/** As pages and the cloud get it. */
export interface WholePackage extends Pick<SkillPackage, 'format' | 'entry'> {
  /** Null for a file that is lost or damaged: the rest is shown, and nobody takes the package for a whole one. */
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
  // A damaged one is replaced.
  const there = await hashFile(file).catch(() => null);
  if (there?.sha256 !== sha256) await writeBytes(file, bytes);
  return { path, sha256 };
}

/** Puts the files that a catalog holds itself on the disk, and their names in their place: the step before it is written. */
export async function storeSkillFiles(library: MediaLibrary, owner: string, catalog: Catalog): Promise<void> {
  // A new version stands in the catalog twice.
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

/** Removes the files that the catalog named before and no longer does: the step after it was written. */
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
 * What a stopped program left: half-written files, and those that the catalog doesn't name. One that names none may stand in the
 * place of a lost one that comes back. Inside the write queue.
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

/** All that a page gets of an asset. */
export const pageAsset = async (library: MediaLibrary, owner: string, asset: AssetVersion): Promise<PageAsset> => ({
  ...dto(asset),
  skillPackage: await wholePackage(library, owner, asset.skillPackage),
});

/** Completes an asset's entry in a list, whose JSON text is kept without the package. */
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
