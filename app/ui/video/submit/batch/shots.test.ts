// @vitest-environment node
import { beforeEach, expect, test, vi } from 'vitest';
import type { ScenarioName, ScenarioOptions } from '../../../../../cloud/core/scenarios.ts';
import { createWorld, type Page, type World } from '../../../../../tests/boxed-page.ts';
import { addVideos } from '../../../../../tests/finished-videos.ts';
import type { ReferenceImageItem } from '../../tasks/record.ts';
import { IMAGE_NORMALIZATION } from '../../uploads/upload-image.ts';

const MINUTE = 60_000;
/**
 * Serves both as a filter for the cloud's log and as the match for an armed scenario. With `key`
 * spread in beside it, it finds only the orders of one shot.
 */
const POST = { method: 'POST', path: '/api/derodo/v1/videos' };

/** Opens a page in which the batch may send its shots only if `isReleased` is true. */
async function openPage(world: World, isReleased = true): Promise<Page> {
  const page = await world.open();
  release(page, isReleased);
  // The page gets a second to settle with this runner in place. Shots on the disk may be taken up
  // in that time, so a page that must leave them alone has to be opened with `isReleased` false.
  await page.passTime(1000);
  return page;
}
/**
 * One mock serves every page, so its calls cover all pages of a test together. It outlives the
 * single test and must be cleared before the next.
 */
const freeShot = vi.fn();
beforeEach(() => void freeShot.mockClear());
/**
 * Replaces the whole runner, so a later call changes the permission for all shots of that page,
 * and sets `hasBackup` back to true unless told otherwise. It doesn't start the queue: the test
 * must call `processTaskQueue` or let time pass.
 */
const release = (page: Page, isReleased = true, hasBackup = true) =>
  (page.window.DaveduBatchRunner = {
    // `automationSubmissionDelay` asks this for a shot with a batch. False gives an endless delay,
    // which keeps the shot queued.
    canSubmit: () => isReleased,
    isStopped: () => !isReleased,
    hasBackup: () => hasBackup,
    freeShot,
    authoriseRetry() {},
  });

/**
 * Queues a shot that passes `checkSnapshot`: the prompt, `sourceText` and the fingerprint's
 * `source` are one string, and the pictures are the same as the bindings. A test that edits one of
 * them must edit the others too, or the shot is refused before it is sent. Every shot belongs to
 * the batch "hang-1", so shots can hold each other up through `followsUnsentShot`.
 */
function queueShot(page: Page, sourceText = '江雾漫过石阶。', images: ReferenceImageItem[] = [], modelIndex = 0) {
  const { record, list, queue, tables } = page;
  // The order of these properties matters, because `Object.values` turns them into the triple in
  // the fingerprint, which is compared as JSON. The lamp gives ["lamp", "灯", "image"].
  const bindings = images.map(({ assetId, name }) => ({ assetId, name, type: 'image' }));
  const model = Object.keys(tables.videoModels.modelCapabilities)[modelIndex] ?? '';
  // Counts only the list of this page. Two pages that don't know each other's shots give the same
  // number twice.
  const shotIndex = list.taskList.tasks.length + 1;
  const resolution = tables.videoModels.modelVariants[model]?.[0]?.resolution;
  const task = record.makeGenerationTask({
    taskNo: list.taskList.takeTaskNo(),
    prompt: sourceText,
    fixedPrompt: '',
    requestPrompt: sourceText,
    images,
    media: [],
    options: { model, resolution, video_aspect_ratio: '16:9', duration_ms: 5000 },
    automationReferences: {
      ...{ bindingVersion: 2, policyVersion: 1, contextId: 'hang-1', batchId: 'hang-1', shotIndex, sourceText },
      ...{ bindings, allowedAssetIds: images.map(({ assetId = '' }) => assetId), allowedMediaAssetIds: [] },
      reviewFingerprint: JSON.stringify({ source: sourceText, bindings: bindings.map(Object.values) }),
    },
  });
  // The list keeps this very object, so a test can follow the shot by reading `status` from what
  // is returned here.
  queue.enqueueTasks([task]);
  return task;
}

