// @vitest-environment node
import { beforeEach, expect, test } from 'vitest';
import { createWorld, generate, type Page, type World } from '../../../../tests/boxed-page.ts';
import type { VideoTaskRecord } from './record.ts';

/**
 * Times here are in milliseconds, the unit that `page.passTime` and `world.time.now` use.
 */
const SECOND = 1000;
const MINUTE = 60 * SECOND;
const HOUR = 60 * MINUTE;

let world: World;
let page: Page;
beforeEach(async () => {
  world = await createWorld('demo', { pace: 'staged' });
  page = await world.open();
  // Gives the page time to start. Until its task storage is ready, `writeStoredTaskEntries`
  // refuses to write, and a test that prepares a stored list would fail.
  await page.passTime(100);
});

const queries = (task: VideoTaskRecord) =>
  world.cloud.log.find({ method: 'GET', path: `/api/derodo/v1/videos/${task.parentTaskId}` });
/**
 * A function rather than a constant, because some tests open a second page and assign it to
 * `page`. Each call must read the list of the current one.
 */
const cards = () => page.list.taskList.tasks;

async function finishedTask(): Promise<VideoTaskRecord> {
  const [task] = generate(page);
  await page.passTime(40 * SECOND);
  expect(task!.status).toBe('succeed');
  return task!;
}

/** Makes a task that the cloud has accepted, and whose video takes hours. */
async function runningTask(): Promise<VideoTaskRecord> {
  const [task] = generate(page);
  await page.passTime(SECOND);
  expect(task!.status).toBe('processing');
  const { tasks } = world.cloud.inside;
  // Ten hours lie far beyond the few minutes that a test lets pass, so the video can't finish by
  // itself in the middle of a check.
  const later = world.time.now + 10 * HOUR;
  tasks.change(tasks.tasks.get(task!.parentTaskId!)!, { preparedAt: later, endsAt: later });
  return task!;
}

// A regenerated card keeps the time of the first video, here 48 hours ago. If the waiting time
// were counted from the card's time, the lost request would be closed at once.
test('the lost request of a regeneration is closed 30 seconds after it was made, however old the first video is', async () => {
  const source = await finishedTask();
  world.time.now += 48 * HOUR;
  world.cloud.arm('drop-before', { match: { method: 'POST', path: '/api/derodo/v1/videos' } });
  expect(page.regeneration.regenerateTask(source)).toBe(true);
  // No time passes between the regeneration and this line, so this is the moment at which the new
  // request was made.
  const madeAt = world.time.now;
  const [task] = cards();
  expect(task).toMatchObject({ time: source.time, taskNoLabel: source.taskNoLabel });

  // At 29 seconds nothing may be closed yet. After the further minute, 89 seconds have passed, and
  // exactly one closing must have been sent. It carries the time of the request, not that of the
  // card.
  await page.passTime(29 * SECOND);
  const closings = () => world.cloud.log.find({ path: '/api/user/video-submission/close' });
  expect([closings().length, task!.status]).toEqual([0, 'reconciliation_required']);
  await page.passTime(MINUTE);
  expect(closings().map(entry => entry.body)).toEqual([expect.objectContaining({ requestTime: madeAt })]);
  expect(task!.status).toBe('submit_failed');
});

test('the history is still read after the clock was set back', async () => {
  const reads = () => world.cloud.log.find({ method: 'GET', path: '/api/user/tasks' }).length;
  await page.passTime(MINUTE);
  const before = reads();
  // The previous sync now lies almost an hour in the future, so the time since then is negative. A
  // plain check for a minimum interval would hold back the next sync until the clock had caught
  // up.
  world.time.now -= HOUR;
  page.historySync.syncVisibleTaskHistory();
  await page.passTime(SECOND);
  expect(reads()).toBe(before + 1);
});

test('a video can’t be ordered again while the page doesn’t know whether its request arrived', async () => {
  const running = await runningTask();
  world.cloud.arm('drop-before', { match: { method: 'POST', path: '/api/derodo/v1/videos' } });
  const [lost] = generate(page);
  await page.passTime(SECOND);
  expect(lost!.status).toBe('reconciliation_required');
  // Both states must refuse: the cloud is working on the first task, and it may have received the
  // second. A new order could then be paid for twice. The two cards below show that the refused
  // calls added none.
  expect([running, lost!].map(task => page.regeneration.regenerateTask(task))).toEqual([false, false]);
  expect(cards()).toHaveLength(2);
});

