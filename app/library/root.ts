/**
 * Where the library lies. It is looked for before the browser starts, whose first page wouldn't wait for an answer, so this brings
 * little code along.
 */
import { mkdir, readdir } from 'node:fs/promises';
import { basename, dirname, join, sep } from 'node:path';
import { readRecord, writeRecord } from '../disk/record-file.ts';
import { Failure, messageOf } from '../rules/failure.ts';
import { objectOf } from '../rules/records.ts';
import { withoutLinks } from '../shell/folders.ts';
import type { MessageBox, NativeDialogs } from '../shell/types.ts';
import { bringProjects, isThere } from './project-places.ts';

export interface LibraryPlaces {
  /** The default library, for a computer that has none yet. */
  root: string;
  /** The folder in which the user sees it. */
  desktop?: string;
  /** Where older versions put it. */
  legacyRoot?: string;
  configFile: string;
}

interface Settings {
  /** Chosen by the user, or an older library. */
  root?: string;
  /** Where the default library was when accounts had their folders in it. Whoever renames or moves it is asked for it. */
  defaultRoot?: string;
  /** Libraries that were begun for one run while this one was out of reach. */
  interim: string[];
  /** What moves have left behind. */
  copies: string[];
}

const TITLE = '找不到素材库';

/** Its disk is away, or somebody has moved it. */
class MissingLibrary extends Failure {
  constructor(
    readonly root: string,
    cause?: unknown,
    /** It was the default one, which may be begun anew. */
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

/** Whether two paths name one folder; on most disks letters of both cases are one. */
const isSame = (one: string, other?: string): boolean => one.toLowerCase() === other?.toLowerCase();

const ACCOUNT_FOLDER = /-[0-9a-f]{20}$/;

/** Whether accounts have their folders here. */
const isLibrary = async (folder: string): Promise<boolean> =>
  (await readdir(folder).catch(() => [])).some(name => ACCOUNT_FOLDER.test(name));

/** The first of these folders in which accounts have theirs. */
async function firstLibrary(folders: readonly string[]): Promise<string | undefined> {
  const stands = await Promise.all(folders.map(isLibrary));
  return folders.find((_folder, index) => stands[index]);
}

/**
 * From now on the library lies at `root`. What was still owed to the one that was `copied` there has come along; if that one only
 * stood in for a run, so does its copy.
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
 * Notes where the default library is, once accounts have their folders in it, and tells whether they have. Not as `root`: the system
 * may move the desktop, and the library with it.
 */
export async function noteDefault(configFile: string, root: string): Promise<boolean> {
  if (!(await isLibrary(root))) return false;
  const settings = await readSettings(configFile);
  const isOther = settings.root || settings.interim.includes(root);
  if (!isOther && settings.defaultRoot !== root) await writeSettings(configFile, { ...settings, defaultRoot: root });
  return true;
}

/**
 * Opens the default library where it has been found. Its projects think that it lies where it was noted, or on another computer if
 * this one has no note.
 */
async function openDefault(found: string, noted: string | undefined, { root, configFile }: LibraryPlaces): Promise<string> {
  const place = withoutLinks(found);
  // Works that are saved next would go to the projects' old places.
  if (place !== noted)
    await bringProjects(noted, place).catch(error => {
      throw new MissingLibrary(noted ?? found, error, true);
    });
  // Somebody has taken it to a larger disk and left a link.
  if (place !== found) await recordRoot(configFile, place).catch(() => {});
  else if (place === root) await noteDefault(configFile, root).catch(() => {});
  return place;
}

/**
 * The recorded root, else the default library that was noted, else an older one that already stands, else the folder on the desktop,
 * which alone may be made.
 */
export async function openRoot(places: LibraryPlaces): Promise<string> {
  const { root, legacyRoot, configFile } = places;
  const { root: recorded, defaultRoot, interim } = await readSettings(configFile);
  if (recorded) {
    const folder = withoutLinks(recorded);
    const content = await readdir(folder).catch(error => {
      throw new MissingLibrary(recorded, error);
    });
    // Every account leaves something in its library: this is the place of a disk without the disk. Only the older library was
    // recorded without anybody's choice, perhaps before the first sign-in.
    if (!content.length && recorded !== legacyRoot) throw new MissingLibrary(recorded);
    if (folder !== recorded) await recordRoot(configFile, folder).catch(() => {});
    for (const one of [root, legacyRoot]) if (one) await followCopies(folder, dirname(one), configFile).catch(() => {});
    return folder;
  }
  // Builds that share their settings have default libraries of different names.
  const isNoted = defaultRoot !== undefined && basename(defaultRoot) === basename(root);
  const noted = isNoted ? defaultRoot : root;
  // The system may have moved the desktop to where one was begun for a run.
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

/** Libraries that were begun for one run and still stand: what was ordered there may not have come home yet. */
export async function interimRoots(configFile: string, open: string): Promise<string[]> {
  const { interim } = await readSettings(configFile);
  const there = await Promise.all(interim.map(isThere));
  return interim.filter((root, index) => there[index] && root !== open);
}

/**
 * Older projects still use the folder that a move of the library has left behind. The system may have moved that since, with the
 * desktop or the documents, which lie at `place` now.
 */
async function followCopies(library: string, place: string, configFile: string): Promise<void> {
  const settings = await readSettings(configFile);
  const { copies } = settings;
  for (const [index, copy] of copies.entries()) {
    const moved = join(place, basename(copy));
    // The old place is asked last: its disk may be slow to say that it is away, and the window waits.
    if (copies.includes(moved) || !(await isLibrary(moved)) || (await isThere(copy))) continue;
    await bringProjects(copy, moved, library);
    copies[index] = moved;
    await writeSettings(configFile, settings);
  }
}

/** Opens the library that lies at the chosen place, for good; or begins one there that only this run uses. */
async function openAt(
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
  // Who looks into the library finds only his own folder there, and may choose that.
  const place = ACCOUNT_FOLDER.test(folder) ? dirname(folder) : folder;
  const steps = missing.split(sep);
  // Who knows his disk by a new name chooses the disk, or any folder on the way to the library, or the library itself.
  const ways = steps.map((_step, index) => join(place, ...steps.slice(index))).reverse();
  const found = await firstLibrary([place, ...ways]);
  if (!found) {
    const inner = basename(place) === basename(missing) ? place : join(place, basename(missing));
    if (isDefault && (isSame(place, desktop) || isSame(inner, root))) {
      await mkdir(root, { recursive: true });
      await writeSettings(configFile, { ...settings, defaultRoot: undefined });
      return root;
    }
    // The disk may come back to this very place, and would hide whatever was made there without it.
    if (isSame(inner, withoutLinks(missing))) throw new Failure('原来的素材库应在这里');
    return begin(inner);
  }
  const isInterim = settings.interim.includes(found);
  // It lacks all that was made since. A run in it would write old records into folders of projects that the other knows better.
  // The default one is none when it had been renamed, and has got its name back.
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
  await bringProjects(missing, found);
  await recordRoot(configFile, found);
  return openRoot(places);
}

/** Gives the root of this run, or null when the user would rather end the program than go on without the library. */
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
      return await openAt(chosen, missing, places, dialogs);
    } catch {
      const detail = '请检查磁盘空间和文件夹权限，或选择其他位置。';
      await dialogs.message({ type: 'error', title: TITLE, message: `这里不能保存素材库：\n${chosen}`, detail });
    }
  }
}
