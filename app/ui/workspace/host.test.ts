/*
 * Runs one host on bare elements and checks the window's address, title and frames after calls of
 * navigate and messages sent in a frame's name. The host lives through all tests, so its frames
 * and the account, once reported, remain. The order therefore matters: the first test needs a host
 * that knows no account yet. Before each test the storage is emptied and the billing page is
 * shown.
 */
import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type { PageMessage } from '../kit/page/frame-client.ts';
import { startHost } from './host.ts';

const make = <T extends HTMLElement>(tag: string) => document.body.appendChild(document.createElement(tag)) as T;
const views = make('main');
const [loading, error] = [make('div'), make('div')];
const [retry, back] = [make<HTMLButtonElement>('button'), make<HTMLButtonElement>('button')];

const navigate = (address: string) => window.RozudovuWorkspaceHost?.navigate(address);
const frames = () => [...views.querySelectorAll<HTMLIFrameElement>('iframe')];
const shown = () => frames().find(frame => frame.dataset.active === 'true');
/**
 * Finds a frame by the address it was created with. Later route changes go to the page as messages
 * and leave src as it is.
 */
const frameOf = (address: string) => frames().find(frame => frame.getAttribute('src') === address);
const address = () => location.pathname + location.search + location.hash;

/** Sends the host a message as the page's frame client does. */
function say(frame: HTMLIFrameElement | undefined, message: PageMessage): void {
  const data = { channel: 'rozudovu-workspace-v1', ...message };
  // The host recognises the sender by comparing source with the window of each frame, so a message
  // without a frame is ignored.
  window.dispatchEvent(new MessageEvent('message', { data, origin: location.origin, source: frame?.contentWindow ?? null }));
}

beforeAll(() => {
  vi.useFakeTimers();
  // Reports reduced motion, so that enter skips the call of animate.
  vi.stubGlobal('matchMedia', () => ({ matches: true }));
  startHost({ views, loading, error, retry, back });
});
beforeEach(() => {
  localStorage.clear();
  navigate('/billing');
});

test('before the account is known, an address is opened without adding a project', () => {
  expect(shown()?.dataset.workspace).toBe('billing');
  expect(navigate('/chat?project=a.b')).toBe(false);
  expect(navigate('https://elsewhere.example/chat')).toBe(false);
  expect(shown()?.dataset.workspace).toBe('billing');
  navigate('/chat');
  expect(address()).toBe('/chat');
});

// The project is added before a retired address is replaced, and the result isn't completed again.
// That is why the eighth row can end at /#generate, although the same address without a project,
// when asked for directly, leads to the project list.
test.each([
  // requested address, current project, opened address
  ['/chat', '', '/#projects'],
  ['/chat', 'p1', '/chat?project=p1'],
  ['/chat?legacy=1', 'p1', '/chat?legacy=1'],
  ['/image.html?project=p2', 'p1', '/image.html?project=p2'],
  ['/#generate', 'p1', '/?next=generate#projects'],
  ['/?project=p1#generate', '', '/?project=p1#generate'],
  ['/#assets', 'p1', '/?project=p1#assets'],
  ['/?automation=1&project=p1#assets', 'p1', '/#generate'],
  ['/script-assets/scenes?project=p1', '', '/image.html?project=p1#assets'],
  ['/workflow?project=p1', 'p2', '/image.html?project=p1#assets'],
  ['/api-docs', 'p1', '/api-docs'],
])('%s with the project "%s" opens %s', (asked, project, opened) => {
  // The first row sets the account and the others repeat it. A different owner would end the
  // session.
  say(shown(), { type: 'owner', owner: 'linxi' });
  localStorage.setItem('rozudovu-project:linxi', project);
  expect(navigate(asked)).toBe(true);
  expect(address()).toBe(opened);
});

test('pages stay open while others are shown, and a project page has one frame for each project', () => {
  const count = frames().length;
  navigate('/canvas?project=a');
  const first = shown();
  navigate('/canvas?project=b');
  expect(shown()).not.toBe(first);
  navigate('/billing');
  navigate('/canvas?project=a');
  expect(shown()).toBe(first);
  // Two more, one for each canvas project: the billing frame was already counted, and project a
  // gets its first frame back.
  expect(frames()).toHaveLength(count + 2);
});

test('automatic editing opens at the step where the user left it', () => {
  navigate('/auto-edit/export');
  navigate('/billing');
  navigate('/auto-edit');
  expect(address()).toBe('/auto-edit/export');
  // The path comes from the view's last address and the query from the new one: /auto-edit/export
  // and ?project=b.
  navigate('/auto-edit?project=b');
  expect(address()).toBe('/auto-edit/export?project=b');
});

test('only the shown page can change the window’s address, and its route messages can’t lead to another page', () => {
  navigate('/canvas?project=a');
  const canvas = shown();
  say(canvas, { type: 'route', url: `${location.origin}/canvas?project=a&board=1`, replace: false });
  expect(address()).toBe('/canvas?project=a&board=1');
  say(canvas, { type: 'route', url: `${location.origin}/admin`, replace: false });
  expect(address()).toBe('/canvas?project=a&board=1');
  navigate('/billing');
  say(canvas, { type: 'navigate', url: '/admin' });
  // The title of a hidden page is stored with its view and appears when the page is shown again.
  say(canvas, { type: 'title', title: '灯会 · 画布' });
  expect([address(), document.title]).toEqual(['/billing', '消费记录 - Rezove DA']);
  navigate('/canvas?project=a&board=1');
  expect(document.title).toBe('灯会 · 画布');
});

test('a deleted project’s chat is closed when the project list reports the deletion, but not when a chat does', () => {
  for (const page of ['chat', 'novel-script', 'ai-toolbox']) navigate(`/${page}?project=gone`);
  navigate('/chat?project=stays');
  // The sender is the shown page but not the video page, so the host ignores the report.
  say(shown(), { type: 'project-deleted', projectId: 'gone' });
  expect(frameOf('/chat?project=gone')).toBeDefined();
  navigate('/#projects');
  say(shown(), { type: 'project-deleted', projectId: 'gone' });
  const left = ['/chat?project=gone', '/novel-script?project=gone', '/ai-toolbox?project=gone', '/chat?project=stays'];
  // The toolbox isn't among the page kinds that removeProject closes, and the other chat belongs
  // to another project.
  expect(left.filter(frameOf)).toEqual(['/ai-toolbox?project=gone', '/chat?project=stays']);
});

test('a page that doesn’t answer is reported, and still counts as loaded if it answers later', () => {
  navigate('/balance-monitor');
  expect([loading.hidden, error.hidden]).toEqual([false, true]);
  // Frames left from earlier tests may reach their limit here too, but only the shown page changes
  // the two panels.
  vi.advanceTimersByTime(30_000);
  expect([loading.hidden, error.hidden]).toEqual([true, false]);
  const silent = shown();
  retry.click();
  expect(shown()).not.toBe(silent);
  expect([loading.hidden, error.hidden]).toEqual([false, true]);
  // The new frame has its own limit of 30 seconds, so it has failed by now. It is still recorded,
  // and its late answer clears the error.
  vi.advanceTimersByTime(40_000);
  say(shown(), { type: 'ready', url: `${location.origin}/balance-monitor` });
  expect([loading.hidden, error.hidden]).toEqual([true, true]);
});
