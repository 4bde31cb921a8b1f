/*
 * Runs the library's two loading paths through the real `exportJianying` and `videoInfo`, with
 * stubs for the desktop program, the account and the server. Each test calls `desktop()` first,
 * because `afterEach` removes the stubbed globals. A single `account` object answers both the
 * desktop query and `/auth/me`, so a test can change the owner in the middle of a transfer.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { exportSavedVideos, loadWorkflowVideo, type SavedVideo } from './jianying-library.ts';

// The callback that would seek in a real video element isn't run, so every blob counts as 2
// seconds long and 16 × 9 in size.
vi.mock('./media.ts', () => ({ withMedia: async () => ({ duration: 2, width: 16, height: 9 }) }));
afterEach(() => vi.unstubAllGlobals());

const ASSET = {
  id: 'v1',
  kind: 'video',
  version: 2,
  projectId: 'p',
  name: '镜头/一',
  dataUrl: '/api/library/assets/v1/content?version=2',
};
/**
 * `size` must stay 5, the length of the stubbed body 'video'. Otherwise the transfer stops before
 * `begin`.
 */
const SAVED: SavedVideo = { ...ASSET, fileState: 'saved', localSaved: true, workNo: '7', projectName: '星光', size: 5 };
const { signal } = new AbortController();

function desktop() {
  const account = { owner: 'demo' };
  const bridge = {
    begin: vi.fn(async (_: unknown) => ({ token: 't' })),
    chunk: vi.fn(async () => {}),
    abort: vi.fn(async () => {}),
  };
  vi.stubGlobal('RozudovuLocalFiles', { info: async () => account });
  vi.stubGlobal('RozudovuJianyingDesktop', { ...bridge, finish: async () => ({ count: 1 }) });
  vi.stubGlobal('fetch', async (address: string) =>
    address.includes('/content')
      ? new Response('video', { headers: { 'Content-Type': 'video/webm' } })
      : Response.json({ asset: ASSET, user: { username: account.owner } }),
  );
  return { account, bridge, send: (...items: SavedVideo[]) => exportSavedVideos({ items, owner: 'demo', signal }) };
}

test('saved videos are named by their numbers, and the draft by their project', async () => {
  const { bridge, send } = desktop();
  await send(SAVED);
  await send(SAVED, { ...SAVED, projectName: '别的' });
  expect(bridge.begin.mock.calls.flat()).toMatchObject([
    { name: '星光 顺序剪辑', clips: [{ name: '7.webm', size: 5, duration: 2 }] },
    { name: '已保存的视频 顺序剪辑' },
  ]);
});

// The cases follow the order of the checks: the row itself, the identifier, the record on the
// server, then the file's length (6 expected, 5 received).
test.each([
  [{ fileState: 'missing' }, '「7」本地文件不可用'],
  [{ id: '../x' }, '视频标识无效'],
  [{ version: 1 }, '「7」版本或归属已变化'],
  [{ size: 6 }, '「7」视频内容不完整'],
])('a video with %j is not sent', async (change, message) => {
  const { bridge, send } = desktop();
  await expect(send({ ...SAVED, ...change })).rejects.toThrow(message);
  expect(bridge.begin).not.toHaveBeenCalled();
});

// Each 5-byte video fits in one chunk. The first chunk changes the owner, so the check before the
// second one fails: one chunk, one abort.
test('a change of account ends the transfer before the next chunk', async () => {
  const { account, bridge, send } = desktop();
  bridge.chunk.mockImplementation(async () => {
    account.owner = 'other';
  });
  await expect(send(SAVED, SAVED)).rejects.toThrow('账号已变化，已停止传送。');
  expect([bridge.chunk.mock.calls.length, bridge.abort.mock.calls.length]).toEqual([1, 1]);
});

test('an archived shot is loaded only if its version and the account are still the same', async () => {
  desktop();
  const load = (version: number, owner = 'demo') =>
    loadWorkflowVideo({ assetId: 'v1', version, index: 3 }, { owner, projectId: 'p' }, signal);
  expect(await load(2)).toMatchObject({ name: '镜头 一.webm', duration: 2 });
  await expect(load(1)).rejects.toThrow('第 3 镜的项目归属或版本已变化');
  await expect(load(2, 'other')).rejects.toThrow('账号已变化');
});
