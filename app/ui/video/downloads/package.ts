// "一键打包": saves the chosen videos as one ZIP package, which also lists the videos that couldn't be downloaded.
import { Failure } from '../../../rules/failure.ts';
import { fileName } from '../../../rules/file-names.ts';
import { pageFiles } from '../../../rules/page-files.ts';
import { objectOf, own } from '../../../rules/records.ts';
import { storedKeys } from '../../../rules/stored-keys.ts';
import { desktop } from '../../kit/desktop.ts';
import { createGrowingFile } from '../../kit/media/save-file.ts';
import { setStatus, setStatusSuccess } from '../status-line.ts';
import { safeStorageJsonGet, safeStorageJsonSet } from '../storage.ts';
import type { DownloadItem } from './chosen.ts';
import { type Packed, packVideos } from './packing.ts';
import { hidePackageProgress, updatePackageProgress } from './progress.tsx';
import type { FromPackageWorker, ToPackageWorker } from './video-package-worker.entry.ts';

/**
 * Drops one '.zip' at the end, in any case, so that the ending added later doesn't appear twice.
 */
export const sanitizePackageName = (value: string): string => fileName(value.trim().replace(/\.zip$/i, ''), 'package');

/** Returns a package's file name. A name that was used before gets a number, even if the earlier file has been deleted. */
export function uniquePackageDownloadName(value: string): string {
  const base = sanitizePackageName(value);
  const history = objectOf(safeStorageJsonGet<unknown>(storedKeys.packageNameHistory, {}));
  // A missing or unusable count becomes 0. The first package of a name is 样片.zip and stores 1, the
  // next is 样片(1).zip and stores 2.
  const count = Number(own(history, base)) || 0;
  // Counted as soon as the name is handed out, so a package that fails afterwards has still used
  // up its number.
  safeStorageJsonSet(storedKeys.packageNameHistory, { ...history, [base]: count + 1 });
  return count ? `${base}(${count}).zip` : `${base}.zip`;
}

/**
 * Packs on the page itself, with the page's own functions for progress, status and saving.
 */
const packHere = (videos: readonly DownloadItem[], name: string): Promise<Packed | null> =>
  packVideos(videos, {
    show: updatePackageProgress,
    say: setStatus,
    // Passed as a function, so the history is touched only when the packing asks for a name.
    name: () => uniquePackageDownloadName(name),
    save: createGrowingFile,
  });

/** Reading and sending hundreds of megabytes would slow the page down, so a worker does it. */
function packInWorker(videos: readonly DownloadItem[], name: string): Promise<Packed | null> {
  const worker = new Worker(`/${pageFiles.videoPackageWorker}`, { type: 'module' });
  const packed = new Promise<Packed | null>((resolve, reject) => {
    // If the worker can't load or throws outside its own handling, no message follows. Without
    // this the promise would stay open, and so would the running download in the dialog.
    worker.addEventListener('error', () => reject(new Failure('下载失败，请重试')));
    worker.addEventListener('message', ({ data }: MessageEvent<FromPackageWorker>) => {
      // Progress and status messages may come any number of times and leave the promise open. Only
      // an error or the final result settles it.
      if ('show' in data) updatePackageProgress(data.show);
      else if ('say' in data) setStatus(data.say);
      else if ('asksName' in data) worker.postMessage({ name: uniquePackageDownloadName(name) } satisfies ToPackageWorker);
      else if ('error' in data) reject(new Failure(data.error));
      else resolve(data.packed);
    });
  });
  worker.postMessage({ videos } satisfies ToPackageWorker);
  // The worker is stopped after success and failure alike, or each package would leave one
  // running.
  return packed.finally(() => worker.terminate());
}

export async function downloadSelectedTasksAsPackage(videos: readonly DownloadItem[], name: string): Promise<void> {
  if (!videos.length) throw new Failure('没有可打包的选中视频，请选择已生成成功的视频');
  const packed = await (desktop.downloads() ? packInWorker : packHere)(videos, name);
  // Null means that no package was made but nothing failed either, so the progress panel and the
  // status line are simply cleared.
  if (!packed) {
    hidePackageProgress();
    return setStatus('');
  }
  const { kept, failed } = packed;
  const ended = { percent: 100, status: 'complete' } as const;
  // A package with some videos missing still counts as complete in the panel, while the status
  // line marks it as an error so that it is noticed.
  if (failed) {
    const counts = `成功 ${kept} 个，跳过 ${failed} 个`;
    updatePackageProgress({ ...ended, title: '打包完成（部分视频失败）', detail: `${counts}；失败明细已写入压缩包` });
    setStatus(`已生成压缩包：${counts}`, true);
  } else {
    updatePackageProgress({ ...ended, title: '打包完成', detail: `${kept} 个视频 · 已交给浏览器保存，请查看下载列表` });
    setStatusSuccess(`已生成打包文件：${kept} 个视频，请查看浏览器下载列表`);
  }
}
