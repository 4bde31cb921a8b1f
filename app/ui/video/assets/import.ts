// Imports a batch of files into the library. All files get their names before the first is sent, so that names don't depend on
// which save ends first. Each asset is shown as soon as it is saved. An asset that the library couldn't save stays in the list,
// with a button for another try.
import { Failure, messageOf } from '../../../rules/failure.ts';
import { dataUrlOf } from '../../kit/data-url.ts';
import { pathOf, sortFilesByPath } from '../files/dropped.ts';
import { mediaTypeForFile } from '../files/kinds.ts';
import { uid } from '../ids.ts';
import { projectWorkspaceEnabled } from '../project.ts';
import { mimeTypeFromDataUrl, usualTypeOf } from './asset-file.ts';
import {
  type AssetMediaType,
  assetMediaType,
  extractChineseAssetName,
  fileStem,
  isAssetFile,
  makeUniqueName,
} from './helpers.ts';
import { type AssetBatchItem, type AssetBatchReport, assetLibrary, assetNames, type PageAsset } from './state.ts';
import { assetDbGetAll, assetDbPut, assetMsg, type Guard, releaseFile, runAssetMutation } from './store.ts';
import { seedAssetThumbnail } from './thumbnails.ts';

/**
 * The check in read is strict, so a video of exactly 50,331,648 bytes is still accepted.
 */
const LARGEST_VIDEO = 48 * 1024 * 1024;
const MAX_AT_ONCE = 3;
const LONGEST_ERROR = 240;
const FILES_IN_TOOLTIP = 4;

export const MEDIA_TYPE_LABELS = { image: '图片', audio: '音频', video: '视频' } as const;

/**
 * The optional fields are absent when no file was accepted, since no batch is started then. A
 * caller must expect a summary of three zero counts.
 */
interface BatchSummary extends Pick<AssetBatchReport, 'total' | 'success' | 'failed'> {
  verified?: number;
  verification?: AssetBatchReport['verification'];
  batchId?: string;
  results?: readonly AssetBatchItem[];
}

/** The names of files that the user has added during the running import. They are not saved. */
let lateFiles: readonly string[] = [];

/**
 * A file without a recognised media type counts as a picture. It then has to pass the decoding in
 * read, so one that can't be decoded ends as a failed item.
 */
const typeOf = (file: File): AssetMediaType => mediaTypeForFile(file) || 'image';

/**
 * `fileName` is what the batch results show; `name` is the one under which the asset is saved and
 * listed.
 */
interface Queued {
  file: File;
  fileName: string;
  name: string;
  type: AssetMediaType;
}

/** A picture and a sound may have the same name, because prompts tell media types apart. */
function assignNames(files: readonly File[]): Queued[] {
  const used = { image: new Set<string>(), audio: new Set<string>(), video: new Set<string>() };
  for (const asset of assetLibrary.assets) used[assetMediaType(asset)].add(asset.name);
  // Sorting comes before naming, so for files that want the same name the path order decides which
  // is named first, not the order in which they were picked. The result is also the order in which
  // the workers take the files.
  return sortFilesByPath(files).map(file => {
    const type = typeOf(file);
    const fileName = (file.name || pathOf(file) || '未命名图片').trim();
    const base = type === 'image' ? extractChineseAssetName(fileName) : fileStem(fileName);
    return { file, fileName, type, name: makeUniqueName(base, used[type]) };
  });
}

/** Puts the asset first in the list. If a background read has already added it, its record is replaced. */
function putFirst(asset: PageAsset): void {
  assetLibrary.set({ assets: [asset, ...assetLibrary.assets.filter(({ id }) => id !== asset.id)] });
}

/** Fails for a picture that can't be shown. In the library it would be an empty card. Drawings (SVG) can't be checked this way. */
async function checkPicture(file: File): Promise<void> {
  if (file.type === 'image/svg+xml') return;
  const refuse = (cause: unknown) =>
    Promise.reject(new Failure('图片格式不受支持或文件已损坏，请转换为 JPG 或 PNG 后上传', { cause }));
  // Only the success of the decoding matters, so the bitmap is closed at once to free its pixels
  // before the next file is decoded.
  (await createImageBitmap(file).catch(refuse)).close();
}

