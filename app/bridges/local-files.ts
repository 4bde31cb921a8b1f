/*
 * Answers the pages' requests about local folders: where projects are stored, opening them, moving
 * the library and repairing editor paths. Each request reads the signed-in owner once and passes
 * it on, and steps that follow a wait check that this account is still the current one. A folder
 * chosen for a project is kept in memory under a random token, which other code later turns back
 * into the folder. Two flags stop a second folder choice or repair from starting during the first,
 * and together they make the program count as busy.
 */
import { randomUUID } from 'node:crypto';
import { mkdir } from 'node:fs/promises';
import type { CatalogProject } from '../library/storage.ts';
import { Failure } from '../rules/failure.ts';
import { own } from '../rules/records.ts';
import { withoutLinks } from '../shell/folders.ts';
import type { Channels, NativeDialogs, ShellOperations } from '../shell/types.ts';

/** The functions of the media library that the bridges use. */
interface LibraryOnBridge {
  accountRoot(owner: string): string;
  /** Throws when the user is signed out or has changed accounts. */
  assertOwner(owner: string): void;
  catalog(owner: string): Promise<{ projects: Record<string, CatalogProject> }>;
  /** Returns the project's current folder. The user may have renamed it. */
  projectFolder(owner: string, project: CatalogProject): Promise<string>;
  info(): Promise<unknown>;
  /** Throws while the library's disk isn't connected. */
  assertThere(): Promise<void>;
  relocate(parent: string): Promise<unknown>;
}

interface LocalFilesOptions {
  dialogs: NativeDialogs;
  operations: Pick<ShellOperations, 'openPath'>;
  getOwner(): string;
  /** Returns null in builds without a media library. */
  getLibrary(): LibraryOnBridge | null;
  repairEditorPaths(owner: string): Promise<unknown>;
}

export interface LocalFiles {
  /** Turns the token of a chosen folder into the folder. */
  resolveProjectLocation(owner: string, token: string): string;
  /** True while a project folder is being chosen or editor paths are being repaired: the program can't restart then. */
  isBusy(): boolean;
  register(channels: Channels): void;
}

/**
 * One day: 24 × 60 × 60 × 1000 milliseconds.
 */
const CHOICE_LASTS_MS = 86_400_000;
/**
 * Pages get the same text for an untrusted call and for a build without a library.
 */
const REFUSAL = '本地项目存储不可用';

