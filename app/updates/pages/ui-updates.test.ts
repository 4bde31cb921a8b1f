/*
 * Tests how page bundles are fetched, verified, put on trial and replaced, using real folders and
 * a simulated cloud. Each `start` makes a new `UiUpdates` on the same directory, so only
 * `state.json` and the snapshots carry over, as in a restart. `fetched` leaves a bundle waiting,
 * and `used` adds the restart that activates it and, if wanted, the confirmation. The numbers
 * given to `bundle` are signing times, and their order decides which pages count as newer.
 */
import { readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import { UPDATE_PATHS } from '../../rules/releases.ts';
import { type Bundle, ORIGIN, publishing } from './test-pages.ts';
import { BUNDLED_MANIFEST, hash } from './ui-update-core.ts';
import { UiUpdates } from './ui-updates.ts';

/**
 * Any SHA-256 value will do as a fingerprint here, because `UiUpdates` only compares it with the
 * one in each manifest.
 */
const runtime = hash('this build');
let world: ReturnType<typeof publishing>;
beforeEach(() => {
  world = publishing(runtime);
});
afterEach(() => rmSync(world.folder, { recursive: true }));

const directory = () => join(world.folder, 'page-updates');
/**
 * Reads the file instead of `updates.state`, so the tests see what the next start will find.
 */
const stored = () => JSON.parse(readFileSync(join(directory(), 'state.json'), 'utf8'));
const shown = (updates: UiUpdates) => readFileSync(join(updates.root, 'index.html'), 'utf8');

/** Simulates a start of the program. */
async function start(build = runtime) {
  const { bundledRoot, verificationKey, cloud } = world;
  const options = { directory: directory(), bundledRoot, verificationKey, origin: ORIGIN, fetcher: cloud.fetch };
  const updates = new UiUpdates({ ...options, runtime: build, requireBundledManifest: true });
  await updates.init();
  return updates;
}

async function fetched(updates: UiUpdates, bundle: Bundle) {
  world.cloud.published = bundle;
  expect(await updates.check()).toMatchObject({ status: 'ready', pending: bundle.manifest.id });
}

/** Fetches a bundle and starts the program with it. With `proved`, the bundle's trial has succeeded. */
async function used(bundle: Bundle, proved = true) {
  await fetched(await start(), bundle);
  // The bundle becomes active in `init` of this second start. Without `confirm`, `attempt` stays
  // in the saved state, and the next start takes the trial for a failed one.
  const updates = await start();
  if (proved) await updates.confirm();
  return updates;
}

it('fetches only changed files, shows them from the next start on, and keeps the last two bundles', async () => {
  const [first, second, third] = [20, 30, 40].map(at => world.bundle({ 'index.html': `pages of ${at}` }, at));
  const updates = await start();
  // The installed pages are signed at 10, and `init` raises the lower limit to that time even
  // though nothing was downloaded.
  expect(stored()).toEqual({ active: null, previous: null, pending: null, attempt: null, blocked: [], highestSignedAt: 10 });
  await fetched(updates, first!);
  // The other files of the bundle are the same as the installed ones, so they are copied from the
  // disk and only `index.html` is requested.
  expect(world.cloud.asked).toEqual([UPDATE_PATHS.manifest, UPDATE_PATHS.object(hash('pages of 20'))]);
  expect(shown(updates)).toBe('installed index.html');

  // The second bundle takes the place of the first as `pending`, so the first is never shown. Its
  // folder stays until `confirm` removes what is neither active, previous nor pending.
  await fetched(updates, second!);
  const next = await start();
  expect([shown(next), next.info().status]).toEqual(['pages of 30', 'activating']);
  // Nothing is fetched while new pages are on trial.
  expect(await next.check()).toMatchObject({ status: 'activating' });
  await next.confirm();
  await fetched(next, third!);
  const last = await start();
  expect(shown(last)).toBe('pages of 40');
  await last.confirm();
  // At the last confirmation the third bundle is active and the second is previous, so both
  // folders are needed.
  expect(readdirSync(join(directory(), 'snapshots')).sort()).toEqual([second, third].map(one => one!.manifest.id).sort());
});

describe('keeps everything as it was when the cloud gives', () => {
  const object = UPDATE_PATHS.object(hash('new'));
  const changed = (at = 20) => world.bundle({ 'index.html': 'new' }, at);
  const forged = () => {
    const { manifest, files } = changed();
    // The identifier doesn't cover the signature, so the manifest passes validation. The signing
    // time is part of the signed bytes, so changing 20 to 21 breaks the signature.
    return { files, manifest: { ...manifest, signature: { ...manifest.signature, issuedAt: 21 } } };
  };
  // Changes the answer for one path only, so the manifest is still accepted and the failure comes
  // from the file itself. `neW` has the right size but another hash, while `new!` has 4 bytes
  // where 3 are allowed.
  const reply = (path: string, text: string, options?: ResponseInit) => (asked: string) =>
    asked === path ? new Response(text, options) : undefined;
  it.each<[string, string, () => Bundle, ((path: string) => Response | undefined)?]>([
    ['another signing time than was signed', '页面更新发布签名无效，请使用官方完整安装包', forged],
    ['older pages', '页面更新版本早于已验证版本，拒绝回退发布', () => changed(9)],
    ['a path out of the folder', '页面更新文件无效：../../main.cjs', () => world.bundle({ '../../main.cjs': 'new' }, 20)],
    ['a changed byte', '页面更新文件校验失败：index.html', changed, reply(object, 'neW')],
    ['a byte too many', '页面更新下载超出大小限制', changed, reply(object, 'new!')],
    ['no file', '页面更新下载失败（503）', changed, reply(object, 'new', { status: 503 })],
  ])('%s', async (_what, error, bundle, instead) => {
    const updates = await start();
    const before = stored();
    world.cloud.published = bundle();
    if (instead) world.cloud.instead = instead;
    expect(await updates.check()).toEqual({ status: 'failed', error, active: null, pending: null });
    // No `staging-` folder and no snapshot may remain, and the lower limit for signing times must
    // not rise after a failure.
    expect([readdirSync(directory()), stored()]).toEqual([['state.json'], before]);
  });
});

it('sends one request for two checks, and skips pages that it already has or that another build needs', async () => {
  const updates = await start();
  // The same files give the same identifier as the installed pages. The time 10 equals the lower
  // limit, which is still accepted.
  world.cloud.published = world.bundle({}, 10);
  // The second call gets the promise of the first, because `checking` is set before anything is
  // awaited.
  const answers = await Promise.all([updates.check(), updates.check()]);
  expect([answers.map(({ status }) => status), world.cloud.asked]).toEqual([['current', 'current'], [UPDATE_PATHS.manifest]]);
  world.cloud.published = world.bundle({ 'index.html': 'new' }, 20, hash('another build'));
  expect(await updates.check()).toMatchObject({ status: 'incompatible', pending: null });
});

it('restores the old pages if a trial was not finished, and does not fetch the failed pages again', async () => {
  const [good, bad] = [20, 30].map(at => world.bundle({ 'index.html': `pages of ${at}` }, at));
  await used(good!);
  expect(shown(await used(bad!, false))).toBe('pages of 30');
  // `attempt` still names the bad bundle, so `init` blocks it and returns to `previous`, the good
  // one.
  const updates = await start();
  expect([shown(updates), updates.info()]).toEqual([
    'pages of 20',
    { status: 'rolled-back', active: good!.manifest.id, pending: null, error: '上次页面更新未完成启动，已恢复旧版' },
  ]);
  world.cloud.asked.length = 0;
  expect(await updates.check()).toMatchObject({ status: 'rolled-back', pending: null });
  // The manifest must be read to learn the identifier. As that is blocked, no file is requested.
  expect(world.cloud.asked).toEqual([UPDATE_PATHS.manifest]);
});

it('replaces damaged pages with the previous ones, and uses the installed pages if they are newer', async () => {
  // Only the identifiers are kept. Building the same files again below gives the same ones, since
  // they are hashes of the content.
  const [first, second] = [20, 30].map(at => world.bundle({ 'index.html': `pages of ${at}` }, at).manifest.id);
  await used(world.bundle({ 'index.html': 'pages of 20' }, 20));
  const damaged = (await used(world.bundle({ 'index.html': 'pages of 30' }, 30))).root;
  // The text has the same length as before, so only the hash reveals the change.
  writeFileSync(join(damaged, 'index.html'), 'pages of 31');
  expect(shown(await start())).toBe('pages of 20');
  // The installer brought pages that are newer than all others.
  world.install(world.bundle({ 'index.html': 'newly installed' }, 40));
  // The bundle of 20 is older than the installed 40, so the first start blocks it. The later
  // starts must come to the same result from the saved state.
  for (let again = 0; again < 3; again++) expect(shown(await start())).toBe('newly installed');
  expect(stored()).toMatchObject({ active: null, blocked: [second, first], highestSignedAt: 40 });
});

it('ignores the whole state if any part of it is damaged', async () => {
  const { root } = await used(world.bundle({ 'index.html': 'new' }, 20));
  // The list is built before the first write, so `stored()` still reads the good state. The three
  // texts are a valid record with a bad identifier, JSON that breaks off, and zero bytes.
  for (const text of [JSON.stringify({ ...stored(), previous: '../..' }), '{"active":', '\0\0']) {
    writeFileSync(join(directory(), 'state.json'), text);
    const updates = await start();
    expect([shown(updates), stored()]).toEqual([
      'installed index.html',
      expect.objectContaining({ active: null, highestSignedAt: 10 }),
    ]);
  }
  // Losing the state doesn't delete the downloaded files. They are just no longer in use.
  expect(readFileSync(join(root, 'index.html'), 'utf8')).toBe('new');
});

it('refuses an installation without its own manifest', async () => {
  // `start` requires this manifest, so its absence is an error instead of a lower limit of 0.
  rmSync(join(world.bundledRoot, BUNDLED_MANIFEST));
  await expect(start()).rejects.toThrow('安装包页面版本基线缺失或无效，请重新安装官方完整客户端');
});