/**
 * Among shots queued one after another, the latest comes first. Where it isn't certain which shot
 * ends how, the tests sort or filter the result.
 */
const statuses = (page: Page) => page.list.taskList.tasks.map(({ status }) => status);

test('a shot that waits in two pages is sent once, by the page in which its batch runs', async () => {
  const world = await createWorld();
  const before = await openPage(world, false);
  const { idempotencyKey: key } = queueShot(before);
  before.killAtContact(1);
  await before.passTime(1000);

  // Both pages load the same stored shot with the same key, which is what could lead to two
  // orders. Only the second page may send.
  const [paused, running] = [await openPage(world, false), await openPage(world, true)];
  await running.passTime(5000);
  const id = running.list.taskList.tasks[0]!.parentTaskId;
  expect([statuses(paused), id]).toEqual([['queued'], expect.any(String)]);

  // The paused page stores its older list. What became of the shot must stay on the disk.
  queueShot(paused, '雨停了。');
  await paused.passTime(100);
  const next = await openPage(world, false);
  // A newly opened page has only the disk to go by. Finding the id there shows that the older list
  // of the paused page didn't overwrite it.
  expect(next.list.taskList.storedTaskEntries.map(entry => entry.parentTaskId)).toContain(id);

  release(paused);
  await paused.passTime(MINUTE);
  // The search needs the key, because the second shot, "雨停了。", adds an order of its own to the log
  // once the page is released.
  expect(world.cloud.log.find({ ...POST, key })).toHaveLength(1);
  expect(statuses(paused)).toEqual(['succeed', 'succeed']);
});

test('when a batch is paused in one page, another open page sends its waiting shot', async () => {
  const world = await createWorld();
  const [paused, running] = [await openPage(world, false), await openPage(world)];
  const { idempotencyKey: key } = queueShot(paused);
  await paused.passTime(100);
  // The paused page lets go of its claim, so that the other page can take the shot over. Its own
  // list goes on showing "queued" until it is released and learns the result.
  paused.ownership.releaseTask({ idempotencyKey: key });
  void running.restore.readShotsOfOtherPages();
  await running.passTime(5000);
  expect([paused, running].map(statuses)).toEqual([['queued'], ['succeed']]);
  release(paused);
  await paused.passTime(MINUTE);
  expect(statuses(paused)).toEqual(['succeed']);
  expect(world.cloud.log.find({ ...POST, key })).toHaveLength(1);
});

test('a waiting shot is stored as soon as the disk has room again', async () => {
  const world = await createWorld();
  const page = await openPage(world, false);
  // The spy sits on the prototype, so each `put` fails, whichever store or page it comes from. It
  // is set after the page has opened, so only the storing of the shot is affected.
  const full = vi.spyOn(IDBObjectStore.prototype, 'put').mockImplementation(() => {
    throw new DOMException('', 'QuotaExceededError');
  });
  queueShot(page);
  await page.passTime(2000);
  full.mockRestore();
  await page.passTime(2000);
  // Nothing touches the first page after the disk has room again, so it must have retried by
  // itself. The new page can know the shot only from the disk.
  expect(statuses(await openPage(world, false))).toEqual(['queued']);
});

