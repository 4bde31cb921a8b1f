/*
 * Checks which installer files are accepted, and follows one invitation from the file through a
 * registration until it is used up. The second test works with real files in a temporary folder,
 * and each call of `start` stands for a new run of the program on the same saved state.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { createInvitationLinks, installerInvitation } from './invitations.ts';

const ORIGIN = 'https://cloud.example';
const PROOF = 'f'.repeat(64);
const fileOf = (letter: string, receipt = '12345678') =>
  `[Invitation]\r\nCode=${letter.repeat(32)}\r\nProof=${PROOF}\r\nReceipt=${receipt}\r\n`;

// The limit of 512 applies before trimming, so the last file fails through its trailing spaces
// alone.
test.each([
  [`\uFEFF${fileOf('a')}\r\n`, true],
  [`${fileOf('a')}More=1`, false],
  [fileOf('A'), false],
  [fileOf('a', '1234567'), false],
  [fileOf('a').padEnd(513), false],
])('checks the form of an invitation file (%#)', (text, taken) => {
  expect(installerInvitation(text) !== undefined).toBe(taken);
});

test('keeps the first invitation until a registration has used it, and never takes it again', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'invitation-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const install = (text: string) => writeFileSync(join(folder, 'invitation.ini'), text);
  const start = () =>
    createInvitationLinks({ app: { folder: () => folder, packaged: true }, getWindow: () => null, origin: () => ORIGIN });
  const code = 'a'.repeat(32);
  install(fileOf('a'));
  const links = start();
  // A different receipt arrives while the first is pending and must not replace it.
  install(fileOf('b', '87654321'));
  expect(links.refresh()).toBe(false);

  const sent = async (url: string) =>
    (await links.prepare(new Request(url, { method: 'POST', body: '{"referral":"typed"}' }))).json();
  expect(await sent(`${ORIGIN}/auth/register?a=1`)).toEqual({ referral: code, installationInvitation: `${code}.${PROOF}` });
  expect(await sent('https://other.example/auth/register')).toEqual({ referral: 'typed' });

  expect([await links.clear('b'.repeat(32)), await links.clear(code)]).toEqual([false, true]);
  // The same receipt comes back after a restart. Only the saved list of handled receipts can
  // reject it.
  install(fileOf('a'));
  expect(start().read()).toBe('');
});