test('an archived video stays finished, even if the history has no address for it', async () => {
  const task = await finishedTask();
  world.cloud.arm('video.archived', { withoutAddress: true, times: Number.POSITIVE_INFINITY });
  await page.restore.restoreTaskDetailsOnce(task);
  world.time.now += 30 * HOUR;
  await page.restore.restoreTaskDetailsOnce(task);
  expect(task).toMatchObject({ status: 'succeed', historyArchived: true, mediaExpired: true });
  // Counted after the second restore, so that the next minute shows whether the finished task is
  // still being polled.
  const asked = queries(task).length;
  await page.passTime(MINUTE);
  expect([task.status, queries(task).length]).toEqual(['succeed', asked]);
});

test('a failed task that only the history knows shows its refund, even if the previous sync came late', async () => {
  const { accounts, tasks } = world.cloud.inside;
  const { id: _id, number: _number, ...sample } = tasks.tasks.get((await finishedTask()).parentTaskId!)!;
  // This key wasn't made by the page, so neither a card nor a stored entry exists for the task,
  // and only the history can bring it in. Its number 2 must count too: the next generated task
  // gets 3.
  tasks.accept(accounts.accounts.get('demo')!, { ...sample, key: 'web:elsewhere', taskNo: '2', failure: '未完成' });
  // The previous sync was 20 ms late, so the next one comes less than 15 seconds after it. It must still run.
  page.historySync.historySync.set({ serverHistorySyncAt: world.time.now - 15 * SECOND + 20 });
  page.historySync.syncVisibleTaskHistory();
  await page.passTime(100);
  expect(cards().find(task => task.taskNoLabel === '2')).toMatchObject({ status: 'failed', billing: { status: 'refunded' } });
  expect(generate(page)[0]?.taskNo).toBe(3);
});

test('thousands of tasks are restored from the history, and a sync that changes nothing draws and stores nothing', async () => {
  const { accounts, tasks } = world.cloud.inside;
  const { parentTaskId } = await finishedTask();
  const { id: _id, number: _number, ...sample } = tasks.tasks.get(parentTaskId!)!;
  // Adds 1999 tasks to the finished one, which makes 2000. Each is created 1 ms after the one
  // before it, so newest first means the labels 2000 down to 1.
  for (let n = 2; n <= 2000; n++) {
    const createdAt = sample.createdAt + n;
    tasks.accept(accounts.accounts.get('demo')!, { ...sample, key: `web:old${n}`, taskNo: String(n), amount: 0, createdAt });
  }
  await page.passTime(20 * SECOND);
  expect(cards().map(task => task.taskNoLabel)).toEqual(Array.from({ length: 2000 }, (_, n) => String(2000 - n)));

  const reads = () => world.cloud.log.find({ path: '/api/user/tasks' }).length;
  const before = { reads: reads(), drawn: page.drawn, written: page.written };
  await page.passTime(30 * SECOND);
  // Shows that syncs really ran in these 30 seconds. Without it, the unchanged counters below
  // would also pass if syncing had stopped.
  expect(reads()).toBeGreaterThanOrEqual(before.reads + 20);
  expect({ drawn: page.drawn, written: page.written }).toEqual({ drawn: before.drawn, written: before.written });
});

test('while the cloud is out of reach, a task is queried less often, but not given up', async () => {
  const task = await runningTask();
  const outage = world.cloud.arm('refuse', { status: 503, times: 5, match: { task: task.parentTaskId } });
  const messages = new Set<string>();
  while (outage.used < 5) {
    await page.passTime(SECOND);
    // The set keeps each different waiting time once, in the order of appearance. Five refusals
    // give only 20, 40 and 60 seconds, so the wait doesn't grow beyond 60 here. A message without
    // seconds is added whole and fails the comparison.
    if (task.error) messages.add(/\d+ 秒/.exec(task.error)?.[0] ?? task.error);
  }
  expect([...messages]).toEqual(['20 秒', '40 秒', '60 秒']);
  // Longer than the longest wait of 60 seconds, so the next query takes place. Its good answer
  // must clear the error and the failure count.
  await page.passTime(MINUTE);
  expect(task).toMatchObject({ status: 'processing', error: '', pollFailureCount: 0 });
});

test.each<[answer: string, scenario: 'refuse' | 'not-json', options: object, after: Partial<VideoTaskRecord>]>([
  [
    'after several unreadable answers the queries are paused',
    'not-json',
    {},
    { status: 'retry', error: expect.stringMatching(/^连续 6 次收到异常响应，已暂停自动查询/) },
  ],
  [
    'a task that the cloud doesn’t find stays in progress if the history still shows it',
    'refuse',
    { status: 404 },
    { status: 'processing', error: '云端记录显示任务仍在处理中，稍后自动核对；请勿重复生成' },
  ],
])('%s', async (_answer, scenario, options, after) => {
  const task = await runningTask();
  // Switch off the periodic sync, which would update the card too.
  page.window.RozudovuWorkspace = { isActive: () => false };
  const fault = world.cloud.arm(scenario, { ...options, times: 1000, match: { task: task.parentTaskId } });
  await page.passTime(MINUTE);
  expect(task).toMatchObject(after);

  // Counted before the fault ends. The two restarts that follow must lead to one query together,
  // not to one each.
  const asked = queries(task).length;
  fault.disarm();
  void page.recovery.restartTaskPolling(task);
  void page.recovery.restartTaskPolling(task);
  await page.passTime(SECOND);
  expect(queries(task).length).toBe(asked + 1);
  expect(task).toMatchObject({ status: 'processing', error: '' });
});

