/**
 * Renaming an asset renames the user's files. Each file first gets its new name beside the old one, then the catalog changes, and
 * only then the old names are removed. So the catalog always names files that exist, even if the program stops in between.
 */
import { randomUUID } from 'node:crypto';
import { constants, copyFile, link, lstat, open, rm, unlink } from 'node:fs/promises';
import { basename, dirname, extname, join } from 'node:path';
import { Failure } from '../rules/failure.ts';
import { own, setOwn, stringOf } from '../rules/records.ts';
import type { AssetVersion, LibraryAsset, PageAsset } from './asset.ts';
import { exclusiveFiles, managedFile, storedPaths } from './asset-changes.ts';
import { versionsOf } from './commit.ts';
import type { MediaLibrary } from './media-library.ts';
import { withPartialFile } from './partial-file.ts';
import { noteFolder } from './project-folders.ts';
import { pageAsset } from './skill-files.ts';
import { isMissing, replaceFile, syncFolder } from '../disk/record-file.ts';
import { isNumberedVideo, key, mayBeSameName, type StoredVersion, safeName, validId } from './storage.ts';

const refused = (message: string, status = 400) => new Failure(message, { status });

const WORK_NUMBER = /^(?:超分)?\d{1,12}(?:\(\d{1,6}\))?(?:-\d{1,6})?$/;
const OPTIONAL_UPSCALE = /^up-[0-9a-f-]{36}-upscale-\d+$/;
const KEYED_TAIL = /v\d+-[0-9a-f]{8}\.[A-Za-z0-9]+$/;
const MAX_VERSIONS = 10_000;

interface Move {
  from: string;
  to: string;
  /** The file's fields in the catalog after the move. */
  record: StoredVersion & { relative: string };
}

/**
 * Whether `path` already exists. "same": the disk treats it and `file` as one name, so removing one removes the file. "linked":
 * it is a second name of the same file.
 */
async function present(path: string, file: string): Promise<'free' | 'taken' | 'same' | 'linked'> {
  const [there, here] = await Promise.all(
    [path, file].map(name =>
      lstat(name, { bigint: true }).catch(error => {
        if (!isMissing(error)) throw error;
        return null;
      }),
    ),
  );
  if (!there) return 'free';
  if (!here || !there.ino || there.ino !== here.ino || there.dev !== here.dev) return 'taken';
  return here.nlink > 1n && !mayBeSameName(path, file) ? 'linked' : 'same';
}

/** Gives a file a second name. On a disk without links this is a copy, which gets the name only when it is complete. */
export async function addName(from: string, to: string): Promise<void> {
  try {
    return await link(from, to);
  } catch (error) {
    const { code = '' } = error as NodeJS.ErrnoException;
    if (!['EXDEV', 'ENOTSUP', 'ENOSYS', 'EPERM', 'EACCES', 'EMLINK'].includes(code)) throw error;
  }
  await withPartialFile(dirname(to), async partial => {
    await copyFile(from, partial, constants.COPYFILE_EXCL);
    const copy = await open(partial, 'r+');
    await copy.sync().finally(() => copy.close());
    await (await open(to, 'wx')).close(); // reserves the name: fails if another file has it
    await replaceFile(partial, to).catch(async error => {
      await rm(to, { force: true });
      throw error;
    });
  });
}

async function plan(
  library: MediaLibrary,
  owner: string,
  asset: LibraryAsset,
  name: string,
  numbered: boolean,
): Promise<Map<string, Move>> {
  const moves = new Map<string, Move>();
  const taken = new Set<string>();
  for (const relative of storedPaths(asset)) {
    const from = await managedFile(library, owner, asset, relative);
    if (!from) continue;
    const version = versionsOf(asset).find(record => record.relative === relative) ?? asset;
    const { storageProjectId } = version;
    const target = async (file: string, numberedFile?: StoredVersion['numberedFile']): Promise<Move> => {
      const record = { relative: join(dirname(relative), file), storageProjectId, numberedFile };
      return { from, to: await library.resolveRecord(owner, record, asset), record };
    };

    let move: Move | undefined;
    if (numbered) {
      const extension = extname(from);
      for (let n = 1; n <= MAX_VERSIONS && !move; n++) {
        const file = `${name}${n === 1 ? '' : `-版本${n}`}${extension}`;
        const candidate = await target(file, { assetId: asset.id, name: file });
        if (taken.has(candidate.to)) continue;
        if (candidate.to === from || (await present(candidate.to, from)) !== 'taken') move = candidate;
      }
      if (!move) throw refused('同编号视频版本过多，请整理后重试');
    } else {
      const tail = KEYED_TAIL.exec(basename(from))?.[0] ?? `v${version.version}-${randomUUID().slice(0, 8)}${extname(from)}`;
      move = await target(`${safeName(name)}-${storageProjectId ? `${key(asset.id)}-` : ''}${tail}`);
      if (move.to !== from && (await present(move.to, from)) === 'taken') throw refused('同名文件已存在，请使用其他名称', 409);
    }
    taken.add(move.to);
    moves.set(relative, move);
  }
  return moves;
}

