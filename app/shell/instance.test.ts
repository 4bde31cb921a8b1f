/*
 * Exercises `lockInstance` with real sockets in fresh temporary folders, where several calls in
 * one process stand for several instances. They meet because they share the same `places`, from
 * which the address is derived.
 */
import { mkdtempSync, readdirSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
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
  // With `stays` false, the first instance holds the connection open and sends nothing, so `next`
  // can neither take the lock nor return null.
  const next = lockInstance(places, () => true);
  await expect.poll(() => calls).toBe(2);
  expect(await Promise.race([next, new Promise(done => setTimeout(done, 100, 'waiting'))])).toBe('waiting');
  first?.release();
});

it.runIf(process.platform === 'linux')('keeps the socket in the user data folder, even if the path is long', async () => {
  // The 120 bytes of 'deep' alone exceed the limit of 100, so the address goes through
  // /proc/self/fd. `temp` is a new folder here, so a socket put there would show.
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
  // A plain file makes listening fail with EADDRINUSE and accepts no connection, so `lockInstance`
  // removes it and tries again.
  writeFileSync(file, '');
  expect(await lockInstance(places, () => true)).not.toBeNull();
});
