/*
 * Drives the update service against a test server and compares what it reports, what it requests
 * and which files it leaves in the cache. The tests share one server and one fake of statfs, so a
 * test that depends on certain replies or free space sets them before it checks for updates. Whole
 * downloads come first, then disk space, waiting and speed, and at the end deltas, with their
 * fallback to the whole installer.
 */
import { randomBytes } from 'node:crypto';
import { statSync } from 'node:fs';
import { expect, it, vi } from 'vitest';
import { DOWNLOAD_CDN, DOWNLOAD_SITE, installerName } from '../../rules/releases.ts';
import { deltaOf, ORIGIN, releaseOf, sha256 } from './test-releases.ts';
import { brokenReply, type Fault, fileReply, finish, releaseServer } from './test-server.ts';

/**
 * Hoisted because vi.mock runs before the imports and needs the fake by then. By default it
 * reports about 4 GB free: 1e6 blocks of 4096 bytes.
 */
const { statfs } = vi.hoisted(() => ({ statfs: vi.fn(async () => ({ bavail: 1e6, bsize: 4096 })) }));
// Only statfs is replaced. The rest of the module stays real, so the tests work with real files.
vi.mock('node:fs/promises', async original => ({ ...(await original<object>()), statfs }));

const server = releaseServer();
const installer = randomBytes(1000);
const release = releaseOf(installer, '1.3.0');
const NAME = installerName('1.3.0');
const NO_ROOM = '磁盘空间不足，请清理空间后重试';
/**
 * Redirects to the same path on another host.
 */
const moved = (to: string) => () =>
  new Response(null, { status: 302, headers: { Location: to + new URL(release.downloadUrl).pathname } });
const part = (bytes: number) => installer.subarray(0, bytes);
/**
 * A partial reply whose range can be chosen freely. Its ten bytes don't matter, because the range
 * is compared before the length and the body.
 */
const ranged =
  (range: string): Fault =>
  () =>
    new Response(part(10), { status: 206, headers: { 'Content-Range': range } });

interface Case {
  /** The partial file that an earlier try left. */
  part?: Uint8Array;
  /**
   * Replies that take the place of the server's own, one for each request in turn. Once they are
   * used up, the server answers normally, which lets a second try succeed.
   */
  faults?: Fault[];
  /** Ranges that were asked for. */
  asked: string[];
  /**
   * Without an error the update must become ready.
   */
  error?: string;
  /** What is left of the partial file. */
  left?: number;
}

it.each<[string, Case]>([
  ['fetches the file with one request', { asked: ['whole'] }],
  ['continues where an earlier try has stopped', { part: part(10), asked: ['bytes=10-'] }],
  ['continues after a cut', { faults: [() => brokenReply(installer, 400)], asked: ['whole', 'bytes=400-'] }],
  ['continues after silence', { faults: [() => brokenReply(installer, 400, { silent: true })], asked: ['whole', 'bytes=400-'] }],
  ['begins again without range support', { part: part(10), faults: [() => fileReply(installer, null)], asked: ['bytes=10-'] }],
  ['takes a finished file as it is', { part: installer, asked: [] }],
  ['begins again if a finished file has other bytes', { part: randomBytes(1000), asked: ['whole'] }],
  ['begins again if the file is too large', { part: randomBytes(1001), asked: ['whole'] }],
  ['follows one redirect', { faults: [moved(DOWNLOAD_CDN)], asked: ['whole', 'whole'] }],
  [
    'follows no second redirect',
    {
      faults: [moved(DOWNLOAD_CDN), moved(DOWNLOAD_SITE), moved(DOWNLOAD_CDN), moved(DOWNLOAD_SITE)],
      asked: ['whole', 'whole', 'whole', 'whole'],
      error: '更新下载跳转过多',
    },
  ],
  [
    'keeps what it has when the second try is cut too',
    {
      faults: [() => brokenReply(installer, 400), () => new Response(null, { status: 503 })],
      asked: ['whole', 'bytes=400-'],
      error: '更新下载暂时不可用，稍后会重试',
      left: 400,
    },
  ],
  [
    'drops a reply for another range',
    { part: part(10), faults: [ranged('bytes 9-999/1000')], asked: ['bytes=10-'], error: '更新续传校验失败，请重新下载' },
  ],
  [
    'drops a reply of another length',
    { faults: [() => fileReply(part(999), null)], asked: ['whole'], error: '更新文件长度不一致' },
  ],
  [
    'drops a file that is too long',
    { faults: [() => new Response(randomBytes(1001))], asked: ['whole'], error: '更新文件大小超出预期' },
  ],
  [
    'refuses a file with other bytes',
    { faults: [() => new Response(randomBytes(1000))], asked: ['whole'], error: '更新文件校验失败，已停止安装' },
  ],
  [
    'refuses a compressed reply',
    {
      faults: [() => new Response(installer, { headers: { 'Content-Encoding': 'gzip' } })],
      asked: ['whole'],
      error: '更新文件传输格式不正确',
    },
  ],
])('a full download %s', async (_name, { part, faults = [], asked, error = '', left }) => {
  server.publish(release, installer);
  // Written before the service starts, so it looks like the remains of an earlier run.
  if (part) await server.write(`${release.sha256}.part`, part);
  server.faults = faults;
  const info = await finish(server.service().check());
  expect([info.status, info.error]).toEqual([error ? 'failed' : 'ready', error]);
  expect(server.asked).toEqual(asked.map(range => `${NAME} ${range}`));
  const names = (await server.names()).filter(name => name !== 'state.json');
  // There are three outcomes: the finished installer alone, the partial file alone if a later try
  // can continue it, or nothing after an error that makes the received bytes useless.
  expect(names).toEqual(error ? (left ? [`${release.sha256}.part`] : []) : [`${release.sha256}.exe`]);
  if (left) expect(await server.read(names[0]!)).toEqual(installer.subarray(0, left));
  else if (!error) expect(await server.read(names[0]!)).toEqual(installer);
});

