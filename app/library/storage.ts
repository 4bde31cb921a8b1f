/**
 * The storage under the media library: one folder per account, its records, and the queue in which they are changed. A path from
 * a record, a page or the cloud is refused if it leads out of the account's or project's folder, or through a link.
 */
import { createHash } from 'node:crypto';
import type { Stats } from 'node:fs';
import { lstat, readdir } from 'node:fs/promises';
import { basename, dirname, isAbsolute, join, parse, relative as relativePath, resolve as resolvePath, sep } from 'node:path';
import { Failure } from '../rules/failure.ts';
import { fileName } from '../rules/file-names.ts';
import { serial } from '../rules/queue.ts';
import { isId, own } from '../rules/records.ts';
import { CATEGORIES, pairKey } from './asset.ts';
import { assertJournalSnapshot, isJournal, replaceJournal } from './journal-backups.ts';
import { catalogPieces, copyOf, readCatalog } from './catalog-file.ts';
import {
  findProjectFolder,
  folderExists,
  folderIdOf,
  type KnownFolders,
  type NewestWork,
  once,
  type SeenFolders,
} from './project-places.ts';
import { type LibraryPlaces, noteDefault, openRoot } from './root.ts';
import { isMissing, recordCache, readRecord, recordText, writeBytes } from '../disk/record-file.ts';

/** Makes a file or folder name from any text. Account folders are found again by this name, so its rules must never change. */
export const safeName = (text: unknown): string => fileName(String(text ?? ''), 'library');

/** A short text for file names, always the same for the same id. Tells apart two accounts or assets that have the same name. */
export const key = (text: string): string => createHash('sha256').update(text).digest('hex').slice(0, 20);

/** Many disks ignore the difference between upper and lower case, and between "é" as one character and as "e" with an accent. */
export const mayBeSameName = (one: string, other: string): boolean =>
  one.normalize('NFC').toLowerCase() === other.normalize('NFC').toLowerCase();

export const validId = (value: unknown): value is string => isId(value, 180);

/** Writes a record so that readers see either the old or the new one; journals keep their last good versions. */
export async function atomicText(file: string, content: string | Uint8Array): Promise<void> {
  if (!isJournal(file)) return writeBytes(file, content);
  const bytes = typeof content === 'string' ? Buffer.from(content) : content;
  assertJournalSnapshot(bytes);
  await replaceJournal(file, bytes);
}

export const atomicJson = (file: string, value: unknown): Promise<void> => atomicText(file, recordText(value));

export const jsonFile = readRecord;

export interface CatalogProject {
  id: string;
  name: string;
  folder: string;
  root?: string;
  /** See `folderIdOf`. */
  folderId?: string;
  /** True if the folder was once missing, and a new one was made. Either of them may be on a disk that isn't connected now. */
  wasRemade?: true;
  layout?: string;
  removed?: boolean;
}

/** Where one version of an asset's file is stored. The record of the asset itself has these fields for the newest version. */
export interface StoredVersion {
  relative?: string;
  storageProjectId?: string;
  numberedFile?: { assetId: string; name: string };
}

/** What this layer reads of an asset; the whole record is `LibraryAsset`. */
export interface StoredAsset extends StoredVersion {
  id: string;
  kind?: string;
  taskId?: string;
  size?: number;
}

export interface LibraryCatalog<Asset extends StoredAsset = StoredAsset> {
  version: 1;
  projects: Record<string, CatalogProject>;
  assets: Record<string, Readonly<Asset>>;
  removed?: string[];
}

export interface StorageOptions extends LibraryPlaces {
  getOwner: () => string;
}

/**
 * The name of a numbered video contains the number that the user knows, but not the asset's key. So only `numberedFile` in the
 * record shows that the file belongs to the asset.
 */
const NUMBERED_NAME = /^(?:超分)?\d{1,12}(?:\(\d{1,6}\))?(?:-\d{1,6})?(?:-版本\d{1,5})?\.[A-Za-z0-9]+$/;

export function isNumberedVideo(record: StoredVersion, asset: StoredAsset, name: string): boolean {
  const mark = record.numberedFile;
  return (
    asset.kind === 'video' &&
    Boolean(asset.taskId) &&
    mark?.assetId === asset.id &&
    mark.name === name &&
    NUMBERED_NAME.test(name)
  );
}

/** Resolves a path below `base`. Refuses one that leads out of `base`, and `base` itself. */
function inside(base: string, path: string, message: string): string {
  const full = resolvePath(base, path);
  const way = relativePath(base, full);
  if (!way || way === '..' || way.startsWith(`..${sep}`) || isAbsolute(way)) throw new Failure(message, { status: 403 });
  return full;
}

export const linkFailure = () => new Failure('素材目录包含链接，请使用普通文件夹', { status: 403 });

function assertNoLink(entry: Pick<Stats, 'isSymbolicLink'>): void {
  if (entry.isSymbolicLink()) throw linkFailure();
}

