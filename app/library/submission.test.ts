import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { MediaLibrary } from './media-library.ts';
import type { LocalProject } from './projects.ts';
import { createSubmission, preparationFailure, type Submission } from './submission.ts';
import { picture } from './test-media.ts';

const ORIGIN = 'https://cloud.test';
let folder: string;
let owner: string;
let library: MediaLibrary;
let submission: Submission;
/** What reached the cloud, and how it answers. */
let sent: { path: string; body: unknown }[];
let answer: (path: string) => Response;
const local = (version = '') => `/api/library/assets/cat/content${version && `?version=${version}`}`;

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'submission-'));
  [owner, sent] = ['amy', []];
  answer = () => Response.json({ ok: true, image: { url: `https://copies.test/${sent.length}.png` } });
  const networkFetch = async (request: Request) => {
    const path = new URL(request.url).pathname;
    const form = request.headers.get('content-type')?.includes('multipart');
    sent.push({ path, body: form ? await request.formData() : await request.json() });
    return answer(path);
  };
  library = new MediaLibrary({
    root: join(folder, 'root'),
    configFile: join(folder, 'settings.json'),
    origin: ORIGIN,
    networkFetch,
    getOwner: () => owner,
    trashItem: async () => {},
    showItemInFolder: () => {},
  });
  await library.init();
  const cat = { id: 'cat', name: '猫', kind: 'image', dataUrl: picture(1).dataUrl, originalName: '猫.png' };
  await library.saveAsset(owner, cat, null, new Request(ORIGIN));
  const known: Record<string, LocalProject> = {
    p1: { id: 'p1', name: '秘密计划' },
    old: { id: 'old', name: '旧作', cloudOriginal: true },
  };
  const getProject = async (_owner: string, id: string) => known[id];
  submission = createSubmission({ library, getProject, results: { bindSubmission: async () => {} }, networkFetch });
});
afterEach(() => {
  vi.useRealTimers();
  return rm(folder, { recursive: true, force: true });
});

const post = (body: unknown, path = '/api/derodo/v1/videos', type = 'application/json') =>
  new Request(ORIGIN + path, {
    method: 'POST',
    headers: { 'Content-Type': type, 'Idempotency-Key': 'k1' },
    body: JSON.stringify(body),
  });
const failure = (body: unknown) => submission.prepare(post(body)).then(() => undefined, preparationFailure);
const uploads = () => sent.flatMap(({ body }) => (body instanceof FormData ? [body] : []));

test('a request that needs no copy of a local file is sent unchanged', async () => {
  const requests = [
    post({ prompt: 'x', content: [{ type: 'image_url', url: 'https://elsewhere.test/api/library/assets/cat/content' }] }),
    post({ image: local() }, '/api/derodo/v1/videos', 'text/plain'),
    post({ image: local() }, '/api/user/tasks'),
    post({ image: '/api/library/assets/unknown/content', projectId: 'old' }, '/api/image-generation/jobs'),
  ];
  for (const request of requests) expect(await submission.prepare(request)).toBe(request);
  expect(await requests[0]?.json()).toMatchObject({ prompt: 'x' });
  expect(sent).toEqual([]);
});

test('a local file is copied to the cloud once in 15 minutes, and the name of its project is not sent', async () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  const body = { projectId: 'p1', content: [{ type: 'first_frame', image_url: { url: ORIGIN + local('1') } }, { url: local() }] };
  const prepared = await submission.prepare(post(body));
  const copy = 'https://copies.test/2.png';
  expect(await prepared.json()).toEqual({
    projectId: 'p1',
    content: [{ type: 'first_frame', image_url: { url: copy } }, { url: copy }],
  });
  expect(prepared.headers.get('idempotency-key')).toBe('k1');
  expect(sent[0]).toEqual({ path: '/api/library/workflow', body: { id: 'p1', name: '本地项目' } });
  const file = uploads()[0]?.get('file') as File;
  expect([file.name, Buffer.from(await file.arrayBuffer())]).toEqual(['猫.png', picture(1).bytes]);

  vi.setSystemTime(Date.now() + 14 * 60_000);
  await submission.prepare(post(body));
  expect(uploads()).toHaveLength(1);
  vi.setSystemTime(Date.now() + 2 * 60_000);
  await submission.prepare(post(body));
  expect(uploads()).toHaveLength(2);
});

test('if the preparation fails, the error says what failed and why', async () => {
  const second = {
    content: [
      { type: 'reference_image', url: 'https://public.test/a.png' },
      { type: 'reference_image', url: local() },
    ],
  };
  const cases: [() => Response, object, object][] = [
    [
      () => new Response('', { status: 413 }),
      second,
      {
        stage: 'local_reference_upload',
        preparationStatus: 413,
        reference_index: 2,
        error: '第 2 项参考图片：参考素材上传失败：参考素材超过上传大小限制，请缩小文件后重试（HTTP 413）；视频尚未提交',
      },
    ],
    [
      () => Response.json({ image: { url: 'https://me:secret@x.test/' } }),
      second,
      { reasonCode: 'preparation_invalid_response' },
    ],
    [
      () => new Response(),
      { image: local('3') },
      { stage: 'local_reference_read', reasonCode: 'reference_version_missing', reference_index: 1 },
    ],
    [
      () => new Response('', { status: 409 }),
      { projectId: 'p1' },
      { stage: 'cloud_project_registration', preparationStatus: 409 },
    ],
    [
      () => {
        owner = 'bob';
        return Response.json({ image: { url: 'https://copies.test/1.png' } });
      },
      second,
      { reasonCode: 'account_changed', video_submitted: false },
    ],
  ];
  for (const [reply, body, expected] of cases) {
    answer = reply;
    expect(await failure(body)).toMatchObject(expected);
  }
});
