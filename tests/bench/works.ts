// Measures how long it takes to open the works center of a large project.
import { linkSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { MediaLibrary } from '../../app/library/media-library.ts';
import { key } from '../../app/library/storage.ts';
import type { Measurement } from '../bench.ts';
import { median, round } from '../bench-windows.ts';
import { openProject, PROJECT } from '../finished-videos.ts';
import { type App, cloudOrigin, startApp } from '../harness.ts';
import { closeCenter, picture } from '../works-steps.ts';

const WORKS = 5000;
const OWNER = 'demo';

/** Turns the one saved picture into thousands, each with its own file and record. The program must not be running. */
async function multiply(app: App): Promise<void> {
  const library = new MediaLibrary({
    root: app.library,
    configFile: join(app.home, 'unused.json'),
    origin: cloudOrigin,
    networkFetch: async () => new Response(null, { status: 503 }),
    getOwner: () => OWNER,
    trashItem: path => rm(path),
    showItemInFolder: () => {},
  });
  await library.init();
  // The catalog is read, changed and written within one exclusive section, so that no other
  // exclusive work of this library comes between the steps.
  await library.exclusive(async () => {
    const catalog = await library.catalog(OWNER);
    const model = catalog.assets['first'];
    if (!model) throw new Error('The picture was not saved');
    // Leaves out the list of versions, so that a copy doesn't carry the first picture's list
    // inside its own record.
    const { versions: _versions, ...version } = model;
    const file = await library.resolveRecord(OWNER, model, model, catalog);
    // Starts at 1 because the saved picture counts as well: 4,999 copies and the original make
    // 5,000.
    for (let n = 1; n < WORKS; n++) {
      const id = `work-${n}`;
      // Used for both the full path and the relative one, so that the link and the record name the
      // same file. For n = 7, the part with key('first') becomes the part with key('work-7').
      const own = (path: string) => path.replace(`-${key('first')}-v`, `-${key(id)}-v`);
      // A hard link gives the work its own file name without copying the picture's bytes. If the
      // name stayed the same, linkSync would throw, because that file exists.
      linkSync(file, own(file));
      const record = {
        ...version,
        id,
        name: `灯笼${n}`,
        relative: own(version.relative),
        prompt: '雨后的长街，青石板上映着灯火。'.repeat(4),
      };
      catalog.assets[id] = { ...record, versions: [record] };
    }
    await library.writeCatalog(OWNER, catalog);
  });
}

export default (async () => {
  const app = await startApp({ as: OWNER });
  try {
    await app.request('POST', '/api/library/projects', { id: PROJECT, name: '临江客栈' });
    // multiply looks up the id 'first' in the catalog and in the file name, so it must be the same
    // in both places.
    const first = { id: 'first', name: '灯笼', kind: 'prop', projectId: PROJECT, dataUrl: await picture('#c0392b') };
    await app.request('POST', '/api/library/assets', first);
    await app.quit();
    await multiply(app);
    await app.start();
    await openProject(app);
    const times: number[] = [];
    for (let turn = 0; turn < 9; turn++) {
      await app.cloud.log.quiet(500);
      const { ms, count } = await app.page.evaluate(async projectId => {
        const began = performance.now();
        await window.DaveduLocalResults?.open(null, { projectId });
        await new Promise(requestAnimationFrame);
        return { ms: performance.now() - began, count: document.querySelector('.works-count')?.textContent };
      }, PROJECT);
      // A center that shows fewer works would be faster, so a wrong count ends the run instead of
      // giving a time.
      if (count !== `显示 ${WORKS} 份`) throw new Error(`The center says "${count}"`);
      times.push(ms);
      await closeCenter(app);
    }
    const detail = `${round(times[0] ?? 0, 0)} ms the first time`;
    return [{ name: 'works center with 5,000 works', value: round(median(times), 0), aim: '≤ 300', unit: 'ms', detail }];
  } finally {
    await app.close();
  }
}) satisfies Measurement;
