/*
 * Tests the updater from the published feed to the restart, against a test server and a real cache
 * folder. Most tests first bring a service to the state `ready` with version 1.3.0, then change
 * the feed, the cached file or the restart, and check what survives. A second service on the same
 * folder stands for a restarted program. The central rule is that a failed check keeps an accepted
 * release.
 */
import { randomBytes } from 'node:crypto';
import { mkdir, symlink, utimes } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, it, vi } from 'vitest';
import { Failure } from '../../rules/failure.ts';
import type { AppRelease } from '../../rules/releases.ts';
import { ORIGIN, releaseOf } from './test-releases.ts';
import { finish, releaseServer } from './test-server.ts';
import { UpdateCache } from './update-cache.ts';

const server = releaseServer();
const installer = randomBytes(100);
/**
 * Signed at 1000. Later cases use 999 and 2000 to be older or newer than this.
 */
const release = releaseOf(installer, '1.3.0', {}, 1000);
const GENERAL = '更新准备失败，当前版本可以继续使用；请稍后重试或从官网下载安装';

/** A service whose installer is ready, at revision 5. */
async function ready(options = {}) {
  server.publish(release, installer, 5);
  const updates = server.service(options);
  expect(await finish(updates.check())).toMatchObject({ status: 'ready', error: '', downloadedBytes: 100, totalBytes: 100 });
  // Forget the download made here, so that a test sees only later ones. Reading the feed adds
  // nothing to this list.
  server.asked.length = 0;
  return updates;
}

it('remembers the accepted release after a restart, and keeps the running version’s installer for deltas', async () => {
  await ready();
  const later = server.service();
  expect(await later.init()).toMatchObject({ status: 'ready', release: { version: '1.3.0' }, downloadedBytes: 100 });
  // The accepted revision was 5, and the new service knows it only from the state file.
  server.feed['revision'] = 4;
  expect((await finish(later.check())).error).toBe('更新信息早于已验证发布，已保留准备好的更新');
  expect(server.asked).toEqual([]);

  // Now the release is the running version itself, so it is no longer offered but becomes the base
  // for deltas.
  const installed = server.service({ currentVersion: '1.3.0' });
  expect(await installed.init()).toMatchObject({ status: 'idle', release: null, totalBytes: 0 });
  server.publish(null, undefined, 6);
  expect(await finish(installed.check())).toMatchObject({ status: 'idle', error: '' });
  // The revision stays 5 although the feed had 6: only an accepted release raises it.
  expect(JSON.parse(String(await server.read('state.json')))).toMatchObject({
    highestSignedAt: 1000,
    highestRevision: 5,
    release: null,
    base: { version: '1.3.0' },
  });

  // JSON allows the spaces at the end, so the text still parses. The state is ignored because of
  // its length.
  await server.write('state.json', `${JSON.stringify({ highestSignedAt: 1000, release, base: null })}${' '.repeat(131_072)}`);
  expect(await server.service().init()).toMatchObject({ status: 'idle', release: null });
});

/**
 * Signed later than the accepted release, so only its lower version can be the reason for the
 * refusal.
 */
const older = releaseOf(randomBytes(9), '1.2.9', {}, 2000);
// The rows follow the order of the checks. Revision 5 equals the accepted one and passes, so that
// row fails only because nothing is offered. The changed release was not signed again, and the one
// at a foreign address is correctly signed but still refused.
it.each<[string, AppRelease | null | object, number, string]>([
  ['an older feed', release, 4, '更新信息早于已验证发布，已保留准备好的更新'],
  ['nothing', null, 5, '更新信息未包含已验证版本，已保留准备好的更新'],
  ['an older release', older, 6, '更新信息未包含已验证版本，已保留准备好的更新'],
  ['something else', { version: 'new' }, 6, '更新信息格式无效，已保留已验证版本'],
  ['a release signed earlier', releaseOf(randomBytes(9), '1.4.0', {}, 999), 6, '更新信息早于已验证版本，已保留当前软件'],
  ['a changed release', { ...release, updateMode: 'urgent' }, 6, GENERAL],
  [
    'an installer at a foreign address',
    releaseOf(installer, '1.4.0', { downloadUrl: 'https://elsewhere.test/setup.exe' }, 2000),
    6,
    '新版下载地址尚不支持自动更新，请使用官方下载入口',
  ],
])('stays ready when the cloud publishes %s', async (_name, published, revision, error) => {
  const updates = await ready();
  server.publish(published as AppRelease, undefined, revision);
  expect(await finish(updates.check())).toMatchObject({
    status: 'ready',
    error,
    release: { version: '1.3.0', updateMode: 'optional' },
  });
  expect(server.asked).toEqual([]);
});