// The cloud has already accepted this task, so `retry` means querying it again. Sending it again
// would order a second video.
test('a user who was signed out is asked to sign in and query the task again, not to generate it again', async () => {
  const task = await runningTask();
  world.cloud.arm('signed-out');
  await page.passTime(2 * MINUTE);
  expect(task).toMatchObject({
    status: 'retry',
    error: '任务已提交，暂时无权读取状态；请确认登录后重新查询，请勿重复生成',
  });
});

test('deleted tasks never come back, even if they were deleted by another program', async () => {
  const [here, there] = [await finishedTask(), await runningTask()];
  await page.clearing.clearSelectedTasks([here]);
  // Sent past the page, which therefore learns of this deletion only from the cloud.
  await world.person.send('DELETE', '/api/user/tasks', { taskIds: [there.parentTaskId], requestKeys: [] });
  await page.passTime(MINUTE);
  expect(cards()).toEqual([]);
  // The new page starts from the stored list and the history, and neither may bring the deleted
  // tasks back.
  page = await world.open();
  await page.passTime(MINUTE);
  expect(cards()).toEqual([]);
});

test('a disk that is full stops the submission before anything is sent', async () => {
  // Set before generating, so that storing the idempotency key already fails. The request waits
  // for that write, so no POST with this key may reach the cloud. The write error is classed as
  // `quota`, which gives the message below.
  page.diskFull = true;
  const [task] = generate(page);
  await page.passTime(MINUTE);
  expect(world.cloud.log.posts(task!.idempotencyKey)).toBe(0);
  expect(task).toMatchObject({
    status: 'submit_failed',
    error: '本机任务记录保存失败：本地存储空间或额度不足，请保留当前窗口并联系管理员处理；视频尚未提交',
  });
});

test('a start restores all unfinished tasks, but not yet all finished ones', async () => {
  const entry = (id: number, status: string) => ({ parent_task_id: `gone-${id}`, status, task_no: `${id}`, request_time: id });
  // Tasks 1 to 5 are finished and 6 to 12 are not. The start shows the seven unfinished ones and
  // the three newest finished ones, 5, 4 and 3. Tasks 2 and 1 have to wait.
  const stored = Array.from({ length: 12 }, (_, n) => entry(n + 1, n < 5 ? 'succeed' : 'processing'));
  page.entries.writeStoredTaskEntries(stored as never);
  await page.entries.flushTaskPersistence();
  page = await world.open();
  await page.passTime(10 * SECOND);
  expect(cards().map(task => task.taskNo)).toEqual(['12', '11', '10', '9', '8', '7', '6', '5', '4', '3']);
  // The other tasks stay in the stored list, although they have no cards yet.
  expect(page.entries.readStoredTaskEntries()).toHaveLength(12);
  // The list has been read already and isn't read again, so the next batch contains the two tasks that have no cards yet.
  await page.restore.ensureStoredTaskIndex();
  void page.restore.restoreNextStoredTaskBatch();
  expect(cards()).toHaveLength(12);
});

test('after a change of account, polling stops and a late answer changes nothing', async () => {
  const task = await runningTask();
  const { tasks } = world.cloud.inside;
  const quick = world.person.fetch;
  // Sends each request at once, but holds back the answer about this task for 30 seconds, so that
  // it arrives after the change of account.
  world.person.fetch = async (input, init) => {
    const reply = await quick(input, init);
    const late = input instanceof Request && input.url.endsWith(task.parentTaskId!);
    if (late) await world.cloud.clock.sleep(30 * SECOND);
    return reply;
  };
  // The cloud now regards the video as finished. If the late answer were still applied, the old
  // task would leave `processing`, which the last check would notice.
  tasks.change(tasks.tasks.get(task.parentTaskId!)!, { preparedAt: world.time.now, endsAt: world.time.now });
  await page.passTime(10 * SECOND);
  await world.signIn('studio');
  page.account.authState.set({ user: { username: 'studio', role: 'studio' } });
  void page.accountChange.switchTaskStateForAuth();
  // Longer than the 30 seconds of delay, so the held answer has arrived before the check.
  await page.passTime(MINUTE);
  expect([task.status, cards(), page.polling.pollingTaskIds.size]).toEqual(['processing', [], 0]);
});