test('a page sends a shot with the latest edit from another page', async () => {
  const world = await createWorld();
  const [edited, other] = [await openPage(world, false), await openPage(world, false)];
  const task = queueShot(edited);
  await edited.passTime(100);
  // The other page must read the shot once before the edit. Otherwise it would have no outdated
  // copy, and the test would prove nothing.
  void other.restore.readShotsOfOtherPages();
  await other.passTime(1000);
  const sourceText = '雨停了。';
  const reviewFingerprint = JSON.stringify({ source: sourceText, bindings: [] });
  Object.assign(task, { prompt: sourceText });
  // `checkSnapshot` compares the prompt, `sourceText` and the fingerprint with each other, so all
  // three change together. With only the prompt changed, the shot would be refused before sending.
  Object.assign(task.automationReferences!, { sourceText, reviewFingerprint });
  edited.entries.persistTaskList();
  await edited.passTime(100);
  edited.ownership.releaseTask(task);
  void other.restore.readShotsOfOtherPages();
  await other.passTime(1000);
  release(other);
  other.queue.processTaskQueue();
  await other.passTime(MINUTE);
  // Comparing the whole list checks two things: that there was a single order, and that it had the
  // new text. The shot has no bindings, so `automationRequestPrompt` puts no header line before
  // it.
  expect(world.cloud.log.find(POST).map(({ body }) => Object(body).input.prompt)).toEqual([sourceText]);
});

test('a page learns that another page has sent a waiting shot', async () => {
  const world = await createWorld();
  const [sending, other] = [await openPage(world, false), await openPage(world, false)];
  queueShot(sending);
  await sending.passTime(100);
  void other.restore.readShotsOfOtherPages();
  await other.passTime(1000);
  expect(statuses(other)).toEqual(['queued']);
  release(sending);
  sending.queue.processTaskQueue();
  await sending.passTime(5000);
  void other.restore.readShotsOfOtherPages();
  await other.passTime(1000);
  expect(statuses(other)).toEqual(['succeed']);
});

test('a failed video is not ordered again if another page has already done so', async () => {
  const world = await createWorld();
  const other = await openPage(world);
  world.cloud.arm('video.fail', { match: POST, atOnce: true });
  const shot = queueShot(other);
  await other.passTime(5000);
  const page = await openPage(world);
  void page.restore.readShotsOfOtherPages();
  await page.passTime(1000);
  // The second entry isn't just a check: the call places the new order. The statuses of the page
  // are read before it, so they show the failed video alone.
  expect([statuses(page), other.regeneration.regenerateTask(shot)]).toEqual([['failed'], true]);
  await other.passTime(3000);
  // The page comes back into view.
  void page.restore.readShotsOfOtherPages();
  // Starts while the reading above is still under way, so the page must not decide from its
  // outdated list.
  void page.regeneration.checkAndRegenerate(page.list.taskList.tasks[0]!);
  await page.passTime(MINUTE);
  // The two orders are the failed one and its single replacement. A third would mean that this
  // page had ordered again.
  expect([statuses(page), world.cloud.log.find(POST).length]).toEqual([['failed', 'succeed'], 2]);
});

test.each([0, 100])(
  "a shot keeps its batch when another page knows it only from the cloud's history, where %i newer videos come first",
  async newer => {
    const world = await createWorld();
    const [running, other] = [await openPage(world), await openPage(world, false)];
    queueShot(running);
    await running.passTime(5000);
    // The other page doesn't know this shot yet, and queues another one.
    queueShot(other, '雨停了。');
    await other.passTime(100);
    // The time is taken after the shot was made, so the added videos count as newer and come
    // before it in the history.
    const createdAt = world.cloud.inside.clock.now();
    addVideos(world.cloud, newer, { each: () => ({ createdAt }) });
    void other.historySync.restoreServerTaskHistory();
    await other.passTime(1000);
    // The added videos, the shot sent by the first page and the one queued here: 100 + 2 = 102 in
    // the second case.
    expect(statuses(other)).toHaveLength(newer + 2);
    const next = await openPage(world, false);
    // Checks the list in memory and also what a new page loads from the disk, since the batch
    // could be lost in either. The added videos belong to no batch, so exactly two tasks remain.
    for (const tasks of [other.list.taskList.tasks, next.list.taskList.storedTaskEntries]) {
      expect(tasks.filter(({ automationReferences }) => automationReferences?.batchId === 'hang-1')).toHaveLength(2);
    }
  },
);

