/*
 * Runs the library client against a simulated library: a `fetch` that keeps assets in a map and
 * records the requests. A test fills `assets`, `drafts` and `projects`, or sets `instead`, and
 * then checks the client's results, the requests, and the `library-changed` events that `signals`
 * counts. Failed uploads outlive a client in a database, so the setup discards them before each
 * test, and a test can play a reopened page by creating a second client.
 */
import { beforeEach, describe, expect, it, test, vi } from 'vitest';
import { databases } from '../../../rules/databases.ts';
import type { LibraryAsset, RozudovuLibrary } from '../contracts/projects.ts';
import { database } from '../database.ts';
import { createLibraryClient } from './library-client.ts';

/**
 * A `Response` is sent as it is, an object is sent as JSON with `ok: true` added, and undefined
 * leaves the request to the simulated library.
 */
type Answer = Response | object | undefined;
/** What the simulated library holds. `instead` lets a test replace single answers. */
const assets = new Map<string, LibraryAsset>();
const drafts: Record<string, object> = {};
let projects: object[] = [];
let instead: (request: string, body: string) => Answer | Promise<Answer> = () => undefined;
const requests: string[] = [];

vi.stubGlobal('fetch', async (address: string, { method = 'GET', body, headers }: RequestInit) => {
  const path = address.replace('/api/library', '');
  const request = `${method} ${path}`;
  requests.push(request);
  const own = await instead(request, String(body));
  if (own) return own instanceof Response ? own : Response.json({ ok: true, ...own });
  const id = path.split('/')[2]?.split('?')[0] ?? '';
  // Only a request with a `Range` header gets bytes. Without one, the body is null.
  if (path.includes('/content')) return new Response(new Headers(headers).get('Range') && '~'.repeat(64), { status: 206 });
  if (path.startsWith('/projects')) return Response.json({ ok: true, projects });
  if (path.startsWith('/workflow/')) return Response.json({ ok: true, revision: 1, value: drafts[id] ?? null });
  if (method === 'POST' && path === '/assets/remove') return Response.json({ ok: true });
  if (method === 'GET' && !id) return Response.json({ ok: true, assets: [...assets.values()] });
  if (method === 'GET') return Response.json({ ok: true, asset: assets.get(id) });
  const asset = JSON.parse(String(body));
  // A known id keeps its stored asset, whatever was sent: the answer holds the old one and
  // `duplicate: true`. This goes for PUT as well as POST.
  const duplicate = assets.has(asset.id);
  if (!duplicate) assets.set(asset.id, { ...asset, dataUrl: `/api/library/assets/${asset.id}/content`, localSaved: true });
  return Response.json({ ok: true, asset: assets.get(asset.id), duplicate });
});

const signals = vi.fn();
window.addEventListener('library-changed', signals);
let library: RozudovuLibrary;

beforeEach(async () => {
  localStorage.clear();
  assets.clear();
  for (const id of Object.keys(drafts)) delete drafts[id];
  projects = [];
  instead = () => undefined;
  Object.assign(window, { RozudovuLocalFiles: { enabled: true, runtimeReady: true } });
  library = createLibraryClient();
  library.setOwner('lan');
  // Brings uploads left by the last test into `pending`, where they can be discarded;
  // `localStorage.clear()` doesn't reach their database. Uploads belong to an account, so the
  // owner has to be set first.
  await library.restorePending();
  for (const id of library.pending.keys()) await library.discardPending(id);
  requests.length = 0;
  signals.mockClear();
});

const lamp = () => ({
  name: '灯笼',
  kind: 'prop',
  projectId: 'p1',
  dataUrl: 'data:image/png;base64,AA==',
  blob: {},
  uploading: true,
});

