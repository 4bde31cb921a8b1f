// One project is on an office share that takes 20 seconds for every answer. Those who work on other projects must not notice it.
import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import { mkdirSync, readdirSync, readFileSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, relative } from 'node:path';
import { createClock } from '../../cloud/core/clock.ts';
import type { App } from '../harness.ts';
import type { Journey } from '../journey.ts';

/**
 * A quarter of the 20 seconds that the share takes, so a request that waited for even one of its
 * answers fails, while a slow machine still has some room.
 */
const AT_ONCE_MS = 5000;

/**
 * Returns the folder that the program reports for the project. `more` is spread last, so it can
 * add a `folderToken`; without one the program picks the place itself.
 */
const makeProject = async (app: App, id: string, more = {}): Promise<string> => {
  const { status, body } = await app.request('POST', '/api/library/projects', { id, name: id, ...more });
  assert.equal(status, 200, JSON.stringify(body));
  return body.project.localFolder;
};
/**
 * The key is new for each call. The two orders for the river project have the same content and are
 * still separate orders.
 */
async function order(app: App, projectId: string): Promise<void> {
  const video = { model: 'yunjing-2-pro', prompt: '雨后的长街', duration: 5, ratio: '16:9', resolution: '720p', taskNo: '1' };
  const key = { 'Idempotency-Key': `web:j2:${Date.now()}:${randomUUID()}` };
  assert.equal((await app.request('POST', '/api/derodo/v1/videos', { ...video, projectId }, key)).status, 200);
}
const videosIn = (project: string) => readdirSync(join(project, '视频')).filter(name => !name.startsWith('.'));

async function msOf(work: () => Promise<unknown>): Promise<number> {
  const began = performance.now();
  await work();
  return Math.round(performance.now() - began);
}

/**
 * The time is checked after the work has ended. Work that hangs isn't cut off after 5 seconds, and
 * a rejection passes through unchanged.
 */
async function assertNotDelayed(what: string, work: () => Promise<unknown>): Promise<number> {
  const ms = await msOf(work);
  assert.ok(ms < AT_ONCE_MS, `${what} took ${ms} ms`);
  return ms;
}

export default {
  title: 'A share that answers after 20 seconds delays only its own project',
  async run({ start, tell }) {
    // The test switches the slow disk on by writing the share's path to this file, and off by
    // removing it. The file doesn't exist yet, so the first start and the preparation run at
    // normal speed.
    const sign = join(tmpdir(), `davedu-share-${randomUUID()}`);
    const preload = [join(import.meta.dirname, '../faulty-disk.mjs')];
    const cloud = { clock: createClock({ speed: 0.1 }), pace: 'staged' } as const;
    const app = await start({ as: 'demo', preload, env: { DAVEDU_TEST_FAULTS: sign }, cloud });
    // The resolved path is needed because the project's folder is compared with it as text below.
    const share = join(realpathSync(app.home), '共享盘');
    mkdirSync(share);
    app.desktop.answer('选择项目文件夹', share);
    const chosen = await app.page.evaluate(() => window.DaveduProjectFolders?.choose());
    const shared = await makeProject(app, 'shared', { folderToken: chosen && 'token' in chosen && chosen.token });
    assert.equal(shared, join(share, 'shared'));
    const river = await makeProject(app, 'river');
    const dot = { kind: 'prop', dataUrl: `data:image/png;base64,${DOT}` };
    for (const projectId of ['shared', 'river'])
      assert.equal(
        (await app.request('POST', '/api/library/assets', { ...dot, id: `lamp-${projectId}`, name: '灯笼', projectId })).status,
        200,
      );

    // The program is stopped before the share becomes slow, so the new process meets the slow
    // share from its first access on.
    await app.quit();
    writeFileSync(sign, share);
    let usualMs: number;
    try {
      usualMs = await msOf(() => app.start());
      const open = (id: string) => app.request('GET', `/api/library/workflow/${id}/draft`);
      // This request and the renaming below aren't awaited yet. They must still be waiting for the
      // share while the other requests are timed.
      const sharedOpens = open('shared');
      const change = app.request('PUT', '/api/library/projects/shared', { name: '共享' });
      await Promise.all([order(app, 'shared'), order(app, 'river')]);
      // The elements are awaited one after another, so each time belongs to one request alone.
      const times = [
        await assertNotDelayed('the list', () => app.request('GET', '/api/library/projects?storage=local')),
        await assertNotDelayed('another project', async () => assert.equal((await open('river')).status, 200)),
        await assertNotDelayed('a new project', () => makeProject(app, 'hill')),
        await assertNotDelayed('the list of all works', async () => {
          const { assets } = (await app.request('GET', '/api/desktop-local/results')).body;
          const states = assets.map(({ id, fileState }: { id: string; fileState: string }) => [id, fileState]);
          assert.deepEqual(Object.fromEntries(states), { 'lamp-shared': 'error', 'lamp-river': 'saved' });
        }),
        await assertNotDelayed('the videos of another project', () =>
          app.request('GET', '/api/desktop-local/project-results?projectId=river'),
        ),
      ];
      // Moves the cloud's clock on by ten minutes, so that both videos get finished. The sign
      // still exists here, so only the one for the river project is expected on the disk.
      app.cloud.clock.advance(600_000);
      await app.until(() => videosIn(river).length === 1);
      tell(
        `list, another project, a new one, all works and videos took ${times.join(', ')} ms; another project’s video was saved`,
      );

      assert.deepEqual([(await sharedOpens).status, (await change).status], [200, 503]);
      await assertNotDelayed('another project afterwards', () => open('river'));
      tell('the project on the share opened from the records on this computer; it could not be renamed');
    } finally {
      // The video of the shared project can't arrive before this, and nothing orders it again: the
      // wait below proves that the program tries again by itself.
      rmSync(sign);
    }
    await app.until(() => videosIn(shared).length === 1);
    tell('when the share answered again, its video was saved there');

    // A start that asked the share once for each of these projects in turn would need 50 × 20 =
    // 1000 seconds.
    for (let n = 0; n < 50; n++) await makeProject(app, `old-${n}`);
    await app.quit();
    const desktop = join(realpathSync(app.home), 'Desktop');
    const library = realpathSync(app.library);
    const account = join(library, readdirSync(library)[0] ?? '');
    // Every path in the records that began with the desktop now begins with the share, as if the
    // library had been copied from there. The program has to be stopped, or it could overwrite
    // these files.
    for (const name of ['素材索引.json', '项目与草稿.json'])
      writeFileSync(join(account, name), readFileSync(join(account, name), 'utf8').replaceAll(desktop, share));
    const settings = { defaultRoot: join(share, relative(desktop, library)) };
    writeFileSync(join(app.userData, 'local-media-settings.json'), JSON.stringify(settings));
    writeFileSync(sign, share);
    try {
      const ms = await msOf(() => app.start());
      // The margin is shorter than one answer of the share: a start that waited for one answer
      // more than the earlier start would exceed it by about 5 seconds.
      assert.ok(ms < usualMs + 15_000, `the window opened after ${ms} ms instead of ${usualMs} ms`);
      await order(app, 'river');
      app.cloud.clock.advance(600_000);
      await app.until(() => videosIn(river).length === 2);
      tell(`the library had moved here from the share with 50 projects: it opened in ${ms} ms, and a video was saved in it`);
    } finally {
      rmSync(sign);
    }
  },
} satisfies Journey;

/**
 * Declared below its use, which works because `run` is called after the whole module has been
 * evaluated.
 */
const DOT = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';