it('keeps some disk space free, and removes the files of other releases', async () => {
  const [older, other] = [`${sha256('older')}.exe`, `${sha256('other')}.part`];
  for (const name of [older, other, 'install-note.txt']) await server.write(name, 'x');
  server.publish(release, installer);
  // The smallest number of blocks that is enough: 64 MiB to keep free, the size of the running
  // program, and the installer, rounded up to whole blocks. With one block less the download must
  // fail.
  const enough = Math.ceil((64 * 1024 * 1024 + statSync(process.execPath).size + installer.length) / 4096);
  statfs.mockResolvedValue({ bavail: enough - 1, bsize: 4096 });
  const updates = server.service();
  expect((await finish(updates.check())).error).toBe(NO_ROOM);
  // The old files are gone although the download failed, because cleaning comes before the
  // question of space. The note isn't named like an installer and stays.
  expect(await server.names()).toEqual(['install-note.txt', 'state.json']);
  statfs.mockResolvedValue({ bavail: enough, bsize: 4096 });
  expect((await finish(updates.check())).status).toBe('ready');
});

it('keeps an installer when the disk has no room to start it, and does not block paid requests', async () => {
  const copy = `install-${'a'.repeat(36)}.exe`;
  // Has the code that Node gives an error when a disk is full, so the service can tell it from
  // other failures.
  const full = Object.assign(new Error('ENOSPC: no space left on device, copyfile'), { code: 'ENOSPC' });
  server.publish(releaseOf(installer, '1.3.0', { updateMode: 'required' }), installer);
  const updates = server.service({ restart: () => Promise.reject(full) });
  const generation = new Request(`${ORIGIN}/api/derodo/v1/videos`, { method: 'POST' });
  const expectNoRoom = (service: typeof updates) => {
    expect(service.info()).toMatchObject({ status: 'failed', error: NO_ROOM });
    expect(service.blocksGeneration(generation)).toBe(false);
  };
  await finish(updates.check());
  // A required update that is ready blocks generation. The failed restart below must lift that, or
  // the user could neither update nor work.
  expect(updates.blocksGeneration(generation)).toBe(true);
  await expect(finish(updates.restart())).rejects.toThrow(NO_ROOM);
  expectNoRoom(updates);

  // 64 * 256 blocks of 4096 bytes are exactly 64 MiB, the part that must stay free, so nothing is
  // left for a copy.
  statfs.mockResolvedValue({ bavail: 64 * 256, bsize: 4096 });
  await server.write(copy, 'may still run');
  // A new service on the same cache stands for the next start of the program. It must find the
  // lack of space by itself, and it must not yet remove a copy that may still run.
  const later = server.service();
  await later.init();
  expectNoRoom(later);
  expect(await server.names()).toContain(copy);
  // The next check does remove the copy, but keeps the verified installer even though there is
  // still no room to start it.
  await finish(later.check());
  expectNoRoom(later);
  expect(await server.names()).toEqual([`${release.sha256}.exe`, 'state.json']);

  statfs.mockResolvedValue({ bavail: 1e6, bsize: 4096 });
  // Forgets the earlier requests, so the empty list below proves that the kept installer is used
  // without another download.
  server.asked.length = 0;
  expect((await finish(later.check())).status).toBe('ready');
  expect(server.asked).toEqual([]);
});

