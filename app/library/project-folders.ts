/**
 * A project's folder has the project's name, so that the user finds it. A folder that already exists may hold the user's own
 * files. So a new project doesn't use an existing folder: it creates one with a free name.
 */
import { lstat, mkdir, rmdir } from 'node:fs/promises';
import { dirname, isAbsolute, join } from 'node:path';
import { Failure } from '../rules/failure.ts';
import { fileName, type NameRule } from '../rules/file-names.ts';
import { objectOf, own, setOwn, stringOf } from '../rules/records.ts';
import { type Catalog, CATEGORIES } from './asset.ts';
import type { MediaLibrary } from './media-library.ts';
import { isMissing, readIfIntact, recordText } from '../disk/record-file.ts';
import { folderIdOf, isThere, MARKER_NAME } from './project-places.ts';
import { reach } from './reach.ts';
import { atomicJson, type CatalogProject } from './storage.ts';

export type ProjectMarker = CatalogProject & { owner: string };

export interface FolderOptions {
  /** The folder in which the user wants the new project's folder. An absolute path. */
  parent?: string;
  writeMarker?: (file: string, marker: ProjectMarker) => Promise<void>;
}

export const projectKey = (projectId: string): string => projectId || 'unassigned';

/** This rule can be changed later: the program finds existing project folders without it. */
const FOLDER_NAME: NameRule = { bad: '_', cut: 60, empty: '未命名', device: '_' };
const MAX_NAMES = 10_000;

async function reserve(library: MediaLibrary, owner: string, base: string, projectName: string): Promise<string> {
  const name = fileName(projectName, FOLDER_NAME);
  for (let n = 1; n <= MAX_NAMES; n++) {
    library.assertOwner(owner);
    const candidate = n === 1 ? name : `${name} (${n})`;
    try {
      await mkdir(join(base, candidate));
      return candidate;
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
    }
  }
  throw new Failure('同名项目文件夹过多，请更换名称', { status: 400 });
}

async function baseFolder(library: MediaLibrary, owner: string, parent: string | undefined): Promise<string> {
  const base = parent ?? library.accountRoot(owner);
  if (!isAbsolute(base)) throw new Failure('项目保存位置无效，请重新选择文件夹', { status: 400 });
  await reach(base);
  await library.assertOrdinaryPath(base);
  if (parent === undefined) await mkdir(base, { recursive: true });
  if (!(await lstat(base)).isDirectory()) throw new Failure('请选择一个可写的普通文件夹', { status: 400 });
  return base;
}

/** Finds the project's folders, or creates them. Call it inside the write queue, and write the changed `catalog` afterwards. */
export async function ensureProjectFolders(
  library: MediaLibrary,
  owner: string,
  catalog: Catalog,
  projectId: string,
  name: string,
  options: FolderOptions = {},
): Promise<CatalogProject> {
  library.assertOwner(owner);
  let project = own(catalog.projects, projectKey(projectId));
  if (!project) {
    const base = await baseFolder(library, owner, options.parent);
    const folder = await reserve(library, owner, base, name);
    const root = join(base, folder);
    project = { id: projectId, name, folder, root, layout: 'flat-v1' };
    const made: string[] = [root];
    try {
      for (const category of CATEGORIES) {
        await mkdir(join(root, category));
        made.push(join(root, category));
      }
      library.assertOwner(owner);
      await (options.writeMarker ?? atomicJson)(join(root, MARKER_NAME), { ...project, owner });
    } catch (error) {
      // `rmdir` removes only empty folders. A file in one of them may be the user's.
      for (const path of made.reverse()) await rmdir(path).catch(() => {});
      throw error;
    }
    setOwn(catalog.projects, projectKey(projectId), project);
  }
  project.name = name;
  project.root = await library.recordedFolder(owner, project);
  const parent = dirname(project.root);
  project.root = await library.projectFolder(owner, project).catch(async error => {
    if (!isMissing(error)) throw error;
    project.wasRemade = true;
    return join(parent, await reserve(library, owner, parent, name));
  });
  if (!(await isThere(project.root))) project.wasRemade = true;
  for (const category of CATEGORIES) {
    const path = join(project.root, category);
    await library.assertOrdinaryPath(path);
    library.assertOwner(owner);
    await mkdir(path, { recursive: true });
  }
  await noteFolder(project, project.root);
  return project;
}

/** Notes in the catalog's entry which folder is the project's, so that it can be told from its copies. */
export async function noteFolder(project: CatalogProject, folder: string): Promise<void> {
  const folderId = await folderIdOf(folder);
  if (folderId) project.folderId = folderId;
}

/**
 * Brings the marker file in the project's folder up to date. The kind of project, which only `writeProject` knows, stays in it.
 */
export async function writeProjectMarker(library: MediaLibrary, owner: string, project: CatalogProject): Promise<void> {
  const file = await library.resolveProject(owner, project, MARKER_NAME);
  const current = objectOf(await readIfIntact<unknown>(file, null));
  const projectKind = stringOf(current['projectKind']);
  const marker = { ...project, owner, ...(projectKind && { projectKind }) };
  if (recordText(current) !== recordText(marker)) await atomicJson(file, marker);
}
