// Compares saving a package of 500 MiB with only fetching its videos. The cloud sends 100 MiB a second.
import { statSync } from 'node:fs';
import { join } from 'node:path';
import type { Measurement } from '../bench.ts';
import { round } from '../bench-windows.ts';
import * as videos from '../finished-videos.ts';
import { startApp } from '../harness.ts';

const MIB = 2 ** 20;
/**
 * Upper limit in milliseconds for the save. The polling loop in the page throws once it is passed,
 * so a package that reaches neither "complete" nor "error" ends the run with a message and does
 * not hang it.
 */
const LONGEST_MS = 120_000;

export default (async () => {
  const app = await startApp({ as: 'demo' });
  try {
    const folder = videos.downloadFolder(app);
    await app.request('POST', '/api/library/projects', { id: videos.PROJECT, name: '临江客栈' });
    // Ten videos of 50 MiB give the 500 MiB that the size check at the end counts on, so change
    // these numbers together.
    const tasks = videos.addVideos(app.cloud, 10, { ageMs: 19 * videos.HOUR, each: () => ({ bytes: 50 * MIB }) });
    for (const task of tasks) await videos.cloudHash(app.cloud, task);
    app.cloud.arm('slow-body', { rate: 100 * MIB, times: 999, match: { path: /\/content$/ } });
    const page = await videos.openProject(app);
    await page.evaluate(() => window.top?.DaveduDownloadSettings?.choose());
    await videos.turnProjectsOff(page);
    await videos.says(page, '#videoExpiryNotice', '10 个视频');
    // Tasks that still show as processing would add their own work to both times below, so the
    // clock starts only when none is left.
    await page.waitForFunction(() => !document.querySelector('#taskList .badge.processing'));

    // The baseline: the page fetches the videos one after the other and pipes each body into a
    // sink that drops it. Nothing is saved, and 'no-store' keeps the browser's cache out of it.
    const fetched = await page.evaluate(
      async ids => {
        const began = performance.now();
        for (const id of ids)
          await (await fetch(`/api/user/tasks/${id}/content`, { cache: 'no-store' })).body?.pipeTo(new WritableStream());
        return performance.now() - began;
      },
      tasks.map(task => task.id),
    );

    await videos.press(page, '#videoExpiryNotice button');
    await videos.press(page, '#downloadModal[open] [data-value="package"]');
    const { saved, held } = await page.evaluate(async longest => {
      const began = performance.now();
      const times = { saved: 0, held: 0 };
      document.querySelector<HTMLElement>('#downloadModal .primary')?.click();
      // An error also ends the loop. A failed save is then caught by the size check on the saved
      // file, not here.
      while (!document.querySelector('#packageProgress:is([data-status="complete"], [data-status="error"])')) {
        const asked = performance.now();
        if (asked - began > longest) throw new Error(`No end: ${document.querySelector('#packageProgress')?.textContent}`);
        await new Promise(done => setTimeout(done, 10));
        // The timer asked for 10 ms, and what goes beyond that is time in which the page could not
        // run it. Waking after 35 ms counts as a freeze of 25 ms; the longest one is kept.
        times.held = Math.max(times.held, performance.now() - asked - 10);
      }
      return { ...times, saved: performance.now() - began };
    }, LONGEST_MS);
    // With an empty folder the name becomes 'none', and statSync throws because there is no such
    // file. A package that holds all ten videos cannot be smaller than their sum.
    if (statSync(join(folder, videos.filesIn(folder)[0] ?? 'none')).size < 500 * MIB)
      throw new Error('The package is incomplete');
    const detail = `${Math.round(saved)} against ${Math.round(fetched)} ms`;
    return [
      {
        name: 'time to save a package of 500 MiB ÷ time to fetch its videos',
        value: round(saved / fetched),
        aim: '≤ 1.5',
        detail,
      },
      { name: 'longest freeze of the page while saving the package', value: Math.round(held), aim: '≤ 100', unit: 'ms' },
    ];
  } finally {
    await app.close();
  }
}) satisfies Measurement;
