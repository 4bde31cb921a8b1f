// @vitest-environment node
import { beforeEach, expect, test, vi } from 'vitest';
import { createWorld, generate, type Page, type World } from '../../../../tests/boxed-page.ts';

/**
 * Tests move the page's clock by this amount when a generation has to run to its end, as the
 * 'succeed' states below show.
 */
const MINUTE = 60_000;
const POST = { method: 'POST', path: '/api/derodo/v1/videos' };
const DELETE = { method: 'DELETE', path: '/api/user/tasks' };

let world: World;
let page: Page;
let asked: { title: string; description: string; note: string }[];
/** Called while the confirmation question is shown. */
let meanwhile: () => void;
// Each test gets its own world and page, so no card or cloud task is left over from another test.
// The first 100 ms let the page read its stored list before anything is generated.
beforeEach(async () => {
  world = await createWorld();
  page = await world.open();
  await page.passTime(100);
  asked = [];
  meanwhile = () => {};
  page.window.siteAlert = async () => true;
  page.window.siteConfirm = async (question: (typeof asked)[number]) => {
    asked.push(question);
    // Runs after the question is asked but before the answer, so a test can change the list in
    // between.
    meanwhile();
    return true;
  };
});

const cards = () => page.list.taskList.tasks;
/**
 * Replaces the page's current project. Calling it again switches projects, while the cards already
 * made stay in the list.
 */
const openProject = (id: string) => {
  const project = { enabled: true, id: () => id, owner: () => 'demo', requireCurrent: () => ({ id }) };
  page.window.DaveduProjects = project;
};

test('clearing a project removes the confirmed tasks, and keeps tasks that are added while the question is open', async () => {
  openProject('p2');
  // This card belongs to the other project and must survive the clearing of p1.
  const [elsewhere] = generate(page);
  openProject('p1');
  generate(page, { count: 3 });
  await page.passTime(MINUTE);
  meanwhile = () => generate(page, { prompt: '刚刚想到的' });
  // Not awaited here, because the deletion makes its progress while passTime moves the clock.
  void page.clearing.confirmDeleteAction(page.clearing.clearAllTasksNow);
  await page.passTime(MINUTE);

  // The count is 3: neither the card of p2 nor the one added during the question is included.
  expect(asked[0]).toMatchObject({
    title: '清空当前项目任务记录？',
    description: '将清除当前项目的 3 条任务记录，刷新后不再显示；确认期间新增的任务会保留。',
    note: '已保存到本地的视频和素材不会删除。尚未保存的视频在清除后将无法继续自动保存或下载。',
  });
  expect(cards().map(task => [task.prompt, task.status])).toEqual([
    ['刚刚想到的', 'succeed'],
    [elsewhere!.prompt, 'succeed'],
  ]);
});

test('an account’s list is cleared only after the cloud has cleared its copy of the list', async () => {
  generate(page, { count: 2 });
  await page.passTime(MINUTE);
  // taskIsActive compares each task with this number. If a refused clearing raised it, the two
  // cards that stay would count as inactive.
  const generation = page.list.taskList.taskClearGeneration;
  const clear = async () => {
    const done = page.clearing.clearAllTasksNow();
    await page.passTime(1000);
    return done;
  };
  world.cloud.arm('refuse', { status: 500, error: '稍后再试', match: DELETE });
  expect(await clear()).toBe(false);
  expect([cards().length, page.list.taskList.taskClearGeneration]).toEqual([2, generation]);

  expect(await clear()).toBe(true);
  expect([cards().length, page.list.taskList.taskClearGeneration]).toEqual([0, generation + 1]);
  // Numbering starts again at 1 after a clearing. The minute that follows shows that the two
  // cleared cards don't come back.
  expect(generate(page)[0]!.taskNo).toBe(1);
  await page.passTime(MINUTE);
  expect(cards()).toHaveLength(1);
});

test('selected cards are deleted in groups of a hundred, and stay if the cloud refuses', async () => {
  const tasks = generate(page, { count: 4 });
  await page.passTime(MINUTE);
  // The copies need their own ids and keys, or they would count as one task. With the four real
  // cards the list has 254.
  const many = Array.from({ length: 250 }, (_, n) => ({
    ...tasks[0]!,
    localId: `x${n}`,
    parentTaskId: `t${n}`,
    idempotencyKey: `k${n}`,
  }));
  page.list.taskList.set({ tasks: [...many, ...cards()] });
  world.cloud.arm('refuse', { status: 500, error: '稍后再试', match: { ...DELETE, account: 'demo' } });
  void page.clearing.clearSelectedTasks(many);
  await page.passTime(1000);
  expect(cards()).toHaveLength(254);
  void page.clearing.clearSelectedTasks(many);
  await page.passTime(1000);
  // The first DELETE is the refused one, so slice(1) drops it. The other three carry 100 + 100 +
  // 50 = 250 ids, which also shows that the refused attempt stopped after its first group.
  expect(
    world.cloud.log
      .find(DELETE)
      .slice(1)
      .map(entry => (entry.body as { taskIds: string[] }).taskIds.length),
  ).toEqual([100, 100, 50]);
  expect(cards()).toHaveLength(4);
});