test('deleting the card of a shot that was sent after a restart does not let its batch send the shot again', async () => {
  const world = await createWorld();
  const before = await openPage(world, false);
  queueShot(before);
  before.killAtContact(1);
  await before.passTime(1000);
  const page = await openPage(world);
  await page.passTime(MINUTE);
  expect(statuses(page)).toEqual(['succeed']);
  void page.clearing.clearSelectedTasks(page.list.taskList.tasks);
  await page.passTime(1000);
  // `freeShot` is how the batch learns that it may send a shot again. No call means that the shot
  // stays used up, although its card is gone.
  expect([statuses(page), freeShot.mock.calls]).toEqual([[], []]);
});

/**
 * Returns a function that makes a new response for each request, because the body of a response
 * can be read only once.
 */
const refuse =
  (status: number, body = {}) =>
  async () =>
    Response.json(body, { status });

/** Cuts the pages off from the cloud, or from some of its paths. Returns a function that connects them again. */
function cutOff(world: World, path = '', answer = (): Promise<Response> => Promise.reject(new TypeError('Failed to fetch'))) {
  // Keeps the `fetch` that was in place at the time of the cut, and joining puts exactly that one
  // back. Cuts made on top of each other would have to be undone in reverse order.
  const { fetch } = world.person;
  // Looks only at the address, not at the method, so cutting off the path of the orders also stops
  // other requests to it. Tests that must let those through check for POST themselves.
  const isCut = (input: unknown) => input instanceof Request && input.url.includes(path);
  world.person.fetch = (input, init) => (isCut(input) ? answer() : fetch(input, init));
  return () => void (world.person.fetch = fetch);
}

async function lampOf(world: World): Promise<ReferenceImageItem> {
  const file = { type: 'image/png', extension: 'png', name: 'lamp.png' };
  const url = await world.cloud.inside.uploads.keep('demo', new Uint8Array(2000), file);
  // The asset id links the picture to the binding that `queueShot` makes from it. `isUploaded`
  // demands the status "ok" and a web address, which is why the file is really stored first.
  const lamp = { id: 'lamp', assetId: 'lamp', name: '灯', automationContextId: 'hang-1', status: 'ok' as const, url };
  return { ...lamp, imageNormalization: IMAGE_NORMALIZATION };
}

/** Keeps orders from reaching the cloud, as if their pictures were still being prepared. After an hour they fail. */
const holdOrders = (world: World) =>
  cutOff(world, POST.path, () => world.cloud.clock.sleep(60 * MINUTE).then(() => Response.error()));

test('deleting a card while its order is being sent does not let the batch send the shot again', async () => {
  const world = await createWorld();
  const page = await openPage(world);
  queueShot(page);
  holdOrders(world);
  await page.passTime(5000);
  expect(statuses(page)).toEqual(['submitting']);
  void page.clearing.clearSelectedTasks(page.list.taskList.tasks);
  await page.passTime(1000);
  expect([statuses(page), freeShot.mock.calls]).toEqual([[], []]);
});

test('a batch may send a shot again if the window closed before the order was sent', async () => {
  const world = await createWorld();
  const before = await openPage(world);
  queueShot(before);
  const join = holdOrders(world);
  await before.passTime(5000);
  before.killAtContact(1);
  await before.passTime(MINUTE);
  // The connection is restored before the new page opens, so that this page can find out that the
  // order never arrived.
  join();
  const page = await openPage(world);
  await page.passTime(MINUTE);
  // The calls are a list of argument lists, so this stands for one call with the task as its only
  // argument.
  expect([statuses(page), freeShot.mock.calls]).toEqual([['submit_failed'], [[page.list.taskList.tasks[0]]]]);
});

test('a shot whose picture cannot be read is given up within a minute, and the next one is sent', async () => {
  const world = await createWorld();
  const page = await openPage(world);
  const lamp = await lampOf(world);
  // Cuts off this one picture only. Orders still get through, so the failure can't be taken for a
  // cloud that is out of reach.
  cutOff(world, new URL(lamp.url!).pathname);
  // The shot with the picture goes first on purpose. While it is being prepared,
  // `followsUnsentShot` holds back the other one, which can leave only after the first has been
  // given up or put back.
  const [withPicture, next] = [queueShot(page, '@灯 亮起', [lamp]), queueShot(page)];
  await page.passTime(MINUTE);
  expect([withPicture.status, next.status]).toEqual(['submit_failed', 'succeed']);
});

