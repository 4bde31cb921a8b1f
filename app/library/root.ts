/**
 * Where the library lies. It is looked for before the browser starts, whose first page wouldn't wait for an answer, so this brings
 * little code along.
 */
import { access, mkdir, readdir } from 'node:fs/promises';
import { basename, join, sep } from 'node:path';
import { readRecord, writeRecord } from '../disk/record-file.ts';
import { Failure, messageOf } from '../rules/failure.ts';
import { isObject, objectOf } from '../rules/records.ts';
import { withoutLinks } from '../shell/folders.ts';
import type { MessageBox, NativeDialogs } from '../shell/types.ts';

export interface LibraryPlaces {
  /** For a computer that has no library yet. */
  root: string;
  /** Where older versions put it. */
  legacyRoot?: string;
  configFile: string;
}

interface Settings {
  root?: string;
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
  ) {
    super(`${TITLE}：${root}`, { cause });
  }
}

async function readSettings(configFile: string): Promise<Settings> {
  const { root, interim, copies } = objectOf(await readRecord<unknown>(configFile, {}));
  const texts = (list: unknown) => (Array.isArray(list) ? list : []).filter(one => typeof one === 'string');
  return { ...(typeof root === 'string' && root && { root }), interim: texts(interim), copies: texts(copies) };
}

const writeSettings = (configFile: string, { root, interim, copies }: Settings): Promise<void> =>
  writeRecord(configFile, { root, ...(interim.length && { interim }), ...(copies.length && { copies }) });

const isThere = (path: string): Promise<boolean> =>
  access(path).then(
    () => true,
    () => false,
  );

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
  await writeSettings(configFile, isInterim ? { ...settings, interim: [...interim, root], copies } : { root, interim, copies });
}

/** The recorded root, else an older library that already stands, else the folder on the desktop, which alone may be made. */
export async function openRoot({ root, legacyRoot, configFile }: LibraryPlaces): Promise<string> {
  const { root: recorded } = await readSettings(configFile);
  if (recorded) {
    const folder = withoutLinks(recorded);
    const content = await readdir(folder).catch(error => {
      throw new MissingLibrary(recorded, error);
    });
    // Every account leaves something in its library: this is the place of a disk without the disk. Only the older library was
    // recorded without anybody's choice, perhaps before the first sign-in.
    if (!content.length && recorded !== legacyRoot) throw new MissingLibrary(recorded);
    if (folder !== recorded) await recordRoot(configFile, folder).catch(() => {});
    return folder;
  }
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

/** Whether accounts have their folders here. */
const isLibrary = async (folder: string): Promise<boolean> =>
  (await readdir(folder).catch(() => [])).some(name => /-[0-9a-f]{20}$/.test(name));

/**
 * Projects remember where they lie. Those that came along with the library, say on a disk that has got another letter, are told
 * their new place; those that stand where they were stay there.
 */
async function bringProjects(from: string, to: string): Promise<void> {
  const [before, after] = [from, to].map(path => path.split(sep)) as [string[], string[]];
  while (before.length && before.at(-1) === after.at(-1)) {
    before.pop();
    after.pop();
  }
  const [old, now] = [before, after].map(steps => steps.join(sep) + sep) as [string, string];
  const placeOf = async (path: unknown): Promise<string | undefined> => {
    if (typeof path !== 'string' || !path.startsWith(old) || (await isThere(path))) return undefined;
    const moved = now + path.slice(old.length);
    return (await isThere(moved)) ? moved : undefined;
  };
  for (const account of await readdir(to)) {
    for (const [name, field] of [
      ['素材索引.json', 'root'],
      ['项目与草稿.json', 'localFolder'],
    ] as const) {
      const file = join(to, account, name);
      // A damaged record stays as it is, for its owner to repair.
      const record = await readRecord<unknown>(file, null).catch(() => null);
      let changed = false;
      for (const project of Object.values(objectOf(objectOf(record)['projects']))) {
        const place = isObject(project) ? await placeOf(project[field]) : undefined;
        if (!place) continue;
        Object.assign(project as object, { [field]: place });
        changed = true;
      }
      if (changed) await writeRecord(file, record);
    }
  }
}

/** Opens the library that lies at the chosen place, for good; or begins one there that only this run uses. */
async function openAt(chosen: string, missing: string, places: LibraryPlaces, dialogs: NativeDialogs): Promise<string> {
  const { configFile, root, legacyRoot } = places;
  const settings = await readSettings(configFile);
  const begin = async (folder: string): Promise<string> => {
    await mkdir(folder, { recursive: true });
    await writeSettings(configFile, { ...settings, interim: [...new Set([...settings.interim, folder])] });
    return folder;
  };
  const place = withoutLinks(chosen);
  const steps = missing.split(sep);
  // Who knows his disk by a new name chooses the disk, or any folder on the way to the library, or the library itself.
  const ways = steps.map((_step, index) => join(place, ...steps.slice(index))).reverse();
  const candidates = [place, ...ways];
  const stands = await Promise.all(candidates.map(isLibrary));
  const found = candidates.find((_path, index) => stands[index]);
  if (!found) {
    const inner = basename(place) === basename(missing) ? place : join(place, basename(missing));
    // The disk may come back to this very place, and would hide whatever was made there without it.
    if (inner === withoutLinks(missing)) throw new Failure('原来的素材库应在这里');
    return begin(inner);
  }
  const isInterim = settings.interim.includes(found);
  // It lacks all that was made since. A run in it would write old records into folders of projects that the other knows better.
  const isCopy = [...settings.copies, root, legacyRoot].includes(found);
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
  return found;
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
      detail:
        '如果它在移动硬盘或网络磁盘上，请连接后再试。\n\n' +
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
      return await openAt(chosen, missing.root, places, dialogs);
    } catch {
      const detail = '请检查磁盘空间和文件夹权限，或选择其他位置。';
      await dialogs.message({ type: 'error', title: TITLE, message: `这里不能保存素材库：\n${chosen}`, detail });
    }
  }
}
