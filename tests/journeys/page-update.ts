/*
 * Drives a packaged program through page updates served by a local cloud: four refused
 * publications, one that is downloaded and kept, and one that is rolled back. setUp builds the
 * program with a public key and returns publish, which writes a changed script and a newly signed
 * manifest into the folder the cloud serves. travel then asks the program through its page what it
 * did, and counts object requests in the cloud's log. The order matters: refusals come first
 * because they expect untouched state, and the accepted signing times rise from 1000 to 3000 and
 * 4000.
 */
import assert from 'node:assert/strict';
import { generateKeyPairSync } from 'node:crypto';
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { UPDATE_PATHS } from '../../app/rules/releases.ts';
import { contentId, hash } from '../../app/updates/pages/ui-update-core.ts';
import { signingBytes } from '../../app/updates/pages/ui-update-signature.ts';
import { SAMPLE_PASSWORD } from '../../cloud/account/accounts.ts';
import { signer } from '../../scripts/release/keys.ts';
import { publishPages, signPages } from '../../scripts/release/pages.ts';
import type { UiUpdateInfo } from '../../app/updates/index.ts';
import type { Journey } from '../journey.ts';
import { buildPackaged, openSecureCloud, packagedApp } from '../packaged-app.ts';

const FIRST_SCRIPT = 'workspace.js';
const INSTALLED_AT = 1000;
const OBJECTS = /^\/desktop-updates\/objects\//;
/**
 * Where this attribute is missing, edition() answers 'installed', so each publication can be told
 * apart by what it wrote here.
 */
const show = (edition: string) => `document.documentElement.dataset.edition = "${edition}"`;

/** A packaged program, and a cloud that publishes pages for it. */
async function setUp(folder: string) {
  const { privateKey } = generateKeyPairSync('ed25519');
  const stranger = generateKeyPairSync('ed25519').privateKey;
  const [program, webRoot] = [join(folder, 'program'), join(folder, 'web')];
  await buildPackaged(program, signer(privateKey).publicKey);
  const cloud = await openSecureCloud(folder, webRoot);
  writeFileSync(join(program, 'config.json'), JSON.stringify({ cloudOrigin: cloud.origin }));
  const installed = await signPages(program, signer(privateKey, INSTALLED_AT));
  await publishPages(program, installed, webRoot);

  /** Publishes the installed pages with `addition` at the end of `FIRST_SCRIPT`, and with `more` files. */
  function publish(addition: string, signedAt: number, { key = privateKey, more = {} } = {}) {
    // Starts from the installed script each time, so additions don't pile up. The newline keeps
    // the addition out of a comment on the last line.
    const script = `${readFileSync(join(program, 'ui', FIRST_SCRIPT), 'utf8')}\n${addition}`;
    const sha256 = hash(script);
    const object = join(webRoot, UPDATE_PATHS.object(sha256));
    writeFileSync(object, script);
    const { schema, runtime, files } = installed;
    // Later spreads win: an entry in `more` can't replace an installed file, and the changed
    // script replaces its installed entry. The size is in bytes, which differs from the string's
    // length once the script has characters outside ASCII.
    const changed = { ...more, ...files, [FIRST_SCRIPT]: { sha256, size: Buffer.byteLength(script) } };
    const content = { schema, runtime, files: changed };
    // The id is derived from the content before the signature is added, and the signature covers
    // the manifest with its id.
    const manifest = { ...content, id: contentId(content) };
    const signature = signer(key, signedAt).sign(issuedAt => signingBytes(manifest, issuedAt));
    writeFileSync(join(webRoot, UPDATE_PATHS.manifest), JSON.stringify({ ...manifest, signature }));
    return { id: manifest.id, object };
  }

  return { app: packagedApp(program, folder, cloud), cloud, stranger, publish };
}

