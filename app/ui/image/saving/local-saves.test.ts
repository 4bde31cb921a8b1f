/*
 * Checks how often a refused local save is repeated, depending on whether the image has expired.
 * Each case answers all requests with status 410 and starts the automatic saves three times, then
 * compares the record's state and message with the number of requests.
 */
import { expect, test, vi } from 'vitest';
import { passTime, startWorld } from '../../../../tests/image-world.ts';
import { isExpiring } from '../gallery/texts.ts';

const HOUR = 3_600_000;

test.each([
  ['expires in an hour is tried again', HOUR, '本地保存未完成，请重试保存', 3, true],
  ['expired an hour ago is not tried again', -HOUR, '图片已过期，请重新生成', 1, false],
])('a refused save of an image that %s', async (_, ahead, words, tries, isCounted) => {
  const page = await (await startWorld()).open();
  await page.generate();
  const id = page.results.all[0]?.id ?? '';
  page.results.update(id, { expiresAt: Date.now() + ahead });
  vi.stubGlobal('RozudovuLocalFiles', { enabled: true });
  const fetched = vi.fn(async () => Response.json({ error: '图片已过保存期限' }, { status: 410 }));
  vi.stubGlobal('fetch', fetched);
  for (let minute = 0; minute < 3; minute++) {
    page.localSaves.saveReadyImagesLocally();
    await vi.waitFor(() => expect(page.localSaves.busy).toBe(false));
    // Longer than the 60 seconds a failed save has to wait, so the unexpired image is due again in
    // each round.
    await passTime(65_000);
  }
  const record = page.results.get(id)!;
  expect([record.localSaveState, record.localSaveError]).toEqual(['error', words]);
  expect([fetched.mock.calls.length, isExpiring(record)]).toEqual([tries, isCounted]);
});
