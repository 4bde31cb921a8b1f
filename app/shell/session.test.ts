/*
 * Calls a session directly with standard requests, without a browser or a network. The first test
 * checks which requests from other sites are turned away, and the second follows files from a
 * request body through the download handler to the disk. The outcome of `save` travels back as
 * `message` in the JSON reply.
 */
import { mkdtempSync, readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { PAGE_FILE_PATH } from '../rules/manual-downloads.ts';
import { PRIVATE_PATHS } from './messages.ts';
import { createSession } from './session.ts';

const ORIGIN = 'https://cloud.test';

// A sibling subdomain counts as 'same-site' and is still refused when the method can change
// something. A cross-site GET passes.
it.each([
  ['POST', 'same-origin', 200],
  ['POST', 'cross-site', 403],
  ['DELETE', 'same-site', 403],
  ['GET', 'cross-site', 200],
])('a %s request to a cloud route from a %s page gets %i', async (method, site, status) => {
  const session = createSession({ origin: ORIGIN, title: '', icon: '' });
  // This handler answers 200 to everything, so a 403 must come from the session itself.
  session.handle(async () => new Response());
  const request = new Request(`${ORIGIN}/api/derodo/v1/videos`, { method, headers: { 'Sec-Fetch-Site': site } });
  expect((await session.answer(request)).status).toBe(status);
});

it('saves a file that a page made, and reports an incomplete one', async () => {
  const session = createSession({ origin: ORIGIN, title: '', icon: '' });
  const folder = mkdtempSync(join(tmpdir(), 'session-'));
  session.onDownload(async download => ({
    state: 'completed',
    message: await download.save(join(folder, download.suggestedName)),
  }));
  const send = async (path: string, body: string, query: Record<string, string>) => {
    const headers = { 'Sec-Fetch-Site': 'same-origin' };
    const address = `${ORIGIN}${path}?${new URLSearchParams({ name: 'a.zip', ...query })}`;
    return (await (await session.answer(new Request(address, { method: 'POST', headers, body }))).json()).message;
  };
  expect(await send(PRIVATE_PATHS.download, 'file', { size: '4' })).toBe('completed');
  // Three bytes arrive where `size` announces four, so the file counts as incomplete.
  expect(await send(PRIVATE_PATHS.download, 'fil', { size: '4' })).toBe('interrupted');
  expect(await send(PRIVATE_PATHS.download, '', { lost: '1' })).toBe('interrupted');
  // Here the end mark shows that the body is complete. It is cut off before saving: 'file-end'
  // leaves 'file' on disk.
  expect(await send(PAGE_FILE_PATH, 'file-end', { mark: '-end' })).toBe('completed');
  expect(readFileSync(join(folder, 'a.zip'), 'utf8')).toBe('file');
  // The mark is cut short. The earlier content under the same name is gone too, and an empty file
  // remains.
  expect(await send(PAGE_FILE_PATH, 'file-en', { mark: '-end' })).toBe('cancelled');
  expect(readFileSync(join(folder, 'a.zip'), 'utf8')).toBe('');
});
