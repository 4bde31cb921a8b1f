import { describe, expect, it, vi } from 'vitest';
import { createLocalEyeMask, type LocalEyeMaskOptions } from './local-eye-mask.ts';
import type { ImageProcessor } from './processor.ts';
import { VERSION } from '../rules/eye-mask.ts';

const ORIGIN = 'https://cloud.test';
const MASKED = `${ORIGIN}/api/uploaded-image/uploads/ab-12.png`;
const picture = (name: string, type = 'reference_image') => ({ type, url: `${ORIGIN}/${name}` });
const status = (code: number) => () => new Response('', { status: code });
const broken = () => Promise.reject(new TypeError('fetch failed', { cause: { code: 'ECONNRESET' } }));

type Answer = () => Response | Promise<Response>;

/** The cloud first gives the `replies` for a path, then normal answers. Pictures with "face" in their name contain a face. */
function setUp(policy: object = {}, replies: Record<string, Answer[]> = {}, options: Partial<LocalEyeMaskOptions> = {}) {
  const sent: Request[] = [];
  const referenceProcessing = { version: VERSION, location: 'desktop', enabled: true, ...policy };
  const usual: Record<string, object> = {
    '/api/derodo/pricing': { data: [{ id: 'm', referenceProcessing }] },
    '/api/upload-image': { image: { url: MASKED } },
  };
  const handle = createLocalEyeMask({
    origin: ORIGIN,
    networkFetch: async request => {
      sent.push(request);
      const { pathname } = new URL(request.url);
      return replies[pathname]?.shift()?.() ?? Response.json(usual[pathname] ?? pathname);
    },
    processor: async bytes => {
      const changed = Buffer.from(bytes).includes('face');
      return { bytes, changed, mimeType: 'image/png', faces: Number(changed), rectangles: [], width: 1, height: 1 };
    },
    downloadOptions: { retryDelayMs: 0 },
    uploadOptions: { retryDelayMs: 0 },
    ...options,
  });
  const submit = (media: object[], init: RequestInit = {}) => {
    const body = JSON.stringify({ model: 'm', input: { media } });
    return handle(
      new Request(`${ORIGIN}/api/derodo/v1/videos`, { method: 'POST', body, headers: { 'Idempotency-Key': 'k' }, ...init }),
    );
  };
  return { submit, sent, to: (path: string) => sent.filter(request => request.url.endsWith(path)) };
}

it('downloads a repeated picture only once, reports each use of it, and keeps the page’s idempotency key', async () => {
  const { submit, to } = setUp({}, { '/api/upload-image': [status(503), broken] });
  const media = [picture('clip', 'reference_video'), picture('face', 'First_Frame'), picture('lake'), picture('face')];
  expect((await submit(media))?.status).toBe(200);
  expect([to('/face').length, to('/upload-image').length, to('/clip').length, to('/videos').length]).toEqual([1, 3, 0, 1]);
  const [paid] = to('/videos');
  const face = { originalUrl: `${ORIGIN}/face`, url: MASKED, status: 'processed' };
  const lake = { originalUrl: `${ORIGIN}/lake`, url: `${ORIGIN}/lake`, status: 'no_face' };
  const references = [face, lake, face].map((outcome, index) => ({ index, ...outcome }));
  expect(paid?.headers.get('Idempotency-Key')).toBe('k');
  expect(await paid?.json()).toEqual({
    model: 'm',
    input: { media },
    localReferenceProcessing: { version: VERSION, mode: 'classic', references },
  });
});

it.each([
  ['masking is off', { enabled: false }, [picture('face')], 1],
  ['it has no picture', {}, [picture('face', 'reference_video')], 0],
])('does not change a request when %s', async (_, policy, media, requests) => {
  const { submit, sent } = setUp(policy);
  expect([await submit(media), sent.length]).toEqual([undefined, requests]);
});

