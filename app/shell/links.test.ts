/*
 * Plays both outcomes of a browser's install, where its link replaces the installer's or gets a
 * number, and expects only the installer's link afterwards.
 */
import { mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, vi } from 'vitest';
import { prepareLinkRemoval } from './links.ts';

it.each(['Davedu.lnk', 'Davedu (1).lnk'])("on Windows, removes the browser's link %s and keeps the installer's", async name => {
  vi.spyOn(process, 'platform', 'get').mockReturnValue('win32');
  const desktop = mkdtempSync(join(tmpdir(), 'links-'));
  vi.stubEnv('APPDATA', desktop);
  writeFileSync(join(desktop, 'Davedu.lnk'), 'of the installer');
  // The snapshot must be taken between the two writes, because a replaced link is restored from
  // it.
  const removeLinks = await prepareLinkRemoval('Davedu', desktop, 'abc');
  writeFileSync(join(desktop, name), 'chrome_proxy.exe --app-id=abc', 'utf16le');
  await removeLinks();
  expect(readdirSync(desktop)).toEqual(['Davedu.lnk']);
  expect(readFileSync(join(desktop, 'Davedu.lnk'), 'utf8')).toBe('of the installer');
});
