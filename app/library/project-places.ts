/**
 * Finds the folders of projects. Users rename these folders and take them to other disks and computers. The library's records
 * contain the last known place of each folder, and a marker file in the folder says which project it belongs to.
 */
import { access, readdir, stat } from 'node:fs/promises';
import { dirname, join, sep } from 'node:path';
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

/**
 * Identifies a project's folder on its disk. The folder keeps this id if the user renames it, and a copy gets another one. It is the
 * id of the folder of the videos, because users also move everything into a new folder. The number alone isn't enough, because the
 * disk may use it again. So there is no id on disks that don't record when a folder was made.
 */
export async function folderIdOf(folder: string): Promise<string | undefined> {
  const entry = await stat(join(folder, '视频'), { bigint: true }).catch(() => undefined);
  return entry?.birthtimeNs ? `${entry.ino}-${entry.birthtimeNs}` : undefined;
}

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

/** A project's newest work in a folder, and its position among all works. */
export interface NewestWork {
  file: string;
  position: number;
}

/** What the catalog knows about a folder. */
export interface KnownFolders {
  /** The id of the project that was last written into this folder, even if the user has renamed the folder since. */
  lastUser(folder: string): Promise<string | undefined>;
  /** The ids of the projects that have recorded this folder. */
  users(folder: string): Promise<string[]>;
  newestWork(id: string, folder: string): Promise<NewestWork | undefined>;
}

const idIn = ({ marker }: Marked): unknown => objectOf(marker)['id'];

/**
 * Returns the id of the project that a folder belongs to. That is the one whose marker is in it, unless the user has only copied
 * that project's files into the folder of another project. Then the marker's project has a second folder, and the other project was
 * last written into this one. On another computer that isn't known. There, the other project must have recorded this folder and
 * still have works in it.
 */
async function projectOf(there: Marked, beside: readonly Marked[], known: KnownFolders): Promise<unknown> {
  const others = beside.filter(one => one.folder !== there.folder && idIn(one) === idIn(there));
  if (!others.length) return idIn(there);
  const lastUser = await known.lastUser(there.folder);
  if (lastUser !== undefined) return lastUser;
  for (const id of await known.users(there.folder)) if (await known.newestWork(id, there.folder)) return id;
  return idIn(there);
}

/** Returns what tells the copies of a project apart. */
async function stateIn(id: string, there: Marked, known: KnownFolders) {
  const { folder } = there;
  const newest = await known.newestWork(id, folder);
  const draftFile = join(folder, '剧本/剧本草稿.json');
  const draft = await readRecord<unknown>(draftFile, null).catch(() => null);
  // Compare the ages of a file that all copies have. The folder may be older than what the user has copied into it, and the program
  // writes the marker again and again.
  const shared = newest?.file ?? (draft ? draftFile : join(folder, MARKER_NAME));
  const file = await stat(shared, { bigint: true }).catch(() => undefined);
  return {
    folder,
    // Without the marker, the user may have moved the project's files out of the folder.
    isLastUsed: idIn(there) === id && (await known.lastUser(folder)) === id,
    newest: newest?.position ?? -1,
    script: Number(objectOf(draft)['revision'] ?? -1),
    born: file?.birthtimeNs ?? 2n ** 64n,
    // macOS gives a copy the date of the original, but a higher number.
    number: file?.ino ?? 0n,
  };
}

type State = Awaited<ReturnType<typeof stateIn>>;

const latestFirst = (a: State, b: State): number =>
  Number(b.isLastUsed) - Number(a.isLastUsed) ||
  b.newest - a.newest ||
  b.script - a.script ||
  Number(a.born - b.born || a.number - b.number);

/**
 * Finds a project's folder by its marker file: in the recorded folder, or else in `last`, where the project was found before, or
 * else in the folders beside the recorded one. If several of those have the marker, because the user has copied the project, this
 * takes the one into which the project was last written. On another computer that isn't known. There, this takes the one with the
 * newest work, or else the latest script, or else the oldest.
 *
 * The recorded folder also counts without a marker. A folder that belongs to another project never counts. Otherwise, deleting a
 * video could delete the other project's video of the same number. If no folder is left, this fails with ENOENT.
 */
export async function findProjectFolder(
  owner: string,
  id: string,
  recorded: string,
  last: string | undefined,
  known: KnownFolders,
  seen?: SeenFolders,
): Promise<string> {
  const parent = dirname(recorded);
  if (!(await folderExists(parent, seen))) return recorded;
  const hasItsMarker = (one: Marked) => idIn(one) === id && objectOf(one.marker)['owner'] === owner;
  const there = await readMarker(recorded);
  if (there.marker === null || hasItsMarker(there)) return recorded;
  if (last && hasItsMarker(await readMarker(last))) return last;

  const beside = await once(seen, `beside ${parent}`, () => foldersIn(parent));
  const isItsOrNobodys = (project: unknown) => project === id || project === undefined;
  const found: Marked[] = [];
  for (const one of beside)
    if ((one.folder === recorded || hasItsMarker(one)) && isItsOrNobodys(await projectOf(one, beside, known))) found.push(one);
  if (found.length > 1) {
    const states = await Promise.all(found.map(one => stateIn(id, one, known)));
    return states.sort(latestFirst)[0]!.folder;
  }
  // On some disks "Film" and "film" are the same folder. So `there` may be another project's although "Film" isn't in the list.
  if (!found[0] && !isItsOrNobodys(idIn(there))) throw new Failure('项目文件夹已移动或删除', { status: 404, code: 'ENOENT' });
  return found[0]?.folder ?? recorded;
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
