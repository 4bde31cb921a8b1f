// Sends videos of the media library to Jianying. The account and each file are checked again during the transfer. The saved files
// are only read.
import { deadline } from '../../../rules/deadline.ts';
import { Failure } from '../../../rules/failure.ts';
import { fileName } from '../../../rules/file-names.ts';
import { isId, objectOf, stringOf } from '../../../rules/records.ts';
import { desktop } from '../desktop.ts';
import { exportJianying, type JianyingResult, type JianyingVideo, videoInfo } from './jianying-export.ts';

/**
 * Three minutes for each request, including its body.
 */
const READ_MS = 180_000;
const MAX_VIDEOS = 200;
const MAX_BYTES = 8 * 1024 ** 3;
/**
 * Types that aren't listed here get `.mp4`.
 */
const EXTENSIONS = new Map([
  ['video/webm', '.webm'],
  ['video/quicktime', '.mov'],
  ['video/x-matroska', '.mkv'],
  ['video/x-m4v', '.m4v'],
]);

/** A row of the list of works. */
export interface SavedVideo {
  id: string;
  name?: string;
  workNo?: string;
  taskNo?: string | number;
  kind?: string;
  fileState?: string;
  localSaved?: boolean;
  version?: number;
  projectId?: string;
  projectName?: string;
  dataUrl?: string;
  /**
   * Expected length in bytes. If it is absent or 0, the length of the downloaded file isn't
   * compared.
   */
  size?: number;
}

/** A shot that a workflow project has archived. */
interface ArchivedShot {
  assetId: string;
  version: number;
  index: number;
  shot?: { title?: string };
}

/**
 * Encoding keeps a slash in an identifier from starting a new path segment: `a/b` becomes `a%2Fb`.
 */
const assetPath = (id: string) => `/api/library/assets/${encodeURIComponent(id)}`;
const isVideo = ({ size, type }: Blob) => size > 0 && size <= MAX_BYTES && type.startsWith('video/');
/**
 * An empty string or 0 falls through to the next candidate, so messages and file names have some
 * text.
 */
const labelOf = ({ workNo, taskNo, name }: SavedVideo) => String(workNo || taskNo || name || '视频');

/** Reads for one account. `refused` gives the message for a reply that isn't OK. */
function readerFor(owner: string, signal: AbortSignal, refused: (status: number) => string) {
  async function blob(address: string): Promise<Blob> {
    const limit = deadline(signal, { totalMs: READ_MS });
    try {
      // Header values can't hold characters beyond Latin-1, so a Chinese user name would make
      // `fetch` throw if it weren't encoded.
      const headers = { 'X-Workspace-Owner': encodeURIComponent(owner) };
      const reply = await fetch(address, { cache: 'no-store', credentials: 'same-origin', headers, signal: limit.signal });
      if (!reply.ok) throw new Failure(refused(reply.status), { status: reply.status });
      // The `await` matters: without it, `finally` would close the deadline before the body has
      // arrived, and a failure while reading it would bypass the `catch`.
      return await reply.blob();
    } catch (error) {
      // Tests the caller's signal and not the deadline's, so running out of time isn't reported as
      // a cancellation.
      throw signal.aborted ? new Failure('已取消传送') : error;
    } finally {
      limit.close();
    }
  }
  const field = async (address: string, name: string) => objectOf(objectOf(JSON.parse(await (await blob(address)).text()))[name]);
  return { blob, field };
}

/** Loads one archived shot, for the `load` function of a `JianyingExport`. */
export async function loadWorkflowVideo(
  item: ArchivedShot,
  { owner, projectId }: { owner: string; projectId: string },
  signal: AbortSignal,
): Promise<JianyingVideo> {
  const read = readerFor(owner, signal, status => `视频读取失败（${status}）`);
  // Asked before the record is read and again after the download, so a file isn't returned if the
  // account changed in between.
  async function requireOwner(): Promise<void> {
    if ((await read.field('/auth/me', 'user')).username !== owner) throw new Failure('账号已变化，已停止传送');
  }
  await requireOwner();
  const asset = await read.field(assetPath(item.assetId), 'asset');
  const address = `${assetPath(item.assetId)}/content?version=${item.version}`;
  // The stored address must match the requested version to the letter. For `v1` and version 2 that
  // is `/api/library/assets/v1/content?version=2`.
  if (asset.projectId !== projectId || asset.kind !== 'video' || asset.version !== item.version || asset.dataUrl !== address)
    throw new Failure(`第 ${item.index} 镜的项目归属或版本已变化，请重新归档`);
  const file = await read.blob(address);
  if (!isVideo(file)) throw new Failure('视频内容无效或超过 8GB');
  const name = fileName(item.shot?.title || stringOf(asset.name), 'editedShot') + (file.type === 'video/webm' ? '.webm' : '.mp4');
  const info = await videoInfo(file, signal);
  await requireOwner();
  return { file, name, ...info };
}

