import { once } from 'node:events';
import { mkdirSync, mkdtempSync, readdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { createServer, type Socket } from 'node:net';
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
  const next = lockInstance(places, () => true);
  await expect.poll(() => calls).toBe(2);
  expect(await Promise.race([next, new Promise(done => setTimeout(done, 100, 'waiting'))])).toBe('waiting');
  first?.release();
});

it.runIf(process.platform === 'linux')('keeps the socket in the user data folder, even if the path is long', async () => {
  const places = { userData: join(folders().userData, 'deep'.repeat(30)), temp: folders().userData };
  const first = await lockInstance(places, () => true);
  expect([readdirSync(places.userData)[0], readdirSync(places.temp)]).toEqual(['instance.sock', []]);
  expect(await lockInstance(places, () => true)).toBeNull();
  first?.release();
});

// Windows has a named pipe instead, which disappears with its process.
it.skipIf(process.platform === 'win32').each<[what: string, leave: (place: string) => void]>([
  ['the socket of a killed instance', place => writeFileSync(place, '')],
  ['a folder with other files and folders', place => mkdirSync(join(place, 'folder', 'folder'), { recursive: true })],
  ['a link to a missing folder', place => symlinkSync(`${place}/missing`, place)],
])('takes the place of %s', async (_, leave) => {
  const places = folders();
  leave(join(places.userData, 'instance.sock'));
  expect(await lockInstance(places, () => true)).not.toBeNull();
  expect(await lockInstance(places, () => true)).toBeNull();
});

it.skipIf(process.platform === 'win32')('deletes nothing in a folder that a link in its place leads to', async () => {
  const places = folders();
  const linked = folders().userData;
  writeFileSync(join(linked, 'file'), '');
  symlinkSync(linked, join(places.userData, 'instance.sock'));
  expect(await lockInstance(places, () => true)).not.toBeNull();
  expect(readdirSync(linked)).toEqual(['file']);
});

it.skipIf(process.platform === 'win32').each([
  'instance.sock.1',
  'instance.sock', // of an older version
])('gives way to a faster start that has already replaced the old %s', async old => {
  const places = folders();
  const waiting: Socket[] = [];
  const ended = createServer(socket => void waiting.push(socket)).listen(join(places.userData, 'old'));
  await once(ended, 'listening');
  symlinkSync('old', join(places.userData, old));

  const starts = [1, 2, 3].map(() => lockInstance(places, () => true));
  await expect.poll(() => waiting.length).toBe(3);
  waiting[0]?.destroy();
  await Promise.race(starts);
  for (const socket of waiting) socket.destroy();
  expect((await Promise.all(starts)).filter(Boolean)).toHaveLength(1);
  ended.close();
});

it.skipIf(process.platform === 'win32')('keeps the number of files small', async () => {
  const places = folders();
  for (let starts = 0; starts < 10; starts++) (await lockInstance(places, () => true))?.release();
  expect(readdirSync(places.userData).length).toBeLessThan(5);
});
