// @vitest-environment node
import { IDBObjectStore } from 'fake-indexeddb';
import { afterEach, expect, test, vi } from 'vitest';
import { createWorld, generate, type Page, type World } from '../../../../tests/boxed-page.ts';
import { storedKeys } from '../../../rules/stored-keys.ts';
import type { ReferenceImageItem, VideoTaskRecord } from '../tasks/record.ts';

/**
 * Doubles as a log filter, as the match for an armed 429 reply and, through its path, as the
 * address that is slowed down.
 */
const POST = { method: 'POST', path: '/api/derodo/v1/videos' };
const posts = (world: World) => world.cloud.log.find(POST);

// The tests replace globals and a method on a shared prototype. Left in place, the failing put
// would also break storage in the tests that follow.
afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
});

async function start(account?: string): Promise<[World, Page]> {
  const world = await createWorld(account);
  const page = await world.open();
  await page.passTime(100);
  return [world, page];
}

/**
 * Node.js refuses a relative address in a Request, so a string or URL is resolved against the
 * cloud's host first. A finished Request keeps its own address.
 */
const asked = (world: World, input: string | URL | Request, init?: RequestInit) =>
  new Request(input instanceof Request ? input : new URL(input, world.cloud.hosts.cloud), init);

/** Delays the replies of a path. */
function slow(world: World, path: string, ms = 10_000) {
  // The real fetch runs first and only its reply is held back. The cloud has therefore logged and
  // handled the request while the page still waits, which is the state these tests need. The sleep
  // uses the world's clock, so passTime moves it on.
  const quick = world.person.fetch;
  world.person.fetch = async (...args) => {
    const request = asked(world, ...args);
    const reply = await quick(request);
    if (new URL(request.url).pathname === path) await world.cloud.clock.sleep(ms);
    return reply;
  };
}

test('a double click makes one task, and the task costs the price that was shown', async () => {
  const [world, page] = await start();
  const { list, account, tables, storage, selects, prices, generation } = page;
  const [model = ''] = Object.keys(tables.videoModels.modelCapabilities);
  storage.storageSet(storedKeys.videoModel, model);
  selects.renderDerodoModels(tables.videoModels.modelCatalogEntries ?? []);
  page.document.querySelector('#editor')?.append('雨夜长街');
  // Read before the click, so that the charge is compared with the price on show at that time,
  // both in the cloud's balance and in the page's own copy.
  const price = prices.generationPriceFor(model, 1);

  await generation.handleGenerateClick();
  await generation.handleGenerateClick();
  await page.passTime(60_000);
  const [sent, ...more] = posts(world);
  expect(more).toEqual([]);
  // When a task names neither value, parametersOf falls back to 16:9 and to 15,000 ms, which is
  // sent as 15 seconds.
  expect(sent?.body).toMatchObject({ model, input: { prompt: '雨夜长街' }, parameters: { ratio: '16:9', duration: 15 } });
  expect(list.taskList.tasks.map(task => [task.taskNo, task.status])).toEqual([[1, 'succeed']]);
  expect((await world.person.get('/api/credits')).body.credits).toBe(500 - price);
  expect(account.authState.user?.credits).toBe(500 - price);
});

test('if a batch has shown its next shot during the question about the fixed text, the fixed text is ordered alone', async () => {
  const [world, page] = await start();
  const { document, tables, storage, selects, window } = page;
  storage.storageSet(storedKeys.videoModel, Object.keys(tables.videoModels.modelCapabilities)[0] ?? '');
  selects.renderDerodoModels(tables.videoModels.modelCatalogEntries ?? []);
  document.body.insertAdjacentHTML('beforeend', '<textarea id="fixedPromptInput">胶片颗粒</textarea>');
  // Put on the prototype, so that a dialog created later by the page has both methods too.
  Object.assign(Object.getPrototypeOf(document.createElement('dialog')), { showModal() {}, close() {} });
  vi.stubGlobal('matchMedia', () => ({ matches: true }));
  const editor = document.querySelector('#editor')!;

  // Not awaited here: the promise settles only after the question is answered, and the click that
  // answers it comes further down.
  const ordered = page.generation.handleGenerateClick();
  editor.append('雨夜长街');
  // Stands in for a batch that takes over the editor and empties it. The text added after the
  // press must not reach the request, nor may the emptied editor stop the order.
  window['DaveduBatchRunner'] = { useComposer: () => editor.replaceChildren() };
  document.querySelector<HTMLElement>('[data-answer="accept"]')?.click();
  await page.passTime(100);
  await ordered;
  delete window['DaveduBatchRunner'];
  await page.passTime(60_000);
  expect(posts(world).map(({ body }) => body)).toMatchObject([{ input: { prompt: '胶片颗粒' } }]);
});

