/*
 * Tests the video service through its public entry, with a signed-in demo user and a replaced
 * fetch. The polling tests feed in the cloud's answers and check the state that comes out,
 * including the second look on this computer. The others cover refused files and the preparation
 * of library images. Image optimizing, asset files and the upload request are mocked, so no real
 * upload takes place.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { databases, recordKeys } from '../../../rules/databases.ts';
import { database } from '../../kit/database.ts';
import { authState } from '../account/state.ts';
import { videoService } from './index.ts';

vi.mock('../uploads/upload-image.ts', async original => ({
  ...(await original<object>()),
  optimizeImageForUpload: async (file: File) => file,
}));
vi.mock('../assets/asset-file.ts', () => ({ assetToFile: async () => new File(['a'], 'a.png', { type: 'image/png' }) }));
// The reply needs an absolute image address, since uploadReference refuses anything else.
vi.mock('../request.ts', async original => ({
  ...(await original<object>()),
  api: async () => ({ image: { url: 'https://cloud.test/api/uploaded-image/a.png' } }),
}));

const RUN = { owner: 'demo', projectId: 'p' };
const VIDEO = 'https://supplier.test/a.mp4';

beforeEach(() => void Object.assign(authState, { authenticated: true, user: { username: 'demo', role: 'user' } }));
afterEach(() => {
  window.dispatchEvent(new Event('workspace:session-end'));
  vi.unstubAllGlobals();
});

// The rows follow the order of decisions in poll. A pending result outweighs SUCCEEDED, a
// retry_after of 0 falls back to 10 seconds, and 300 seconds are capped at 120.
test.each([
  [
    { status: 'SUCCEEDED', code: 'video_result_pending', video_url: VIDEO },
    { state: 'processing', retryAfterMs: 20_000 },
  ],
  [{ data: { generation_status: 'completed', video_url: VIDEO } }, { state: 'succeeded', videoUrl: VIDEO }],
  [{ status: 'failed_timeout' }, { state: 'failed' }],
  [
    { status: 'SUCCEEDED', retry_after: 0 },
    { state: 'processing', retryAfterMs: 10_000 },
  ],
  [
    { data: { progress: '40' }, retry_after: 300 },
    { state: 'processing', progress: 40, retryAfterMs: 120_000 },
  ],
])('a poll translates the cloud’s answer %j', async (answer, result) => {
  vi.stubGlobal('fetch', async () => Response.json(answer));
  expect(await videoService.poll('t', RUN)).toMatchObject(result);
});

const ARCHIVED = { status: 'succeeded', history_archived: true, media_expired: true, success_receipt: true };

// The columns are the cloud's status and answer, then the status of the local library. A local 404
// still succeeds because its body carries file_missing, while 410 doesn't.
test.each([
  ['has expired in the cloud', 200, ARCHIVED, 206, { state: 'succeeded' }],
  ['has been deleted in the cloud', 410, { code: 'task_deleted' }, 206, { state: 'succeeded' }],
  ['is on a disconnected disk', 200, ARCHIVED, 404, { state: 'succeeded' }],
  ['no longer exists', 200, ARCHIVED, 410, { state: 'failed', error: '视频已过保存期限' }],
  ['is still being saved', 200, ARCHIVED, 409, { state: 'processing' }],
])('a video that %s is looked for on this computer', async (_, status, answer, kept, result) => {
  // The content address stands for the library on this computer; other requests get the cloud's
  // answer.
  vi.stubGlobal('fetch', async (path: string) =>
    path === '/api/user/tasks/t/content'
      ? Response.json({ error: '视频已过保存期限', ...(kept === 404 && { code: 'file_missing' }) }, { status: kept })
      : Response.json(answer, { status }),
  );
  expect(await videoService.poll('t', RUN)).toMatchObject(result);
});

test('a file whose type doesn’t fit its reference is refused', async () => {
  // Audio is a permitted kind, so the refusal comes from the blob's own type, video/mp4.
  const refs = [{ id: 'a', name: 'a', type: 'audio', blob: new Blob(['a'], { type: 'video/mp4' }) }] as const;
  await expect(videoService.prepareCanvas(refs, RUN)).rejects.toMatchObject({ message: '参考素材格式不正确', status: 422 });
});

test('library images are prepared in the requested version, even if they come from a restored package', async () => {
  const asset = (id: string) => ({ id, projectId: 'p', version: 2, dataUrl: `/api/library/assets/${id}/content?version=2` });
  const record = { key: recordKeys.projectPackage('demo', 'p'), metadata: { assets: [{ asset: asset('packed') }] }, files: {} };
  // The package must be stored before the first prepare, which installs the project's cache only
  // once.
  await database<{ packages: object }>(databases.projectPackages).run(['packages'], 'readwrite', tx =>
    tx.put('packages', record),
  );
  // The server knows only the asset here, so packed can be found only through the package.
  vi.stubGlobal('fetch', async (path: string) =>
    path.endsWith('/here') ? Response.json({ asset: asset('here') }) : Response.json({}, { status: 404 }),
  );
  const ref = (id: string, version = 2) => ({ id, name: id, version });
  const prepared = await videoService.prepare([ref('here'), { ...ref('packed'), frameRole: 'last_frame' }], RUN);
  expect(prepared).toMatchObject([{ assetId: 'here' }, { assetId: 'packed', frameRole: 'last_frame' }]);
  // Version 1 no longer matches the stored version 2, and gone is found nowhere. Both end in the
  // same 409.
  for (const changed of [ref('here', 1), ref('gone')])
    await expect(videoService.prepare([changed], RUN)).rejects.toMatchObject({ status: 409 });
});
