/**
 * The download folder, and free names for new files. `askEveryTime` is true until the user has chosen a folder: the next download
 * asks for one, and later downloads use it without asking.
 */
import { constants } from 'node:fs';
import { access, open, stat } from 'node:fs/promises';
import { isAbsolute, join } from 'node:path';
import { Failure } from '../../rules/failure.ts';
import { fileName, freeName, splitName } from '../../rules/file-names.ts';
import type { DownloadPreferences } from '../../rules/manual-downloads.ts';
import { objectOf } from '../../rules/records.ts';
import { cut } from '../../rules/text.ts';
import { readIfIntact, writeRecord } from '../../disk/record-file.ts';

interface PreferenceStore {
  readonly current: Readonly<DownloadPreferences>;
  set(next: DownloadPreferences): Promise<void>;
}

export async function openPreferences(file: string, usualFolder: string): Promise<PreferenceStore> {
  const { folder, askEveryTime } = objectOf(await readIfIntact<unknown>(file, null));
  const usable = typeof folder === 'string' && isAbsolute(folder) && typeof askEveryTime === 'boolean';
  let current = usable ? { folder, askEveryTime } : { folder: usualFolder, askEveryTime: true };
  return {
    get current() {
      return current;
    },
    async set(next) {
      await writeRecord(file, next);
      current = next;
    },
  };
}

export async function validateFolder(folder: unknown): Promise<string> {
  const invalid = () => new Failure('请选择有效的下载文件夹');
  if (typeof folder !== 'string' || !isAbsolute(folder)) throw invalid();
  if (!(await stat(folder)).isDirectory()) throw invalid();
  await access(folder, constants.W_OK);
  return folder;
}

/** Turns a name that a server or a page suggests into a valid file name. */
export const safeFilename = (suggested: string): string => fileName(suggested.split(/[\\/]/).at(-1) ?? '', 'download');

const codeOf = (error: unknown) => (error as NodeJS.ErrnoException).code;

/**
 * Creates an empty file with a free name and returns its path. So no existing file is overwritten, and two downloads never get
 * the same name.
 */
export async function reserve(folder: string, suggested: string): Promise<string> {
  await validateFolder(folder);
  const taken = async (name: string): Promise<boolean> => {
    try {
      await (await open(join(folder, name), 'wx')).close();
      return false;
    } catch (error) {
      if (codeOf(error) === 'EEXIST') return true;
      throw error;
    }
  };
  const find = async (name: string) => join(folder, await freeName(name, taken, 'a (1).x'));
  const name = safeFilename(suggested);
  try {
    return await find(name);
  } catch (error) {
    if (error instanceof Failure) throw new Failure('同名文件过多，请更换下载文件夹');
    if (codeOf(error) !== 'ENAMETOOLONG') throw error;
    // Some disks limit the length of a name in bytes, and a Chinese character has three.
    const [stem, extension] = splitName(name);
    return find(cut(stem, 60) + extension);
  }
}