async function read({ file, fileName, name, type }: Queued, projectId: string): Promise<PageAsset> {
  // The size is checked before the file is read, because the data URL would hold the whole video
  // in memory as text.
  if (type === 'video' && file.size > LARGEST_VIDEO) throw new Failure('单个视频资产不能超过 48 MB，请裁剪或压缩后上传');
  if (type === 'image') await checkPicture(file);
  const dataUrl = await dataUrlOf(file);
  const now = Date.now();
  // The object URL is made last, after the steps that can fail. A failed read therefore leaves no
  // URL behind, and the caller has something to release only if it got an asset.
  return {
    id: uid(),
    projectId,
    name,
    originalName: file.name || fileName,
    dataUrl,
    blob: file,
    mimeType: file.type || mimeTypeFromDataUrl(dataUrl) || usualTypeOf({ mediaType: type }),
    mediaType: type,
    kind: type,
    createdAt: now,
    updatedAt: now,
    previewUrl: URL.createObjectURL(file),
  };
}

interface BatchOptions {
  concurrency?: number;
  mediaType?: string;
  projectId?: string;
}

export async function uploadAssetBatch(files: readonly File[], options: BatchOptions, guard: Guard): Promise<BatchSummary> {
  const { concurrency = 2, mediaType = '', projectId = '' } = options;
  const label = MEDIA_TYPE_LABELS[mediaType as AssetMediaType] ?? '图片、音频或视频';
  const accepted = files.filter(file => isAssetFile(file) && (!mediaType || typeOf(file) === mediaType));
  const total = accepted.length;
  // This return comes before the batch is set up, so `lastAssetBatch` and `lateFiles` keep their
  // former values.
  if (!total) {
    const hint = mediaType ? `当前为${label}资产，请切换分类后上传其他类型` : '请用选择按钮重新选择文件';
    assetMsg(`没有检测到可上传的${label}；${hint}`, true);
    return { total: 0, success: 0, failed: 0 };
  }

  // The workers share this record and change it as files end. `success + failed` is the number of
  // finished files and reaches `total` when the queue has been worked off.
  const report: AssetBatchReport = {
    id: `asset-batch-${Date.now()}-${uid()}`,
    startedAt: Date.now(),
    completedAt: 0,
    total,
    ignored: files.length - total,
    success: 0,
    failed: 0,
    verified: 0,
    verification: 'pending',
    verificationError: '',
    results: [],
  };
  const waiting = assignNames(accepted);
  // Files noted from here on were added during this import; reportImport lists them at the end.
  lateFiles = [];
  tellProgress(report);
  const worker = async () => {
    // The workers draw from one queue. `shift` runs without a pause between looking and taking, so
    // two workers can't get the same file, and a slow file holds up just its own worker.
    for (let next = waiting.shift(); next; next = waiting.shift()) {
      guard();
      const item: AssetBatchItem = { name: next.fileName, assetId: '', status: 'stored', error: '' };
      // Declared outside the `try`, so that the `catch` can tell a file that couldn't be read
      // (undefined) from an asset that was read but not saved.
      let asset: PageAsset | undefined;
      try {
        asset = await read(next, projectId);
        guard();
        await assetDbPut(asset);
        guard();
        if (next.type === 'image') await seedAssetThumbnail(asset, next.file);
        guard();
        putFirst(asset);
        report.success += 1;
      } catch (error) {
        // An error thrown by a guard in the `try` lands here too. If the guard throws again, the
        // error leaves the worker, and the file isn't counted as failed.
        guard();
        // read doesn't set `pendingUpload`. An asset that has it after the attempt to save keeps
        // its file and goes into the list for another try; without it the asset isn't listed, so
        // its file is released.
        if (asset?.pendingUpload) putFirst(asset);
        else if (asset) releaseFile(asset);
        item.status = 'failed';
        item.error = messageOf(error, '读取或写入失败').slice(0, LONGEST_ERROR);
        report.failed += 1;
      }
      item.assetId = asset?.id ?? '';
      report.results.push(item);
      tellProgress(report);
    }
  };
  // Between one and three workers, and no more than there are files: a concurrency of 8 with 10
  // files gives 3, a concurrency of 2 with one file gives 1, and 0 still gives 1.
  const workers = Array.from({ length: Math.min(Math.max(1, concurrency), MAX_AT_ONCE, total) }, worker);
  // `Promise.all` would go on at the first rejection while other workers were still saving.
  // Waiting for the end of them all means that no save of this batch runs on after the function
  // has returned or thrown.
  const ends = await Promise.allSettled(workers);
  guard();
  for (const end of ends) if (end.status === 'rejected') throw end.reason;

  await verify(report);
  guard();
  report.completedAt = Date.now();
  assetLibrary.set({ lastAssetBatch: report });
  reportImport(report, label, Boolean(mediaType));
  assetNames.changed();
  const { success, failed, verified, verification, id: batchId, results } = report;
  return { total, success, failed, verified, verification, batchId, results };
}

