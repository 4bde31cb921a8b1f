/**
 * Finds the folder of the library, and asks the user if it is missing. That happens before the browser starts, because its first
 * page wouldn't wait for the answer. The start waits for this module, so it imports little other code.
 */
import { mkdir, readdir } from 'node:fs/promises';
import { basename, dirname, join, sep } from 'node:path';
import { readRecord, writeRecord } from '../disk/record-file.ts';
import { Failure, messageOf } from '../rules/failure.ts';
import { objectOf } from '../rules/records.ts';
import { withoutLinks } from '../shell/folders.ts';
import type { MessageBox, NativeDialogs } from '../shell/types.ts';
import { folderExists, isThere, updateProjectPaths } from './project-places.ts';

export interface LibraryPlaces {
  /** The folder of the default library. It is created if this computer has no library yet. */
  root: string;
  /** The user's desktop, which has the default library in it. */
  desktop?: string;
  /** Where older versions put the library. */
  legacyRoot?: string;
  configFile: string;
}

interface Settings {
  /** The library that the user chose, or that an older version made. */
  root?: string;
  /** The last known place of the default library. If it is neither there nor on the desktop, the user is asked for it. */
  defaultRoot?: string;
  /** Temporary libraries: each was made for one run while the real one was out of reach. */
  interim: string[];
  /** Old copies that stayed behind when the library was moved. */
  copies: string[];
}

const TITLE = '找不到素材库';

/** The library can't be opened. Usually its disk isn't connected, or someone has moved the library. */
class MissingLibrary extends Failure {
  constructor(
    readonly root: string,
    cause?: unknown,
    /** Whether the user may create a new default library. */
    readonly isDefault = false,
  ) {
    super(`${TITLE}：${root}`, { cause });
  }
}

async function readSettings(configFile: string): Promise<Settings> {
  const { root, defaultRoot, interim, copies } = objectOf(await readRecord<unknown>(configFile, {}));
  const text = (value: unknown) => (typeof value === 'string' && value) || undefined;
  const texts = (list: unknown) => (Array.isArray(list) ? list : []).filter(one => typeof one === 'string');
  return { root: text(root), defaultRoot: text(defaultRoot), interim: texts(interim), copies: texts(copies) };
}

const writeSettings = (configFile: string, { root, defaultRoot, interim, copies }: Settings): Promise<void> =>
  writeRecord(configFile, { root, defaultRoot, ...(interim.length && { interim }), ...(copies.length && { copies }) });

/** Whether two paths are the same folder. On most disks, upper and lower case make no difference. */
const isSame = (one: string, other?: string): boolean => one.toLowerCase() === other?.toLowerCase();

const ACCOUNT_FOLDER = /-[0-9a-f]{20}$/;

/** Whether accounts have their folders here. */
const isLibrary = async (folder: string): Promise<boolean> =>
  (await readdir(folder).catch(() => [])).some(name => ACCOUNT_FOLDER.test(name));

/** Asks about one folder after the other, because the last one may be on a disk that doesn't answer. */
async function firstLibrary(folders: readonly string[]): Promise<string | undefined> {
  for (const folder of folders) if (await isLibrary(folder)) return folder;
  return undefined;
}

/**
 * Records that the library is now at `root`. After a move, `copied` is its old folder. If the old library was only temporary, so
 * is the new one.
 */
export async function recordRoot(configFile: string, root: string, copied?: string): Promise<void> {
  const settings = await readSettings(configFile);
  const others = (list: string[]) => list.filter(one => one !== root && one !== copied);
  const [interim, copies] = [others(settings.interim), others(settings.copies)];
  if (copied) copies.push(copied);
  const isInterim = copied !== undefined && settings.interim.includes(copied);
  const defaultRoot = copied ? undefined : settings.defaultRoot;
  const next = isInterim ? { ...settings, interim: [...interim, root] } : { root, defaultRoot, interim };
  await writeSettings(configFile, { ...next, copies });
}

/**
 * Returns whether accounts have folders in the default library, and notes its place if they do. The settings have it as
 * `defaultRoot`, not as `root`, because the system may move the desktop with the library in it.
 */
export async function noteDefault(configFile: string, root: string): Promise<boolean> {
  if (!(await isLibrary(root))) return false;
  const settings = await readSettings(configFile);
  const isOther = settings.root || settings.interim.includes(root);
  if (!isOther && settings.defaultRoot !== root) await writeSettings(configFile, { ...settings, defaultRoot: root });
  return true;
}

