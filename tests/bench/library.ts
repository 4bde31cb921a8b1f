// How long a page waits for the list of a large library.
import { mkdtempSync, rmSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { MediaLibrary } from '../../app/library/media-library.ts';
import { picture } from '../../app/library/test-media.ts';
import type { Measurement } from '../bench.ts';
import { median, round } from '../bench-windows.ts';

const ASSETS = 10_000;
const ORIGIN = 'https://cloud.test';
const OWNER = 'demo';

export default (async () => {
  const folder = mkdtempSync(join(tmpdir(), 'davedu-library-'));
  try {
    const library = new MediaLibrary({
      root: join(folder, 'library'),
      configFile: join(folder, 'settings.json'),
      origin: ORIGIN,
      // Every request to the cloud gets a 503 at once, so no network delay enters the times.
      networkFetch: async () => new Response(null, { status: 503 }),
      getOwner: () => OWNER,
      trashItem: path => rm(path),
      showItemInFolder: () => {},
    });
    await library.init();
    const first = { id: 'first', name: '灯笼', kind: 'prop', dataUrl: picture(1).dataUrl, inLibrary: true };
    // Saving one asset the normal way yields a complete record for the copies to start from.
    await library.saveAsset(OWNER, first, null, new Request(ORIGIN));
    // Reading, filling and writing the catalog happen inside one exclusive call, so other work
    // that uses the same lock cannot come between and be overwritten.
    await library.exclusive(async () => {
      const catalog = await library.catalog(OWNER);
      const model = catalog.assets['first'];
      if (!model) throw new Error('The picture was not saved');
      // The versions are taken off before copying; otherwise each copy's version would carry the
      // first asset's list inside it.
      const { versions: _versions, ...version } = model;
      for (let n = 1; n < ASSETS; n++) {
        // Ten repeats make a prompt of 150 characters, which gives every record some weight.
        const record = { ...version, id: `asset-${n}`, name: `灯笼${n}`, prompt: '雨后的长街，青石板上映着灯火。'.repeat(10) };
        catalog.assets[record.id] = { ...record, versions: [record] };
      }
      await library.writeCatalog(OWNER, catalog);
    });

    const times: number[] = [];
    for (let n = 0; n < 15; n++) {
      const began = performance.now();
      const reply = await library.handle(new Request(`${ORIGIN}/api/library/assets?storage=local`));
      // Reads the body to its end, so the time covers the whole list and not just the start of the
      // reply.
      for await (const _piece of reply?.body ?? []);
      times.push(performance.now() - began);
    }
    return [{ name: 'list of 10,000 assets', value: round(median(times), 0), aim: '≤ 100', unit: 'ms' }];
  } finally {
    // Removes the library and its settings even after a failure.
    rmSync(folder, { recursive: true, force: true });
  }
}) satisfies Measurement;