/** Marks saved assets as failed if the store doesn't have them. The library client has already checked its own saves. */
async function verify(report: AssetBatchReport): Promise<void> {
  const stored = report.results.filter(({ status }) => status === 'stored');
  try {
    // Null means that no second read is needed; the loop then skips its items and they count as
    // verified.
    const isThere = window.rozudovuLibrary ? null : new Set((await assetDbGetAll()).map(({ id }) => id));
    for (const item of stored) {
      if (!isThere || isThere.has(item.assetId)) continue;
      Object.assign(item, { status: 'failed', error: '写入后校验未找到资产' } satisfies Partial<AssetBatchItem>);
      // The item moves from one count to the other, so the sum stays the same: 5 saved and 1
      // failed become 4 and 2. Its card is taken out of the list as well.
      report.success -= 1;
      report.failed += 1;
      assetLibrary.set({ assets: assetLibrary.assets.filter(({ id }) => id !== item.assetId) });
    }
    report.verified = report.success;
    report.verification = 'verified';
  } catch (error) {
    // A failed check says nothing about the assets, so their items stay `stored` and the counts
    // stay as they are. `verified` remains 0, and the report asks for another try.
    report.verification = 'unavailable';
    report.verificationError = messageOf(error, '存储校验失败').slice(0, LONGEST_ERROR);
  }
}

const tellProgress = ({ success, failed, total }: AssetBatchReport): void =>
  assetMsg(`正在保存素材 ${success + failed}/${total}，成功 ${success}，失败 ${failed}`);

function reportImport(report: AssetBatchReport, label: string, isOneType: boolean): void {
  const { id, total, ignored, success, failed, verified, verification, verificationError } = report;
  const unverified = verification === 'unavailable';
  const failures = report.results.filter(({ status }) => status === 'failed');
  const late = lateFiles.slice(0, FILES_IN_TOOLTIP).join('、') + (lateFiles.length > FILES_IN_TOOLTIP ? ' 等' : '');
  // Parts that don't apply are 0, false or an empty string here and are filtered out before
  // joining.
  const text = [
    `资产上传完成：成功 ${success} 个，失败 ${failed} 个`,
    lateFiles.length && `上传期间又添加的 ${lateFiles.length} 个文件未保存，请重新添加：${late}`,
    ignored && `已忽略 ${ignored} 个${isOneType ? `非${label}文件，请切换分类上传` : '不支持的文件'}`,
    unverified ? '存储校验未完成，请重试' : `已校验 ${verified} 个`,
    assetLibrary.assetStorageWarning,
    failed && `失败原因：${failures[0]?.error || '保存未完成，请重试'}`,
  ];
  const named = failures.slice(0, FILES_IN_TOOLTIP).map(({ name, error }) => `${name}：${error || '失败'}`);
  // With 6 failures, 4 are named and 2 are given as a number.
  const more = failures.length - named.length;
  const details = [
    `批次 ${id}`,
    `检测 ${total} 个${label}资产，成功 ${success} 个，失败 ${failed} 个`,
    unverified ? `校验失败：${verificationError}` : `写入校验通过：${verified} 个`,
    lateFiles.length && `未保存：${lateFiles.join('、')}`,
    failures.length && `失败明细：${named.join('；')}${more > 0 ? `；另有 ${more} 个失败` : ''}`,
  ];
  assetMsg(text.filter(Boolean).join('；'), failed > 0 || lateFiles.length > 0 || unverified, details.filter(Boolean).join('\n'));
}

/** Brings files into the open project. Returns undefined if another change is running. */
export async function addAssetsFromFiles(
  files: Iterable<File>,
  options: Pick<BatchOptions, 'mediaType' | 'projectId'> = {},
): Promise<BatchSummary | undefined> {
  const list = [...files];
  // This must come before runAssetMutation, which does nothing with the files while another change
  // is running. The names are kept so that the running import can tell the user which files to add
  // again.
  if (assetLibrary.assetMutationBusy) lateFiles = [...lateFiles, ...list.filter(isAssetFile).map(({ name }) => name)];
  // With project workspaces on, the open project decides, and a `projectId` in the options is
  // ignored.
  const projectId = projectWorkspaceEnabled() ? String(window.DaveduProjects?.requireCurrent().id) : (options.projectId ?? '');
  return runAssetMutation(guard => uploadAssetBatch(list, { mediaType: options.mediaType, projectId }, guard));
}