test('two tasks are prepared at a time, in the order in which they were made', async () => {
  const [world, page] = await start();
  slow(world, POST.path);
  const tasks = generate(page, { count: 3 });
  await page.passTime(5_000);
  // Replies take 10 seconds, so after 5 the first two tasks still hold both places and the third
  // has to wait.
  expect(tasks.map(task => task.status)).toEqual(['submitting', 'submitting', 'queued']);
  // The list shows the newest task first, while generate returns the tasks in the order they were
  // made.
  expect(page.list.taskList.tasks.map(task => task.taskNo)).toEqual([3, 2, 1]);
  await page.passTime(10_000);
  // By now 15 seconds have passed. The first replies came after about 10, which freed a place for
  // the third task.
  expect(posts(world).map(post => post.headers['idempotency-key'])).toEqual(tasks.map(task => task.idempotencyKey));
});

test('while the cloud is full the whole queue waits, and then the same key is sent again', async () => {
  const [world, page] = await start();
  world.cloud.arm('video.capacity', { match: POST, status: 429, code: 'request_capacity' });
  const [first, second] = generate(page, { count: 2 }) as [VideoTaskRecord, VideoTaskRecord];
  await page.passTime(1_000);
  expect(first).toMatchObject({ status: 'queued', error: '提交繁忙，正在排队重试，本次尚未受理', capacityRetries: 1 });
  // Counted before another task is made, so the check below covers the new task as well as the
  // refused one.
  const before = posts(world).length;
  generate(page);
  // A reply 429 that names no time means a wait of one minute.
  await page.passTime(58_000);
  // About 59 seconds after the refusal, still inside the minute. The next 5 seconds carry the
  // clock past its end.
  expect(posts(world)).toHaveLength(before);
  await page.passTime(5_000);
  expect(world.cloud.log.posts(first.idempotencyKey)).toBe(2);
  expect(world.cloud.log.posts(second.idempotencyKey)).toBe(1);
  expect(page.list.taskList.tasks.every(task => task.parentTaskId)).toBe(true);
});

test('the queue stops waiting for a full cloud when the clock is set back', async () => {
  const [world, page] = await start();
  world.cloud.arm('video.capacity', { match: POST, status: 429, code: 'request_capacity' });
  const [task] = generate(page);
  await page.passTime(1_000);
  // The wait is stored as a point in time. With the clock an hour back, a one-minute wait would
  // last about 61 minutes if the queue only compared the two times.
  world.time.now -= 3_600_000;
  page.queue.processTaskQueue();
  await page.passTime(1_000);
  expect(task?.parentTaskId).toBeTruthy();
});

test('nothing is sent when the task can’t be stored', async () => {
  const [world, page] = await start();
  // The record is stored before the request leaves, so a failing put must end the task in
  // storeTask, ahead of any POST.
  vi.spyOn(IDBObjectStore.prototype, 'put').mockImplementation(() => {
    throw new DOMException('full', 'QuotaExceededError');
  });
  const [task] = generate(page);
  await page.passTime(60_000);
  expect(posts(world)).toEqual([]);
  expect(task).toMatchObject({ status: 'submit_failed', success: false, id: '失败 #1' });
  expect(task?.error).toMatch(/^本机任务记录保存失败：.*；视频尚未提交$/);
});

test('a refusal ends the task with its reason and costs nothing', async () => {
  const [world, page] = await start('lowfund');
  const [task] = generate(page);
  await page.passTime(60_000);
  expect(task?.status).toBe('submit_failed');
  // One request went out and got a definite answer, so it isn't repeated.
  expect(posts(world)).toHaveLength(1);
  expect((await world.person.get('/api/credits')).body.credits).toBe(0.5);
});

// ---- References

/** Serves the account's library files, as the main process does. Replaces the picture decoder, which Node.js doesn't have. */
function withLibrary(world: World) {
  const picture = Uint8Array.from(
    atob('iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='),
    c => c.charCodeAt(0),
  );
  // Returned as a live array: reads made after withLibrary has returned still show up in it. The
  // query is kept because it carries the version.
  const reads: string[] = [];
  const cloudFetch = world.person.fetch;
  world.person.fetch = async (...args) => {
    const request = asked(world, ...args);
    const { pathname, search } = new URL(request.url);
    if (!pathname.startsWith('/api/library/assets/')) return cloudFetch(request);
    reads.push(pathname + search);
    return new Response(picture, { headers: { 'Content-Type': 'image/png' } });
  };
  vi.stubGlobal('createImageBitmap', async () => ({ width: 600, height: 600, close() {} }));
  return reads;
}

const picture = (world: World, more: Partial<ReferenceImageItem> = {}): ReferenceImageItem => ({
  id: 'one',
  name: '斗笠客',
  status: 'ok',
  assetId: 'hat',
  url: `${world.cloud.hosts.cloud}/api/library/assets/hat/content?version=3`,
  ...more,
});