describe('a save', () => {
  // In the first two rows the asset is stored normally and only the check afterwards fails. In the
  // third, every request fails.
  test.each<[string, typeof instead, string]>([
    [
      'another asset comes back',
      request => (request.startsWith('GET /assets/') && !request.includes('content') ? { asset: { id: 'x' } } : undefined),
      '保存后读取校验失败，可点击重试',
    ],
    ['its file is empty', request => (request.includes('content') ? new Response('') : undefined), '文件未能回读，保存尚未确认'],
    ['the answer is lost', () => Promise.reject(new TypeError('Failed to fetch')), '连接中断，请重试'],
  ])('fails and is kept for another try if %s', async (_case, answer, message) => {
    instead = answer;
    await expect(library.save(lamp())).rejects.toThrow(message);
    expect([...library.pending.values()].map(({ saveError }) => saveError)).toEqual([message]);
    instead = () => undefined;
    // As if the page had been closed and opened again.
    library = createLibraryClient();
    library.setOwner('lan');
    expect(await library.retry()).toEqual({ success: 1, failed: 0, errors: [] });
    // One asset, not two: where the failed try had already stored it, the second try must send the
    // same id again.
    expect([assets.size, library.pending.size]).toEqual([1, 0]);
    await library.restorePending();
    expect(library.pending.size).toBe(0);
  });

  it('stores the file itself for another try, not its long data URL', async () => {
    instead = () => Promise.reject(new TypeError('Failed to fetch'));
    await expect(library.save({ ...lamp(), blob: new Blob([Uint8Array.of(0)], { type: 'image/png' }) })).rejects.toThrow();
    const kept = await database<{ uploads: object }>(databases.libraryPending).run(['uploads'], 'readonly', tx =>
      tx.all('uploads'),
    );
    expect(kept).toMatchObject([{ file: {}, asset: { name: '灯笼' } }]);
    expect(JSON.stringify(kept)).not.toContain('base64');
  });

  it('sends only what the library needs, and returns what was saved', async () => {
    const asset = lamp();
    const saved = await library.save(asset);
    expect(assets.get(saved.id)).toMatchObject({ inLibrary: true, reviewState: 'kept', cloudSaved: false });
    expect(assets.get(saved.id)).not.toHaveProperty('uploading');
    expect(saved).toMatchObject({ name: '灯笼', cloudSaved: false, localSaved: true, duplicate: false });
    let again = '';
    // `||=` keeps the body of the first request, and `void` makes the answer undefined, so the
    // simulated library still replies.
    instead = (_request, body) => void (again ||= body);
    await library.save({ ...saved, name: '红灯笼' });
    expect(requests.at(-3)).toBe(`PUT /assets/${saved.id}`);
    expect(JSON.parse(again)).not.toHaveProperty('dataUrl');
  });

  it('stays with the account that started it, even if another account signs in', async () => {
    // The account changes while the POST is under way, and the POST itself still succeeds. So the
    // failure comes from the switch alone, and the upload stays pending for `lan`, not for `mei`.
    instead = request => void (request.startsWith('POST') && library.setOwner('mei'));
    await expect(library.save(lamp())).rejects.toThrow('账号已切换，请重新打开资产库');
    instead = () => undefined;
    await library.restorePending();
    expect(library.pending.size).toBe(0);
    library.setOwner('lan');
    await library.restorePending();
    expect(library.pending.size).toBe(1);
  });
});

// `retryAfter` stays between 1 and 120, so 500 gives 120 and -5 gives 1, while 0 gives 20. Without
// `result_pending: true`, neither the code nor the waiting time is passed on. `ok: 1` isn't
// `true`, so that reply fails even with status 200, and with the general message instead of its
// own.
test.each<[number, object, object]>([
  [
    409,
    { code: 'video_result_pending', result_pending: true, retry_after: 500 },
    { code: 'video_result_pending', retryAfter: 120 },
  ],
  [409, { code: 'video_result_pending', result_pending: true, retry_after: 0 }, { retryAfter: 20 }],
  [409, { code: 'video_result_pending', result_pending: true, retry_after: -5 }, { retryAfter: 1 }],
  [409, { code: 'video_result_pending' }, { code: undefined, retryAfter: undefined }],
  [409, { code: 'asset_in_use', projects: [{ id: 'p' }] }, { code: 'asset_in_use', projects: [{ id: 'p' }] }],
  [200, { ok: 1, error: { message: '读取失败' } }, { message: '操作未完成，请重试' }],
  [500, { error: { message: '读取失败' } }, { message: '读取失败', status: 500 }],
])('a request answered with %i and %j fails with these details in its error', async (status, reply, expected) => {
  instead = () => Response.json({ ok: false, ...reply }, { status });
  const failure = await library.request('/assets').catch(error => error);
  for (const [field, value] of Object.entries(expected)) expect(failure[field]).toEqual(value);
});