describe('refuses before anything is paid', () => {
  const elsewhere = () => Response.json({ image: { url: 'https://other.test/api/uploaded-image/uploads/ab.png' } });
  it.each<[object, Record<string, Answer[]>, string, number | null, string]>([
    [
      { location: 'cloud' },
      {},
      'policy_read',
      null,
      '读取模型挡眼设置失败：云端尚未更新本地挡眼协议，请先更新配套后端后再提交参考图片',
    ],
    [
      {},
      { '/api/derodo/pricing': [() => Response.json({ data: [] })] },
      'policy_read',
      null,
      '读取模型挡眼设置失败：当前模型不可用，请刷新模型列表',
    ],
    [
      {},
      { '/api/derodo/pricing': [status(503), status(401)] },
      'policy_read',
      null,
      '读取模型挡眼设置失败：登录已失效，请重新登录',
    ],
    [{ mode: 'blur' }, {}, 'policy_sync', null, '读取本地挡眼设置失败：模型参考图处理设置无效，请联系管理员'],
    [{}, { '/face': [broken, broken] }, 'reference_download', 2, '下载第 2 张参考图失败：云端连接被中断或拒绝，请检查网络后重试'],
    [
      {},
      { '/api/upload-image': [elsewhere] },
      'reference_upload',
      2,
      '上传第 2 张处理后的参考图失败：本地挡眼图片未保存到云端，请检查图片存储配置',
    ],
  ])('when the policy, a download or an upload fails (case %#, policy %j)', async (policy, replies, stage, index, text) => {
    const { submit, to } = setUp(policy, replies);
    const reply = await submit([picture('lake'), picture('face')]);
    expect([reply?.status, to('/videos')]).toEqual([422, []]);
    expect(await reply?.json()).toMatchObject({
      video_submitted: false,
      stage,
      reference_index: index,
      error: `${text}；视频尚未提交`,
    });
  });

  it('when the cloud is too busy for a masked picture, and says so', async () => {
    const { submit } = setUp({}, { '/api/upload-image': Array(3).fill(status(503)) });
    expect(await (await submit([picture('face')]))?.json()).toMatchObject({ video_submitted: false, preparationStatus: 503 });
  });

  it('when the account changes during the last upload', async () => {
    let revision = 0;
    const signOut = () => Response.json({ image: { url: MASKED }, revision: ++revision });
    const { submit, to } = setUp({}, { '/api/upload-image': [signOut] }, { getRevision: () => revision });
    expect(await (await submit([picture('face')]))?.json()).toMatchObject({ error: '登录账号已切换，请重新提交；视频尚未提交' });
    expect(to('/videos')).toEqual([]);
  });
});

it('masks an uploaded picture only once within ten minutes, and other pictures for each request', async () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  const { submit, to } = setUp();
  const media = [picture('api/uploaded-image/uploads/face.png'), picture('face')];
  const masked = () => [to('uploads/face.png').length, to('cloud.test/face').length, to('/upload-image').length];
  const shots = await Promise.all([submit(media), submit(media)]);
  expect([shots.map(reply => reply?.status), masked()]).toEqual([
    [200, 200],
    [1, 2, 3],
  ]);
  vi.setSystemTime(Date.now() + 5 * 60_000);
  await submit(media);
  expect(masked()).toEqual([1, 3, 4]);
  vi.setSystemTime(Date.now() + 6 * 60_000);
  await submit(media);
  expect(masked()).toEqual([2, 4, 6]);
  vi.useRealTimers();
});

it('sets no time limit while a picture waits for its turn', async () => {
  vi.useFakeTimers();
  const processor: ImageProcessor = async bytes => {
    await new Promise(done => setTimeout(done, 20 * 60_000));
    return { bytes, changed: false, faces: 0, rectangles: [], width: 1, height: 1 };
  };
  const reply = setUp({}, {}, { processor }).submit([picture('face')]);
  await vi.waitUntil(() => vi.getTimerCount() > 0);
  for (let minute = 0; minute < 21; minute++) await vi.advanceTimersByTimeAsync(60_000);
  vi.useRealTimers();
  expect((await reply)?.status).toBe(200);
});

it('does not repeat a paid request after a broken connection, and passes the error on', async () => {
  const { submit, to } = setUp({}, { '/api/derodo/v1/videos': [broken] });
  await expect(submit([picture('face')])).rejects.toThrow('fetch failed');
  expect(to('/videos')).toHaveLength(1);
});

it('shares one policy read between requests, and continues it when one of them is cancelled', async () => {
  let release = () => {};
  const held = new Promise<void>(done => (release = done));
  const policy = { version: VERSION, location: 'desktop', enabled: false };
  const late = () => held.then(() => Response.json({ data: [{ id: 'm', referenceProcessing: policy }] }));
  const { submit, sent } = setUp({}, { '/api/derodo/pricing': [late] });
  const leaving = new AbortController();
  const [first, second] = [submit([picture('face')], { signal: leaving.signal }), submit([picture('face')])];
  await vi.waitUntil(() => sent.length);
  leaving.abort();
  expect(await (await first)?.json()).toMatchObject({ error: '读取模型挡眼设置已取消，请重新提交；视频尚未提交' });
  release();
  expect([await second, sent.length]).toEqual([undefined, 1]);
});