it('replaces the release that is ready by a newer one, even if both have the same signing time', async () => {
  const updates = await ready();
  // Its signing time equals the accepted 1000, and only a smaller one is refused. The server gets
  // no installer for it, so the download fails.
  const newer = releaseOf(randomBytes(50), '1.4.0', {}, 1000);
  server.publish(newer, undefined, 6);
  const info = await finish(updates.check());
  // The old installer is no longer offered once the newer release is accepted, even though the new
  // download failed.
  expect(info).toMatchObject({ status: 'failed', release: { version: '1.4.0' }, downloadedBytes: 0, manualVersion: '1.4.0' });
  await expect(updates.restart()).rejects.toThrow('更新尚未准备完成');
});

// The limit for a feed is 128 * 1024 = 131,072 bytes. The notes alone fill it, and the rest of the
// JSON exceeds it.
it.each<[object, string]>([
  [{ ok: false }, '更新信息格式无效'],
  [{ ok: true, revision: -1 }, '更新信息格式无效'],
  [{ ok: true, revision: 1, notes: 'x'.repeat(131_072) }, '更新信息格式无效'],
  [{ ok: true, revision: 1, app: {} }, '更新信息格式无效，已保留已验证版本'],
])('refuses the feed %j', async (feed, error) => {
  server.feed = feed as never;
  expect(await finish(server.service().check())).toMatchObject({ status: 'failed', error, release: null });
});

it('reads the older form of the feed, and offers a manual download on macOS', async () => {
  server.feed = { ok: true, revision: 1, app: release };
  const updates = server.service({ system: { platform: 'darwin', arch: 'arm64' } });
  // The manual address is set before the system is checked, so it is there despite the error.
  expect(await finish(updates.check())).toMatchObject({
    error: '当前系统请使用对应平台的完整安装包',
    manualDownloadUrl: release.downloadUrl,
    manualVersion: '1.3.0',
  });
});

it('fetches the installer again if its bytes have changed', async () => {
  const updates = await ready();
  // An unchanged file is reused without a download.
  await finish(updates.check());
  expect(server.asked).toEqual([]);
  // The size stays the same, and the file's time is not newer.
  await server.write(`${release.sha256}.exe`, randomBytes(100));
  // Neither the size nor a newer time gives the change away, so the updater must notice it in
  // another way.
  await utimes(join(server.folder, `${release.sha256}.exe`), 1, 1);
  expect(await finish(updates.check())).toMatchObject({ status: 'ready', error: '' });
  expect(server.asked).toHaveLength(1);
  expect(await server.read(`${release.sha256}.exe`)).toEqual(installer);
});

/**
 * The slash at the end and the query must not let a paid request through.
 */
const generation = new Request(`${ORIGIN}/api/derodo/v1/videos/?a=1`, { method: 'POST' });
it('stops generation immediately for an urgent release, and for a required one when its installer is ready', async () => {
  // The second value says whether generation is blocked while the installer is still missing.
  for (const [updateMode, meanwhile] of [
    ['optional', false],
    ['required', false],
    ['urgent', true],
  ] as const) {
    const pressing = releaseOf(installer, '1.3.0', { updateMode });
    server.publish(pressing, installer);
    const updates = server.service();
    const failed = () => new Response(null, { status: 503 });
    // These replies make the download fail, not the feed. The release is therefore accepted
    // already, and an urgent one blocks at once.
    server.faults = [failed, failed];
    expect((await finish(updates.check())).status).toBe('failed');
    expect(updates.blocksGeneration(generation)).toBe(meanwhile);
    expect((await finish(updates.check())).status).toBe('ready');
    expect(updates.blocksGeneration(generation)).toBe(updateMode !== 'optional');
    // The same address with GET starts no generation, so it is never blocked.
    expect(updates.blocksGeneration(new Request(generation.url))).toBe(false);
    expect(updates.request(generation).headers.get('x-davedu-update-ready')).toBe('1.3.0');
    // Spoil the cached installer. Otherwise the next round would find it valid, and its first
    // check would not fail.
    await server.write(`${release.sha256}.exe`, '');
  }
});

it('restarts into the release that was ready when the user asked, even while a check is running', async () => {
  let hangs = false;
  // Once `hangs` is set, the fetcher never settles and ignores the abort signal. The restart waits
  // for the running check, so it would hang too if the check relied on the fetcher to stop.
  const updates = await ready({ fetcher: (request: Request) => (hangs ? new Promise(() => {}) : server.fetch(request)) });
  hangs = true;
  // The check must start first, because during a restart `check` only returns the current state.
  const checked = updates.check();
  const [info] = await finish(Promise.all([updates.restart({ discardUnsaved: true }), updates.restart(), checked]));
  expect(info).toMatchObject({ status: 'restarting', error: '' });
  const file = join(server.folder, `${release.sha256}.exe`);
  // Two calls give one order: the second shares the first one's promise, and with it
  // `discardUnsaved`.
  expect(server.orders).toEqual([{ kind: 'app', file, release: { ...release, required: false }, discardUnsaved: true }]);
});