export class LibraryStorage<Asset extends StoredAsset = StoredAsset> {
  root: string;
  private readonly defaultRoot: string;
  private isNoted = false;
  readonly legacyRoot?: string;
  readonly configFile: string;
  readonly getOwner: () => string;
  private readonly queue = serial();
  private account?: { owner: string; root: string; folder: string };
  /** Remembers the paths of stored versions, because a listing needs thousands. A changed version is always a new object. */
  private readonly places = new WeakMap<StoredVersion, { base: string; assetId: string; path: string }>();
  private readonly cache = recordCache<LibraryCatalog<Asset>>();
  private readonly foundFolders = new Map<string, string>();

  constructor(options: StorageOptions) {
    this.root = this.defaultRoot = options.root;
    this.legacyRoot = options.legacyRoot;
    this.configFile = options.configFile;
    this.getOwner = options.getOwner;
  }

  /** Opens the given root, or chooses one. */
  async init(root?: string): Promise<void> {
    this.root = root ?? (await openRoot(this));
  }

  /**
   * The write queue: runs the changes of all records one after the other. Nothing inside a change may call this again or ask the
   * local API: it would wait for itself forever.
   */
  exclusive<T>(change: () => Promise<T>): Promise<T> {
    return this.queue(async () => {
      try {
        return await change();
      } finally {
        // Write the default library into the settings as soon as an account has a folder in it.
        if (!this.isNoted && this.root === this.defaultRoot)
          this.isNoted = await noteDefault(this.configFile, this.root).catch(() => true);
      }
    });
  }

  /**
   * Like `exclusive`, for a change in the folders of these projects. It waits for their disks before it enters the queue, so that
   * a slow disk doesn't hold up other changes.
   */
  async exclusiveIn<T>(owner: string, projectIds: Iterable<string | undefined>, change: () => Promise<T>): Promise<T> {
    const { projects } = await this.snapshot(owner).catch(() => ({ projects: {} }));
    const known = [...new Set(projectIds)].map(id => own(projects, id ?? ''));
    await Promise.allSettled(known.map(project => project && this.projectFolder(owner, project)));
    return this.exclusive(change);
  }

  accountRoot(owner: string): string {
    // Keep the folder's path, because a listing needs it for each of its files.
    if (this.account?.owner !== owner || this.account.root !== this.root)
      this.account = { owner, root: this.root, folder: join(this.root, `${safeName(owner)}-${key(owner)}`) };
    return this.account.folder;
  }

  indexPath(owner: string): string {
    return join(this.accountRoot(owner), '素材索引.json');
  }

  /** The account's projects and their documents. */
  projectsPath(owner: string): string {
    return join(this.accountRoot(owner), '项目与草稿.json');
  }

  /**
   * The catalog, to be changed and written back inside `exclusive`. Its assets are shared with all readers: replace one, never
   * change it.
   */
  async catalog(owner: string): Promise<LibraryCatalog<Asset>> {
    return copyOf(await this.snapshot(owner));
  }

  /** Returns the catalog for reading only. Never change it. */
  snapshot(owner: string): Promise<Readonly<LibraryCatalog<Asset>>> {
    const file = this.indexPath(owner);
    return this.cache(file, () => readCatalog<Asset>(file));
  }

  async writeCatalog(owner: string, catalog: LibraryCatalog<Asset>): Promise<void> {
    this.assertOwner(owner);
    const file = this.indexPath(owner);
    const written = copyOf(catalog);
    await writeBytes(file, catalogPieces(written));
    await this.cache.keep(file, written);
  }

  assertOwner(owner: string): void {
    const current = this.getOwner();
    if (owner && owner === current) return;
    throw new Failure(current ? '登录账号已变化，请重新打开本地文件' : '未能确认登录，请重新登录后重试', { status: 401 });
  }

  async resolve(owner: string, relative: string, seen?: SeenFolders): Promise<string> {
    const full = inside(this.accountRoot(owner), relative, '素材路径无效');
    await this.assertOrdinaryPath(full, seen);
    return full;
  }

  /** Where the project was found last. The list of projects shows this, because it must not wait for a disk. */
  lastFolder(owner: string, projectId: string): string | undefined {
    return this.foundFolders.get(pairKey(owner, projectId));
  }

  /**
   * Returns the project's folder according to the records. If the library was copied from another computer, the records name
   * folders of that computer, so the folder with the same name in this library is returned. If this program moved the library,
   * older projects keep their old folders, so the recorded one is returned even if its disk isn't connected.
   */
  async recordedFolder(owner: string, { root, folder }: CatalogProject, seen?: SeenFolders): Promise<string> {
    if (!root) return this.resolve(owner, folder, seen);
    const account = this.accountRoot(owner);
    const [parent, name = ''] = root.split(/[\\/]/).slice(-2);
    const here = join(account, name);
    if (root === here || parent !== basename(account) || this.root !== this.defaultRoot) return root;
    return isAbsolute(root) && (await folderExists(dirname(root), seen)) ? root : here;
  }

