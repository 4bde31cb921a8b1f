/*
 * Draws the real task panel into a bare document and checks it through the DOM: the words and
 * buttons of a card, what a redraw leaves alone, and how filter and selection affect each other.
 * Before each test the page's globals are stubbed, the panel is rendered and its controls are
 * bound, in that order, because binding looks the buttons up in the document. The stores
 * `taskList` and `taskSelection` are shared between the tests, so each test sets its own tasks.
 * Some tests call `renderTasks` directly, others change a store and wait for the redraw that
 * follows.
 */
import { render } from 'preact';
import { beforeEach, expect, test, vi } from 'vitest';
import { element } from '../elements.ts';
import { regenerationAsked } from '../submit/regeneration.ts';
import type { VideoTaskRecord } from '../tasks/record.ts';
import { setTaskListFilter, taskSelection } from '../tasks/selection.ts';
import { taskList } from '../tasks/state.ts';
import { bindTaskListUi, renderTasks, TaskPanel } from './list.tsx';

/**
 * By default a finished task with a video, in the project that the stubs below have open. `more`
 * is spread last, so a case can replace any of these values.
 */
const task = (id: string, more: object = {}): VideoTaskRecord =>
  ({
    ...{ localId: id, parentTaskId: `task-${id}`, id, taskNoLabel: id, time: 1, prompt: '雨夜长街', projectId: 'p' },
    ...{ status: 'succeed', channel: 'derodo', videoUrl: '/video', images: [], media: [], options: {}, ...more },
  }) as unknown as VideoTaskRecord;

const texts = (selector: string) => [...document.querySelectorAll(selector)].map(({ textContent }) => textContent);
/**
 * Tasks that the filter excludes keep their cards, which are only hidden, so the selector has to
 * leave those out.
 */
const cards = () => texts('#taskList > .task:not([hidden]) header b');

beforeEach(() => {
  vi.stubGlobal('matchMedia', () => ({ matches: true }));
  vi.stubGlobal('DaveduProjects', { enabled: true, id: () => 'p' });
  // A ready runtime and enabled projects are conditions of `isSavedAutomatically`. The others are
  // a `projectId` and a record made on this computer.
  vi.stubGlobal('RozudovuLocalFiles', { enabled: true, runtimeReady: true });
  vi.stubGlobal('DaveduLocalResults', { open: vi.fn() });
  vi.stubGlobal(
    'IntersectionObserver',
    class {
      observe() {}
      unobserve() {}
    },
  );
  document.body.innerHTML = '<main></main>';
  render(<TaskPanel />, document.querySelector('main') as HTMLElement);
  bindTaskListUi();
  taskSelection.set({ taskListFilter: 'all' });
  taskSelection.selectedTaskKeys.clear();
});

/**
 * 999 of 1000 bytes are 99.9%, which must be rounded down to 99%: 100% would say that the file is
 * already in its place.
 */
const SAVING = { localResult: { state: 'saving', progress: { downloadedBytes: 999, totalBytes: 1000 } } };
/**
 * The address is the same for each state, so the 'error' case also shows that an address alone
 * doesn't count as a saved video. A retry needs the `id` and the task's own `projectId`.
 */
const saved = (state: string) => ({ localResult: { id: 'r', state, taskId: 'task-1', projectId: 'p', localVideoUrl: '/saved' } });
// The last column joins the labels of all buttons with spaces, so it checks their order too. The
// row with an empty `localId` has no `localResult` either: it fails `wasOrderedHere`, and so
// offers a download instead of the saving button.
test.each<[what: string, task: object, next: string, notes: string[], actions: string]>([
  [
    'being saved',
    SAVING,
    '视频正在自动保存，点击查看作品中心',
    [],
    '自动保存 99% 修改提示词 使用提示词 重新抽卡 视频版本 1 删除',
  ],
  [
    'saved',
    saved('saved'),
    '视频已自动保存到上方作品中心，点击查看',
    [],
    '打开文件位置 修改提示词 使用提示词 重新抽卡 视频版本 1 删除',
  ],
  [
    'not saved',
    saved('error'),
    '视频保存未完成，请重试保存；点击查看作品中心',
    [],
    '重试保存 修改提示词 使用提示词 重新抽卡 视频版本 1 删除',
  ],
  [
    'known from the history alone',
    { localId: '' },
    '请预览并及时下载保存作品。',
    [],
    '下载视频 修改提示词 使用提示词 重新抽卡 视频版本 1',
  ],
  [
    'gone from the cloud and never saved',
    { historyArchived: true, mediaExpired: true, videoUrl: '' },
    '请从本机归档查找成片。',
    ['云端视频已超过保存期限；如已下载，请在本地文件中查看。'],
    '修改提示词 使用提示词 重新抽卡 视频版本 1 删除',
  ],
  [
    'out of reach',
    { status: 'processing', pollFailureCount: 2, error: '查询失败' },
    '进度暂时查询失败，系统会继续核对原任务，请勿重复生成。',
    ['暂时无法读取任务状态，正在自动重试；请勿重复生成。'],
    '修改提示词 使用提示词 重新查询 视频版本 1',
  ],
  [
    'failed, paid back and archived',
    { status: 'failed', error: '人物数量不一致', historyArchived: true, billing: { status: 'refunded', refunded: 3 } },
    '退款已记入余额，可修改原提示词和素材后重新生成。',
    ['人物数量不一致', '已退回 3 积分。'],
    '修改提示词 使用提示词 重新提交 视频版本 1 删除',
  ],
])('the card of a task that is %s shows the next step', (_what, more, next, notes, actions) => {
  taskList.set({ tasks: [task('1', more)] });
  renderTasks();
  expect(texts('.next > :first-child')).toEqual([next]);
  expect(texts('.words > :is(.error, .note)')).toEqual(notes);
  expect(texts('.task-actions button').join(' ')).toBe(actions);
});

