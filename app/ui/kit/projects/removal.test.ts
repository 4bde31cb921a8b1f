/*
 * Tests when a project counts as busy and what its removal does. Running work is planted in three
 * places: the page's task list, local storage and the databases. `checkProjectIdle` must then
 * reject with the message for that place. The removal tests use a real `ProjectContext` with a
 * stubbed `fetch` and a stubbed question. The databases aren't emptied between tests, so the order
 * of the tests matters.
 */
import { beforeEach, expect, it, test, vi } from 'vitest';
import { databases } from '../../../rules/databases.ts';
import { database } from '../database.ts';
import { noteOrderedImages, orderedImages } from '../ordered-images.ts';
import { ProjectContext } from './context.ts';
import { checkProjectIdle, removeProject } from './removal.ts';

/**
 * `vi.mock` is moved above the imports, so the function it uses must be hoisted too. The user
 * agrees unless a test says otherwise.
 */
const asks = vi.hoisted(() => vi.fn(async (_options: { description: string; confirmText: string }) => true));
vi.mock('../site-dialogs.tsx', () => ({ siteConfirm: asks }));

const PROJECT = { id: 'p1', name: '江上客栈' };
const requests: string[] = [];
// Gives the same reply to each request, so it serves for reading the list as well as for deleting.
vi.stubGlobal('fetch', async (path: string, { method }: RequestInit) => {
  requests.push(`${method} ${path}`);
  return Response.json({ ok: true, projects: [PROJECT], safeProjectDeletion: true, confirmedProjectDeletion: true });
});
const keep = (key: string, value: object) => localStorage.setItem(key, JSON.stringify(value));
const tasks = (status: string) =>
  Object.assign(window, {
    DaveduProjectTasks: {
      // The task of `p2` is always unfinished. It must not make `p1` busy.
      all: () => [
        { projectId: 'p1', status },
        { projectId: 'p2', status: 'queued' },
      ],
    },
  });
/**
 * The key is fixed, so a second `put` into a store replaces the first record.
 */
const put = (name: 'creativeCanvas' | 'workflowVideo', store: string, value: object) =>
  database<Record<string, object>>(databases[name]).run([store], 'readwrite', tx => tx.put(store, { key: 'k', ...value }));

beforeEach(() => {
  localStorage.clear();
  // Emptied in place, because the `fetch` stub keeps writing to this same array.
  requests.length = 0;
  asks.mockClear();
  Object.assign(window, { RozudovuLocalFiles: { enabled: true }, DaveduProjectTasks: undefined });
  document.body.id = 'studioRoot';
});

// Must run before the cases that call `put`, as their databases would remain and the list would
// not be empty.
test('checking an idle project creates no databases', async () => {
  tasks('succeed');
  keep('davedu-chat-index-v1:%E5%85%B0', { threads: [{ id: 't', projectId: 'p1', documentKind: 'chat' }] });
  keep('davedu-chat-v1:%E5%85%B0:t', { history: [{ image: { status: 'failed' } }, { text: 'x' }] });
  await checkProjectIdle('兰', 'p1');
  expect(await indexedDB.databases()).toEqual([]);
});

const CHAT = '这个项目的 AI 对话还有任务未完成，请完成后再删除。';
const CANVAS = '这个项目的画布还有任务未完成，请完成后再删除。';
const WORKFLOW = '这个项目的剧本工作流还有视频正在处理，请完成后再删除。';
test.each<[string, () => unknown, string]>([
  ['a video task', () => tasks('reconciliation_required'), '这个项目还有任务正在生成，请完成后再删除。'],
  [
    'an assistant answer that has not arrived',
    () => {
      keep('davedu-chat-index-v1:%E5%85%B0', { threads: [{ id: 't', projectId: 'p1' }] });
      keep('workflow-assistant-v1:%E5%85%B0:p1', { pending: { id: 1 } });
    },
    CHAT,
  ],
  [
    'a queued video on the canvas',
    () =>
      put('creativeCanvas', 'boards', {
        scope: 'account:%E5%85%B0',
        document: { projectId: 'p1', imageJobs: [{ status: 'completed' }], videoJobs: [{ status: 'queued' }] },
      }),
    CANVAS,
  ],
  [
    'a video that waits for its result',
    async () => {
      // Replaces the board left by the case before. Its queued video would otherwise be reported
      // first, with the canvas message.
      await put('creativeCanvas', 'boards', {});
      await put('workflowVideo', 'runs', { owner: '兰', projectId: 'p1', jobs: [{ state: 'blocked', taskId: 't' }] });
    },
    WORKFLOW,
  ],
])('%s counts as running work', async (_what, begin, message) => {
  await begin();
  await expect(checkProjectIdle('兰', 'p1')).rejects.toThrow(message);
});

/**
 * Forgets the requests made while signing in, so that tests see just their own.
 */
async function context(): Promise<ProjectContext> {
  const made = new ProjectContext();
  await made.setOwner('mei');
  requests.length = 0;
  return made;
}

it('warns about running work, and removes the project if the user agrees', async () => {
  tasks('processing');
  const fired: string[] = [];
  for (const name of ['davedu:project-change', 'davedu:project-deleted']) window.addEventListener(name, () => fired.push(name));
  const mine = await context();
  await mine.select('p1');
  const image = { owner: 'mei', address: '' };
  await noteOrderedImages([
    { ...image, id: 'a', projectId: 'p1' },
    { ...image, id: 'b', projectId: 'p2' },
  ]);
  await removeProject(mine, 'p1');
  expect(asks.mock.calls[0]?.[0]).toMatchObject({
    title: '删除项目「江上客栈」？',
    description: '这个项目还有任务正在生成。\n项目将从列表中移除。尚未提交的后续制作不会继续。',
    confirmText: '仍然删除',
  });
  expect(requests).toEqual(['DELETE /api/library/projects/p1']);
  // The reply to the deletion still lists `p1`, so the empty list shows that the context dropped
  // the project itself.
  expect([mine.projects, mine.current, mine.deleting]).toEqual([[], null, '']);
  expect(fired.slice(-2)).toEqual(['davedu:project-change', 'davedu:project-deleted']);
  // Repeats the check until it holds, since the images may be cleared after `removeProject` has
  // returned. The image of `p2` must remain.
  await vi.waitFor(async () => expect(await orderedImages('mei')).toMatchObject([{ id: 'b' }]));
});

it('removes nothing when the account changes while the question is open', async () => {
  const mine = await context();
  // Switches the account before answering yes, so the agreement comes from a question asked for
  // 'mei'.
  asks.mockImplementationOnce(async () => {
    await mine.setOwner('lan');
    return true;
  });
  await removeProject(mine, 'p1');
  // Looks for deletions only, because switching the account may send requests of its own.
  expect(requests.filter(request => request.startsWith('DELETE'))).toEqual([]);
});