test('a library picture is uploaded once for all tasks that use the same version', async () => {
  const [world, page] = await start();
  const reads = withLibrary(world);
  const uploads = () => world.cloud.log.find({ path: '/api/upload-image' }).length;
  const use = async (images: ReferenceImageItem[]) => {
    const [task] = generate(page, { images });
    await page.passTime(5_000);
    const body = posts(world).at(-1)?.body as { input: { media: { url: string }[] } } | undefined;
    expect(task?.status).toBe('succeed');
    return body?.input.media;
  };
  // No time passes before the next task is made, so both want the picture while no upload exists
  // yet. They must share one read and one upload.
  generate(page, { images: [picture(world)] });
  // Two references to the same version in one task end up as a single entry: toMatchObject also
  // compares the length of an array.
  const media = await use([picture(world), picture(world, { id: 'again' })]);
  expect(media).toMatchObject([
    { type: 'reference_image', name: '斗笠客', url: expect.stringContaining('/api/uploaded-image/uploads/') },
  ]);
  expect([reads.length, uploads()]).toEqual([1, 1]);
  expect(await use([picture(world)])).toEqual(media);

  // When the upload is gone, the next task makes a new one.
  world.cloud.arm('upload.expired');
  expect(await use([picture(world)])).not.toEqual(media);
  expect([reads.length, uploads()]).toEqual([2, 2]);
});

test('a reference that can’t be read stops the task before anything is paid', async () => {
  const [world, page] = await start();
  const outside = picture(world, { url: 'https://elsewhere.example/a%2Fb.png?signature=x' });
  const [kept] = generate(page, { images: [outside] });
  const lost = picture(world, {
    id: 'two',
    name: '旧图',
    assetId: 'old',
    url: `${world.cloud.hosts.cloud}/api/uploaded-image/uploads/gone.png`,
    imageNormalization: '300-2048-ratio-v2',
  });
  const [failed] = generate(page, { images: [lost] });
  // Both tasks run in this time. The single expected request belongs to the first, which shows
  // that the second was never sent.
  await page.passTime(10_000);
  // A signed address of another service breaks when it is rewritten.
  expect(posts(world)).toMatchObject([{ body: { input: { media: [{ url: outside.url }] } } }]);
  expect(kept?.status).toBe('succeed');
  expect(failed).toMatchObject({
    status: 'submit_failed',
    error: '参考图片“旧图”无法读取：链接已失效（HTTP 404/410），请在“修改提示词”中重新添加原文件；视频尚未提交',
  });
});

test('a task is never sent after its account has left the page', async () => {
  const [world, page] = await start();
  withLibrary(world);
  slow(world, '/api/upload-image');
  generate(page, { images: [picture(world)] });
  await page.passTime(1_000);
  // The upload's reply is still on its way here. It arrives within the 60 seconds below, and the
  // task must then stop instead of going on to its request.
  page.account.authState.set({ user: { username: 'studio', role: 'studio' } });
  await page.accountChange.switchTaskStateForAuth();
  await page.passTime(60_000);
  expect(posts(world)).toEqual([]);
});

test.each([true, false])('a second page never pays again for tasks that the first one prepares (locks: %s)', async withLocks => {
  const world = await createWorld('demo', { withLocks });
  const first = await world.open();
  await first.passTime(100);
  withLibrary(world);
  // Wrapped after withLibrary, so the delay covers the fetch that both helpers have built. At 60
  // seconds, the first page is still preparing when the second one opens.
  slow(world, '/api/upload-image', 60_000);
  const tasks = generate(first, { images: [picture(world)], count: 3 });
  await first.passTime(1_000);
  expect(tasks.map(task => task.status)).toEqual(['submitting', 'submitting', 'queued']);

  const second = await world.open();
  const cards = () => second.list.taskList.tasks;
  // Gives 18 rounds in which the pages take turns of 5 seconds, long enough for the slow uploads
  // to finish.
  for (let seconds = 0; seconds < 180; seconds += 10) {
    await second.passTime(5_000);
    // Acts like a user who retries whatever the second page shows as failed. A task wrongly given
    // up there would be made again and raise the cloud's count above 3.
    for (const card of cards()) if (card.status === 'submit_failed') second.regeneration.regenerateTask(card);
    await first.passTime(5_000);
  }
  const { tasks: made } = world.cloud.inside.tasks;
  expect(made.size).toBe(3);
  expect(cards().filter(card => card.status === 'succeed')).toHaveLength(3);
  // Without locks only the outcome is fixed: three tasks in the cloud and three finished cards.
  // The stricter checks below hold only with locks.
  if (!withLocks) return;
  // Nothing had to be refused, and nothing was sent twice.
  expect(tasks.map(task => task.status)).toEqual(['succeed', 'succeed', 'succeed']);
  expect(posts(world)).toHaveLength(3);
});
