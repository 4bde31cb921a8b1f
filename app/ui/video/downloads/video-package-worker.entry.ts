// Makes one package outside the page's thread. The page then ends this worker.
import { messageOf } from '../../../rules/failure.ts';
import { createGrowingFile } from '../../kit/media/save-file.ts';
import type { DownloadItem } from './chosen.ts';
import { type Packed, packVideos } from './packing.ts';
import type { PackageProgress } from './progress.tsx';

/**
 * A message with `name` answers `asksName`; one with `videos` starts a packing job.
 */
export type ToPackageWorker = { videos: readonly DownloadItem[] } | { name: string };
/**
 * A job ends with either `error` or `packed`, which is null when saving was cancelled.
 */
export type FromPackageWorker =
  { show: PackageProgress } | { say: string } | { asksName: true } | { error: string } | { packed: Packed | null };

const tell = (message: FromPackageWorker) => self.postMessage(message);
/**
 * Replaced by the resolver of the promise in `name()`. A name that arrives before that is dropped.
 */
let takeName: (name: string) => void = () => {};

self.addEventListener('message', ({ data }: MessageEvent<ToPackageWorker>) => {
  if ('name' in data) return takeName(data.name);
  packVideos(data.videos, {
    show: show => tell({ show }),
    say: say => tell({ say }),
    name: () =>
      new Promise(resolve => {
        // Set before asking, so that the answer finds its resolver. Packing waits here until the
        // name arrives.
        takeName = resolve;
        tell({ asksName: true });
      }),
    save: name => createGrowingFile(name, true),
  }).then(
    packed => tell({ packed }),
    error => tell({ error: messageOf(error) }),
  );
});
