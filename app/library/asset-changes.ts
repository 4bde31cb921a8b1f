/**
 * Takes assets out of the library, moves them to the trash and shows their files. The files belong to the user. So before a file
 * is touched, the program checks that it is this asset's file. If a project still uses the asset, the file is moved only after
 * the user has confirmed that.
 */
import { lstat } from 'node:fs/promises';
import { join } from 'node:path';
import { Failure, messageOf } from '../rules/failure.ts';
import { isObject, objectOf, own, setOwn } from '../rules/records.ts';
import type { AssetVersion, LibraryAsset } from './asset.ts';
import { versionsOf } from './commit.ts';
import type { MediaLibrary } from './media-library.ts';
import {
  type ProjectReferenceDocument,
  type ProjectUse,
  projectReferences,
  type ReferenceRecords,
} from './project-references.ts';
import { isMissing } from '../disk/record-file.ts';
import { isThere, MARKER_NAME, type SeenFolders } from './project-places.ts';
import { isNumberedVideo, jsonFile, key, validId } from './storage.ts';

const refused = (message: string, status = 400) => new Failure(message, { status });

class AssetInUse extends Failure {
  constructor(readonly projects: ProjectUse[]) {
    const names = projects.map(project => project.name).join('”、“');
    super(`素材仍被“${names}”使用，请先在该项目的资产、分镜或视频队列中移出引用后重试。`, { status: 409, code: 'asset_in_use' });
  }
}

class OutOfReach extends Failure {
  constructor() {
    super('找不到文件，它可能在未连接的磁盘上', { status: 404, code: 'folder_missing' });
  }
}

export function assertUnused(projects: ProjectUse[]): void {
  if (projects.length) throw new AssetInUse(projects);
}

/**
 * Finds the projects that use each asset, with `files` also those that need only its file. Call this inside the write queue. Fails
 * if the pages don't answer.
 */
export async function references(
  library: MediaLibrary,
  owner: string,
  ids: string[],
  { files = false } = {},
): Promise<Map<string, ProjectUse[]>> {
  library.assertOwner(owner);
  const records: ReferenceRecords = objectOf(await jsonFile<unknown>(library.projectsPath(owner), {}));
  library.assertOwner(owner);
  const read = library.options.getProjectReferenceDocuments;
  let pages: unknown = [];
  try {
    if (read) pages = await read(owner);
  } catch (cause) {
    library.assertOwner(owner);
    throw new Failure('暂时无法检查项目引用，请重新打开工作区后重试', { status: 503, cause });
  }
  library.assertOwner(owner);
  if (!Array.isArray(pages)) throw refused('项目引用读取不完整，请重新打开工作区后重试', 503);
  const catalog = await library.snapshot(owner);
  library.assertOwner(owner);
  const counted = (pages.filter(isObject) as Partial<ProjectReferenceDocument>[]).filter(page => files || !page.filesOnly);
  const documents = counted.map(({ project, value, unreadable }) => {
    const { id = '', name = '' }: Partial<ProjectUse> = objectOf(project);
    const known = own(records.projects ?? {}, id)?.name || own(catalog.projects, id)?.name || name;
    if (!unreadable) return { project: { id, name: known }, value };
    // Any project may use an asset without a project.
    const assetIds = ids.filter(asset => [id, ''].includes(own(catalog.assets, asset)?.projectId ?? ''));
    return { project: { id, name: `${known}（项目记录已损坏，无法核对）` }, value: { assetIds } };
  });
  return projectReferences(records, ids, documents, catalog.assets);
}

export const distinctProjects = (uses: Iterable<ProjectUse[]>): ProjectUse[] => [
  ...new Map([...uses].flat().map(project => [project.id, project])).values(),
];

const selection = (ids: unknown, message: string): string[] => {
  if (!Array.isArray(ids) || !ids.length || ids.length > 1000 || !ids.every(id => validId(id))) throw refused(message);
  return [...new Set<string>(ids)];
};

/** Runs `change` inside the write queue. `change` may change the files of these assets. */
export async function exclusiveFiles<T>(
  library: MediaLibrary,
  owner: string,
  ids: readonly string[],
  change: () => Promise<T>,
): Promise<T> {
  library.assertOwner(owner);
  const { assets } = await library.snapshot(owner);
  const versions = ids.flatMap(id => versionsOf(own(assets, id)));
  const projects = versions.map(version => version.storageProjectId);
  return library.exclusiveIn(owner, projects, change);
}

