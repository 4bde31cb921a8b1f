// Measures how long the program checks its signed pages when it starts. It reads all installed and updated pages before the
// window shows any of them.
import { createHash, generateKeyPairSync } from 'node:crypto';
import { cpSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DEMO_MEDIA_FOLDER } from '../../app/rules/page-files.ts';
import { createUiUpdateService } from '../../app/updates/pages/ui-update-service.ts';
import { signer } from '../../scripts/release/keys.ts';
import { signPages } from '../../scripts/release/pages.ts';
import type { Measurement } from '../bench.ts';
import { median, round } from '../bench-windows.ts';
import { buildFolder } from '../../scripts/build-folder.mjs';

/**
 * A recursive listing gives each entry its bare name, so the path has to be joined from the folder
 * that the entry was found in.
 */
const filesIn = (folder: string) =>
  readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter(entry => entry.isFile())
    .map(entry => join(entry.parentPath, entry.name));

export default (async () => {
  const folder = mkdtempSync(join(tmpdir(), 'davedu-pages-'));
  try {
    const [program, userData] = [join(folder, 'program'), join(folder, 'data')];
    const bundledRoot = join(program, 'ui');
    // Where the filter refuses a folder, cpSync skips all that is in it, so node_modules stays out
    // as a whole, as does each source map.
    cpSync(buildFolder, program, { recursive: true, filter: file => !/node_modules$|\.map$/.test(file) });
    // This has to come before the signing, so that the manifest is made from the folder as it will
    // be checked. Without `force`, a missing folder throws here.
    rmSync(join(bundledRoot, DEMO_MEDIA_FOLDER), { recursive: true });
    // Each run makes its own key pair. The private half signs the pages, and the service below
    // gets the public half as its verification key, so the two must come from the same `key`.
    const key = signer(generateKeyPairSync('ed25519').privateKey);
    const manifest = await signPages(program, key);

    // The installed update is a copy of the same signed pages, so one manifest serves both. The
    // folder bears the manifest's id because state.json names the active snapshot by that id.
    const snapshot = join(userData, 'page-updates/snapshots', manifest.id);
    mkdirSync(snapshot, { recursive: true });
    cpSync(bundledRoot, snapshot, { recursive: true });
    writeFileSync(join(snapshot, '.manifest.json'), JSON.stringify(manifest));
    writeFileSync(join(userData, 'page-updates/state.json'), JSON.stringify({ active: manifest.id, blocked: [] }));

    // One check is the creation of a new service with all that it awaits. The fetcher answers with
    // an empty reply, so no network time gets in.
    const check = async () => {
      const service = await createUiUpdateService({
        app: { packaged: true, folder: name => (name === 'resources' ? program : userData) },
        bundledRoot,
        origin: 'https://cloud.test',
        fetcher: async () => new Response(),
        enabled: true,
        getWindow: () => null,
        onRoot: () => {},
        verificationKey: key.publicKey,
      });
      // A service that refused the snapshot would have another root, and its time would not be
      // that of a full check. Throwing keeps such a time out of the result.
      if (service.root() !== snapshot) throw new Error(`The pages were refused: ${service.info().error}`);
    };
    // The baseline covers the program's folder and the snapshot. The list is made once, ahead of
    // the clock, so walking the folders does not count.
    const files = [...filesIn(program), ...filesIn(snapshot)];
    const read = async () => {
      for (const file of files) createHash('sha256').update(readFileSync(file)).digest('hex');
    };
    const times = { check: [] as number[], read: [] as number[] };
    // Both kinds of work run in every turn, so a slow spell of the machine touches both. The plain
    // read goes first, and the check then finds files that were read a moment ago. The medians of
    // 15 turns hide single outliers; 60 ms against 50 ms would give 1.2.
    for (let turn = 0; turn < 15; turn++) {
      for (const [name, work] of [
        ['read', read],
        ['check', check],
      ] as const) {
        const began = performance.now();
        await work();
        times[name].push(performance.now() - began);
      }
    }
    const [checked, plain] = [median(times.check), median(times.read)];
    const detail = `${Math.round(checked)} against ${Math.round(plain)} ms`;
    return [
      {
        name: 'time to check the pages at a start ÷ time to read and hash them',
        value: round(checked / plain),
        aim: '≤ 1.5',
        detail,
      },
    ];
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}) satisfies Measurement;
