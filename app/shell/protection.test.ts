/*
 * Checks that texts kept by `openProtection` survive a restart, stay unreadable in their files and
 * are refused after tampering. Key storage of the system is faked: `ring` plays the Linux key ring
 * and `system` steers PowerShell, while the files are real ones in temporary folders. A restart is
 * simulated by calling `openProtection` again on the same folder. The first two tests share
 * `folder`; the others use one of their own, because they change the platform and the state of the
 * fakes.
 */
import { mkdtempSync, readdirSync, readFileSync, renameSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeAll, expect, it, vi } from 'vitest';
import { openProtection } from './protection.ts';

/**
 * `vi.mock` is moved above the imports, so the state its factory uses must be hoisted as well.
 */
const system = vi.hoisted(() => ({ works: false, forbidden: false }));
/** Simulates `secret-tool`. It lists a locked entry without its secret, and reads nothing if the password prompt is closed. */
const ring = vi.hoisted(() => ({ entry: '', locked: false }));
vi.mock('./programs.ts', () => ({
  onPath: () => true,
  runProgram: async (_tool: string, [command]: string[], input: string) => {
    if (command === 'search') return { code: 0, output: ring.entry && '[/1]\nlabel = Test\n' };
    // Storing asks for the password again, and this time the user gives it.
    if (command === 'store') Object.assign(ring, { entry: input, locked: false });
    // A locked entry answers like a missing one, with code 1 and no output. Only `search` tells
    // the two apart.
    return ring.entry && !ring.locked ? { code: 0, output: ring.entry } : { code: 1, output: '' };
  },
  powerShell: async (script: string, { data }: { data: string }) => {
    if (system.forbidden) throw new Error('spawn EPERM');
    // Protecting succeeds even while `works` is false; any other script then fails. This imitates
    // a system that encrypts a key but won't open it again.
    return system.works || script.includes('::Protect(') ? { code: 0, output: data } : { code: 1, output: '' };
  },
}));

/** The permission bits for other users. Windows has none. */
const OTHERS = process.platform === 'win32' ? 0 : 0o077;
const folder = mkdtempSync(join(tmpdir(), 'protection-'));
beforeAll(() => void vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', ''));

it('keeps texts that only this user can read, each under its own name', async () => {
  const texts = await openProtection('Test', folder);
  expect(texts.keptBy).toBe('file');
  expect(await texts.write('first', '{"key":"价值"}')).toBe(true);
  expect(await texts.write('second', 'other')).toBe(true);
  expect(statSync(join(folder, 'protection.key')).mode & OTHERS).toBe(0);

  const again = await openProtection('Test', folder);
  expect(await again.read('first')).toBe('{"key":"价值"}');
  // An unknown name reads as an empty text, while an entry that can't be opened rejects.
  expect(await again.read('third')).toBe('');

  const files = readdirSync(join(folder, 'protected')).map(name => join(folder, 'protected', name));
  for (const file of files) {
    expect(statSync(file).mode & OTHERS).toBe(0);
    expect(readFileSync(file, 'utf8')).not.toMatch(/first|key|other/);
  }
  // A file that takes the name of another entry's file is refused.
  const [one = '', two = ''] = files;
  // Afterwards one name has no file and reads as empty, and the other finds foreign content and is
  // refused. Which is which depends on the folder's order, so the results are sorted.
  renameSync(one, two);
  const reads = await Promise.all(['first', 'second'].map(name => again.read(name).catch(() => 'refused')));
  expect(reads.sort()).toEqual(['', 'refused']);
});

it('refuses a text that was changed or encrypted with another key', async () => {
  const texts = await openProtection('Test', folder);
  const sealed = texts.seal('session');
  expect(texts.unseal(sealed)).toBe('session');
  // Sealing the same text twice must give different results, so equal texts can't be recognised.
  expect(sealed).not.toBe(texts.seal('session'));
  // The replacement depends on the present ending: if the text already ended in `AAA=`, writing
  // that again would change nothing and `unseal` would rightly succeed.
  expect(() => texts.unseal(sealed.slice(0, -4) + (sealed.endsWith('AAA=') ? 'BBB=' : 'AAA='))).toThrow();
  // Without its key file, the next start makes a new key, which must not open the old text.
  rmSync(join(folder, 'protection.key'));
  const other = await openProtection('Test', folder);
  expect(() => other.unseal(sealed)).toThrow();
});

// The two cases fail differently: `true` makes every PowerShell call throw, `false` lets
// protecting succeed and opening return code 1. Both must end with a key that a second start can
// read.
it.each([false, true])('uses a key file if Windows can’t protect the key (PowerShell forbidden: %s)', async forbidden => {
  system.forbidden = forbidden;
  const own = mkdtempSync(join(tmpdir(), 'protection-'));
  const platform = vi.spyOn(process, 'platform', 'get').mockReturnValue('win32');
  await (await openProtection('Test', own)).write('keys', 'kept');
  expect(await (await openProtection('Test', own)).read('keys')).toBe('kept');
  platform.mockRestore();
  system.forbidden = false;
});

it('on Windows, reads the texts again after a start in which the system refused to open the key', async () => {
  const own = mkdtempSync(join(tmpdir(), 'protection-'));
  const platform = vi.spyOn(process, 'platform', 'get').mockReturnValue('win32');
  system.works = true;
  await (await openProtection('Test', own)).write('keys', 'kept');
  system.works = false;
  const closed = await openProtection('Test', own);
  expect(closed.keptBy).toBe('file');
  // The read must reject here. An empty result would look as if nothing had ever been stored.
  await expect(closed.read('keys')).rejects.toThrow();
  system.works = true;
  // The refused start must have left the protected key and the text in place, or this read would
  // fail.
  expect(await (await openProtection('Test', own)).read('keys')).toBe('kept');
  platform.mockRestore();
});

it("on Linux, keeps the texts when the user closes the key ring's password prompt", async () => {
  const own = mkdtempSync(join(tmpdir(), 'protection-'));
  const platform = vi.spyOn(process, 'platform', 'get').mockReturnValue('linux');
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', 'unix:path=/bus');
  await (await openProtection('Test', own)).write('keys', 'kept');
  // From here `search` still lists the entry, but its secret can't be read.
  ring.locked = true;
  const closed = await openProtection('Test', own);
  expect(closed.keptBy).toBe('file');
  await expect(closed.read('keys')).rejects.toThrow();
  ring.locked = false;
  // Had the start with the locked ring stored a new key, the fake would have overwritten
  // `ring.entry`, and the old text would be lost.
  expect(await (await openProtection('Test', own)).read('keys')).toBe('kept');
  platform.mockRestore();
});