test('the card of a shot whose batch was replaced says in full how to go on, and offers it', () => {
  const hint = '仍需要时点击“继续提交”。';
  vi.stubGlobal('DaveduBatchRunner', { waitingStatus: () => ({ text: '', badge: 'waiting', hint, isLeftBehind: true }) });
  taskList.set({ tasks: [task('1', { status: 'queued', parentTaskId: '', automationReferences: { batchId: 'hang-1' } })] });
  renderTasks();
  expect(texts('.words > .note')).toEqual([hint]);
  expect(texts('.task-actions button').join(' ')).toBe('修改提示词 使用提示词 继续提交 视频版本 1 删除');
});

test('a redraw changes only the cards whose task has changed', async () => {
  // 'copy' has the same `parentTaskId` as task 1, so it must not get a card of its own. The 5500
  // ms of task 2 must read 5.5s.
  taskList.set({
    tasks: [task('3'), task('2', { options: { duration_ms: 5500 } }), task('1'), task('copy', { parentTaskId: 'task-1' })],
  });
  renderTasks();
  expect([cards(), texts('.facts')[1]]).toEqual([['#3', '#2', '#1'], '本站视频模型5.5s']);
  const before = [...(element('taskList')?.children ?? [])];
  const changes: Node[] = [];
  const watch = new MutationObserver(records => changes.push(...records.map(({ target }) => target)));
  watch.observe(element('taskList') as Node, { childList: true, subtree: true, attributes: true, characterData: true });
  for (let turn = 0; turn < 3; turn++) renderTasks();
  // A MutationObserver reports in a microtask. Without this wait, `changes` would be empty even if
  // the redraws had touched something.
  await null;
  expect(changes).toEqual([]);

  // Changes the record in place. The object stays the same, so its card keeps its key and is
  // updated, not replaced.
  Object.assign(taskList.tasks[1] ?? {}, { status: 'failed', error: '生成失败' });
  taskList.set({ tasks: [task('4'), ...taskList.tasks] });
  renderTasks();
  await null;
  const [, ...others] = element('taskList')?.children ?? [];
  expect(others).toEqual(before);
  // Inserting the card of task 4 is reported with the list itself as target. No card contains the
  // list, so this doesn't count as a change of a card.
  const touched = (card: Element | undefined) => changes.some(node => card?.contains(node));
  expect(before.map(touched)).toEqual([false, true, false]);
});

test('the button to generate again is disabled until its request is answered', async () => {
  const failed = task('1', { status: 'failed' });
  taskList.set({ tasks: [failed] });
  const canPress = async (change: () => void) => {
    change();
    taskList.changed();
    await null;
    return document.querySelector('.task-regenerate')?.matches(':enabled');
  };
  const asked = await canPress(() => regenerationAsked.add(failed));
  // A change of the task while the request is still open must not enable the button again.
  const changed = await canPress(() => Object.assign(failed, { error: '生成失败' }));
  const answered = await canPress(() => regenerationAsked.delete(failed));
  expect([asked, changed, answered]).toEqual([false, false, true]);
});

test('a filter deselects the tasks that it hides', async () => {
  const drawn = () => Promise.resolve();
  taskList.set({ tasks: [task('3', { status: 'processing' }), task('2', { status: 'reconciliation_required' }), task('1')] });
  renderTasks();
  document.querySelector<HTMLElement>('#taskList > .task')?.click();
  // This click lands on a control inside a card. If it also toggled the card, task 3 would be
  // deselected again and the set would be empty.
  document.querySelector<HTMLElement>('#taskList .task-id summary')?.click();
  expect([...taskSelection.selectedTaskKeys]).toEqual(['3']);
  setTaskListFilter('failed');
  await drawn();
  expect([cards(), taskSelection.selectedTaskKeys.size, texts('#studioTaskCount')]).toEqual([['#2'], 0, ['1 / 3']]);
  element('selectAllTasksBtn')?.click();
  await drawn();
  expect([[...taskSelection.selectedTaskKeys], texts('#selectAllTasksBtn')]).toEqual([['2'], ['取消全选']]);
  // Task 2 now leaves the filter because of its status, without a change of the filter. It must
  // lose its selection all the same.
  Object.assign(taskList.tasks[1] ?? {}, { status: 'succeed' });
  renderTasks();
  expect([taskSelection.selectedTaskKeys.size, element('studioTaskFilterEmpty')?.hidden]).toEqual([0, false]);
  // With no tasks at all the count is a plain 0, and the note about an empty category stays
  // hidden, because the welcome text takes its place.
  taskList.set({ tasks: [] });
  renderTasks();
  expect([texts('#studioTaskCount'), element('studioTaskFilterEmpty')?.hidden]).toEqual([['0'], true]);
  expect(texts('#taskList h3')).toEqual(['让想象，成为电影']);
});