async function travel(folder: string, tell: (text: string) => void): Promise<void> {
  const { app, cloud, stranger, publish } = await setUp(folder);
  const objects = () => cloud.log.find({ path: OBJECTS }).length;
  const ask = (action: 'info' | 'check') =>
    app.page.evaluate(async wanted => (await window.DaveduClientRelease!.pageUpdates!(wanted)) as UiUpdateInfo, action);
  const edition = () => app.page.evaluate(() => document.documentElement.dataset['edition'] ?? 'installed');
  /** Waits until the new pages have been accepted or rejected. Asking fails while the window changes to another page. */
  const decided = async (): Promise<UiUpdateInfo> => {
    const now = await ask('info').catch(() => null);
    if (now && now.status !== 'activating') return now;
    await pause(100);
    return decided();
  };
  try {
    await app.start();
    const untouched = { active: null, pending: null, enabled: true };
    assert.deepEqual(await ask('info'), { ...untouched, status: 'idle', error: '' });
    // Besides the error, this checks the disk: a refused update may leave no downloaded file
    // beside the state, and active and pending must still be empty.
    const refuses = async (error: string) => {
      assert.deepEqual(await ask('check'), { ...untouched, status: 'failed', error });
      assert.deepEqual(readdirSync(join(folder, 'data/page-updates')), ['state.json']);
    };
    // The time 2000 is later than 1000, so the foreign key is the one reason left for a refusal.
    publish(show('forged'), 2000, { key: stranger });
    await refuses('页面更新发布签名无效，请使用官方完整安装包');
    // 999 is just below the installed 1000, with the right key.
    publish(show('old'), INSTALLED_AT - 1);
    await refuses('页面更新版本早于已验证版本，拒绝回退发布');
    // Hash and size fit an empty file, so just the path is wrong.
    publish(show('outside'), 2000, { more: { '../main.js': { sha256: hash(''), size: 0 } } });
    await refuses('页面更新文件无效：../main.js');
    const { object } = publish(show('changed'), 2000);
    const bytes = readFileSync(object);
    // Flips the lowest bit of the first byte. The length still fits the manifest, so the hash has
    // to reveal the change.
    bytes[0]! ^= 1;
    writeFileSync(object, bytes);
    await refuses(`页面更新文件校验失败：${FIRST_SCRIPT}`);
    tell('pages with a foreign signature, an older signing time, a path outside their folder or a changed byte were refused');

    // A page that only writes an error to its console isn't broken.
    const good = publish(`${show('new')};console.error("Uncaught SyntaxError: caught and told")`, 3000);
    const before = objects();
    // A press during the program's first check, shortly after its start, does nothing.
    await cloud.log.quiet(3000, { path: '/api/client-release' });
    await app.page.click('#desktopCheckUpdates');
    await (await app.page.waitForSelector('::-p-text(检查并下载页面更新)'))?.click();
    await app.page.waitForSelector('::-p-text(页面更新已下载，尚未生效)');
    // The manifest lists the unchanged files too, but the program already has them, so one object
    // is requested.
    assert.equal(objects() - before, 1);
    assert.equal(await edition(), 'installed');
    tell("on the user's request one changed file was fetched, and the open pages stayed");

    await app.quit();
    await app.start();
    assert.equal(await edition(), 'new');
    await app.page.evaluate(async password => {
      const body = JSON.stringify({ username: 'demo', password });
      await fetch('/auth/login', { method: 'POST', headers: { 'Content-Type': 'application/json' }, body });
    }, SAMPLE_PASSWORD);
    // The wait for the navigation starts together with the reload; begun afterwards, it could miss
    // it.
    await Promise.all([app.page.waitForNavigation(), app.page.evaluate(() => location.reload())]);
    const kept = { status: 'current', active: good.id, pending: null, error: '', enabled: true };
    assert.deepEqual(await decided(), kept);
    tell('the next start showed the new pages; they were kept although a user signed in during their trial');

    // The edition is set before the error is thrown, so the broken script does leave its mark on
    // the page; reading 'new' later proves that another page took its place.
    const bad = publish(`${show('bad')};throw new Error("broken")`, 4000);
    assert.equal((await ask('check')).pending, bad.id);
    await app.quit();
    await app.start();
    const error = '新版页面脚本异常，已恢复旧版';
    assert.deepEqual(await decided(), { ...kept, status: 'rolled-back', error });
    await app.page.waitForFunction(() => document.documentElement.dataset['edition'] === 'new');
    assert.equal(await app.page.evaluate(async () => (await fetch('/auth/me')).status), 200);
    const fetched = objects();
    // The manifest in the cloud is still the bad one. The status stays, the error text is cleared,
    // and the object count must not rise.
    assert.deepEqual(await ask('check'), { ...kept, status: 'rolled-back' });
    assert.equal(objects(), fetched);
    tell('pages with an error at their start were replaced by the earlier ones, and were not downloaded again');
  } catch (failure) {
    tell(`the program wrote:\n${app.output}`);
    throw failure;
  } finally {
    await app.quit();
    await cloud.close();
  }
}

export default {
  title: 'A page update is signed and loads only changed files, and broken pages are replaced by the earlier ones',
  async run({ tell }) {
    const folder = mkdtempSync(join(tmpdir(), 'davedu-packaged-'));
    try {
      await travel(folder, tell);
    } finally {
      rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
    }
  },
} satisfies Journey;
