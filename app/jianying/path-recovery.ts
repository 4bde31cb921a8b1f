// Jianying drafts may contain old paths of library videos, from before the files were numbered. The recovery copies the current
// files to the old paths. It never changes or deletes a draft or a video.
import { randomUUID } from 'node:crypto';
import { constants, copyFile, lstat } from 'node:fs/promises';
import { basename, dirname, join, resolve } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { writeRecord } from '../disk/record-file.ts';
import type { LibraryAsset } from '../library/asset.ts';
import { hashFile } from '../library/proved-file.ts';
import { exists, key, type LibraryStorage } from '../library/storage.ts';
import { userMessageOf } from '../road/user-message.ts';
import { Failure } from '../rules/failure.ts';
import type { NativeDialogs } from '../shell/types.ts';
import { scanDraftPaths } from './draft-scan.ts';
import { type Folders, findDraftRoot } from './paths.ts';

/**
 * Captures the asset's key and the version. A name ending in `-v2-0123abcd.mp4`, with the 20 hex
 * digits of the key before it, gives version 2.
 */
const OLD_NAME = /-([0-9a-f]{20})-v(\d+)-[0-9a-f]{8}\.(?:mp4|webm)$/i;

type Library = Pick<
  LibraryStorage<LibraryAsset>,
  'assertOwner' | 'catalog' | 'resolveRecord' | 'exclusive' | 'assertOrdinaryPath'
>;

/**
 * A copy to make from `source` to `target`. Size and hash come from the library's record and serve
 * to check both files.
 */
interface Repair {
  assetId: string;
  source: string;
  target: string;
  size: number;
  sha256: string;
}

interface Refused {
  target: string;
  reason: string;
}

interface RepairPlan {
  draftRoot: string;
  scannedFiles: number;
  referencedVideos: number;
  repairs: Repair[];
  /** Old paths that already hold the right file. */
  existing: string[];
  unresolved: Refused[];
  warnings: string[];
}

/**
 * Compares the size before the hash, so a file of another size isn't read. `lstat` doesn't follow
 * links, so a link never matches. A missing file makes this reject.
 */
async function holds(file: string, { size, sha256 }: Repair): Promise<boolean> {
  const entry = await lstat(file);
  return entry.isFile() && entry.size === size && (await hashFile(file)).sha256 === sha256;
}

/** Finds the numbered file of this version in the folder of the old path, `target`. There must be exactly one. */
async function findRepair(
  library: Library,
  owner: string,
  asset: LibraryAsset,
  version: number,
  target: string,
): Promise<Repair> {
  // Keyed by source, because the asset itself and an entry in its versions may describe the same
  // file. That must count as one match, not two.
  const found = new Map<string, Repair>();
  for (const record of [asset, ...(asset.versions ?? [])]) {
    if (record.numberedFile?.assetId !== asset.id || record.version !== version) continue;
    const source = await library.resolveRecord(owner, record, asset);
    // The old file lay beside the numbered one, so a record from another folder is no match.
    // Folders are compared without regard to case.
    if (dirname(source).toLowerCase() === dirname(target).toLowerCase() && /^[0-9a-f]{64}$/.test(record.contentHash))
      found.set(source, { assetId: asset.id, source, target, size: record.size, sha256: record.contentHash });
  }
  const [repair] = found.values();
  if (!repair || found.size > 1) throw new Failure('没有唯一的资产和版本匹配');
  await library.assertOrdinaryPath(target);
  // Check the source now, so a video that has changed since it was recorded is reported as
  // unresolved and not offered to the user.
  if (!(await holds(repair.source, repair))) throw new Failure('现有视频校验不符');
  return repair;
}

/**
 * Only reads: it sorts the recorded paths into repairs, existing files and unresolved ones. The
 * owner is checked again after waits, since the account may change during them, and that check
 * lies outside the `try` so that its error ends the whole plan.
 */
export async function planRepair(library: Library, owner: string, folder: string): Promise<RepairPlan> {
  library.assertOwner(owner);
  const draftRoot = resolve(folder);
  await library.assertOrdinaryPath(draftRoot);
  const { paths, files, warnings } = await scanDraftPaths(draftRoot);
  const generated = Object.values((await library.catalog(owner)).assets).filter(asset => asset.kind === 'video' && asset.taskId);
  const byKey = new Map(generated.map(asset => [key(asset.id), asset]));
  const plan: RepairPlan = {
    draftRoot,
    scannedFiles: files,
    referencedVideos: paths.length,
    repairs: [],
    existing: [],
    unresolved: [],
    warnings,
  };
  for (const target of paths) {
    library.assertOwner(owner);
    const [, assetKey = '', version] = OLD_NAME.exec(basename(target)) ?? [];
    const asset = byKey.get(assetKey);
    // A path whose name doesn't fit, or whose key belongs to no generated video, is passed over.
    // It counts in `referencedVideos` but appears in none of the lists.
    if (!asset) continue;
    try {
      const repair = await findRepair(library, owner, asset, Number(version), target);
      if (!(await exists(target))) plan.repairs.push(repair);
      else if (await holds(target, repair)) plan.existing.push(target);
      else plan.unresolved.push({ target, reason: '原路径已有不同文件，不覆盖' });
    } catch (error) {
      // A failure concerns this path alone, so note the reason and go on with the next.
      plan.unresolved.push({ target, reason: userMessageOf(error) });
    }
  }
  library.assertOwner(owner);
  return plan;
}

