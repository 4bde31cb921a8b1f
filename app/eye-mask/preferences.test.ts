/*
 * Runs the preferences against a real file in a temporary folder, sending requests through
 * `handle` and reading modes back with `getMode`. The steps build on each other: the first modes
 * are stored, then the account changes, and the file is damaged last because nothing can be read
 * after that.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { createEyeMaskPreferences } from './preferences.ts';

const ORIGIN = 'https://cloud.test';

it('keeps one mode for each account and model, and never overwrites a damaged file', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'eye-mask-'));
  const file = join(folder, 'modes.json');
  let owner = 'anna';
  const { handle, getMode } = createEyeMaskPreferences({ file, origin: ORIGIN, getOwner: () => owner });
  const post = async (model: string, mode: string) => {
    const address = `${ORIGIN}/api/desktop/eye-mask-settings?model=${model}`;
    return (await handle(new Request(address, { method: 'POST', body: JSON.stringify({ mode }) })))?.json();
  };
  // Both posts run at once and each rewrites the whole file, so without the queue one mode could
  // be lost.
  await Promise.all([post('a', 'soft-black'), post('b', 'rotate-ai')]);
  expect([await getMode('a'), await getMode('b')]).toEqual(['soft-black', 'rotate-ai']);
  // The owner is asked for on each call, so changing the variable switches the account. This one
  // has stored nothing and gets the default.
  owner = 'bert';
  expect(await getMode('a')).toBe('classic');
  expect(await post('', 'classic')).toMatchObject({ ok: false, error: '请先选择已添加的模型' });
  expect(await post('a', 'other')).toMatchObject({ ok: false, error: '未知的参考图处理方式' });
  await writeFile(file, '{"damaged');
  expect(await post('a', 'classic')).toMatchObject({ ok: false });
  // The read still fails after the refused post, which shows that the post didn't replace the
  // damaged file with a valid one.
  await expect(getMode('a')).rejects.toThrow();
  await rm(folder, { recursive: true });
});
