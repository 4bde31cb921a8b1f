/*
 * Runs a real `ProjectContext` against a stubbed `fetch`, with the document's own `localStorage`,
 * address and body id as its surroundings. A test queues the replies it needs in `replies`, and a
 * request that finds the queue empty gets the full list of three projects. Project-change events
 * collect in `changes` through one listener that lasts for the whole run. The hook before each
 * test resets these shared values, so a test may set the address and the stored choice, but must
 * do so before it calls `setOwner`.
 */
import { afterEach, beforeEach, describe, expect, it, test, vi } from 'vitest';
import { ProjectContext } from './context.ts';

/**
 * Without a `projectKind` the project counts as a studio project, because `isCanvas` accepts
 * nothing but 'canvas'.
 */
const STUDIO = { id: 's1', name: '江上客栈' };
const OTHER = { id: 's2', name: '雪山来信', projectKind: 'studio' };
const CANVAS = { id: 'c1', name: '灯会分镜', projectKind: 'canvas' };
const CANVAS_ONLY = '这是独立画布项目，请从首页进入画布';

const replies: (Response | Promise<Response>)[] = [];
/**
 * The default list is built anew for each request, since the body of a `Response` can be read only
 * once.
 */
const asked = vi.fn(async (_path: string, _options?: RequestInit) => replies.shift() ?? listed(STUDIO, OTHER, CANVAS));
const listed = (...projects: object[]) => Response.json({ ok: true, projects, safeProjectDeletion: true });
const choice = (owner: string) => localStorage.getItem(`rozudovu-project:${owner}`);
const at = (address: string, page = '') => {
  // Changes the address without loading a page. The body id matters as much: 'studioRoot' is what
  // makes the context treat the page as the video page.
  history.replaceState(null, '', address);
  document.body.id = page;
};
/** Makes the next reply wait until the test sends it. */
function lateReply() {
  // The promise runs its callback at once, so `come` already holds the real resolver when this
  // function returns.
  let come: (reply: Response) => void = () => {};
  replies.push(new Promise(resolve => (come = resolve)));
  return (reply: Response) => come(reply);
}
const changes: unknown[] = [];
window.addEventListener('davedu:project-change', event => {
  const { project, previous, owner } = (event as CustomEvent).detail;
  changes.push([previous?.id, project?.id, owner]);
});

beforeEach(() => {
  localStorage.clear();
  replies.length = 0;
  changes.length = 0;
  asked.mockClear();
  vi.stubGlobal('fetch', asked);
  at('/', 'studioRoot');
});
afterEach(() => vi.unstubAllGlobals());

describe('two accounts, one after the other', () => {
  it('doesn’t show the second account a project list that was requested for the first', async () => {
    localStorage.setItem('rozudovu-project:lan', 's1');
    const late = lateReply();
    replies.push(listed(OTHER));
    const context = new ProjectContext();
    const first = context.setOwner('lan');
    await context.setOwner('mei');
    // The reply for 'lan' arrives when the revision has moved from 1 to 2. `request` then throws,
    // and `load` turns that into an empty list, so the first call resolves instead of rejecting
    // and never reaches `choose`, which would write a choice.
    late(listed(STUDIO));
    expect(await first).toEqual([]);
    expect([context.projects, context.error]).toEqual([[OTHER], '']);
    expect(asked.mock.calls.map(([, options]) => new Headers(options?.headers).get('X-Workspace-Owner'))).toEqual(['lan', 'mei']);
    // The first account keeps its choice.
    expect([choice('lan'), choice('mei')]).toEqual(['s1', '']);
  });

  it('clears the project immediately after a sign-out, and doesn’t read the list again for the same account', async () => {
    localStorage.setItem('rozudovu-project:lan', 's1');
    const context = new ProjectContext();
    await context.setOwner('lan');
    await context.setOwner('lan');
    expect(asked).toHaveBeenCalledOnce();
    await context.setOwner('');
    // The second event carries an empty owner because `setOwner` replaces the owner before it
    // announces the change.
    expect(changes).toEqual([
      [undefined, 's1', 'lan'],
      ['s1', undefined, ''],
    ]);
    await expect(context.request('/projects')).rejects.toThrow('请先登录');
  });
});