// Only a spoiled installer costs the state `ready`. A file that is merely in use may work at the
// next try, and its message doesn't show the path from the system's error.
it.each<[string, () => Promise<unknown>, string, object]>([
  ['work is not saved', async () => {}, '草稿尚未保存', { status: 'ready', error: '草稿尚未保存' }],
  [
    'the installer has changed',
    () => server.write(`${release.sha256}.exe`, randomBytes(100)),
    '更新文件校验失败，请重新下载',
    { status: 'failed', error: '更新文件校验失败，请重新下载' },
  ],
  [
    'another program uses the installer',
    async () => void vi.spyOn(UpdateCache.prototype, 'verify').mockRejectedValueOnce(new Error("EBUSY: open 'C:\\Users\\lin'")),
    '更新安装器未能启动',
    { status: 'ready', error: '更新安装器未能启动' },
  ],
])('keeps working when a restart fails because %s', async (_name, spoil, message, info) => {
  // This restart always rejects. Where another message is expected, the failure came earlier,
  // while the installer was verified.
  const updates = await ready({ restart: () => Promise.reject(new Failure('草稿尚未保存')) });
  await spoil();
  await expect(finish(updates.restart())).rejects.toThrow(message);
  expect(updates.info()).toMatchObject(info);
  expect(updates.request(generation).headers.has('x-davedu-update-ready')).toBe(updates.info().status === 'ready');
  // The next check recovers in each case; for the changed installer it has to download again.
  expect((await finish(updates.check())).status).toBe('ready');
});

// The files stay in the folder between the calls, and the one with the latest file time decides.
// The success at 200 hides the failure at 100. The file at 50 is written last but isn't the
// newest, so it changes nothing.
it('reports the last installation if it failed and its version is newer than this one', async () => {
  const result = async (digit: string, time: number, value: object) => {
    const name = `install-${digit.repeat(36)}.result.json`;
    // The byte order mark at the start must not spoil the parsing.
    await server.write(name, `\ufeff${JSON.stringify(value)}`);
    await utimes(join(server.folder, name), time, time);
    return (await server.service().init()).installError !== '';
  };
  expect(await result('a', 100, { status: 'failed', version: '1.3.0' })).toBe(true);
  expect(await result('b', 200, { status: 'installed', version: '1.3.0' })).toBe(false);
  expect(await result('c', 300, { status: 'failed', version: '1.2.0' })).toBe(false);
  expect(await result('d', 50, { status: 'failed', version: '1.3.0' })).toBe(false);
});

it('does nothing when it is disabled, and refuses a folder that is a link', async () => {
  // Asking the cloud would fail here and leave an error, so the empty `error` below shows that
  // nothing was asked.
  const disabled = server.service({ enabled: false, fetcher: () => Promise.reject(new Error('asked')) });
  await disabled.init();
  expect(await disabled.check()).toMatchObject({ status: 'disabled', development: true, error: '' });
  await expect(disabled.restart()).rejects.toThrow('更新尚未准备完成');
  expect(await server.names()).toEqual([]);

  await mkdir(join(server.folder, 'real'));
  // On Windows a junction needs no special rights, unlike a symbolic link. Other systems ignore
  // this argument.
  await symlink(join(server.folder, 'real'), join(server.folder, 'link'), 'junction');
  await expect(server.service({ directory: join(server.folder, 'link') }).init()).rejects.toThrow('更新缓存目录不可用');
  expect(() => server.service({ origin: 'http://cloud.test' })).toThrow('更新服务地址无效');
});

it('checks soon after the start and then every half hour, until it is closed', async () => {
  const updates = server.service();
  const check = vi.spyOn(updates, 'check').mockResolvedValue(updates.info());
  updates.start();
  // The steps add up: 14,999 + 1 = 15,000 ms brings the first check. After another half hour the
  // clock is at 1,815,000 ms, and the interval has fired once, at 1,800,000.
  for (const [ms, checks] of [
    [14_999, 0],
    [1, 1],
    [30 * 60_000, 2],
  ] as const) {
    await vi.advanceTimersByTimeAsync(ms);
    expect(check).toHaveBeenCalledTimes(checks);
  }
  updates.close();
  // An hour would bring two more checks if the interval were still running.
  await vi.advanceTimersByTimeAsync(60 * 60_000);
  expect(check).toHaveBeenCalledTimes(2);
});