it('waits for the program’s own transfers, and respects the speed limit', async () => {
  server.publish(release, installer);
  let busy = true;
  const updates = server.service({ isBusy: () => busy, maxRate: 100, idleMs: 3000 });
  const checked = updates.check();
  // Waits longer than the idle limit of 3 seconds. Time spent waiting for other transfers must
  // lead to neither a request nor a timeout.
  await finish(new Promise(done => setTimeout(done, 5000)));
  expect(server.asked).toEqual([]);
  busy = false;
  const began = performance.now();
  expect((await finish(checked)).status).toBe('ready');
  // 1000 bytes at 100 a second. Being slow on purpose doesn't count as silence.
  expect(performance.now() - began).toBeGreaterThan(9900);
});

const base = randomBytes(900);
const baseRelease = releaseOf(base, '1.2.0', {}, 500);
// The first half of the old installer, ten new bytes, and the rest.
const next = Buffer.concat([base.subarray(0, 450), randomBytes(10), base.subarray(450)]);
/**
 * Has no deltas yet. A delta is signed for this version, hash and length, so it can only be made
 * afterwards and is then added to the release.
 */
const plain = releaseOf(next, '1.3.0');
/**
 * 450 + 10 + 450 bytes make the 910 of the new installer. The last copy reads from 450 in the old
 * installer but lands at 460 in the new one.
 */
const operations = [
  { kind: 'copy', offset: 0, bytes: 450 },
  { kind: 'download', offset: 450, bytes: 10 },
  { kind: 'copy', offset: 450, bytes: 450 },
] as const;

it.each<[string, Partial<{ wrong: boolean; part: number; fault: Fault; foreign: boolean }>, string[]]>([
  ['builds the installer from the last one', {}, ['plan whole', 'bytes=450-459']],
  [
    'is replaced by the whole installer when ranges fail',
    { fault: () => fileReply(next, null) },
    ['plan whole', 'bytes=450-459', 'whole'],
  ],
  ['is replaced by the whole installer when its result is wrong', { wrong: true }, ['plan whole', 'bytes=450-459', 'whole']],
  ['is not used when it is for another version', { foreign: true }, ['whole']],
  ['is not used when the whole download has begun', { part: 100 }, ['bytes=100-']],
])('a delta %s', async (_name, { wrong, part, fault, foreign }, asked) => {
  // The running version was installed from this cache.
  await server.write(
    'state.json',
    JSON.stringify({ highestSignedAt: 500, highestRevision: 1, release: baseRelease, base: null }),
  );
  // Without the old installer in the cache there would be nothing to copy from.
  await server.write(`${baseRelease.sha256}.exe`, base);
  // Copying from 1 instead of 0 keeps all lengths right and stays inside the old installer. The
  // plan is therefore accepted, and only the hash of the result gives it away.
  const steps = wrong ? [{ ...operations[0], offset: 1 }, ...operations.slice(1)] : [...operations];
  // The bytes are the same and only the version differs, which is enough for the delta to be
  // passed over.
  const from = foreign ? { ...baseRelease, version: '1.1.0' } : baseRelease;
  const { file, delta } = deltaOf(from, plain, steps);
  const release = { ...plain, deltas: [delta] };
  server.publish(release, next);
  server.files.set(`/desktop-updates/deltas/${delta.sha256}.json`, file);
  if (part) await server.write(`${plain.sha256}.part`, next.subarray(0, part));
  // The first entry returns nothing, so the plan arrives normally and the fault hits the range
  // request.
  if (fault) server.faults = [() => undefined, fault];
  const updates = server.service();
  await updates.init();
  const info = await finish(updates.check());
  // If the range was the last request, the delta has succeeded. Any request after it, or instead
  // of it, is for the whole installer.
  expect(info).toMatchObject({ status: 'ready', error: '', downloadMethod: asked.at(-1) === 'bytes=450-459' ? 'delta' : 'full' });
  const seen = server.asked.map(line => line.replace(`${NAME} `, '').replace(`${delta.sha256}.json`, 'plan'));
  expect(seen).toEqual(asked);
  // The hashes of random bytes have no fixed order, so the expected names are sorted. The old
  // installer stays beside the new one.
  expect(await server.names()).toEqual([`${baseRelease.sha256}.exe`, `${plain.sha256}.exe`, 'state.json'].sort());
  expect(await server.read(`${plain.sha256}.exe`)).toEqual(next);
});
