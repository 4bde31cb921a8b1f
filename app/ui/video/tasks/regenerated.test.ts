// @vitest-environment node
import { expect, test } from 'vitest';
import { createWorld, generate } from '../../../../tests/boxed-page.ts';

const POST = { method: 'POST', path: '/api/derodo/v1/videos' };

test('a failed card that another page regenerated is not paid for again, even after this page ordered a video', async () => {
  const world = await createWorld();
  const other = await world.open();
  await other.passTime(100);
  // The first generation fails, which leaves a failed card in the stored list.
  world.cloud.arm('video.fail', { match: POST, atOnce: true });
  const [card] = generate(other);
  await other.passTime(5000);
  // This page opens after the failure but before the second generation, so it starts out knowing
  // only the failed card.
  const page = await world.open();
  await page.passTime(1000);
  // Block the history: the page must notice the second generation without it.
  world.cloud.arm('refuse', { status: 503, times: 100, match: { path: '/api/user/tasks' } });

  void other.regeneration.checkAndRegenerate(card!, { prompt: '雨停了。', automationReferences: null });
  await other.passTime(5000);
  // The new order falls between the other page's regeneration and this page's attempt to repeat
  // it.
  generate(page, { prompt: '江雾漫过石阶。' });
  await page.passTime(1000);
  void page.regeneration.checkAndRegenerate(page.list.taskList.tasks.find(({ status }) => status === 'failed')!);
  await page.passTime(10_000);
  // Three requests are expected: the first card, its regeneration in the other page, and the new
  // video. A fourth would pay for the failed card twice.
  expect(world.cloud.log.find(POST).map(({ body }) => Object(body).input.prompt)).toEqual([
    '雨夜，一盏灯慢慢亮起。',
    '雨停了。',
    '江雾漫过石阶。',
  ]);
});
