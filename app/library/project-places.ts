/**
 * Where projects lie. A project's folder is its user's: they rename it, and take it along to another disk or computer. The records
 * name the place where it was last, and the marker in it says whose it is.
 */
import { access, readdir } from 'node:fs/promises';
import { dirname, join, sep } from 'node:path';
import { readRecord, writeRecord } from '../disk/record-file.ts';
import { Failure } from '../rules/failure.ts';
import { isObject, objectOf } from '../rules/records.ts';
import { withoutLinks } from '../shell/folders.ts';
import { LIST_WAITS_MS, reach } from './reach.ts';

export const MARKER_NAME = '项目.json';

/** What one listing has asked the disk, so that thousands of works ask once for each folder. */
export type SeenFolders = Map<string, Promise<unknown>>;

export function once<T>(seen: SeenFolders | undefined, question: string, ask: () => Promise<T>): Promise<T> {
  const known = seen?.get(question) as Promise<T> | undefined;
  if (known) return known;
  const answer = ask();
  seen?.set(question, answer);
  return answer;
}

/** Whether the folder is there. It fails when its disk doesn't answer in time. */
export const isReached = (folder: string, seen?: SeenFolders): Promise<boolean> =>
  once(seen, `reach ${folder}`, () => reach(folder, seen && LIST_WAITS_MS));

interface Marked {
  folder: string;
  /** Undefined when there is none, null when it can't be read. */
  marker: unknown;
}

const look = async (folder: string): Promise<Marked> => {
  const marker = await readRecord<unknown>(join(folder, MARKER_NAME), undefined).catch(() => null);
  return { folder, marker };
};

async function foldersIn(parent: string): Promise<Marked[]> {
  const entries = await readdir(parent, { withFileTypes: true }).catch(() => []);
  return Promise.all(entries.filter(entry => entry.isDirectory()).map(entry => look(join(parent, entry.name))));
}

/**
 * The recorded folder, or the one beside it that has the project's marker while the recorded one hasn't. Where two have it, one is a
 * copy, and nobody can say which. `last` is where the project was found before: until its new name is recorded, that saves looking
 * into every folder. It fails with ENOENT when the folder has gone and another project has got its name: numbered videos of both
 * have the same names, and whoever deletes one must not hit the other.
 */
export async function findProjectFolder(
  owner: string,
  id: string,
  recorded: string,
  last: string | undefined,
  seen?: SeenFolders,
): Promise<string> {
  const parent = dirname(recorded);
  if (!(await isReached(parent, seen))) return recorded;
  const isIts = ({ marker }: Marked) => objectOf(marker)['id'] === id && objectOf(marker)['owner'] === owner;
  const there = await look(recorded);
  if (there.marker === null || isIts(there)) return recorded;
  if (last && last !== recorded && isIts(await look(last))) return last;
  const found = (await once(seen, `beside ${parent}`, () => foldersIn(parent))).filter(isIts);
  if (found.length === 1) return found[0]!.folder;
  const { id: itsId = id } = objectOf(there.marker);
  if (itsId !== id) throw new Failure('项目文件夹已移动或删除', { status: 404, code: 'ENOENT' });
  return recorded;
}

export const isThere = (path: string): Promise<boolean> =>
  access(path).then(
    () => true,
    () => false,
  );

/**
 * Notes the new places of projects that came along with the library, say on a disk that has got another letter. Those that stand
 * where they were stay there. `from` is unknown on a new computer.
 */
export async function bringProjects(from: string | undefined, to: string, library = to): Promise<void> {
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
    // One in the library may have been renamed as well, and is found from its place there.
    const moved = wasInLibrary ? join(to, account, name) : path.startsWith(old) ? now + path.slice(old.length) : path;
    if (moved === path || !(wasInLibrary || (await isThere(moved)))) return undefined;
    // The old place is asked last: its disk may be slow to say that it is away. The library takes no link on the way to its files.
    return (await isThere(path)) && withoutLinks(path) === path ? undefined : moved;
  };
  for (const account of await readdir(library)) {
    for (const [name, field] of [
      ['素材索引.json', 'root'],
      ['项目与草稿.json', 'localFolder'],
    ] as const) {
      const file = join(library, account, name);
      // A damaged record stays as it is, for its owner to repair.
      const record = await readRecord<unknown>(file, null).catch(() => null);
      let changed = false;
      for (const project of Object.values(objectOf(objectOf(record)['projects']))) {
        const place = isObject(project) ? await placeOf(project[field], account) : undefined;
        if (!place) continue;
        Object.assign(project as object, { [field]: place });
        changed = true;
      }
      if (changed) await writeRecord(file, record);
    }
  }
}
