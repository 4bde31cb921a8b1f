// Measures saving a finished video of 1 GiB, and how long one poll blocks the event loop when thousands of tasks are followed.
import { createHash } from 'node:crypto';
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { open, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { MediaLibrary } from '../../app/library/media-library.ts';
import { LocalResults } from '../../app/library/results/local-results.ts';
import { attachTask, newBinding } from '../../app/library/results/rows.ts';
import { createMedia, type MediaFile, serveFile } from '../../cloud/media/media.ts';
import type { Measurement } from '../bench.ts';
import { median, round } from '../bench-windows.ts';

const ORIGIN = 'https://cloud.test';
const OWNER = 'demo';

const timed = async (work: () => Promise<unknown>) => {
  const began = performance.now();
  await work();
  return performance.now() - began;
};

/** The simplest way to save the same reply, for comparison: hash, write, flush. */
async function plainCopy(video: MediaFile, to: string): Promise<void> {
  const target = await open(to, 'w');
  const hash = createHash('sha256');
  // The bytes come from the same `serveFile` that answers the library's requests below, so the
  // copy and the save read from an equal source.
  for await (const piece of serveFile(new Request(ORIGIN), video).body ?? []) {
    hash.update(piece);
    await target.write(piece);
  }
  // Without the flush, the copy could end while data still waits in the system's cache, and the
  // ratio would compare unlike work.
  await target.sync();
  await target.close();
  if (hash.digest('hex') !== video.sha256) throw new Error('The copy differs');
}

/**
 * Fills the journal with 2000 tasks, then passes 50 polls through `observe` one by one. The result
 * is the median of the longest block seen during each poll.
 */
async function followThousands(results: LocalResults): Promise<number> {
  await results.mutate(OWNER, data => {
    for (let n = 0; n < 2000; n++) {
      // The number n ties the key, the taskNo and the attached task id together. The polls below
      // ask for the ids task-0 to task-49, so these must keep the same form.
      const key = `web:j2:1790000000000:task-${n}`;
      const binding = newBinding(key, { id: 'p', name: 'p' }, { taskNo: String(n), prompt: '雨后的长街' });
      data.bindings[key] = binding;
      attachTask(data, binding, `task-${n}`);
    }
  });
  // The monitor samples every millisecond and reports nanoseconds, hence the division below:
  // 12,400,000 becomes 12.4 ms.
  const delay = monitorEventLoopDelay({ resolution: 1 });
  const longest: number[] = [];
  for (let n = 0; n < 50; n++) {
    // Without the reset, `max` would carry the worst delay of earlier polls into this one.
    delay.reset();
    delay.enable();
    const request = new Request(`${ORIGIN}/api/derodo/v1/videos/task-${n}`);
    await results.observe(request, Response.json({ task_id: `task-${n}`, status: 'FAILED' }), OWNER);
    delay.disable();
    longest.push(delay.max / 1e6);
  }
  return median(longest);
}

export default (async () => {
  const folder = mkdtempSync(join(tmpdir(), 'davedu-saving-'));
  const media = createMedia(folder, true);
  try {
    const scene = { seed: 'bench', prompt: '', label: '', ratio: '16:9', resolution: '720p', seconds: 1 };
    const video = await media.clip({ ...scene, bytes: 1 << 30 });
    const library = new MediaLibrary({
      root: join(folder, 'library'),
      configFile: join(folder, 'settings.json'),
      origin: ORIGIN,
      // The library gets its video straight from the file on disk, so the time of a save holds no
      // real network.
      networkFetch: async request => serveFile(request, video),
      getOwner: () => OWNER,
      // Deletes the file at once and leaves the system's trash alone, where five saves would
      // otherwise pile up 5 GiB.
      trashItem: path => rm(path),
      showItemInFolder: () => {},
    });
    // Replaces the lookup of the project with a fixed answer. Its id 'p' is the one that the
    // folders and the results below use.
    library.getProject = async () => ({ id: 'p', name: 'p' });
    await library.init();
    mkdirSync(library.accountRoot(OWNER));
    // Reading the catalog, adding the project's folders and writing it back form one exclusive
    // step, so no other change of the catalog can fall in between. The account's folder has to
    // exist first.
    await library.exclusive(async () => {
      const catalog = await library.catalog(OWNER);
      await library.ensureProjectFolders(OWNER, catalog, 'p', 'p');
      await library.writeCatalog(OWNER, catalog);
    });

    const times: Record<'copy' | 'save', number[]> = { copy: [], save: [] };
    let most = 0;
    // Each turn copies, then saves, and removes both files again, so all five turns start alike.
    for (let n = 0; n < 5; n++) {
      const copy = join(folder, 'copy.mp4');
      times.copy.push(await timed(() => plainCopy(video, copy)));
      await rm(copy);
      // The memory is read after the copy, so what the copy took is not charged to the save.
      // `most` keeps the largest growth over all five turns, sampled every 20 ms.
      const before = process.memoryUsage().rss;
      const watch = setInterval(() => (most = Math.max(most, process.memoryUsage().rss - before)), 20);
      // The ids carry the turn's number, so each turn saves a new result and not one the library
      // already knows.
      const result = { id: `auto-${n}`, projectId: 'p', taskId: `t${n}`, name: '1' };
      times.save.push(await timed(() => library.saveResult(OWNER, result, new Request(ORIGIN))));
      clearInterval(watch);
      await library.trashAssets(OWNER, [result.id]);
    }
    const [copy, save] = [median(times.copy), median(times.save)];
    const results = new LocalResults({ library, networkFetch: async () => Response.json({}) });
    const held = await followThousands(results);
    // Closed before the `finally` block deletes the folder that the journal's library lives in.
    results.close();
    const detail = `${Math.round(save)} against ${Math.round(copy)} ms`;
    return [
      { name: 'time to save 1 GiB ÷ time to copy and hash it', value: round(save / copy), aim: '≤ 1.2', detail },
      { name: 'memory that saving 1 GiB takes', value: round(most / 2 ** 20, 0), aim: '≤ 64', unit: 'MiB' },
      { name: 'longest time that a journal of 2000 tasks blocks the program', value: round(held, 1), aim: '≤ 20', unit: 'ms' },
    ];
  } finally {
    media.close();
    rmSync(folder, { recursive: true, force: true });
  }
}) satisfies Measurement;