/** Adds the new names, lets `record` write the catalog, and removes the old names. If a step fails, earlier steps are undone. */
async function renameFiles(
  library: MediaLibrary,
  owner: string,
  moves: Move[],
  record: () => Promise<void>,
  undo: () => Promise<void>,
) {
  const relettered: Move[] = [];
  const added: Move[] = [];
  const dropped: Move[] = [];
  let recorded = false;
  try {
    for (const move of moves) {
      library.assertOwner(owner);
      const there = await present(move.to, move.from);
      if (there === 'same') {
        await replaceFile(move.from, move.to);
        relettered.push(move);
      } else {
        // A stopped rename may have added the new name already.
        if (there !== 'linked') await addName(move.from, move.to);
        added.push(move);
      }
    }
    for (const folder of new Set(moves.map(move => dirname(move.to)))) await syncFolder(folder);
    await record();
    recorded = true;
    for (const move of added) {
      await unlink(move.from);
      dropped.push(move);
    }
  } catch (error) {
    try {
      for (const move of dropped) await addName(move.to, move.from);
      if (recorded) await undo();
      for (const move of added.reverse()) await unlink(move.to);
      for (const move of relettered) await replaceFile(move.to, move.from);
    } catch (cause) {
      throw new Failure('重命名未完成，原文件已保留，请勿移动文件并重试', { status: 500, cause });
    }
    throw error;
  }
}

const renamed = (record: AssetVersion, moves: ReadonlyMap<string, Move>): AssetVersion => {
  const move = moves.get(record.relative);
  if (!move) return record;
  const { numberedFile: _old, ...rest } = record;
  const { relative, numberedFile } = move.record;
  return { ...rest, relative, ...(numberedFile && { numberedFile }) };
};

/** With `taskNumberFilename`, the file is named after the number that the pages show for the video. */
export async function renameAsset(
  library: MediaLibrary,
  owner: string,
  id: unknown,
  to: unknown,
  options: { taskNumberFilename?: boolean } = {},
): Promise<{ ok: true; asset: PageAsset }> {
  const name = stringOf(to).trim();
  if (!validId(id) || !name || name.length > 160 || /[\\/:*?"<>|\x00-\x1f]|[. ]$/.test(name))
    throw refused('请填写 1–160 个字符的名称，不含文件名禁用符号');
  return exclusiveFiles(library, owner, [id], async () => {
    library.assertOwner(owner);
    const catalog = await library.catalog(owner);
    const asset = own(catalog.assets, id);
    if (!asset) throw refused('本地文件已变化，请刷新后重试', 404);
    const numbered = options.taskNumberFilename === true;
    const numberable =
      asset.kind === 'video' &&
      asset.taskId &&
      asset.storageProjectId &&
      WORK_NUMBER.test(name) &&
      (!name.startsWith('超分') || OPTIONAL_UPSCALE.test(asset.taskId));
    if (numbered && !numberable) throw refused('仅支持按已绑定的视频任务编号命名');
    const file = asset.relative.split(/[\\/]/).at(-1) ?? '';
    if (name === asset.name && (!numbered || isNumberedVideo(asset, asset, file)))
      return { ok: true, asset: await pageAsset(library, owner, asset) };

    const moves = await plan(library, owner, asset, name, numbered);
    const { versions: _versions, ...current } = renamed(asset, moves) as LibraryAsset;
    const record: AssetVersion = { ...current, name, version: asset.version + 1, updatedAt: new Date().toISOString() };
    const versions = [...versionsOf(asset).map(version => renamed(version, moves)), record];
    const changed: LibraryAsset = { ...record, versions };
    const project = own(catalog.projects, asset.storageProjectId ?? '');
    // Otherwise an older copy of the project, in which the files still have their old names, could be taken for its folder later.
    if (project) await noteFolder(project, await library.projectFolder(owner, project));
    const write = (value: LibraryAsset) => {
      setOwn(catalog.assets, id, value);
      return library.writeCatalog(owner, catalog);
    };
    await renameFiles(
      library,
      owner,
      [...moves.values()].filter(move => move.from !== move.to),
      () => write(changed),
      () => write(asset),
    );
    return { ok: true, asset: await pageAsset(library, owner, changed) };
  });
}