export function createLocalFiles(options: LocalFilesOptions): LocalFiles {
  const { dialogs, operations, getOwner } = options;
  const projectLocations = new Map<string, { owner: string; folder: string; expires: number }>();
  let choosingProjectFolder = false;
  let repairingEditorPaths = false;

  const library = (): LibraryOnBridge => {
    const found = options.getLibrary();
    if (!found) throw new Failure(REFUSAL);
    return found;
  };

  /** Asks the user for a folder. The library refuses links, so a link to a folder is replaced by the folder itself. */
  async function chooseFolder(options: { title: string; startIn?: string }): Promise<string> {
    const folder = await dialogs.chooseFolder(options);
    // An empty answer means that nothing was chosen; it is passed on as it is and the callers
    // handle it.
    return folder && withoutLinks(folder);
  }

  async function chooseProjectFolder(files: LibraryOnBridge, owner: string) {
    // The flag is tested and set with no await in between, so two calls can't both get past this
    // point.
    if (choosingProjectFolder) return { cancelled: true };
    choosingProjectFolder = true;
    try {
      const startIn = files.accountRoot(owner);
      const folder = await chooseFolder({ title: '选择项目文件夹的保存位置', startIn });
      // The dialog may stay open for a long time. If the account has changed meanwhile, this
      // throws before a token is made, even if the user cancelled.
      files.assertOwner(owner);
      if (!folder) return { cancelled: true };
      const now = Date.now();
      // Expired choices are removed only when a new one is made. Until then resolveProjectLocation
      // refuses them by their time.
      for (const [token, { expires }] of projectLocations) if (expires <= now) projectLocations.delete(token);
      const token = randomUUID();
      projectLocations.set(token, { owner, folder, expires: now + CHOICE_LASTS_MS });
      return { folder, token };
    } finally {
      choosingProjectFolder = false;
    }
  }

  async function openProject(files: LibraryOnBridge, owner: string, id: unknown) {
    // The id starts with a letter, digit or underscore and has up to 99 more of these or hyphens,
    // 100 characters in all. Dots and slashes are excluded, so '../a' fails, and so does '-a'.
    if (typeof id !== 'string' || !/^\w[\w-]{0,99}$/.test(id)) throw new Failure('请选择项目');
    const { projects } = await files.catalog(owner);
    files.assertOwner(owner);
    // The pattern lets '__proto__' through, so the lookup must find only the catalogue's own
    // entries.
    const project = own(projects, id);
    if (!project) throw new Failure('项目目录尚未创建');
    // openPath reports failure by returning a text and doesn't throw, so the result has to be
    // tested.
    const failed = await operations.openPath(await files.projectFolder(owner, project));
    if (failed) throw new Failure('项目文件夹已移动或无法打开');
    return { ok: true };
  }

  async function openAccount(files: LibraryOnBridge, owner: string) {
    // This must come before mkdir. With the disk missing, a recursive mkdir could create the
    // folders at the place where the disk should be.
    await files.assertThere();
    const folder = files.accountRoot(owner);
    await mkdir(folder, { recursive: true });
    files.assertOwner(owner);
    const failed = await operations.openPath(folder);
    if (failed) throw new Failure(failed);
    return { ok: true };
  }

  async function moveLibrary(files: LibraryOnBridge, owner: string) {
    const folder = await chooseFolder({ title: '选择本地项目保存位置' });
    files.assertOwner(owner);
    // After a cancelled dialog the page gets the unchanged library information, not an error.
    return folder ? files.relocate(folder) : files.info();
  }

  async function repair(owner: string) {
    if (repairingEditorPaths) throw new Failure('正在检查或恢复剪映路径，请稍候');
    repairingEditorPaths = true;
    try {
      // The await matters: without it, finally would clear the flag as soon as the repair had
      // started.
      return await options.repairEditorPaths(owner);
    } finally {
      repairingEditorPaths = false;
    }
  }

  return {
    resolveProjectLocation(owner, token) {
      const choice = projectLocations.get(token);
      // The choice must belong to the given owner, who must also be the one signed in now, and a
      // choice is refused from the exact millisecond it expires. A token can be used again until
      // then, as reading it doesn't remove it.
      if (!choice || choice.owner !== owner || choice.expires <= Date.now() || getOwner() !== owner) {
        throw new Failure('项目保存位置已失效，请重新选择');
      }
      return choice.folder;
    },
    isBusy: () => choosingProjectFolder || repairingEditorPaths,

    register(channels) {
      channels.handle('desktop:project-folder', REFUSAL, async (action: unknown, id: unknown) => {
        const files = library();
        const owner = getOwner();
        // This rejects a signed-out user before any action runs. The same owner value is checked
        // again later, so a switch of accounts during a request is noticed.
        files.assertOwner(owner);
        if (action === 'default') return { folder: files.accountRoot(owner) };
        if (action === 'choose') return chooseProjectFolder(files, owner);
        if (action === 'open') return openProject(files, owner, id);
        throw new Failure('不支持的项目目录操作');
      });
      channels.handle('desktop:local-files', REFUSAL, async (action: unknown) => {
        const files = library();
        const owner = getOwner();
        files.assertOwner(owner);
        if (action === 'info') return files.info();
        if (action === 'repair-editor-paths') return repair(owner);
        if (action === 'open') return openAccount(files, owner);
        if (action === 'choose') return moveLibrary(files, owner);
        throw new Failure('不支持的操作');
      });
    },
  };
}