test('when the card of a refused task is deleted in one page, it also disappears from the other page', async () => {
  world.cloud.arm('refuse', { status: 402, match: POST });
  generate(page);
  await page.passTime(1000);
  // The second page opens after the refusal and shows the card first. Without that check, an empty
  // list at the end could mean that the card was never loaded.
  const other = await world.open();
  await other.passTime(1000);
  expect(other.list.taskList.tasks).toHaveLength(1);
  void page.clearing.clearSelectedTasks(cards());
  await page.passTime(1000);
  await other.passTime(2 * MINUTE);
  expect(other.list.taskList.tasks).toEqual([]);
});

test('a task that waits while a version is being deleted is sent afterwards', async () => {
  openProject('p1');
  const [version] = generate(page);
  await page.passTime(MINUTE);
  // The service reports that it is full, so the second task is still unsent when the deletion
  // starts.
  world.cloud.arm('video.capacity', { match: POST });
  const [waiting] = generate(page);
  await page.passTime(1000);
  // Holds back the answer to the DELETE until release(), which keeps the deletion unfinished for
  // as long as the test needs.
  const reply = world.cloud.arm('hold', { match: DELETE });
  const deletion = page.removal.removeSingleProjectTask(version!);
  const end = world.time.now + 10_000;
  // Moves the clock step by step through ten seconds while the deletion is still open, so a retry
  // of the waiting task can fall due in that time.
  while (world.time.step(end));
  reply.release();
  await deletion;
  await page.passTime(MINUTE);
  expect(cards()).toEqual([waiting]);
  expect(waiting!.status).toBe('succeed');
});

test('a shot whose card is deleted can be generated again, even if its failed task has an id in the cloud', async () => {
  const freeShot = vi.fn();
  page.window.DaveduBatchRunner = { freeShot };
  world.cloud.arm('video.fail', { match: POST, atOnce: true });
  const [task] = generate(page);
  await page.passTime(1000);
  expect(task).toMatchObject({ status: 'submit_failed', parentTaskId: expect.any(String) });
  void page.clearing.clearSelectedTasks([task!]);
  await page.passTime(1000);
  // Comparing the whole list of calls proves that the shot is freed exactly once, although the
  // failed task has a parentTaskId.
  expect(freeShot.mock.calls).toEqual([[task, true]]);
});

test('in a project, a regenerated video is a new version, and only one is generated at a time', async () => {
  openProject('p1');
  const [source] = generate(page);
  await page.passTime(MINUTE);
  const { regenerateTask } = page.regeneration;
  // The order matters: the first call starts a version, and the second is refused because that
  // version is still being generated.
  expect([regenerateTask(source!, { prompt: '再来一次' }), regenerateTask(source!)]).toEqual([true, false]);
  const [version] = cards();
  expect(cards()).toEqual([version, source]);
  expect(version).toMatchObject({
    prompt: '再来一次',
    versionGroupId: source!.versionGroupId,
    sourceTaskId: source!.localId,
    taskNoLabel: source!.taskNoLabel,
  });
  await page.passTime(MINUTE);
  // The new version needs a key of its own, since the cloud makes at most one task for a key.
  expect([version!.status, version!.idempotencyKey === source!.idempotencyKey]).toEqual(['succeed', false]);
  // The source is finished by now, so only the change of project can be the reason for the
  // refusal.
  openProject('p2');
  expect(regenerateTask(source!)).toBe(false);
});

test('without projects, a regenerated video gets a new card, and the old card doesn’t come back after a restart', async () => {
  const [source] = generate(page);
  await page.passTime(MINUTE);
  page.regeneration.regenerateTask(source!);
  await page.passTime(MINUTE);
  const restarted = await world.open();
  await restarted.passTime(MINUTE);
  // The restarted page builds its list from what was saved, so it would show the old card if the
  // replacement had been kept only in memory.
  for (const { list } of [page, restarted]) {
    expect(list.taskList.tasks.map(task => [task.taskNoLabel, task.status])).toEqual([['1', 'succeed']]);
    expect(list.taskList.tasks[0]!.parentTaskId).not.toBe(source!.parentTaskId);
  }
});