test('a picture that is always refused holds up no other shot, and its own shots fail in the end', async () => {
  const world = await createWorld();
  const page = await openPage(world);
  const lamp = await lampOf(world);
  cutOff(world, new URL(lamp.url!).pathname, refuse(500));
  // Even indexes get the picture: 0, 2, 4 and 6. That makes four shots that can't be sent, each
  // followed by one that can.
  const shots = Array.from({ length: 8 }, (_, index) => (index % 2 ? queueShot(page) : queueShot(page, '@灯 亮起', [lamp])));
  await page.passTime(MINUTE / 2);
  expect(shots.filter(({ status }) => status === 'succeed')).toHaveLength(4);
  await page.passTime(13 * MINUTE);
  expect(statuses(page).toSorted()).toEqual([...Array(4).fill('submit_failed'), ...Array(4).fill('succeed')]);
});

test('shots wait while the cloud cannot be reached, and then continue automatically', async () => {
  const world = await createWorld();
  const page = await openPage(world);
  const lamp = await lampOf(world);
  const join = cutOff(world);
  const withPicture = queueShot(page, '@灯 亮起', [lamp]);
  await page.passTime(20_000);
  const next = queueShot(page);
  await page.passTime(20_000);
  // While an obstacle is set, `automationSubmissionDelay` returns an endless delay for every shot
  // with a batch, so the second shot isn't even tried.
  expect([withPicture.status, next.status, page.obstacles.cloudAccess.obstacle]).toEqual(['queued', 'queued', 'line']);
  join();
  await page.passTime(MINUTE);
  expect([withPicture.status, next.status]).toEqual(['succeed', 'succeed']);
  // Requests answered by `cutOff` never reach the cloud, so its log holds only the orders that got
  // through: one for each shot.
  expect([world.cloud.log.find(POST).length, freeShot.mock.calls]).toEqual([2, []]);
});

test.each([
  ['is too busy for their pictures', '/api/uploaded-image/', refuse(503)],
  ['is too busy for their project', POST.path, refuse(422, { video_submitted: false, preparationStatus: 502 })],
  ['is too busy for their orders', POST.path, refuse(429)],
])('shots wait while the cloud %s, for ten minutes, and are then sent', async (_what, path, answer) => {
  const world = await createWorld();
  const page = await openPage(world);
  const lamp = await lampOf(world);
  const join = cutOff(world, path, answer);
  const shots = [queueShot(page, '@灯 亮起', [lamp])];
  await page.passTime(20_000);
  shots.push(queueShot(page, '@灯 熄灭', [lamp]));
  // Together with the 20 seconds above, this makes ten minutes since the first shot was queued.
  await page.passTime(10 * MINUTE - 20_000);
  expect(statuses(page)).toEqual(['queued', 'queued']);
  join();
  await page.passTime(1.5 * MINUTE);
  expect(shots.map(({ status }) => status)).toEqual(['succeed', 'succeed']);
  expect([world.cloud.log.find(POST).length, freeShot.mock.calls]).toEqual([2, []]);
});

test('a shot that the cloud was too busy for is sent once, although another page takes it over', async () => {
  const world = await createWorld();
  const [page, other] = [await openPage(world), await openPage(world, false)];
  const join = cutOff(world, POST.path, refuse(429));
  const task = queueShot(page);
  await page.passTime(5000);
  page.ownership.releaseTask(task);
  // The first page is held before any time passes with the cloud back. Otherwise it could send the
  // shot itself before the other page has read it.
  release(page, false);
  join();
  void other.restore.readShotsOfOtherPages();
  await other.passTime(1000);
  release(other);
  other.queue.processTaskQueue();
  await other.passTime(5000);
  // The first page still has its own copy of the shot. Once released, it must learn that the order
  // was placed instead of sending it again.
  release(page);
  await page.passTime(MINUTE);
  expect([statuses(page), statuses(other), world.cloud.log.find(POST).length]).toEqual([['succeed'], ['succeed'], 1]);
});

