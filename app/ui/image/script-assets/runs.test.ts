/*
 * Runs the extraction against a simulated service and real page storage, and checks what is sent,
 * what is paid for and what is kept. Each test calls `start` for a page with a script of two
 * batches, makes one thing go wrong, and then clicks on through `runs.start`. The request ids in
 * the service's log show whether a batch was sent again or only asked about.
 */
import { expect, test, vi } from 'vitest';
import { startWorld } from '../../../../tests/image-world.ts';
import { handoffReceiver } from './handoff.ts';
import { ExtractionModels } from './models.ts';
import { ExtractionRuns } from './runs.ts';
import { Workspace } from './workspace.ts';

// Every confirmation is accepted, so no test waits for a dialog.
vi.mock('../../kit/site-dialogs.tsx', () => ({ siteConfirm: async () => true }));

const EXTRACT = { method: 'POST', path: '/api/script-assets/extract' };
const KEY = 'davedu-image-script:["demo","inn"]';
/** Long enough for two batches. */
const SCRIPT = '沈青梧提着红灯笼走进临江客栈。\n沈青梧：“掌柜，住店。”\n'.repeat(150);

async function start() {
  const world = await startWorld();
  history.replaceState(null, '', '/');
  const { bridge } = await world.open();
  // Builds a new workspace over the same storage, which stands for a reload of the page. The scope
  // has to be followed before the models are loaded, because `load` does nothing without one.
  const open = async () => {
    const workspace = new Workspace(bridge, () => {});
    const models = new ExtractionModels(workspace);
    workspace.followScope();
    await models.load();
    return { workspace, models, runs: new ExtractionRuns(workspace, models) };
  };
  const page = await open();
  await page.workspace.edit(draft => (draft.text = SCRIPT));
  // Lists the ids in the order of sending, so repeated ids stay visible.
  const sent = () => world.cloud.log.find(EXTRACT).map(({ body }) => (body as { requestId: string }).requestId);
  return { ...page, world, open, sent };
}

test('a lost answer is read after a reload, and the run continues only after a click', async () => {
  const { world, runs, open, sent } = await start();
  // The service receives the request, but its answer is lost.
  world.cloud.arm('drop-after', { match: EXTRACT });
  await runs.start();
  const next = await open();
  expect(next.runs.label).toBe('查询原任务');
  await next.runs.start();
  // The click only fetched the first batch's result, so there is still one request. The assets
  // stay empty until the whole run is finished.
  expect([sent().length, next.runs.label, next.workspace.draft.assets]).toEqual([1, '继续提取', []]);
  await next.runs.start();
  expect([sent().length, next.runs.label]).toEqual([2, '重新提取资产']);
  expect(next.workspace.draft.assets.map(({ name }) => name)).toContain('沈青梧');
});

test('a request that never arrived is sent again with its id; one that failed permanently gets a new id', async () => {
  const { world, workspace, runs, sent } = await start();
  world.cloud.arm('drop-before', { match: EXTRACT });
  await runs.start();
  // This click finds out that the request never arrived. It sends nothing yet, which is why the
  // label then offers the same id.
  await runs.start();
  expect(runs.label).toBe('沿用原编号提交');
  world.cloud.arm('studio.code', { code: 'upstream_timeout' });
  await runs.start();
  expect(runs.label).toBe('重试本批');
  await runs.start();
  const [first, again, retry] = sent();
  // The log also holds the request that was dropped. The second has its id, and the third, sent
  // after the permanent failure, has another.
  expect([again === first, retry === first]).toEqual([true, false]);
  expect(workspace.draft.work).toMatchObject({ done: true, history: [{ requestId: first, batch: 0 }] });
});

test.each([
  ['the model was changed elsewhere', '推理模型配置已变化'],
  ['another window wrote the draft', '另一页面已修改草稿'],
])('nothing is paid when %s', async (what, message) => {
  const { world, workspace, runs, sent } = await start();
  // The first case changes the settings behind the page's back, the second its stored draft. Both
  // must be noticed before the first request.
  if (what.includes('model')) world.cloud.arm('models.changed');
  else localStorage.setItem(KEY, '{}');
  await runs.start();
  expect([workspace.status.text, sent()]).toEqual([expect.stringContaining(message), []]);
});

test('a draft that cannot be read is never overwritten', async () => {
  const { open } = await start();
  // JSON that is cut off makes parseDraft throw, unlike JSON of another shape, which gives an
  // empty draft.
  localStorage.setItem(KEY, '{"text":');
  const { workspace } = await open();
  await workspace.edit(draft => (draft.text = '新的'));
  expect([workspace.locked, localStorage.getItem(KEY)]).toEqual([true, '{"text":']);
});

test('a handed-over script becomes a draft of its own, with its assets ready to be sent', async () => {
  const { workspace } = await start();
  const studioAssets = [{ kind: 'prop', name: '红灯笼', description: '暖光', evidence: ['红灯笼'], prompt: '一盏灯' }];
  const record = { owner: 'demo', projectId: 'inn', id: 'x', name: '第二集', text: '夜。\n\n红灯笼亮了。', studioAssets };
  localStorage.setItem('davedu-project-extract:demo:inn:x', JSON.stringify(record));
  history.replaceState(null, '', '/?extract=x');
  // The callback follows the scope again, so the workspace opens the script that the address now
  // names.
  await handoffReceiver(workspace, () => workspace.followScope())();
  expect(workspace.draft).toMatchObject({
    work: { done: true },
    assets: [{ prompt: '一盏灯', evidence: [{ offset: 4, line: 3 }] }],
  });
  // The hand-over has used up its record and its address parameter, while the main draft still
  // holds its own text.
  expect([location.search, localStorage.getItem('davedu-project-extract:demo:inn:x')]).toEqual(['?script=x', null]);
  expect(localStorage.getItem(KEY)).toContain('临江客栈');
});
