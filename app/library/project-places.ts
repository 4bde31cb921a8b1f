/**
 * Finds the folders of projects. Users rename these folders and take them to other disks and computers. The library's records
 * contain the last known place of each folder, and a marker file in the folder says which project it belongs to.
 */
import { access, readdir, stat } from 'node:fs/promises';
import { basename, dirname, join, sep } from 'node:path';
import { readRecord, writeRecord } from '../disk/record-file.ts';
import { Failure } from '../rules/failure.ts';
import { isObject, objectOf } from '../rules/records.ts';
import { withoutLinks } from '../shell/folders.ts';
import { LIST_WAITS_MS, reach } from './reach.ts';

export const MARKER_NAME = '项目.json';

/** The disk's answers during one listing, so that a list of thousands of files asks only once about each folder. */
export type SeenFolders = Map<string, Promise<unknown>>;

export function once<T>(seen: SeenFolders | undefined, question: string, ask: () => Promise<T>): Promise<T> {
  const known = seen?.get(question) as Promise<T> | undefined;
  if (known) return known;
  const answer = ask();
  seen?.set(question, answer);
  return answer;
}

/** Fails if the folder's disk doesn't answer in time. */
export const folderExists = (folder: string, seen?: SeenFolders): Promise<boolean> =>
  once(seen, `reach ${folder}`, () => reach(folder, seen && LIST_WAITS_MS));

interface Marked {
  folder: string;
  /** The content of the folder's marker file. Undefined if there is no such file, null if it can't be read. */
  marker: unknown;
}

const readMarker = async (folder: string): Promise<Marked> => {
  const marker = await readRecord<unknown>(join(folder, MARKER_NAME), undefined).catch(() => null);
  return { folder, marker };
};

async function foldersIn(parent: string): Promise<Marked[]> {
  const entries = await readdir(parent, { withFileTypes: true }).catch(() => []);
  return Promise.all(entries.filter(entry => entry.isDirectory()).map(entry => readMarker(join(parent, entry.name))));
}

/** Tells the project's folder from its copies: they have the same marker, but the user made them later. */
async function oldestOf(folders: readonly Marked[]): Promise<string> {
  const statOf = (path: string) => stat(path, { bigint: true });
  const ageOf = async ({ folder }: Marked) => {
    // The folder of the videos keeps its age if the user moves everything into a new project folder.
    const entry = await statOf(join(folder, '视频')).catch(() => statOf(folder).catch(() => undefined));
    return { folder, born: entry?.birthtimeNs ?? 2n ** 64n, number: entry?.ino ?? 0n };
  };
  const found = await Promise.all(folders.map(ageOf));
  // macOS gives a copy the date of the original, but a higher number.
  return found.sort((a, b) => Number(a.born - b.born || a.number - b.number))[0]!.folder;
}

/**
 * Finds a project's folder by its marker file. Looks for the marker in the recorded folder, in `last` (where the project was
 * found before), and in the folders beside the recorded one. If several of these have it, the oldest one with works of the project
 * is used. If none has it, the recorded folder is used.
 *
 * If that folder has another project's marker by now, this fails with ENOENT. Without this check, deleting a video could delete
 * the other project's video of the same number. But the user may have copied one project's files into another's folder, with the
 * marker. To notice that, `userOf` returns the project whose works are in a folder.
 */