// The project in the address comes first. A canvas page doesn't use the stored choice. A choice that can't be used is forgotten.
test.each([
  // address, page, stored choice, current project or error, choice afterwards
  ['/', 'studioRoot', 's1', 's1', 's1'],
  ['/', 'studioRoot', 'c1', 'c1', 'c1'],
  ['/', 'studioRoot', 'deleted', '', ''],
  ['/?project=s2', 'studioRoot', 's1', 's2', 's2'],
  ['/image.html', '', 's1', 's1', 's1'],
  ['/image.html', '', 'c1', '', ''],
  ['/image.html?project=c1', '', 's1', CANVAS_ONLY, 's1'],
  ['/canvas.html', '', 'c1', '', ''],
  ['/canvas.html?project=c1', '', 's1', 'c1', 'c1'],
])('at %s (page "%s") with the stored choice "%s", the page shows "%s"', async (address, page, before, current, after) => {
  localStorage.setItem('rozudovu-project:lan', before);
  at(address, page);
  const context = new ProjectContext();
  // The row with the canvas error makes `setOwner` reject, but the text stays in `context.error`.
  // There `choose` throws before `change`, so 's1' stays stored; an unsuitable stored choice goes
  // through `change(null)` instead and is emptied.
  await context.setOwner('lan').catch(() => undefined);
  expect([context.current?.id ?? context.error, choice('lan')]).toEqual([current, after]);
});

it('selects a project that another page has just made, and reads the list only once for a missing one', async () => {
  const context = new ProjectContext();
  replies.push(listed(STUDIO));
  await context.setOwner('lan');
  const steps = history.length;
  expect(await context.select('s2')).toEqual(OTHER);
  // An equal history length shows that `select` replaced the address, so the Back button gets no
  // extra step.
  expect([location.search, history.length]).toEqual(['?project=s2', steps]);
  asked.mockClear();
  await expect(context.select('nobody')).rejects.toThrow('项目不存在，请重新选择或创建项目');
  expect(asked).toHaveBeenCalledOnce();
  await context.select('c1');
  // The video page may select a canvas project, but work that needs a current project is still
  // refused there.
  expect(() => context.requireCurrent()).toThrow(CANVAS_ONLY);
});

it('keeps the list after a failure', async () => {
  const context = new ProjectContext();
  await context.setOwner('lan');
  await context.select('s1');
  replies.push(Response.json({ ok: false, error: '账号记录目录无法读取' }, { status: 500 }));
  await expect(context.refresh()).rejects.toThrow('账号记录目录无法读取');
  expect([context.error, context.projects.length, context.current?.id]).toEqual(['账号记录目录无法读取', 3, 's1']);
});

it('reads the list again when a project was removed during the reading', async () => {
  const context = new ProjectContext();
  await context.setOwner('lan');
  const old = lateReply();
  replies.push(listed(OTHER));
  const reading = context.refresh();
  // `drop` raises the counter that `readList` noted before its request. The old reply, which still
  // contains 's1', is therefore thrown away, and the same promise goes on to deliver the second
  // reply.
  context.drop('s1');
  old(listed(STUDIO, OTHER));
  expect(await reading).toEqual([OTHER]);
});

it('follows the choice of another window, unless the page’s own address contains a project', async () => {
  const context = new ProjectContext();
  await context.setOwner('lan');
  // Browsers send storage events only to the other windows, so the test has to dispatch one
  // itself.
  const chosen = (newValue: string) =>
    window.dispatchEvent(new StorageEvent('storage', { storageArea: localStorage, key: 'rozudovu-project:lan', newValue }));
  chosen('s2');
  expect(context.current?.id).toBe('s2');
  at('/?project=s2', 'studioRoot');
  chosen('s1');
  expect(context.current?.id).toBe('s2');
});