/** Takes assets out of the library. Their files stay on the disk, and a later save can bring the assets back. */
export async function removeAssets(
  library: MediaLibrary,
  owner: string,
  ids: unknown,
): Promise<{ ok: true; deleted: string[]; filesKept: true }> {
  const chosen = selection(ids, '请选择 1–1000 份素材');
  return library.exclusive(async () => {
    library.assertOwner(owner);
    assertUnused(distinctProjects((await references(library, owner, chosen)).values()));
    const catalog = await library.catalog(owner);
    const removed = new Set(catalog.removed);
    for (const id of chosen) {
      const asset = own(catalog.assets, id);
      if (asset) setOwn(catalog.assets, id, { ...asset, inLibrary: false });
      else removed.add(id);
    }
    if (removed.size) catalog.removed = [...removed];
    await library.writeCatalog(owner, catalog);
    return { ok: true, deleted: chosen, filesKept: true };
  });
}

/** Names are cut to 60 characters. If the result is a device name of Windows, "_" is put in front: that makes 61. */
const MANAGED_NAMES = {
  flat: /^[\s\S]{1,61}-([0-9a-f]{20})-v\d+-[0-9a-f]{8}\.[A-Za-z0-9]+$/,
  older: /^(?:[^\\/:*?"<>|\x00-\x1f]{1,61}-)?v\d+-[0-9a-f]{8}\.[A-Za-z0-9]+$/,
};

/** Returns the oldest version that has this file. */
const recordOf = (asset: LibraryAsset, relative: string): AssetVersion =>
  asset.versions?.find(version => version.relative === relative) ?? asset;

/** The file's path, or null if an optional file is gone. Refuses any path but this asset's own file in its own folder. */
export async function managedFile(
  library: MediaLibrary,
  owner: string,
  asset: LibraryAsset,
  relative: string,
  options: { optional?: boolean; seen?: SeenFolders } = {},
): Promise<string | null> {
  const record = recordOf(asset, relative);
  const parts = relative.split(/[\\/]/);
  const [, category = '', third = '', fourth = ''] = parts;
  const own = key(asset.id);
  const managed = record.storageProjectId
    ? parts.length === 3 &&
      ['图片', '音频', '视频'].includes(category) &&
      (MANAGED_NAMES.flat.exec(third)?.[1] === own || (category === '视频' && isNumberedVideo(record, asset, third)))
    : parts.length === 4 &&
      ['素材', '图片', '音频', '视频', '剧本'].includes(category) &&
      third.endsWith(`-${own}`) &&
      MANAGED_NAMES.older.test(fourth);
  if (!managed) throw refused('素材路径不属于当前文件，未执行操作', 403);
  if ((await lstat(library.root)).isSymbolicLink()) throw refused('素材目录包含链接，未执行操作', 403);
  const explainMissing = (error: unknown) => {
    if (!isMissing(error)) throw error;
    if (options.optional) return null;
    throw refused('本地文件已移动或删除，请从原文件重新导入', 404);
  };
  const path = await library.resolveRecord(owner, record, asset, undefined, options.seen).catch(explainMissing);
  const entry = path && (await lstat(path).catch(explainMissing));
  if (entry && !entry.isFile()) throw refused('只能操作受管的本地素材文件', 403);
  library.assertOwner(owner);
  return entry && path;
}

export async function revealAsset(library: MediaLibrary, owner: string, id: unknown): Promise<{ ok: true }> {
  if (!validId(id)) throw refused('素材编号无效');
  return exclusiveFiles(library, owner, [id], async () => {
    library.assertOwner(owner);
    const asset = own((await library.snapshot(owner)).assets, id);
    if (!asset?.relative) throw refused('这份素材没有本地文件', 404);
    const path = await managedFile(library, owner, asset, asset.relative);
    library.assertOwner(owner);
    if (path) await library.options.showItemInFolder(path);
    return { ok: true };
  });
}

export interface TrashWarnings {
  ok: true;
  warnings: { id: string; name: string; projects: ProjectUse[] }[];
  /** The assets with files that may only be out of reach, see `isOutOfReach`. */
  unreachable: string[];
}

export interface TrashOutcome {
  ok: true;
  deleted: string[];
  /** Those of `deleted` that had no file to move to the trash. */
  withoutFile: string[];
  failed: { id: string; error: string; code?: string; projects?: ProjectUse[] }[];
  recycled: true;
}

/**
 * Whether a missing file of this project may come back. That is so if the project's whole folder is missing, or once was: its disk may
 * not be connected.
 */
async function isOutOfReach(library: MediaLibrary, owner: string, projectId: string, seen: SeenFolders): Promise<boolean> {
  const project = own((await library.snapshot(owner)).projects, projectId);
  if (!project) return false;
  if (project.wasRemade) return true;
  const folder = await library.projectFolder(owner, project, seen).catch(error => {
    if (!isMissing(error)) throw error;
  });
  return !folder || !(await isThere(join(folder, MARKER_NAME)));
}

interface FoundFiles {
  paths: string[];
  unreachable: boolean;
}

/** Finds the files of all versions. */
async function findFiles(
  library: MediaLibrary,
  owner: string,
  asset: LibraryAsset,
  seen: SeenFolders = new Map(),
): Promise<FoundFiles> {
  const found: FoundFiles = { paths: [], unreachable: false };
  for (const relative of storedPaths(asset)) {
    const path = await managedFile(library, owner, asset, relative, { optional: true, seen });
    if (path) found.paths.push(path);
    else found.unreachable ||= await isOutOfReach(library, owner, recordOf(asset, relative).storageProjectId ?? '', seen);
  }
  return found;
}

/** What the user has agreed to. */
export interface TrashConsent {
  /** Delete assets that projects use. */
  confirmReferenced?: boolean;
  /** Delete assets whose files are out of reach. These files stay where they are. */
  confirmUnreachable?: boolean;
}

export async function trashAssets(
  library: MediaLibrary,
  owner: string,
  ids: unknown,
  options: TrashConsent & { checkOnly?: boolean } = {},
): Promise<TrashWarnings | TrashOutcome> {
  const chosen = selection(ids, '请选择 1–1000 份有效的本地素材');
  return exclusiveFiles(library, owner, chosen, async () => {
    library.assertOwner(owner);
    let catalog = await library.catalog(owner);
    const uses = await references(library, owner, chosen, { files: true });
    library.assertOwner(owner);
    const usesOf = (id: string) => uses.get(id) ?? [];
    if (options.checkOnly) {
      const used = chosen.filter(id => usesOf(id).length);
      const unreachable: string[] = [];
      const seen: SeenFolders = new Map();
      for (const id of chosen) {
        const asset = own(catalog.assets, id);
        // An asset whose files can't be checked isn't deleted later, and the user is told why.
        const found = asset && (await findFiles(library, owner, asset, seen).catch(() => undefined));
        if (found?.unreachable) unreachable.push(id);
      }
      library.assertOwner(owner);
      return {
        ok: true,
        warnings: used.map(id => ({ id, name: own(catalog.assets, id)?.name ?? id, projects: usesOf(id) })),
        unreachable,
      };
    }

    const outcome: TrashOutcome = { ok: true, deleted: [], withoutFile: [], failed: [], recycled: true };
    const fail = (id: string, error: unknown) => {
      library.assertOwner(owner);
      const { status } = objectOf(error);
      outcome.failed.push({
        id,
        error: status ? messageOf(error) : '无法移入回收站，请关闭占用文件的程序后重试',
        ...(error instanceof AssetInUse && { code: error.code, projects: error.projects }),
        ...(error instanceof OutOfReach && { code: error.code }),
      });
    };
    /** Assets whose files are in the trash, but which the catalog still lists. */
    let moved: string[] = [];
    const withoutFile = new Set<string>();
    const record = async () => {
      const ids = moved;
      moved = [];
      const assets = { ...catalog.assets };
      for (const id of ids) delete assets[id];
      const next = { ...catalog, assets, removed: [...new Set([...(catalog.removed ?? []), ...ids])] };
      try {
        await library.writeCatalog(owner, next);
        catalog = next;
        outcome.deleted.push(...ids);
        outcome.withoutFile.push(...ids.filter(id => withoutFile.has(id)));
      } catch (error) {
        for (const id of ids) fail(id, error);
      }
    };
    // Writing a large catalog takes long, and all other changes wait in the queue. So writing gets at most half of the time.
    let recordFrom = 0;
    for (const id of chosen) {
      try {
        library.assertOwner(owner);
        if (!options.confirmReferenced) assertUnused(usesOf(id));
        const asset = own(catalog.assets, id);
        if (!asset && !catalog.removed?.includes(id)) throw refused('本地素材已变化，请刷新后重试', 404);
        // A missing file counts as moved, so that a second try can finish the first.
        const { paths = [], unreachable } = (asset && (await findFiles(library, owner, asset))) ?? {};
        if (unreachable && !options.confirmUnreachable) throw new OutOfReach();
        for (const path of paths) {
          library.assertOwner(owner);
          await library.options.trashItem(path);
        }
        if (!paths.length) withoutFile.add(id);
        moved.push(id);
      } catch (error) {
        fail(id, error);
      }
      const began = performance.now();
      if (began < recordFrom || !moved.length) continue;
      await record();
      recordFrom = 2 * performance.now() - began;
    }
    if (moved.length) await record();
    return outcome;
  });
}

/** The paths of the asset's files, each once: the current one first, then the versions, oldest first. */
export const storedPaths = (asset: LibraryAsset): string[] => [
  ...new Set([asset.relative, ...versionsOf(asset).map(version => version.relative)].filter(Boolean)),
];