export async function findProjectFolder(
  owner: string,
  id: string,
  recorded: string,
  last: string | undefined,
  userOf: (folder: string) => Promise<string | undefined>,
  seen?: SeenFolders,
): Promise<string> {
  const parent = dirname(recorded);
  if (!(await folderExists(parent, seen))) return recorded;
  const hasItsMarker = ({ marker }: Marked) => objectOf(marker)['id'] === id && objectOf(marker)['owner'] === owner;
  const there = await readMarker(recorded);
  if (there.marker === null || hasItsMarker(there)) return recorded;
  if (last && last !== recorded && hasItsMarker(await readMarker(last))) return last;

  const beside = await once(seen, `beside ${parent}`, () => foldersIn(parent));
  const found = beside.filter(hasItsMarker);
  const { id: markedId = id, root: markedRoot } = objectOf(there.marker);
  const isOthers = markedId !== id;
  // On some disks "Film" and "film" are the same folder. So the recorded folder only counts if its name is in the list.
  const isListed = beside.some(({ folder }) => folder === recorded);
  if (isListed && isOthers) {
    // Another project's marker was only copied here if that project has a folder of its own.
    const others = beside.filter(({ folder, marker }) => folder !== recorded && objectOf(marker)['id'] === markedId);
    if (others.length && (await userOf(recorded)) === id) return recorded;
    const itsName = String(markedRoot).split(/[\\/]/).at(-1);
    if (!found.length && others.some(({ folder }) => basename(folder) === itsName)) return recorded;
  }
  if (found.length > 1) {
    if (isListed && !isOthers) return recorded;
    const users = await Promise.all(found.map(({ folder }) => userOf(folder)));
    const usedBy = (user?: string) => found.filter((_one, index) => users[index] === user);
    return oldestOf([usedBy(id), usedBy(), found].find(folders => folders.length)!);
  }
  if (found[0]) return found[0].folder;
  if (!isOthers) return recorded;
  throw new Failure('项目文件夹已移动或删除', { status: 404, code: 'ENOENT' });
}

export const isThere = (path: string): Promise<boolean> =>
  access(path).then(
    () => true,
    () => false,
  );

/**
 * Records the new places of projects that moved together with the library, for example when its disk got another drive letter.
 * Projects that are still in their old place keep it. On a new computer `from` is unknown.
 */
export async function updateProjectPaths(from: string | undefined, to: string, library = to): Promise<void> {
  const [before, after] = [from ?? to, to].map(path => path.split(sep)) as [string[], string[]];
  while (before.length && before.at(-1) === after.at(-1)) {
    before.pop();
    after.pop();
  }
  const [old, now] = [before, after].map(steps => steps.join(sep) + sep) as [string, string];
  const placeOf = async (path: unknown, account: string): Promise<string | undefined> => {
    if (typeof path !== 'string') return undefined;
    const [parent, name = ''] = path.split(/[\\/]/).slice(-2);
    const wasInLibrary = parent === account && (!from || dirname(path) === join(from, account));
    // The project's folder may have been renamed, too. `findProjectFolder` then finds it beside this place.
    const moved = wasInLibrary ? join(to, account, name) : path.startsWith(old) ? now + path.slice(old.length) : path;
    if (moved === path || !(wasInLibrary || (await isThere(moved)))) return undefined;
    // Ask about the old place last: if its disk is disconnected, the answer may take minutes. `folderExists` waits only some
    // seconds, and once for all projects of a library. A path through a link doesn't count, since the library refuses links.
    const answers = await folderExists(wasInLibrary ? dirname(dirname(path)) : dirname(path)).catch(() => false);
    return answers && (await isThere(path)) && withoutLinks(path) === path ? undefined : moved;
  };
  for (const account of await readdir(library)) {
    for (const [name, field] of [
      ['素材索引.json', 'root'],
      ['项目与草稿.json', 'localFolder'],
    ] as const) {
      const file = join(library, account, name);
      // A damaged record is skipped. It stays on the disk so that the user can repair it.
      const record = await readRecord<unknown>(file, null).catch(() => null);
      const projects = Object.values(objectOf(objectOf(record)['projects'])).filter(isObject);
      // Several disks may not answer, so ask about all projects at the same time.
      const places = await Promise.all(projects.map(project => placeOf(project[field], account)));
      for (const [index, place] of places.entries()) if (place) projects[index]![field] = place;
      if (places.some(Boolean)) await writeRecord(file, record);
    }
  }
}
