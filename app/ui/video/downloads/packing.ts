// Fetches videos and packs them, one after another. In a worker this doesn't slow the page down; it can also run in the page.
import { crc32 } from '../../../rules/bytes.ts';
import { Failure, messageOf } from '../../../rules/failure.ts';
import { freeNameAmong } from '../../../rules/file-names.ts';
import { BROKEN_OFF } from '../../../rules/manual-downloads.ts';
import { assertZipFits, type ZipProgress } from '../../../rules/zip.ts';
import { openPackage, type PackageFile } from '../../kit/media/package-file.ts';
import type { GrowingFile } from '../../kit/media/save-file.ts';
import { factsOf } from '../failure.ts';
import type { DownloadItem } from './chosen.ts';
import { shortReason } from './errors.ts';
import type { PackageProgress } from './progress.tsx';
import { type FetchedVideo, fetchVideo } from './video-bytes.ts';

/** What the packing job needs from the page that started it. */
interface PackingPage {
  show(progress: PackageProgress): void;
  say(status: string): void;
  /** Returns the package's file name. Called only when there is something to save. */
  name(): string | Promise<string>;
  save(name: string): GrowingFile;
}

export interface Packed {
  kept: number;
  failed: number;
}

const KB = 1024;
const MAX_BYTES = KB ** 3;
/**
 * Marks the one failure that ends the whole job; any other failure of a video only skips that
 * video.
 */
const TOO_LARGE = 'package_size_limit';
const FAILURE_LIST = '下载失败记录.txt';

type Skipped = DownloadItem & { reason: string };

/**
 * Units go up in steps of 1024: 1023 stays "1023 B", and 1536 becomes "1.5 KB".
 */
export function formatDownloadBytes(bytes: number): string {
  if (bytes < KB) return `${bytes} B`;
  if (bytes < KB ** 2) return `${(bytes / KB).toFixed(1)} KB`;
  if (bytes < KB ** 3) return `${(bytes / KB ** 2).toFixed(1)} MB`;
  return `${(bytes / KB ** 3).toFixed(2)} GB`;
}

/**
 * The result runs parallel to `names`, because a Set keeps the order of insertion. `packVideos`
 * relies on this when it looks up `names[index]`, so each free name has to be new to the set: a
 * repeated one would shorten the list and shift the names after it.
 */
export function uniqueZipNames(names: readonly string[]): string[] {
  const used = new Set<string>();
  for (const name of names) used.add(freeNameAmong(name, used, 'a(1).x'));
  return [...used];
}

function failureList(skipped: readonly Skipped[]): Uint8Array<ArrayBuffer> {
  const lines = skipped.map(({ taskNo, taskId, reason }) => `任务 #${taskNo}${taskId ? `（${taskId}）` : ''}：${reason}`);
  return new TextEncoder().encode(['以下视频未能加入本次压缩包，请稍后重新下载：', '', ...lines].join('\r\n'));
}

/** Fetches a video. Throws as soon as it is known that the video doesn't fit into `room` bytes. */
function fetchInto(room: number, { url, taskNo }: DownloadItem, title: string, show: PackingPage['show']): Promise<FetchedVideo> {
  show({ title, detail: `任务 #${taskNo}：正在连接，等待视频数据…` });
  return fetchVideo(url, ({ loaded, total }) => {
    // The announced size refuses a video at the first report, before its data is read; the loaded
    // bytes catch a video whose size isn't known. With 300 MB of room, an announced 400 MB fails
    // at once, while exactly 300 MB still fits.
    if (Math.max(loaded, total ?? 0) > room) throw new Failure('所选视频总大小超过 1 GB，请分批打包下载', { code: TOO_LARGE });
    const size = formatDownloadBytes(loaded);
    const detail = total ? `${size} / ${formatDownloadBytes(total)}` : `已下载 ${size} · 文件大小未知`;
    show({ title, detail: `任务 #${taskNo}：${detail}`, percent: total ? (loaded / total) * 100 : undefined });
  });
}

/**
 * The percentage isn't capped here, since the panel itself limits it to 0 to 100.
 */
const packing = ({ loaded, total, index, count }: ZipProgress): PackageProgress => ({
  title: `正在打包视频 ${index}/${count}`,
  detail: `${formatDownloadBytes(Math.min(loaded, total))} / ${formatDownloadBytes(total)}`,
  percent: (loaded / total) * 100,
});

/** Returns null if the user cancelled saving the package. */
export async function packVideos(videos: readonly DownloadItem[], page: PackingPage): Promise<Packed | null> {
  const names = uniqueZipNames(videos.map(video => video.filename));
  // Checked before the first fetch. The failure list's name is included because only the end of
  // the loop shows whether the list is needed.
  assertZipFits([...names, FAILURE_LIST], MAX_BYTES, '打包内容过大，请分批选择视频下载');
  const skipped: Skipped[] = [];
  let room = MAX_BYTES;
  let kept = 0;
  let file: GrowingFile | undefined;
  let zip: PackageFile | undefined;
  try {
    for (const [index, video] of videos.entries()) {
      // Stops fetching once the file has an `end`; `zip.close` below still runs and tells the
      // outcome.
      if (file?.end) break;
      try {
        const fetched = await fetchInto(room, video, `正在下载视频 ${index + 1}/${videos.length}`, page.show);
        room -= fetched.size;
        // Waits for the first fetched video, so that no name is asked for when every fetch fails.
        // Once `file` is set, `??=` skips its right side, so later videos don't ask again and go
        // into the same package.
        file ??= page.save(await page.name());
        zip ??= openPackage(file, videos.length);
        await zip.add(names[index] ?? video.filename, fetched);
        kept += 1;
      } catch (error) {
        // Goes on to the outer `catch`, which cancels the file, so a selection over the limit
        // leaves no partial package.
        if (factsOf(error).code === TOO_LARGE) throw error;
        const reason = shortReason(messageOf(error, '下载失败'));
        skipped.push({ ...video, reason });
        // Counts the videos handled, not bytes: skipping the second of four shows 50.
        const percent = ((index + 1) / videos.length) * 100;
        page.show({ title: `已跳过任务 #${video.taskNo}`, detail: `${reason}；继续处理剩余视频`, percent });
      }
      page.say(`打包下载中：已获取 ${kept} 个，失败 ${skipped.length} 个`);
    }
    const [first] = skipped;
    if (!zip) throw new Failure(`所选 ${videos.length} 个视频均下载失败；任务 #${first?.taskNo}：${first?.reason}`);

    const detail = `成功获取 ${kept} 个视频${first ? `，另附 ${skipped.length} 条失败记录` : ''}`;
    page.show({ title: '正在打包视频', detail, percent: 0 });
    if (first) {
      const list = failureList(skipped);
      await zip.add(FAILURE_LIST, { parts: [list], size: list.length, checksum: crc32(list) });
    }
    const { state, message } = await zip.close(sent => page.show(packing(sent)));
    // Cancelling is an outcome and not an error, so it bypasses the `catch` below and the caller
    // gets null.
    if (state === 'cancelled') return null;
    if (state !== 'completed') throw new Failure(message || BROKEN_OFF);
    return { kept, failed: skipped.length };
  } catch (error) {
    file?.cancel();
    throw error;
  }
}
