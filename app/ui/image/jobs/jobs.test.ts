/*
 * Checks that an image order is sent at most once, whatever happens to its answer, to the storage
 * or to the session. Each test starts a simulated world, opens a page in it, arranges a failure,
 * and lets simulated time pass so that the job is queried. It then compares the orders that
 * reached the cloud with the records and the status text on the page. Some tests open a second
 * page or change the project, to see what comes back.
 */
import { IDBObjectStore } from 'fake-indexeddb';
import { expect, test, vi } from 'vitest';
import { CREATE, passTime, startWorld } from '../../../../tests/image-world.ts';

const NOT_SENT = { video_submitted: false };

// The rows follow `isRefusal`. 400, 402 and 422 count as refused unless the answer says that the
// order was submitted; other 4xx answers need an explicit false, so 409 appears with both
// outcomes. A 503 needs the code and the request state as well. In all other cases the job waits,
// since it might have been carried out.
test.each([
  [400, {}, 'fails'],
  [402, {}, 'fails'],
  [422, { video_submitted: true }, 'waits'],
  [426, NOT_SENT, 'fails'],
  [409, NOT_SENT, 'fails'],
  [409, {}, 'waits'],
  [503, { ...NOT_SENT, code: 'image_service_unavailable', requestState: 'not_submitted' }, 'fails'],
  [503, NOT_SENT, 'waits'],
  [500, {}, 'waits'],
])('after the answer %i %o, the job %s and its creating request is never sent again', async (status, fields, outcome) => {
  const world = await startWorld();
  const page = await world.open();
  world.cloud.arm('refuse', { match: CREATE, status, error: '暂时不能生成', fields });
  await page.generate(2);
  await passTime(20_000);
  expect(page.results.all.map(({ pending }) => pending)).toEqual([outcome === 'waits', outcome === 'waits']);
  expect(page.isIdle()).toBe(false);
  // Counts jobs, not images: the two pending records belong to one watched job.
  expect(page.jobs.generating).toBe(outcome === 'waits' ? 1 : 0);
  expect(world.orders()).toHaveLength(1);
});

test('after a lost answer the job is only queried, and a partial result says what failed', async () => {
  const world = await startWorld();
  const page = await world.open();
  world.cloud.arm('image.partial', { count: 2, error: '未通过审核' });
  world.cloud.arm('drop-after', { match: CREATE });
  await page.generate(4);
  expect(page.session.status.text).toContain('请勿重复生成');
  await passTime(3000);
  // Four images were ordered and two arrive, so indexes 0 and 1 have no error and indexes 2 and 3
  // carry the reason.
  expect(page.results.all.map(({ error }) => error)).toEqual(['', '', '未通过审核', '未通过审核']);
  expect(page.session.status.text).toBe('生成完成：2 张成功，2 张失败');
  expect(page.session.user?.credits).toBe(499.8);
  expect(world.orders()).toHaveLength(1);
});

test('a job fails if the cloud doesn’t know it for two minutes', async () => {
  const world = await startWorld();
  const page = await world.open();
  world.cloud.arm('drop-before', { match: CREATE });
  await page.generate();
  await passTime(90_000);
  // From here on the queries meet a different failure. Anything but a 404 clears `unknownSince`,
  // so the two minutes start anew: after 210 seconds in all the job is still pending.
  world.cloud.arm('burst', { match: { path: /jobs\// } });
  await passTime(120_000);
  expect(page.results.all[0]?.pending).toBe(true);
  // Even permission to discard unsaved work doesn't allow a restart while a job is pending.
  await expect(page.prepareRestart({ discardUnsaved: true })).rejects.toThrow('图片仍在生成');
  // Completes two uninterrupted minutes of unknown answers, after which the job counts as never
  // submitted.
  await passTime(45_000);
  expect(page.results.all[0]?.error).toBe('原任务未提交成功，可稍后重新生成');
  expect(await page.prepareRestart({ discardUnsaved: false })).toBe(true);
  expect(world.orders()).toHaveLength(1);
});

test('a job whose records cannot be stored is not sent, and does not come back', async () => {
  const world = await startWorld();
  const page = await world.open();
  const full = () => {
    throw new DOMException('full', 'QuotaExceededError');
  };
  // Both IndexedDB and the web storage refuse to write, so no fallback between them can keep the
  // records.
  vi.spyOn(IDBObjectStore.prototype, 'put').mockImplementation(full);
  vi.spyOn(Storage.prototype, 'setItem').mockImplementation(full);
  await page.generate();
  expect(page.session.status.text).toBe('生成任务未提交，本机记录保存失败：生成结果保存失败');
  expect(page.lock.held).toBe(false);
  vi.restoreAllMocks();
  expect(await page.results.retryResultPersistence()).toBe(true);
  // A newly opened page shows what was really stored. The failed job must not appear there even
  // after storing works again.
  expect((await world.open()).results.all).toEqual([]);
  expect(world.orders()).toEqual([]);
});

test('an image is not ordered if the page can’t note that it must be saved to the project’s folder later', async () => {
  const world = await startWorld();
  const page = await world.open();
  vi.stubGlobal('RozudovuLocalFiles', { enabled: true });
  const put = IDBObjectStore.prototype.put;
  // Only the store 'images' fails; the others write normally, so the job's own records are not
  // what stops the order. A `function` is needed because `this` is the store being written to.
  vi.spyOn(IDBObjectStore.prototype, 'put').mockImplementation(function (this: IDBObjectStore, ...args) {
    if (this.name === 'images') throw new DOMException('full', 'QuotaExceededError');
    return put.apply(this, args);
  });
  await page.generate();
  expect(page.session.status.text).toContain('生成任务未提交，本机记录保存失败');
  expect([world.orders(), page.results.all, page.lock.held]).toEqual([[], [], false]);
});

test('a job that is being stored is still sent if waiting jobs are resumed at that moment', async () => {
  const world = await startWorld();
  const page = await world.open();
  // Not awaited, so that the resuming below happens while the job is still being stored. If it
  // were watched then, the watcher would hold the job's key without creating it, and the later
  // creating call would return at once.
  const generated = page.generate();
  page.jobs.resumePendingJobs();
  await generated;
  expect(world.orders()).toHaveLength(1);
});

test('when the session ends between storing and sending, nothing is sent and the page is emptied', async () => {
  const world = await startWorld();
  const page = await world.open();
  const generated = page.generate();
  // Ends the session while the order is still under way. The check after storing then finds the
  // scope outdated, and `submit` returns false before any job is watched.
  page.account.endSession();
  await generated;
  expect([world.orders(), page.results.all, page.composer.prompt]).toEqual([[], [], '']);
});

test('a submitted batch does not come back in its project, where it could be paid for twice', async () => {
  const world = await startWorld();
  const page = await world.open();
  const goTo = (projectId: string) => {
    // The place must change before the page is told, so that the page finds the new project when
    // it reacts.
    world.place.projectId = projectId;
    page.projectChanged();
  };
  // Each line of the file becomes an order of its own, hence the two orders expected at the end.
  await page.batch.importFile(new File(['甲\n乙'], 'a.txt'));
  const submitted = page.composer.generateImages();
  goTo('snow');
  await submitted;
  await passTime();
  // Going back would bring up a batch that was kept for this project. It must be inactive,
  // although the page had moved on before the submission finished.
  goTo('inn');
  expect([world.orders().length, page.batch.active]).toEqual([2, false]);
});