/**
 * Opens the default library, which is now in the folder `found`. The paths of its projects were recorded when it was in `noted`.
 * If nothing was noted, they may come from another computer.
 */
async function openDefault(found: string, noted: string | undefined, { root, configFile }: LibraryPlaces): Promise<string> {
  const place = withoutLinks(found);
  // Without this, new works would be saved in the projects' old places.
  if (place !== noted)
    await updateProjectPaths(noted, place).catch(error => {
      throw new MissingLibrary(noted ?? found, error, true);
    });
  // The user has moved the library, perhaps to a larger disk, and left a link to it.
  if (place !== found) await recordRoot(configFile, place).catch(() => {});
  else if (place === root) await noteDefault(configFile, root).catch(() => {});
  return place;
}

/**
 * Opens the recorded `root` or, if none is recorded, the default library. Throws if a library was recorded or noted here but is
 * missing now. If there has never been one, opens the library of an older version, or creates a new folder on the desktop.
 */
export async function openRoot(places: LibraryPlaces): Promise<string> {
  const { root, legacyRoot, configFile } = places;
  const { root: recorded, defaultRoot, interim } = await readSettings(configFile);
  if (recorded) {
    const folder = withoutLinks(recorded);
    const content = await readdir(folder).catch(error => {
      throw new MissingLibrary(recorded, error);
    });
    // A library is never empty once someone has signed in. An empty folder here is the mount point of a disk that isn't
    // connected. The library of an older version is an exception: it may have been recorded before anybody signed in.
    if (!content.length && recorded !== legacyRoot) throw new MissingLibrary(recorded);
    if (folder !== recorded) await recordRoot(configFile, folder).catch(() => {});
    for (const one of [root, legacyRoot]) if (one) await updateMovedCopies(folder, dirname(one), configFile).catch(() => {});
    return folder;
  }
  // A run with a simulated cloud uses these settings too, but its default library has another name. Ignore what it noted.
  const isNoted = defaultRoot !== undefined && basename(defaultRoot) === basename(root);
  const noted = isNoted ? defaultRoot : root;
  // If the system has moved the desktop, a temporary library may be in the default place. Ignore it.
  const found = await firstLibrary([root, noted].filter(place => !interim.includes(place)));
  if (found) return openDefault(found, isNoted ? noted : undefined, places);
  if (isNoted) throw new MissingLibrary(noted, undefined, true);
  if (legacyRoot && !(await isThere(root)) && (await isThere(legacyRoot))) {
    await writeRecord(configFile, { root: legacyRoot });
    return legacyRoot;
  }
  await mkdir(root, { recursive: true }).catch(error => {
    throw new MissingLibrary(root, error);
  });
  return root;
}

/** The temporary libraries that still exist, without the open one: some of what was ordered there may not be saved yet. */
export async function interimRoots(configFile: string, open: string): Promise<string[]> {
  const { interim } = await readSettings(configFile);
  const there = await Promise.all(interim.map(isThere));
  return interim.filter((root, index) => there[index] && root !== open);
}

/**
 * When a library is moved, its older projects keep using the old folder. The system may have moved that folder since, together
 * with the desktop or the documents folder. This function looks for the old folder in `place`, where the desktop or the documents
 * folder is now, and updates the projects' paths.
 */
async function updateMovedCopies(library: string, place: string, configFile: string): Promise<void> {
  const settings = await readSettings(configFile);
  const { copies } = settings;
  for (const [index, copy] of copies.entries()) {
    const moved = join(place, basename(copy));
    // Ask about the old place last: if its disk is disconnected, the answer may take long, and the window waits for it.
    if (copies.includes(moved) || !(await isLibrary(moved)) || (await folderExists(copy).catch(() => false))) continue;
    await updateProjectPaths(copy, moved, library);
    copies[index] = moved;
    await writeSettings(configFile, settings);
  }
}

/**
 * Opens the library in the folder that the user chose, or creates one there. The new library is temporary, unless the user
 * creates a missing default library again on the desktop.
 */
