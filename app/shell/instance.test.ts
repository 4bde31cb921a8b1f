import { once } from 'node:events';
import { mkdirSync, mkdtempSync, readdirSync, writeFileSync } from 'node:fs';
import { createServer, type Socket } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, it } from 'vitest';
import { lockInstance } from './instance.ts';

const folders = () => ({ userData: mkdtempSync(join(tmpdir(), 'instance-')), temp: tmpdir() });

it('returns null while another instance keeps running, and waits for one that is ending', async () => {
  const places = folders();
  let stays = true;
  let calls = 0;
  const first = await lockInstance(places, () => {
    calls++;
    return stays;
  });
  expect(first).not.toBeNull();
  expect(await lockInstance(places, () => true)).toBeNull();
  expect(calls).toBe(1);

  // The second start waits until the first instance has ended.
  stays = false;
  const next = lockInstance(places, () => true);
  await expect.poll(() => calls).toBe(2);
  expect(await Promise.race([next, new Promise(done => setTimeout(done, 100, 'waiting'))])).toBe('waiting');
  first?.release();
});

it.runIf(process.platform === 'linux')('keeps the socket in the user data folder, even if the path is long', async () => {
  const places = { userData: join(folders().userData, 'deep'.repeat(30)), temp: folders().userData };
  const first = await lockInstance(places, () => true);
  expect([readdirSync(places.userData), readdirSync(places.temp)]).toEqual([['instance.sock'], []]);
  expect(await lockInstance(places, () => true)).toBeNull();
  first?.release();
});

// Windows has a named pipe instead, which disappears with its process.
it.skipIf(process.platform === 'win32')('replaces the socket that a killed instance left behind', async () => {
  const places = folders();
  const file = join(places.userData, 'instance.sock');
  const server = createServer().listen(file);
  await new Promise(done => server.once('listening', done));
  server.close();
  writeFileSync(file, '');
  expect(await lockInstance(places, () => true)).not.toBeNull();
});

it.skipIf(process.platform === 'win32').each([
  'instance.sock/socket',
  'instance.sock', // of an older version
])('gives way to a faster start that has already replaced the old %s', async old => {
  const places = folders();
  const address = join(places.userData, old);
  mkdirSync(dirname(address), { recursive: true });
  const waiting: Socket[] = [];
  const ended = createServer(socket => void waiting.push(socket)).listen(address);
  await once(ended, 'listening');

  const starts = [1, 2].map(() => lockInstance(places, () => true));
  await expect.poll(() => waiting.length).toBe(2);
  waiting[0]?.destroy();
  const first = await Promise.race(starts);
  waiting[1]?.destroy();
  expect((await Promise.all(starts)).filter(Boolean)).toEqual([first]);

  first?.release();
  expect(readdirSync(places.userData)).toEqual([]);
  ended.close();
});
