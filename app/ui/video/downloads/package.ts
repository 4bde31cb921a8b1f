// "一键打包": the chosen videos as one ZIP package, with a list of those that didn't arrive.
import { crc32 } from '../../../rules/bytes.ts';
import { Failure, messageOf } from '../../../rules/failure.ts';
import { fileName, freeNameAmong } from '../../../rules/file-names.ts';
import { objectOf, own } from '../../../rules/records.ts';
import { storedKeys } from '../../../rules/stored-keys.ts';
import { writeZip, type ZipEntry, type ZipProgress } from '../../../rules/zip.ts';
import { offerDownload } from '../../kit/media/save-file.ts';
import { factsOf } from '../failure.ts';
import { safeStorageJsonGet, safeStorageJsonSet } from '../storage.ts';
import { setStatus, setStatusSuccess } from '../status-line.ts';
import { type DownloadItem, type FetchProgress, fetchDownloadBlob } from './chosen.ts';
import { shortReason } from './errors.ts';
import { updatePackageProgress } from './progress.tsx';

const KB = 1024;
/** All of a package is in memory until it is handed over. */
const MOST_BYTES = KB ** 3;
const TOO_LARGE = 'package_size_limit';
const ADDRESS_KEPT_MS = 30_000;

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

export const buildZipBlob = (entries: readonly ZipEntry[], progress?: (progress: ZipProgress) => void): Promise<Blob> =>
  writeZip(entries, { tooLarge: '打包内容过大，请分批选择视频下载', stamp: new Date(), progress });

export const triggerBlobDownload = (bytes: Blob, filename: string): void => offerDownload(bytes, filename, ADDRESS_KEPT_MS);

function failureList(skipped: readonly Skipped[]): ZipEntry {
  const lines = skipped.map(({ taskNo, taskId, reason }) => `任务 #${taskNo}${taskId ? `（${taskId}）` : ''}：${reason}`);
  const text = ['以下视频未能加入本次压缩包，请稍后重新下载：', '', ...lines].join('\r\n');
  return { name: '下载失败记录.txt', data: new Blob([text], { type: 'text/plain;charset=utf-8' }) };
}

/** Ends as soon as the video is known not to fit into `room` bytes. */
async function fetchVideo({ url, taskNo }: DownloadItem, title: string, room: number): Promise<Omit<ZipEntry, 'name'>> {
  updatePackageProgress({ title, detail: `任务 #${taskNo}：正在连接，等待视频数据…` });
  const show = ({ loaded, total }: FetchProgress) => {
    if (Math.max(loaded, total ?? 0) > room) throw new Failure('所选视频总大小超过 1 GB，请分批打包下载', { code: TOO_LARGE });
    const size = formatDownloadBytes(loaded);
    const detail = total ? `${size} / ${formatDownloadBytes(total)}` : `已下载 ${size} · 文件大小未知`;
    updatePackageProgress({ title, detail: `任务 #${taskNo}：${detail}`, percent: total ? (loaded / total) * 100 : undefined });
  };
  // Summed up while the line is the slower one, so that packing costs no second reading.
  let checksum = 0;
  const data = await fetchDownloadBlob(url, show, bytes => {
    checksum = crc32(bytes, checksum);
  });
  return { data, checksum };
}

async function fetchVideos(videos: readonly DownloadItem[]): Promise<{ entries: ZipEntry[]; skipped: Skipped[] }> {
  const names = uniqueZipNames(videos.map(video => video.filename));
  const entries: ZipEntry[] = [];
  const skipped: Skipped[] = [];
  let room = MOST_BYTES;
  for (const [index, video] of videos.entries()) {
    try {
      const fetched = await fetchVideo(video, `正在下载视频 ${index + 1}/${videos.length}`, room);
      room -= fetched.data.size;
      entries.push({ name: names[index] ?? video.filename, ...fetched });
    } catch (error) {
      if (factsOf(error).code === TOO_LARGE) throw error;
      const reason = shortReason(messageOf(error, '下载失败'));
      skipped.push({ ...video, reason });
      const percent = ((index + 1) / videos.length) * 100;
      updatePackageProgress({ title: `已跳过任务 #${video.taskNo}`, detail: `${reason}；继续处理剩余视频`, percent });
    }
    setStatus(`打包下载中：已获取 ${entries.length} 个，失败 ${skipped.length} 个`);
  }
  return { entries, skipped };
}

function showPacking({ loaded, total, index, count }: ZipProgress): void {
  updatePackageProgress({
    title: `正在打包视频 ${index}/${count}`,
    detail: `${formatDownloadBytes(loaded)} / ${formatDownloadBytes(total)}`,
    percent: total ? (loaded / total) * 100 : 100,
  });
}

export async function downloadSelectedTasksAsPackage(videos: readonly DownloadItem[], name: string): Promise<void> {
  if (!videos.length) throw new Failure('没有可打包的选中视频，请选择已生成成功的视频');
  const { entries, skipped } = await fetchVideos(videos);
  const kept = entries.length;
  const [first] = skipped;
  if (!kept && first) throw new Failure(`所选 ${videos.length} 个视频均下载失败；任务 #${first.taskNo}：${first.reason}`);

  const detail = `成功获取 ${kept} 个视频${first ? `，另附 ${skipped.length} 条失败记录` : ''}`;
  updatePackageProgress({ title: '正在打包视频', detail, percent: 0 });
  const zip = await buildZipBlob(first ? [...entries, failureList(skipped)] : entries, showPacking);
  triggerBlobDownload(zip, uniquePackageDownloadName(name));

  const ended = { percent: 100, status: 'complete' } as const;
  if (first) {
    const counts = `成功 ${kept} 个，跳过 ${skipped.length} 个`;
    updatePackageProgress({ ...ended, title: '打包完成（部分视频失败）', detail: `${counts}；失败明细已写入压缩包` });
    setStatus(`已生成压缩包：${counts}`, true);
  } else {
    updatePackageProgress({ ...ended, title: '打包完成', detail: `${kept} 个视频 · 已交给浏览器保存，请查看下载列表` });
    setStatusSuccess(`已生成打包文件：${kept} 个视频，请查看浏览器下载列表`);
  }
}