/**
 * Accepts relative and absolute addresses of this origin. The version is compared as text, because
 * `searchParams` returns strings; a row without a version fails, as `null` differs from
 * 'undefined'.
 */
function isSavedAddress({ id, dataUrl = '', version }: SavedVideo): boolean {
  if (!URL.canParse(dataUrl, location.origin)) return false;
  const { origin, pathname, searchParams } = new URL(dataUrl, location.origin);
  return origin === location.origin && pathname === `${assetPath(id)}/content` && searchParams.get('version') === String(version);
}

interface SavedVideosExport {
  /** The videos appear in the Jianying draft in this order. */
  items: readonly SavedVideo[];
  owner: string;
  signal: AbortSignal;
  status?: (text: string) => void;
}

export async function exportSavedVideos({
  items,
  owner,
  signal,
  status,
}: SavedVideosExport): Promise<JianyingResult | undefined> {
  if (!items.length || items.length > MAX_VIDEOS) throw new Failure('每次请选择 1–200 个视频导入剪映。');
  const missing = items.find(item => item.kind !== 'video' || item.fileState !== 'saved' || item.localSaved !== true);
  if (missing) throw new Failure(`「${labelOf(missing)}」本地文件不可用，请取消勾选或恢复文件后再导入。`);
  const read = readerFor(owner, signal, code => `本地视频读取失败（${code}），请刷新列表后重试。`);

  // Also handed to `exportJianying`, which calls it before `begin`, before every chunk and before
  // `finish`. No answer about the account counts as a changed account. The signal is tested again
  // after the wait, so a cancellation isn't mistaken for that.
  async function verify(): Promise<void> {
    const asking = signal.aborted ? null : desktop.files()?.info();
    // The library refuses to answer while nobody is signed in.
    const info = await asking?.catch(() => null);
    if (signal.aborted) throw new Failure('已取消传送');
    if (!owner || info?.owner !== owner) throw new Failure('账号已变化，已停止传送。');
  }

  async function verified<T>(step: () => Promise<T>): Promise<T> {
    await verify();
    // `finally` checks after a failed step too. If the account has changed, that error replaces
    // the step's own; otherwise the step's result or error passes through.
    return step().finally(verify);
  }

  // `exportJianying` calls this for one video after another, and all must succeed before the
  // desktop program is asked to begin.
  async function load(item: SavedVideo): Promise<JianyingVideo> {
    const label = labelOf(item);
    if (!isId(item.id)) throw new Failure('视频标识无效，请刷新列表。');
    const asset = await verified(() => read.field(assetPath(item.id), 'asset'));
    // The row may be older than the server's record, so everything that identifies the file is
    // compared before the download.
    if (
      asset.kind !== 'video' ||
      asset.version !== item.version ||
      asset.projectId !== item.projectId ||
      asset.dataUrl !== item.dataUrl
    )
      throw new Failure(`「${label}」版本或归属已变化，请刷新列表后重新选择。`);
    // The comparison above shows that row and record agree, but not where the address leads. It is
    // fetched next, so it must be the content of this very asset and version.
    if (!isSavedAddress(item)) throw new Failure('视频不是已保存的本地版本，请刷新列表。');
    const file = await verified(() => read.blob(item.dataUrl ?? ''));
    if (!isVideo(file) || (item.size && item.size !== file.size)) throw new Failure(`「${label}」视频内容不完整或超过 8GB。`);
    const info = await videoInfo(file, signal).finally(verify);
    // Replaces a video extension in the label with one that fits the file's real type: `a.MOV`
    // holding `video/mp4` becomes `a.mp4`, and `7` holding `video/webm` becomes `7.webm`.
    return { file, name: label.replace(/\.(?:mp4|webm|mov|m4v|mkv)$/i, '') + (EXTENSIONS.get(file.type) ?? '.mp4'), ...info };
  }

  // Rows without a project name are ignored. One distinct name is used for the draft; with none,
  // or with two or more, the general name is used.
  const [project, ...others] = new Set(items.map(item => item.projectName).filter(Boolean));
  const name = `${project && !others.length ? project : '已保存的视频'} 顺序剪辑`;
  return exportJianying({ name, items, load, signal, status, verify });
}
