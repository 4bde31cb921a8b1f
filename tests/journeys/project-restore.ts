// Cuts the power while a project's backup is restored. What the browser had not yet written to the disk must come back from the
// journal. No screen restores projects yet, so the test loads the module into a page itself.
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { build } from 'esbuild';
import type { Frame } from 'puppeteer-core';
import type { ProjectBackup } from '../../app/ui/kit/projects/backup/backup.ts';
import { databases } from '../../app/rules/databases.ts';
import { storedKeys } from '../../app/rules/stored-keys.ts';
import type { Journey } from '../journey.ts';
import { atState, atStoreWrite, startKills } from '../kills/index.ts';

/**
 * Source text that esbuild bundles for the page. `write` puts one text into two stores,
 * localStorage and the video run database, and `recover` runs the recovery and then reads both, so
 * a half-restored project shows up as two different texts. Saving passes on the stored revision,
 * or 0 when there is no run yet.
 */
const MODULE = `
  import { captureProject } from './app/ui/kit/projects/backup/backup.ts';
  import { recoverProjectRestore, restoreProject } from './app/ui/kit/projects/backup/restore.ts';
  import { readVideoRun, saveVideoRun } from './app/ui/kit/workflow/video-run-store.ts';
  const manager = { owner: 'demo', project: { id: 'inn', name: '客栈' }, data: { episodes: [], active: '' }, guard() {} };
  const key = ${JSON.stringify(storedKeys.workflowStoryboard('demo', 'inn'))};
  export async function write(text) {
    localStorage.setItem(${JSON.stringify(storedKeys.workflowSeries('demo', 'inn'))}, JSON.stringify(manager.data));
    localStorage.setItem(key, JSON.stringify({ text }));
    const revision = (await readVideoRun('demo', 'inn'))?.revision ?? 0;
    const run = { key: 'demo:inn', owner: 'demo', projectId: 'inn', episodeId: '', revision, mode: 'ready' };
    await saveVideoRun({ ...run, jobs: [{ id: 'a', state: 'succeeded', prompt: text }] });
  }
  export const capture = () => captureProject(manager);
  export const restore = backup => restoreProject(backup, manager);
  export async function recover() {
    await recoverProjectRestore('demo', 'inn');
    return [JSON.parse(localStorage.getItem(key)).text, (await readVideoRun('demo', 'inn')).jobs[0].prompt];
  }`;

interface Restoring {
  write(text: string): Promise<void>;
  capture(): Promise<ProjectBackup>;
  restore(backup: ProjectBackup): Promise<void>;
  recover(): Promise<string[]>;
}
/**
 * Exists in the page, not in this process; the declaration is for functions passed to `evaluate`.
 */
declare const restoring: Restoring;

export default {
  title: 'After a power cut during or right after a restore, either the whole old or the whole restored project is there',
  async run(tools) {
    // `resolveDir` is the repository's root, so the module's './app' imports resolve as if it lay
    // there. Nothing is written to the disk; the code comes back as text.
    const { outputFiles } = await build({
      stdin: { contents: MODULE, resolveDir: join(import.meta.dirname, '../..'), loader: 'ts' },
      ...{ bundle: true, write: false, format: 'iife', globalName: 'restoring', logLevel: 'error' },
    });
    const kills = await startKills(tools, { as: 'demo' });
    const { app } = kills;
    // A page loses its globals when the program restarts, so this has to run again after each
    // start.
    const open = async (): Promise<Frame> => {
      const page = app.page.mainFrame();
      await page.evaluate(`${outputFiles[0]?.text}; globalThis.restoring = restoring;`);
      return page;
    };
    let page = await open();
    await page.evaluate(() => restoring.write('备份'));
    // Captured once and used for each moment; it holds '备份' in both stores.
    const backup = await page.evaluate(() => restoring.capture());
    let isRestored = false;
    await kills.run({
      moments: {
        'the journal is written': atStoreWrite('after', { database: databases.workflowVideo, holds: run => 'journal' in run }),
        'the queues are restored': atStoreWrite('after', { database: databases.workflowVideo, holds: run => run.committed }),
        'the restore has just succeeded': atState(() => isRestored),
      },
      async prepare() {
        // Otherwise the flag from the round before would fulfil the last moment at once.
        isRestored = false;
        await page.evaluate(() => restoring.write('新稿'));
        // Restart the program, because the browser writes all its stored data to the disk when it ends.
        await app.quit();
        await app.start();
        page = await open();
      },
      async work() {
        await page.evaluate(backup => restoring.restore(backup), backup);
        // Set after the page has reported success, so the last moment can't come during the
        // restore.
        isRestored = true;
      },
      // `void` drops the assigned frame, so the callback returns nothing.
      resume: async () => void (page = await open()),
      async check({ moment }) {
        // While the journal is written but the run isn't committed, recovery must return the old
        // text; after that it must give the backup. A mixture such as ['备份', '新稿'] fails in each
        // case.
        const text = moment === 'the journal is written' ? '新稿' : '备份';
        assert.deepEqual(await page.evaluate(() => restoring.recover()), [text, text], moment);
      },
    });
  },
} satisfies Journey;