  /** Finds the project's newest work in a folder. Another project's work may have the same number as name, but not the same size. */
  private async newestWork(owner: string, id: string, folder: string): Promise<NewestWork | undefined> {
    const { projects, assets } = await this.snapshot(owner);
    const lists = await Promise.all(CATEGORIES.map(category => readdir(join(folder, category)).catch(() => [])));
    // Look only at works whose names are there: the project may have thousands of others.
    const names = new Set(lists.flat());
    const works = names.size ? Object.values(assets) : [];
    for (let position = works.length - 1; position >= 0; position--) {
      const { storageProjectId = '', relative = '', size } = works[position]!;
      const [, category = '', name = ''] = relative.split(/[\\/]/);
      if (!names.has(name) || own(projects, storageProjectId)?.id !== id) continue;
      const file = join(folder, category, name);
      if ((await lstat(file).catch(() => undefined))?.size === size) return { file, position };
    }
    return undefined;
  }

  /** Returns the folder where the project is now. Throws if its disk doesn't answer. */
  async projectFolder(owner: string, project: CatalogProject, seen?: SeenFolders): Promise<string> {
    const { id } = project;
    const recorded = await this.recordedFolder(owner, project, seen);
    const last = this.lastFolder(owner, id);
    const known: KnownFolders = {
      lastUser: async folder => {
        const folderId = await folderIdOf(folder);
        return Object.values((await this.snapshot(owner)).projects).find(one => folderId && one.folderId === folderId)?.id;
      },
      users: async folder => {
        const projects = Object.values((await this.snapshot(owner)).projects);
        return projects.filter(one => (one.id === id ? recorded : one.root) === folder).map(one => one.id);
      },
      newestWork: (user, folder) => this.newestWork(owner, user, folder),
    };
    const find = () => findProjectFolder(owner, id, recorded, last, known, seen);
    const found = await once(seen, `project ${recorded} ${id}`, find);
    this.foundFolders.set(pairKey(owner, id), found);
    return found;
  }

  async resolveProject(owner: string, project: CatalogProject, relative: string, seen?: SeenFolders): Promise<string> {
    this.assertOwner(owner);
    const base = await this.projectFolder(owner, project, seen);
    const full = inside(base, relative, '项目路径无效');
    await this.assertOrdinaryPath(full, seen);
    this.assertOwner(owner);
    return full;
  }

  /**
   * Finds the file of one stored version. In a project's folder, a record may name only this asset's own file. Listings pass the
   * catalog they have read and one `seen` for all their files.
   */
  async resolveRecord(
    owner: string,
    record: StoredVersion,
    asset: StoredAsset,
    snapshot?: Readonly<LibraryCatalog<Asset>>,
    seen?: SeenFolders,
  ): Promise<string> {
    this.assertOwner(owner);
    const relative = record.relative ?? '';
    if (!record.storageProjectId) return this.resolve(owner, relative, seen);
    const catalog = snapshot ?? (await this.snapshot(owner));
    const project = own(catalog.projects, record.storageProjectId);
    const base = project && (await this.projectFolder(owner, project, seen));
    let place = this.places.get(record);
    if (!base || place?.base !== base || place.assetId !== asset.id) {
      const [folder, category, name, ...more] = relative.split(/[\\/]/);
      const belongs =
        folder === project?.folder &&
        ['图片', '音频', '视频'].includes(category ?? '') &&
        name !== undefined &&
        more.length === 0 &&
        (name.includes(`-${key(asset.id)}-v`) || (category === '视频' && isNumberedVideo(record, asset, name)));
      if (!base || !belongs) throw new Failure('素材路径不属于当前项目', { status: 403 });
      place = { base, assetId: asset.id, path: inside(base, join(category!, name), '项目路径无效') };
      this.places.set(record, place);
    }
    await this.assertOrdinaryPath(place.path, seen);
    this.assertOwner(owner);
    return place.path;
  }

  /**
   * Refuses a path with a link in it, which could lead out of the library. The end of the path needn't exist yet. With `seen`,
   * only the file's folder is checked, once for all its files, because a listing examines the files itself.
   */
  async assertOrdinaryPath(path: string, seen?: SeenFolders): Promise<void> {
    const full = resolvePath(path);
    if (!seen) return this.examine(full, full);
    const folder = dirname(full);
    return once(seen, `examine ${folder}`, () => this.examine(folder));
  }

  /** Every part of the path to `last` must be a folder, except `file`. If `file` is given, the path's end need not exist yet. */
  private async examine(last: string, file?: string): Promise<void> {
    const steps: string[] = [];
    for (let step = last; step !== parse(step).root; step = dirname(step)) steps.unshift(step);
    for (const step of steps) {
      const entry = await lstat(step).catch(error => {
        if (isMissing(error) && file) return undefined;
        throw error;
      });
      if (!entry) return;
      assertNoLink(entry);
      // Check this here, because Windows reports a path below a file only as missing.
      if (step !== file && !entry.isDirectory()) throw new Failure(`${step} 不是文件夹`, { code: 'ENOTDIR' });
    }
  }
}

export const exists = (path: string): Promise<boolean> =>
  lstat(path).then(
    () => true,
    error => {
      if (isMissing(error)) return false;
      throw error;
    },
  );