test.each([
  { hasBackup: true, givenUp: 2, what: 'two of them are given up for the backup model' },
  { hasBackup: false, givenUp: 1, what: 'one of them fails, because the fault may lie with it' },
])('if the cloud accepts no shot for two hours, $what', async ({ hasBackup, givenUp }) => {
  const world = await createWorld();
  const page = await openPage(world);
  release(page, true, hasBackup);
  const join = cutOff(world, POST.path, refuse(429));
  for (let shot = 0; shot < 20; shot++) queueShot(page);
  await page.passTime(120 * MINUTE);
  expect(statuses(page).filter(status => status === 'submit_failed')).toHaveLength(givenUp);
  join();
  await page.passTime(5 * MINUTE);
  // With 19 shots left, the spacing of two seconds alone takes at least 36 seconds, so five
  // minutes leave ample room.
  expect(statuses(page).filter(status => status === 'succeed')).toHaveLength(20 - givenUp);
});

test('the time in which the computer slept does not count towards the patience with a shot', async () => {
  const world = await createWorld();
  const page = await openPage(world);
  const lamp = await lampOf(world);
  const join = cutOff(world, new URL(lamp.url!).pathname, refuse(503));
  const shot = queueShot(page, '@灯 亮起', [lamp]);
  queueShot(page);
  for (let sleep = 0; sleep < 3; sleep++) {
    await page.passTime(MINUTE);
    // Moves the clock without `passTime`, as sleep does. By the last check 34 minutes have gone by
    // on the clock, but the page was awake for only four.
    world.time.now += 10 * MINUTE;
  }
  await page.passTime(MINUTE);
  // The shot queued last comes first: the one without a picture has succeeded, and the one with
  // the lamp still waits.
  expect(statuses(page)).toEqual(['succeed', 'queued']);
  join();
  await page.passTime(MINUTE);
  expect(shot.status).toBe('succeed');
});

test('a shot that the cloud refuses three times while it takes others is still sent', async () => {
  const world = await createWorld();
  const page = await openPage(world);
  const { fetch } = world.person;
  let refusals = 0;
  world.person.fetch = async (input, init) => {
    // Reads a clone, because reading the body uses it up and the original must still go to the
    // cloud.
    const isRefused = refusals < 3 && input instanceof Request && (await input.clone().text()).includes('雨停了');
    // Counts and refuses in one step: `++refusals` is at least 1, so the expression gives 429.
    // After the third refusal `isRefused` stays false, and the fourth try gets through.
    return isRefused ? refuse(++refusals && 429)() : fetch(input, init);
  };
  const shot = queueShot(page, '雨停了。');
  // Six more shots, 20 seconds apart, show that the cloud takes orders between the refusals.
  for (let second = 0; second < 120; second += 20) {
    queueShot(page);
    await page.passTime(20_000);
  }
  await page.passTime(MINUTE);
  expect([shot.status, refusals]).toEqual(['succeed', 3]);
});

test('after the cloud was too busy for all shots, one that it goes on refusing holds up no other', async () => {
  const world = await createWorld();
  const page = await openPage(world);
  const { fetch } = world.person;
  let isBusy = true;
  world.person.fetch = async (input, init) => {
    // Checks the method too, so that other requests to the same path still get their answers.
    const isOrder = input instanceof Request && input.url.includes(POST.path) && input.method === 'POST';
    return isOrder && (isBusy || (await input.clone().text()).includes('雨停了')) ? refuse(429)() : fetch(input, init);
  };
  for (const text of ['雨停了。', '江雾漫过石阶。', '灯灭了。']) queueShot(page, text);
  await page.passTime(2 * MINUTE);
  isBusy = false;
  await page.passTime(2 * MINUTE);
  // The one still queued is "雨停了。", which is refused even after the cloud has recovered.
  expect(statuses(page).toSorted()).toEqual(['queued', 'succeed', 'succeed']);
});