async function restore(library: Library, owner: string, repair: Repair): Promise<void> {
  library.assertOwner(owner);
  await library.assertOrdinaryPath(repair.source);
  await library.assertOrdinaryPath(repair.target);
  // With this flag the copy fails if the target exists, which also covers a file that appeared
  // after the scan. Without it, that file would be overwritten.
  await copyFile(repair.source, repair.target, constants.COPYFILE_EXCL);
  // A copy that doesn't match stays on disk, and the caller lists it as failed.
  if (!(await holds(repair.target, repair))) throw new Failure('恢复副本校验失败，请保留文件并重试');
}

/** Copies only files that the user has confirmed and a new scan finds again, so the caller can't make up paths to write. */
export function applyRepair(library: Library, owner: string, plan: RepairPlan, reportRoot: string) {
  return library.exclusive(async () => {
    library.assertOwner(owner);
    const started = new Date();
    const reportFile = join(reportRoot, `剪映路径恢复-${started.getTime()}-${randomUUID().slice(0, 8)}.json`);
    const restored: Repair[] = [];
    const failed: Refused[] = [];
    // Holds the arrays themselves, not copies, so each later write of the report includes what was
    // pushed in the meantime.
    const report = { ...plan, restored, failed, startedAt: started.toISOString() };
    // Written before the first copy: if the report can't be stored, this throws and no video has
    // been copied.
    await writeRecord(reportFile, report);
    const fresh = await planRepair(library, owner, plan.draftRoot);
    for (const repair of fresh.repairs) {
      // Every field must be equal. If the source, size or hash has changed since the question, the
      // confirmation no longer covers this repair.
      if (!plan.repairs.some(confirmed => isDeepStrictEqual(confirmed, repair))) continue;
      try {
        await restore(library, owner, repair);
        restored.push(repair);
      } catch (error) {
        failed.push({ target: repair.target, reason: userMessageOf(error) });
      }
      // Saved after each attempt, so an interruption still leaves a record of the attempts before
      // it.
      await writeRecord(reportFile, report);
    }
    await writeRecord(reportFile, { ...report, finishedAt: new Date().toISOString() });
    // `existing` comes from the new scan, while `unresolved` adds the failed copies to the paths
    // refused before the question.
    return {
      restored: restored.length,
      existing: fresh.existing.length,
      unresolved: plan.unresolved.length + failed.length,
      warnings: plan.warnings.length,
      reportFile,
    };
  });
}

interface RepairOptions {
  library: Library;
  owner: string;
  app: Folders;
  dialogs: Pick<NativeDialogs, 'chooseFolder' | 'message'>;
}

export async function repairDialog({ library, owner, app, dialogs }: RepairOptions) {
  const startIn = (await findDraftRoot(app)) ?? undefined;
  const folder = await dialogs.chooseFolder({ title: '选择剪映草稿目录或受影响的项目文件夹', startIn });
  // The account may have changed while the dialog was open. The same check follows the question
  // below.
  library.assertOwner(owner);
  if (!folder) return { cancelled: true };
  const plan = await planRepair(library, owner, folder);
  const { repairs, existing, unresolved, warnings } = plan;
  if (!repairs.length)
    return { restored: 0, existing: existing.length, unresolved: unresolved.length, warnings: warnings.length, noMatches: true };

  // Counts only the files to be copied: 1572864 bytes are shown as 1.5.
  const megabytes = (repairs.reduce((sum, { size }) => sum + size, 0) / 1_048_576).toFixed(1);
  const answer = await dialogs.message({
    type: 'question',
    title: '恢复剪映素材路径',
    message: `找到 ${repairs.length} 个可恢复的旧文件路径`,
    detail: `将复制现有视频到剪映记录的原路径，保留编号文件和剪映工程，不覆盖已有文件。需要额外磁盘空间 ${megabytes} MB。无法确认的路径 ${unresolved.length} 个。`,
    buttons: ['恢复旧路径', '取消'],
    defaultId: 0,
    cancelId: 1,
  });
  library.assertOwner(owner);
  // The answer is the button's index, so anything but the first button leaves the disk untouched.
  if (answer !== 0) return { cancelled: true };
  // The owner's key in the path gives each account its own folder of reports.
  return applyRepair(library, owner, plan, join(app.folder('userData'), 'editor-path-recovery', key(owner)));
}