describe('a list', () => {
  it('gives the assets of this computer first, and drops a cloud list that is older than a change', async () => {
    const all = vi.fn();
    // Releases the answer that was held back last. Requests for the local list are answered at
    // once; the others wait for this call.
    let come = () => {};
    instead = request =>
      request.includes('storage=local')
        ? undefined
        : new Promise(resolve => {
            come = () => resolve({ assets: [{ id: 'cloud', name: '云' }] });
          });
    assets.set('a', { id: 'a', name: '甲', localSaved: true });
    expect((await library.list({ progressive: true, onUpdate: all })).map(({ id }) => id)).toEqual(['a']);
    come();
    await vi.waitFor(() => expect(all).toHaveBeenCalledOnce());
    await library.list({ progressive: true, onUpdate: all });
    // The second cloud request is still open here, so its list is older than the change and must
    // not reach `onUpdate`.
    library.changed();
    come();
    await new Promise(resolve => setTimeout(resolve, 20));
    expect(all).toHaveBeenCalledOnce();
  });

  it('reads every page, and fails if the next page does not advance', async () => {
    instead = request =>
      request.includes('offset=0') ? { assets: [{ id: 'a' }], nextOffset: 1 } : { assets: [{ id: 'b' }], nextOffset: null };
    expect((await library.list()).map(({ id }) => id)).toEqual(['a', 'b']);
    // If the client accepted an offset that stays at 0, it would ask for the same page without
    // end.
    instead = () => ({ assets: [], nextOffset: 0 });
    await expect(library.list()).rejects.toThrow('资产列表不完整，请刷新重试');
  });
});

describe('projects of earlier versions', () => {
  const id = 'davedu-automation-1';
  const alias = (own: string, of: string, projectId = id) => ({ id: own, projectId, cloudAssetId: of, name: own });
  beforeEach(() => {
    projects = [{ id, name: '旧剧目' }];
    drafts[id] = {
      format: 'davedu-automation-project',
      assets: ['a', 'own', 'x', 'y', 'out', 'foreign'],
      excludedAssetIds: ['out'],
      assetNames: { own: '主角', x: '配角' },
      assetAliases: { 1: alias('x', 'y'), 2: alias('y', 'x'), 3: alias('out', 'a'), 4: alias('foreign', 'a', 'p2') },
    };
    assets.set('a', { id: 'a', name: '甲', projectId: 'p1', localSaved: true });
    assets.set('own', { id: 'own', name: 'own', projectId: id, localSaved: true });
  });

  it('list their assets under the names that the project gave them', async () => {
    // `out` is excluded and `foreign` belongs to `p2`, so neither is listed. `x` is merged first,
    // when its original `y` isn't in the map yet, so its media counts as missing; `y` then finds
    // `x` there. `y` has no entry in `assetNames` and keeps the name of its alias.
    expect((await library.list({ projectId: id })).map(({ id, name, mediaMissing }) => [id, name, mediaMissing])).toEqual([
      ['own', '主角', undefined],
      ['x', '配角', true],
      ['y', 'y', false],
    ]);
    expect((await library.list()).map(asset => asset.id)).toEqual(['a']);
  });

  it('prevent the removal of assets that they use, even with circular aliases', async () => {
    await expect(library.removeMany(['a'])).rejects.toThrow('素材仍被“旧剧目”使用，未执行删除。');
    await expect(library.assertRemovable(['x'])).rejects.toThrow('旧剧目');
    // `x` leads to `y`, and `y` back to `x`. The search has to stop at an id it has already seen,
    // or this call would never end.
    await library.assertRemovable(['elsewhere']);
    expect(requests.filter(request => request.startsWith('POST'))).toEqual([]);
  });
});

describe('a removal', () => {
  it('is sent in steps, and a failure tells which assets were removed', async () => {
    expect(await library.removeMany([])).toEqual({ deleted: [] });
    expect(requests).toEqual([]);
    let steps = 0;
    instead = request => (request.endsWith('remove') && ++steps === 2 ? Response.json({}, { status: 500 }) : undefined);
    const failure = await library.removeMany(Array.from({ length: 1500 }, (_, at) => `a${at}`)).catch(error => error);
    // The first step removed 1,000 of the 1,500 ids and the second failed. The change is still
    // announced once, because part of the assets are gone.
    expect([failure.deleted.length, signals.mock.calls.length]).toEqual([1000, 1]);
  });
});

it('announces the changes of nested batches only when the outermost batch ends', async () => {
  await library.batch(async () => {
    await library.batch(() => library.save(lamp()));
    await library.save(lamp());
    expect([signals.mock.calls.length, library.batching]).toEqual([0, true]);
  });
  // A batch without changes announces nothing: the count stays at the 1 from the batch before.
  await library.batch(async () => {});
  expect([signals.mock.calls.length, library.batching]).toEqual([1, false]);
});

it('recognises the projects that the program made for chats and automatic runs', () => {
  localStorage.setItem('davedu-chat-workspace-v1:lan', '{"id":"old-chat"}');
  const internal = ['davedu-chat-workspace-1', 'davedu-automation-1', 'old-chat', 'p1'];
  // All four have the same name, so only the id can decide: the first two match by their prefix,
  // and `old-chat` because it is stored as the chat workspace of `lan`.
  expect(internal.map(id => library.isInternalProject({ id, name: 'AI 对话' }))).toEqual([true, true, true, false]);
});