test('a cloud that takes only one order a minute gets all shots in the end', async () => {
  const world = await createWorld();
  const page = await openPage(world);
  release(page, true, false);
  const { fetch } = world.person;
  let next = 0;
  world.person.fetch = async (input, init) => {
    const isOrder = input instanceof Request && input.url.includes(POST.path) && input.method === 'POST';
    if (isOrder && world.time.now < next) return refuse(429)();
    // An order taken at time t blocks the next until t + 60,000 ms. Twenty shots therefore need at
    // least 19 minutes, and the test allows 40.
    if (isOrder) next = world.time.now + MINUTE;
    return fetch(input, init);
  };
  for (let shot = 0; shot < 20; shot++) queueShot(page);
  await page.passTime(40 * MINUTE);
  expect(statuses(page)).toEqual(Array(20).fill('succeed'));
});

test('if the cloud refuses one model and takes another, the shots of the first wait for ten minutes, and then fail', async () => {
  const world = await createWorld();
  const page = await openPage(world);
  const { fetch } = world.person;
  const model = queueShot(page).options.model!;
  let status = 429;
  // `status` is read anew for each request, so setting it to 500 further down changes the answers
  // without replacing this function.
  world.person.fetch = async (input, init) => {
    const isRefused = input instanceof Request && input.method === 'POST' && (await input.clone().text()).includes(model);
    return isRefused ? refuse(status)() : fetch(input, init);
  };
  for (let shot = 0; shot < 3; shot++) queueShot(page);
  await page.passTime(MINUTE);
  queueShot(page, undefined, undefined, 1);
  await page.passTime(9 * MINUTE);
  // The shot for the second model was queued last and so comes first. The four for the refused
  // model still wait after 1 + 9 minutes.
  expect(statuses(page)).toEqual(['succeed', ...Array(4).fill('queued')]);
  await page.passTime(4 * MINUTE);
  status = 500;
  queueShot(page);
  await page.passTime(MINUTE);
  // The five are the four that waited and the one queued after the change to 500. None of them is
  // handed back to the batch.
  expect([statuses(page).filter(one => one === 'submit_failed').length, freeShot.mock.calls]).toEqual([5, []]);
});

test.each([
  { what: 'the cloud cannot be reached', path: '', status: 502, code: 'desktop_network_error', meanwhile: 'queued' },
  { what: 'the cloud only refuses to look it up', path: '/api/user/video-submission', status: 503, meanwhile: 'submitting' },
])('a shot from before a restart also waits while $what', async ({ path, status, code, meanwhile }) => {
  const world = await createWorld();
  const page = await openPage(world, false);
  const task = queueShot(page);
  // No page is restarted here. Giving up the claim makes the page treat the shot as one that it
  // found, not as one that it has just queued.
  page.ownership.releaseTask(task);
  // In the second case `code` is undefined, and JSON leaves it out, so the body is an empty
  // object.
  const join = cutOff(world, path, async () => Response.json({ code }, { status }));
  release(page);
  await page.passTime(20_000);
  expect(task.status).toBe(meanwhile);
  join();
  await page.passTime(MINUTE);
  expect([task.status, world.cloud.log.find(POST).length]).toEqual(['succeed', 1]);
});

test('a shot from before a restart is never given up because the cloud refuses to look it up', async () => {
  const world = await createWorld();
  const page = await openPage(world, false);
  const task = queueShot(page);
  page.ownership.releaseTask(task);
  const join = cutOff(world, '/api/user/video-submission', refuse(503));
  release(page);
  await page.passTime(15 * MINUTE);
  // The shot may be in either state at this moment. What matters is that it hasn't been given up.
  expect(['queued', 'submitting']).toContain(task.status);
  join();
  await page.passTime(2 * MINUTE);
  expect([task.status, world.cloud.log.find(POST).length]).toEqual(['succeed', 1]);
});

