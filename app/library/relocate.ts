/**
 * Moves the library to another folder by copying it. The old folder stays complete, because the projects in it still use their
 * folders there.
 */
import { cp, mkdir, rm } from 'node:fs/promises';
import { basename, join, sep } from 'node:path';
import { Failure } from '../rules/failure.ts';
import { isDiskFull } from '../disk/record-file.ts';
import type { LibraryInfo, MediaLibrary } from './media-library.ts';
import { recordRoot } from './root.ts';
import { exists } from './storage.ts';

const refused = (message: string, status = 400) => new Failure(message, { status });
const occupied = () => refused('目标位置已有同名素材目录，请选择其他文件夹，以免覆盖');

export async function relocate(library: MediaLibrary, parent: string): Promise<LibraryInfo> {
  return library
    .exclusive(() => move(library, parent))
    .catch(error => {
      throw isDiskFull(error) ? refused('所选位置空间不足，素材目录没有移动。请腾出空间或选择其他文件夹') : error;
    });
}

async function move(library: MediaLibrary, parent: string): Promise<LibraryInfo> {
  if (library.imageTransfers.size) throw refused('图片正在保存，请完成后再移动素材目录', 409);
  if (library.assetTransfers.size || library.resultTransfers.size) throw refused('文件正在保存，请完成后再移动素材目录', 409);
  await library.assertThere();
  const { root } = library;
  const target = join(parent, basename(root));
  const [from, to] = [root, target].map(path => path.toLowerCase()) as [string, string];
  if (from === to) return library.info();
  if (to.startsWith(from + sep)) throw refused('请选择当前素材目录以外的位置');
  if (await exists(target)) throw occupied();

  try {
    // Even with `recursive`, `mkdir` fails for the root of a drive on Windows.
    if (!(await exists(parent))) await mkdir(parent, { recursive: true });
    await mkdir(target);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'EEXIST') throw occupied();
    throw isDiskFull(error) ? error : refused('所选位置不能保存文件，素材目录没有移动。请检查文件夹权限或选择其他文件夹');
  }
  try {
    await cp(root, target, {
      recursive: true,
      errorOnExist: true,
      force: false,
      verbatimSymlinks: true,
      preserveTimestamps: true,
    });
    await recordRoot(library.configFile, target, root);
  } catch (error) {
    // This call made the folder, so remove it with the incomplete copy. Otherwise the next try would be refused.
    await rm(target, { recursive: true, force: true }).catch(() => {});
    throw error;
  }
  library.root = target;
  return { ...(await library.info()), previousFilesKept: true };
}
