// "一键打包": the chosen videos as one ZIP package, with a list of those that didn't arrive.
import { crc32 } from '../../../rules/bytes.ts';
import { Failure, messageOf } from '../../../rules/failure.ts';
import { fileName, freeNameAmong } from '../../../rules/file-names.ts';
import { BROKEN_OFF } from '../../../rules/manual-downloads.ts';
import { objectOf, own } from '../../../rules/records.ts';
import { storedKeys } from '../../../rules/stored-keys.ts';
import { assertZipFits, type ZipProgress } from '../../../rules/zip.ts';
import { type GrowingFile, saveWhileMade } from '../../kit/media/save-file.ts';
import { factsOf } from '../failure.ts';
import { setStatus, setStatusSuccess } from '../status-line.ts';
import { safeStorageJsonGet, safeStorageJsonSet } from '../storage.ts';
import { type DownloadItem, type FetchedVideo, fetchVideo } from './chosen.ts';
import { shortReason } from './errors.ts';
import { openPackage, type PackageFile } from './package-file.ts';
import { hidePackageProgress, updatePackageProgress } from './progress.tsx';

const KB = 1024;
const MOST_BYTES = KB ** 3;
const TOO_LARGE = 'package_size_limit';
const FAILURE_LIST = '下载失败记录.txt';

type Skipped = DownloadItem & { reason: string };

export function formatDownloadBytes(bytes: number): string {
  if (bytes < KB) return `${bytes} B`;
  if (bytes < KB ** 2) return `${(bytes / KB).toFixed(1)} KB`;
  if (bytes < KB ** 3) return `${(bytes / KB ** 2).toFixed(1)} MB`;
  return `${(bytes / KB ** 3).toFixed(2)} GB`;
}

export function uniqueZipNames(names: readonly string[]): string[] {
  const used = new Set<string>();
  for (const name of names) used.add(freeNameAmong(name, used, 'a(1).x'));
  return [...used];
}

export const sanitizePackageName = (value: string): string => fileName(value.trim().replace(/\.zip$/i, ''), 'package');

/** A name that was used once goes on counting, also when its file is gone. */
export function uniquePackageDownloadName(value: string): string {
  const base = sanitizePackageName(value);
  const history = objectOf(safeStorageJsonGet<unknown>(storedKeys.packageNameHistory, {}));
  const count = Number(own(history, base)) || 0;
  safeStorageJsonSet(storedKeys.packageNameHistory, { ...history, [base]: count + 1 });
  return count ? `${base}(${count}).zip` : `${base}.zip`;
}

function failureList(skipped: readonly Skipped[]): Uint8Array<ArrayBuffer> {
  const lines = skipped.map(({ taskNo, taskId, reason }) => `任务 #${taskNo}${taskId ? `（${taskId}）` : ''}：${reason}`);
  return new TextEncoder().encode(['以下视频未能加入本次压缩包，请稍后重新下载：', '', ...lines].join('\r\n'));
}

/** Ends as soon as the video is known not to fit into `room` bytes. */
function fetchInto(room: number, { url, taskNo }: DownloadItem, title: string): Promise<FetchedVideo> {
  updatePackageProgress({ title, detail: `任务 #${taskNo}：正在连接，等待视频数据…` });
  return fetchVideo(url, ({ loaded, total }) => {
    if (Math.max(loaded, total ?? 0) > room) throw new Failure('所选视频总大小超过 1 GB，请分批打包下载', { code: TOO_LARGE });
    const size = formatDownloadBytes(loaded);
    const detail = total ? `${size} / ${formatDownloadBytes(total)}` : `已下载 ${size} · 文件大小未知`;
    updatePackageProgress({ title, detail: `任务 #${taskNo}：${detail}`, percent: total ? (loaded / total) * 100 : undefined });
  });
}

function showPacking({ loaded, total, index, count }: ZipProgress): void {
  updatePackageProgress({
    title: `正在打包视频 ${index}/${count}`,
    detail: `${formatDownloadBytes(Math.min(loaded, total))} / ${formatDownloadBytes(total)}`,
    percent: (loaded / total) * 100,
  });
}

/** Null when the user wanted no file. */
async function packVideos(
  videos: readonly DownloadItem[],
  packageName: string,
): Promise<{ kept: number; failed: number } | null> {
  const names = uniqueZipNames(videos.map(video => video.filename));
  assertZipFits([...names, FAILURE_LIST], MOST_BYTES, '打包内容过大，请分批选择视频下载');
  const skipped: Skipped[] = [];
  let room = MOST_BYTES;
  let kept = 0;
  let file: GrowingFile | undefined;
  let zip: PackageFile | undefined;
  try {
    for (const [index, video] of videos.entries()) {
      if (file?.end) break;
      try {
        const fetched = await fetchInto(room, video, `正在下载视频 ${index + 1}/${videos.length}`);
        room -= fetched.size;
        file ??= saveWhileMade(uniquePackageDownloadName(packageName));
        zip ??= openPackage(file, videos.length);
        await zip.add(names[index] ?? video.filename, fetched);
        kept += 1;
      } catch (error) {
        if (factsOf(error).code === TOO_LARGE) throw error;
        const reason = shortReason(messageOf(error, '下载失败'));
        skipped.push({ ...video, reason });
        const percent = ((index + 1) / videos.length) * 100;
        updatePackageProgress({ title: `已跳过任务 #${video.taskNo}`, detail: `${reason}；继续处理剩余视频`, percent });
      }
      setStatus(`打包下载中：已获取 ${kept} 个，失败 ${skipped.length} 个`);
    }
    const [first] = skipped;
    if (!zip) throw new Failure(`所选 ${videos.length} 个视频均下载失败；任务 #${first?.taskNo}：${first?.reason}`);

    const detail = `成功获取 ${kept} 个视频${first ? `，另附 ${skipped.length} 条失败记录` : ''}`;
    updatePackageProgress({ title: '正在打包视频', detail, percent: 0 });
    if (first) {
      const list = failureList(skipped);
      await zip.add(FAILURE_LIST, { parts: [list], size: list.length, checksum: crc32(list) });
    }
    const { state, message } = await zip.close(showPacking);
    if (state === 'cancelled') return null;
    if (state !== 'completed') throw new Failure(message || BROKEN_OFF);
    return { kept, failed: skipped.length };
  } catch (error) {
    file?.giveUp();
    throw error;
  }
}

export async function downloadSelectedTasksAsPackage(videos: readonly DownloadItem[], name: string): Promise<void> {
  if (!videos.length) throw new Failure('没有可打包的选中视频，请选择已生成成功的视频');
  const packed = await packVideos(videos, name);
  if (!packed) {
    hidePackageProgress();
    return setStatus('');
  }
  const { kept, failed } = packed;
  const ended = { percent: 100, status: 'complete' } as const;
  if (failed) {
    const counts = `成功 ${kept} 个，跳过 ${failed} 个`;
    updatePackageProgress({ ...ended, title: '打包完成（部分视频失败）', detail: `${counts}；失败明细已写入压缩包` });
    setStatus(`已生成压缩包：${counts}`, true);
  } else {
    updatePackageProgress({ ...ended, title: '打包完成', detail: `${kept} 个视频 · 已交给浏览器保存，请查看下载列表` });
    setStatusSuccess(`已生成打包文件：${kept} 个视频，请查看浏览器下载列表`);
  }
}