test('a shot waits if its batch is paused while the cloud refuses to look it up', async () => {
  const world = await createWorld();
  const page = await openPage(world, false);
  const task = queueShot(page);
  page.ownership.releaseTask(task);
  const join = cutOff(world, '/api/user/video-submission', async () => Response.json({}, { status: 503 }));
  release(page);
  await page.passTime(4000);
  expect(statuses(await openPage(world, false))).toEqual(['queued']);
  // The batch is paused before any time passes with the cloud back, so the look-up can't succeed
  // while sending is still allowed.
  release(page, false);
  join();
  await page.passTime(MINUTE);
  // The claim must be gone as well, or no other page could take over the waiting shot.
  expect([task.status, page.ownership.isClaimed(task), world.cloud.log.find(POST).length]).toEqual(['queued', false, 0]);
  expect(statuses(await openPage(world, false))).toEqual(['queued']);
});

test('a waiting video without a batch doesn’t wait for one', async () => {
  const world = await createWorld();
  const page = await openPage(world, false);
  const task = queueShot(page);
  // Without these references `automationSubmissionDelay` returns 0 before it asks the runner, so
  // the shot leaves although the page is held.
  Object.assign(task, { automationReferences: null });
  page.ownership.releaseTask(task);
  await page.passTime(100);
  page.queue.processTaskQueue();
  await page.passTime(MINUTE);
  expect(task.status).toBe('succeed');
});

test.each([
  { what: 'whose connection broke', path: '', answer: undefined, obstacle: 'line' },
  { what: 'that was answered with 503', path: POST.path, answer: refuse(503), obstacle: '' },
])(
  'an order $what is looked up, and its shot may be sent again if the cloud never received it',
  async ({ path, answer, obstacle }) => {
    const world = await createWorld();
    const page = await openPage(world);
    // In the first case `answer` is undefined, so `cutOff` uses its default, a failed connection.
    const join = cutOff(world, path, answer);
    const task = queueShot(page);
    await page.passTime(10_000);
    // Neither failure tells whether the order arrived, so the shot is neither queued again nor
    // failed until it has been looked up. An answer of 429, by contrast, puts it back into the
    // queue.
    expect([task.status, page.obstacles.cloudAccess.obstacle]).toEqual(['reconciliation_required', obstacle]);
    join();
    await page.passTime(MINUTE);
    expect([task.status, freeShot.mock.calls]).toEqual(['submit_failed', [[task]]]);
  },
);

test.each<[cause: string, after: string[], freed: unknown[][], scenario: ScenarioName, options?: ScenarioOptions]>([
  ['the session has ended', ['queued', 'account'], [], 'signed-out'],
  ['an update is due', ['queued', 'update'], [], 'refuse', { status: 426, code: 'client_update_required' }],
  ['the account lacks credits', ['submit_failed', 'balance'], [[]], 'refuse', { status: 402, code: 'insufficient_credits' }],
  ['the prompt is refused', ['submit_failed', ''], [], 'refuse', { status: 400, code: 'prompt_refused' }],
  ['its picture is too large', ['submit_failed', ''], [], 'refuse', { status: 422, fields: { preparationStatus: 413 } }],
  ['its card was deleted in another page', [''], [[true]], 'refuse', { status: 410, code: 'task_deleted' }],
])('decides what becomes of a shot when %s', async (_cause, after, freed, scenario, options) => {
  const world = await createWorld();
  const page = await openPage(world);
  world.cloud.arm(scenario, { match: POST, ...options });
  const task = queueShot(page);
  await page.passTime(5000);
  // The obstacle follows the statuses in one list. A deleted card has no status, so only the
  // obstacle is left in that case.
  expect([...statuses(page), page.obstacles.cloudAccess.obstacle]).toEqual(after);
  // `freed` lists what each call passes after the task: [] expects no call, [[]] expects
  // `freeShot(task)`, and [[true]] expects `freeShot(task, true)`.
  expect(freeShot.mock.calls).toEqual(freed.map(how => [task, ...how]));
});
