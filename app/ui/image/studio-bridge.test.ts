/*
 * Checks the image page, alone and embedded in the studio, against a simulated cloud. Each test
 * starts its own world. Pages opened in the same world share its cloud and stored data but keep
 * their own state in memory, which is how the tests imitate several windows. The list of orders
 * shows what was really requested, and so whether anything would be paid twice.
 */
import { expect, test } from 'vitest';
import type { StudioImageEntry } from '../kit/contracts/image.ts';
import { passTime, startWorld } from '../../../tests/image-world.ts';

const SCOPE = { owner: 'demo', projectId: 'inn', documentId: 'novel' };
/**
 * The key also serves as the name. The last argument overrides single fields, which the refusal
 * cases use to spoil one of them.
 */
const entry = (key: string, more = {}): StudioImageEntry => ({ key, name: key, kind: 'character', prompt: '斗笠客', ...more });

test('a key gets only one job even if it is requested several times, and a failed image only one retry', async () => {
  const world = await startWorld();
  const { bridge, gallery } = await world.open({ embedded: true });
  world.cloud.arm('image.partial');
  const styleRef = { id: 'ink', version: 1 };
  // The key b is listed twice on purpose.
  const run = { ...SCOPE, ratio: '9:16', entries: [entry('a', { styleRef }), entry('b'), entry('b')] };
  await bridge.generateStudioAssets(run);
  await passTime();
  // The same run again must only return what exists. The next check proves it, because
  // toMatchObject also compares the length of an array: two orders, one for a and one for b.
  const [failed] = await bridge.generateStudioAssets(run);
  expect(world.orders().map(({ body }) => body)).toMatchObject([
    { styleRef, stylePurpose: 'character', ratio: '9:16' },
    { count: 1 },
  ]);

  const retry = { ...SCOPE, ids: [failed?.id ?? ''] };
  expect(await bridge.retryStudioImages(retry)).toEqual({ retried: 1, failed: [], cancelled: false });
  // The failed image has already had its retry, so the same id counts for nothing now.
  expect((await bridge.retryStudioImages(retry)).retried).toBe(0);
  await passTime();
  // The failed image stays in the list next to its successful retry, so a appears twice.
  expect(bridge.studioResults('novel').map(({ key, error }) => [key, Boolean(error)])).toEqual([
    ['a', true],
    ['a', false],
    ['b', false],
  ]);
  expect(gallery.selectableImages()).toEqual([]);
});

test('two frames with the same script pay only once for a picture, and only once for its retry', async () => {
  const world = await startWorld();
  const frames = [await world.open({ embedded: true }), await world.open({ embedded: true })];
  world.cloud.arm('image.partial');
  const run = { ...SCOPE, ratio: '9:16', entries: [entry('a')] };
  // Both calls start before either has finished. The second frame is refused rather than queued.
  const atOnce = await Promise.allSettled(frames.map(({ bridge }) => bridge.generateStudioAssets(run)));
  expect(atOnce).toMatchObject([{ status: 'fulfilled' }, { reason: { message: '生图正在提交或上传，请稍后' } }]);
  await passTime();
  const seen = [];
  // One after the other, both frames now get the same image, and there is still a single order.
  for (const { bridge } of frames) seen.push(await bridge.generateStudioAssets(run));
  expect([seen[0]?.map(({ id }) => id), world.orders().length]).toEqual([seen[1]?.map(({ id }) => id), 1]);
  await passTime(5000);
  const ids = seen.flat().map(({ id }) => id);
  const retried = [];
  for (const { bridge } of frames) retried.push((await bridge.retryStudioImages({ ...SCOPE, ids })).retried);
  // The first frame retries and the second finds nothing left to do: one order plus one retry
  // makes two.
  expect([retried, world.orders().length]).toEqual([[1, 0], 2]);
});

// Each case replaces part of a valid request, so the refusal comes from that part alone.
test.each([
  [{ projectId: 'snow' }, '账号或项目已变化'],
  [{ ratio: '2:1' }, '剧本画幅无效'],
  [{ entries: [entry('a', { kind: 'person' })] }, '每项资产需有效提示词'],
  [{ entries: [entry('a', { prompt: '字'.repeat(2049) })] }, '每项资产需有效提示词'],
  [{ entries: [entry('a', { reference: { url: 'https://elsewhere.test/a.png' } })] }, '参考图上传地址无效'],
  [{ options: { ratio: '1:1', resolution: '2k', steps: 4, size: '2048x2048' } }, '生图参数已变化'],
])('case %# is refused before anything is stored', async (change, message) => {
  const page = await (await startWorld()).open({ embedded: true });
  await expect(page.bridge.generateStudioAssets({ ...SCOPE, ratio: '1:1', entries: [entry('a')], ...change })).rejects.toThrow(
    message,
  );
  // The lock must be free again, or the refused request would block the next one.
  expect([page.results.all, page.lock.held]).toEqual([[], false]);
});

test('the studio’s frame doesn’t change the prompt in the image page’s draft', async () => {
  const world = await startWorld();
  const [studio, page] = [await world.open({ embedded: true }), await world.open()];
  page.composer.setPrompt('写了一半');
  studio.bridge.studioOptions('9:16');
  studio.composer.choose({ resolution: '2k' });
  // A third page shows what was stored: the studio's resolution is shared, but its 9:16 ratio and
  // the prompt stay apart.
  const { composer, settings } = await world.open();
  expect([composer.prompt, settings.choices]).toMatchObject(['写了一半', { ratio: '1:1', resolution: '2k' }]);
});

test('a prompt that was typed before the cloud said who is signed in is added to the project’s draft', async () => {
  const world = await startWorld();
  (await world.open()).composer.setPrompt('写了一半');
  // Enough failures for every attempt until disarm is called.
  const failing = world.cloud.arm('refuse', { status: 502, match: { path: '/auth/me' }, times: 99 });
  const { account, composer, projectChanged } = await world.open();
  composer.setPrompt('雪夜');
  failing.disarm();
  await account.loadAccount();
  expect(composer.prompt).toBe('雪夜');
  projectChanged();
  // The stored draft comes first, then the newly typed prompt on its own line.
  expect(composer.prompt).toBe('写了一半\n雪夜');
  account.endSession();
  expect(composer.prompt).toBe('');
});

test('the program can update while the studio’s frame still holds a batch that the image page has cleared', async () => {
  const world = await startWorld();
  const page = await world.open();
  await page.batch.importFile(new File(['甲\n乙'], 'a.txt'));
  const studio = await world.open({ embedded: true });
  // Only the image page clears its batch. The studio's frame still holds the old one in memory,
  // and that must not hold up the update.
  await page.batch.clear();
  expect([studio.isIdle(), await studio.prepareRestart({ discardUnsaved: false })]).toEqual([true, true]);
});
