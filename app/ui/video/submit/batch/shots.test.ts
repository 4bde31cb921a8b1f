// @vitest-environment node
import { expect, test } from 'vitest';
import { createWorld, type Page, type World } from '../../../../../tests/boxed-page.ts';

const MINUTE = 60_000;
const POST = { method: 'POST', path: '/api/derodo/v1/videos' };

/** A page whose runner releases the shots of its batch, or holds them. */
async function openPage(world: World, isReleased: boolean): Promise<Page> {
  const page = await world.open();
  release(page, isReleased);
  await page.pass(1000);
  return page;
}
const release = (page: Page, isReleased = true) => (page.window.DaveduBatchRunner = { canSubmit: () => isReleased });

function queueShot(page: Page, sourceText = '江雾漫过石阶。') {
  const { record, list, queue, tables } = page;
  const [model = ''] = Object.keys(tables.videoModels.modelCapabilities);
  const resolution = tables.videoModels.modelVariants[model]?.[0]?.resolution;
  const task = record.makeGenerationTask({
    taskNo: list.taskList.takeTaskNo(),
    prompt: sourceText,
    fixedPrompt: '',
    requestPrompt: sourceText,
    images: [],
    media: [],
    options: { model, resolution, video_aspect_ratio: '16:9', duration_ms: 5000 },
    automationReferences: {
      ...{ bindingVersion: 2, policyVersion: 1, contextId: 'hang-1', batchId: 'hang-1', shotIndex: 1, sourceText },
      ...{ bindings: [], allowedAssetIds: [], allowedMediaAssetIds: [] },
      reviewFingerprint: JSON.stringify({ source: sourceText, bindings: [] }),
    },
  });
  queue.enqueueTasks([task]);
  return task;
}

const statuses = (page: Page) => page.list.taskList.tasks.map(({ status }) => status);

test('a shot that waits in two pages is sent by the one whose batch goes on, and once', async () => {
  const world = await createWorld();
  const before = await openPage(world, false);
  const { idempotencyKey: key } = queueShot(before);
  before.dieIn(1);
  await before.pass(1000);

  const [paused, running] = [await openPage(world, false), await openPage(world, true)];
  await running.pass(5000);
  const id = running.list.taskList.tasks[0]!.parentTaskId;
  expect([statuses(paused), id]).toEqual([['queued'], expect.any(String)]);

  // The page that knows less writes its list, and what has become of the shot stays on the disk.
  queueShot(paused, '雨停了。');
  await paused.pass(100);
  const next = await openPage(world, false);
  expect(next.list.taskList.storedTaskEntries.map(entry => entry.parentTaskId)).toContain(id);

  release(paused);
  await paused.pass(MINUTE);
  expect(world.cloud.log.find({ ...POST, key })).toHaveLength(1);
  expect(statuses(paused)).toEqual(['succeed', 'succeed']);
});