async function openChosenFolder(
  chosen: string,
  { root: missing, isDefault }: MissingLibrary,
  places: LibraryPlaces,
  dialogs: NativeDialogs,
): Promise<string> {
  const { configFile, root, legacyRoot, desktop } = places;
  const settings = await readSettings(configFile);
  const begin = async (folder: string): Promise<string> => {
    await mkdir(folder, { recursive: true });
    await writeSettings(configFile, { ...settings, interim: [...new Set([...settings.interim, folder])] });
    return folder;
  };
  const folder = withoutLinks(chosen);
  // The user may have chosen the folder of an account, which is inside the library.
  const place = ACCOUNT_FOLDER.test(folder) ? dirname(folder) : folder;
  const steps = missing.split(sep);
  // The disk may have a new drive letter. Accept the disk itself, the library, or any folder between them.
  const ways = steps.map((_step, index) => join(place, ...steps.slice(index))).reverse();
  const found = await firstLibrary([place, ...ways]);
  if (!found) {
    const inner = basename(place) === basename(missing) ? place : join(place, basename(missing));
    if (isDefault && (isSame(place, desktop) || isSame(inner, root))) {
      await mkdir(root, { recursive: true });
      await writeSettings(configFile, { ...settings, defaultRoot: undefined });
      return root;
    }
    // The missing library's disk may belong in this place. Once connected, it would hide everything that was made here.
    if (isSame(inner, withoutLinks(missing))) throw new Failure('原来的素材库应在这里');
    return begin(inner);
  }
  const isInterim = settings.interim.includes(found);
  // An old copy lacks everything that was made after the move. If it were used for one run, its old records would be written into
  // the projects' folders. If `defaultRoot` is set, the program has never moved the default library, so `root` isn't an old copy.
  const isCopy = [...settings.copies, legacyRoot, !settings.defaultRoot && root].includes(found);
  if (isInterim || isCopy) {
    const answer = await dialogs.message({
      type: 'question',
      title: TITLE,
      message: '以后都使用这个素材库吗？',
      detail: isInterim
        ? `${found}\n\n它是之前临时新建的。只用这一次的话，下次启动仍会先找原来的素材库。`
        : `${found}\n\n它是以前移动素材库时留下的，没有之后的作品。临时新建一个的话，下次启动仍会先找原来的素材库。`,
      buttons: ['以后都使用', isInterim ? '只用这一次' : '临时新建一个'],
      defaultId: 1,
    });
    if (answer !== 0) return isInterim ? found : begin(`${found} (临时)`);
  }
  await updateProjectPaths(missing, found);
  await recordRoot(configFile, found);
  return openRoot(places);
}

/** Returns the folder to use in this run, or null if the user quits because the library is missing. */
export async function findLibrary(places: LibraryPlaces, dialogs: NativeDialogs): Promise<string | null> {
  for (;;) {
    const missing = await openRoot(places).catch(error => {
      if (error instanceof MissingLibrary) return error;
      throw error;
    });
    if (typeof missing === 'string') return missing;
    const box: MessageBox = {
      type: 'warning',
      title: TITLE,
      message: `找不到素材库的文件夹：\n${missing.root}`,
      detail: missing.isDefault
        ? '如果它改了名称或移到了别处，请选择它现在的位置；如果它所在的磁盘没有连接，请连接后再试。\n\n' +
          '选择桌面会在那里新建一个素材库，以后都使用它。选择其他没有素材库的位置时，只临时新建一个，下次启动仍会先找原来的。原来的文件都不会改动。'
        : '如果它在移动硬盘或网络磁盘上，请连接后再试。\n\n' +
          '也可以选择其他位置：那里已有素材库时直接打开；没有时临时新建一个，下次启动仍会先找原来的。原来的文件都不会改动。',
      buttons: ['再试一次', '选择其他位置', '退出'],
    };
    const answer = await dialogs.message(box).catch(error => {
      throw new Failure(`${missing.message}\n${messageOf(error)}`);
    });
    if (answer === 0) continue;
    if (answer !== 1) return null;
    const chosen = await dialogs.chooseFolder({ title: '选择素材库的位置' });
    if (!chosen) continue;
    try {
      return await openChosenFolder(chosen, missing, places, dialogs);
    } catch {
      const detail = '请检查磁盘空间和文件夹权限，或选择其他位置。';
      await dialogs.message({ type: 'error', title: TITLE, message: `这里不能保存素材库：\n${chosen}`, detail });
    }
  }
}
