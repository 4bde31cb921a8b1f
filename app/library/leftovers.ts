/**
 * Removes what a stopped program left in the user's folders: temporary files, unused files of Skills, and the second names of
 * files that it was renaming. A file is removed only if it is certain that nobody needs it.
 */
import { lstat, readdir, rm } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { own } from '../rules/records.ts';
import { type Catalog, CATEGORIES, type LibraryAsset } from './asset.ts';
import { versionsOf } from './commit.ts';
import type { MediaLibrary } from './media-library.ts';
import { sweepPartialFiles } from './partial-file.ts';
import { isThere, type SeenFolders } from './project-places.ts';
import { hashFile } from './proved-file.ts';
import { tidySkillFiles } from './skill-files.ts';
import { key, mayBeSameName } from './storage.ts';

const TEMPORARY = /[.-][0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}\.tmp$/;
const KEYED = /-([0-9a-f]{20})-v\d+-[0-9a-f]{8}\.[A-Za-z0-9]+$/;

const namesIn = (folder: string): Promise<string[]> => readdir(folder).catch(() => []);

/** Call it inside the write queue: then no record is being written, and none of these files is in use. */
async function removeTemporaryFiles(folder: string, names: readonly string[]): Promise<void> {
  for (const name of names) if (TEMPORARY.test(name)) await rm(join(folder, name), { force: true });
}

async function isSecondCopy(one: string, other: string): Promise<boolean> {
  const [a, b] = await Promise.all([lstat(one, { bigint: true }), lstat(other, { bigint: true })]);
  if (!a.isFile() || !b.isFile() || a.size !== b.size) return false;
  // With only one link, the disk treats both names as one, and there is no second file to remove.
  if (a.ino && a.ino === b.ino && a.dev === b.dev) return a.nlink > 1n;
  return (await hashFile(one)).sha256 === (await hashFile(other)).sha256;
}

/**
 * Removes the second name of a file if the program stopped while renaming it. The file then has its old and its new name, and the
 * catalog has only one of them. So a file that isn't in the catalog is removed if the catalog has a file with the same content in
 * the same folder.
 */
async function removeSecondName(library: MediaLibrary, owner: string, catalog: Catalog, asset: LibraryAsset, file: string) {
  const stored = versionsOf(asset).filter(version => version.relative);
  if (stored.some(({ relative }) => mayBeSameName(basename(relative), basename(file)))) return;
  for (const version of stored) {
    const named = await library.resolveRecord(owner, version, asset, catalog);
    if (dirname(named) === dirname(file) && (await isSecondCopy(named, file))) return rm(file);
  }
}

async function tidyProject(library: MediaLibrary, owner: string, projectId: string, idsByKey: ReadonlyMap<string, string>) {
  library.assertOwner(owner);
  const catalog = await library.snapshot(owner);
  const project = own(catalog.projects, projectId);
  if (!project) return;
  const root = await library.projectFolder(owner, project);
  for (const category of CATEGORIES) {
    const folder = await library.resolveProject(owner, project, category);
    const names = await namesIn(folder);
    await sweepPartialFiles(folder);
    await removeTemporaryFiles(folder, names);
    for (const name of names) {
      const asset = own(catalog.assets, idsByKey.get(KEYED.exec(name)?.[1] ?? '') ?? '');
      if (asset) await removeSecondName(library, owner, catalog, asset, join(folder, name)).catch(() => {});
    }
  }
  await removeTemporaryFiles(root, await namesIn(root));
}

/**
 * Runs once for each account after a start. It enters the write queue for one project at a time, and skips a folder that fails.
 */
export async function removeLeftovers(library: MediaLibrary, owner: string): Promise<void> {
  const { projects, assets } = await library.snapshot(owner);
  const account = library.accountRoot(owner);
  await library.exclusive(async () => removeTemporaryFiles(account, await namesIn(account))).catch(() => {});
  await library.exclusive(() => tidySkillFiles(library, owner)).catch(() => {});
  const idsByKey = new Map(Object.keys(assets).map(id => [key(id), id]));
  const seen: SeenFolders = new Map();
  for (const [id, project] of Object.entries(projects)) {
    // All missing folders share one search. Each of them would otherwise read the markers of all other projects.
    const folder = await library.projectFolder(owner, project, seen).catch(() => undefined);
    if (folder && !(await isThere(folder))) continue;
    await library.exclusiveIn(owner, [id], () => tidyProject(library, owner, id, idsByKey)).catch(() => {});
  }
}
