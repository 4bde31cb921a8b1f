import { access, constants, cp, lstat, mkdir, rename, rm, stat, unlink, writeFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, dirname, extname, join, relative, resolve } from 'node:path';
import { appleScript, powerShell } from './programs.ts';

/** The top folder of the disk that holds a file: each disk has a trash of its own, so that nothing has to be copied. */
async function diskOf(path: string): Promise<string> {
  let folder = dirname(path);
  const { dev } = await lstat(folder);
  while (folder !== dirname(folder) && (await stat(dirname(folder))).dev === dev) folder = dirname(folder);
  return folder;
}

const stamp = (now: Date) => new Date(now.getTime() - now.getTimezoneOffset() * 60_000).toISOString().slice(0, 19);

/** True if the system has refused to move or delete a file. The file is then unchanged. */
const isRefusal = (error: unknown): boolean =>
  ['EACCES', 'EBUSY', 'EPERM', 'EROFS', 'ETXTBSY'].includes((error as NodeJS.ErrnoException).code ?? '');

/**
 * Moves a file to the trash of Linux desktops: the file itself into `files`, and a record of its old place into `info`. Returns
 * both new paths.
 */
async function moveToTrash(
  trash: string,
  path: string,
  origin: string,
  move: (from: string, to: string) => Promise<void>,
): Promise<string[]> {
  await mkdir(join(trash, 'files'), { recursive: true, mode: 0o700 });
  await mkdir(join(trash, 'info'), { recursive: true, mode: 0o700 });
  const extension = extname(path);
  const stem = basename(path, extension);
  // `encodeURIComponent` fails for half of a surrogate pair. `Buffer` replaces such a half, as Node does when it opens a path.
  const where = Buffer.from(origin).toString().split('/').map(encodeURIComponent).join('/');
  for (let copy = 1; ; copy++) {
    const name = copy === 1 ? basename(path) : `${stem}.${copy}${extension}`;
    const file = join(trash, 'files', name);
    const record = join(trash, 'info', `${name}.trashinfo`);
    try {
      await writeFile(record, `[Trash Info]\nPath=${where}\nDeletionDate=${stamp(new Date())}\n`, { flag: 'wx', mode: 0o600 });
    } catch (error) {
      // The record reserves the name. If the name is taken, try the next one.
      if ((error as NodeJS.ErrnoException).code === 'EEXIST') continue;
      throw error;
    }
    try {
      await move(path, file);
      return [file, record];
    } catch (error) {
      await rm(record, { force: true });
      throw error;
    }
  }
}

async function linuxTrash(path: string): Promise<void> {
  const home = join(process.env['XDG_DATA_HOME'] || join(homedir(), '.local/share'), 'Trash');
  const crossesDisks = (error: unknown) => {
    if ((error as NodeJS.ErrnoException).code !== 'EXDEV') throw error;
  };
  try {
    await moveToTrash(home, path, path, rename);
    return;
  } catch (error) {
    crossesDisks(error);
  }
  const disk = await diskOf(path);
  try {
    await moveToTrash(join(disk, `.Trash-${process.getuid?.()}`), path, relative(disk, path), rename);
  } catch (error) {
    // Moving a file needs the same rights as deleting it.
    if ((error as NodeJS.ErrnoException).syscall === 'rename' && isRefusal(error)) throw error;
    await copyToTrash(home, path);
  }
}

const isThere = (path: string): Promise<boolean> =>
  lstat(path).then(
    () => true,
    () => false,
  );

/** For a file that can't be moved to a trash folder on its own disk. */
async function copyToTrash(home: string, path: string): Promise<void> {
  // Don't copy a file that can't be deleted afterwards, for example from a read-only disk.
  await access(dirname(path), constants.W_OK);
  const copy = await moveToTrash(home, path, path, async (from, to) => {
    try {
      await cp(from, to, { recursive: true, errorOnExist: true, force: false, preserveTimestamps: true });
    } catch (error) {
      // Remove half a copy, for example after the disk was full. A file that was there before stays.
      if ((error as NodeJS.ErrnoException).code !== 'ERR_FS_CP_EEXIST') await rm(to, { recursive: true, force: true });
      throw error;
    }
  });
  const isFolder = (await lstat(path)).isDirectory();
  try {
    // Not `rm` for a file: if the system refuses, `rm` fails with another error.
    await (isFolder ? rm(path, { recursive: true }) : unlink(path));
  } catch (error) {
    // After any other error the original may be gone, and a folder may be deleted in part. The copy is then needed. Look at the
    // original as well: a network disk may have renamed a busy file.
    if (!isFolder && isRefusal(error) && (await isThere(path))) for (const each of copy) await rm(each);
    throw error;
  }
}

/** Rejects if the file doesn't exist or can't be moved to the trash. */
export async function trash(file: string): Promise<void> {
  const path = resolve(file);
  await lstat(path);
  if (process.platform === 'linux') return linuxTrash(path);
  const { code } =
    process.platform === 'darwin'
      ? await appleScript(
          `ObjC.import('Foundation'); const url = $.NSURL.fileURLWithPath(data.path);
           if (!$.NSFileManager.defaultManager.trashItemAtURLResultingItemURLError(url, null, null)) throw new Error('refused');`,
          { path },
        )
      : await powerShell(
          `Add-Type -AssemblyName Microsoft.VisualBasic; $fs = [Microsoft.VisualBasic.FileIO.FileSystem];
           if (Test-Path -LiteralPath $in.path -PathType Container) { $fs::DeleteDirectory($in.path, 'OnlyErrorDialogs', 'SendToRecycleBin', 'ThrowException') }
           else { $fs::DeleteFile($in.path, 'OnlyErrorDialogs', 'SendToRecycleBin', 'ThrowException') }`,
          { path },
        );
  if (code !== 0) throw new Error('系统没有把文件移到回收站');
}
