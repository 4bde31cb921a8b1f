/*
 * Runs `createJobs` on a made-up board while stubs stand in for the cloud, the local library and
 * the video service. Each test goes through `resume`, which takes up the board's stored jobs and
 * lets a minute of fake time pass. Jobs are changed in place, so the tests read the outcome from
 * the same objects that they put on the board, along with the calls that the stubs recorded.
 */
import { afterEach, expect, test, vi } from 'vitest';
import type { CanvasBoard, CanvasJob, CanvasNode, CanvasVideoItem } from '../board/document.ts';
import type { BoardStore } from '../board/store.ts';
import { createJobs } from './index.ts';

afterEach(() => vi.useRealTimers());

/**
 * Tests spread this into a job of their own, so changes don't carry over. The owner is the one
 * that the store in `resume` has.
 */
const JOB = { id: 'j', nodeId: 'n', x: 0, y: 0, model: '', status: 'queued', message: '', owner: '兰' };

/** Opens a board with these jobs, and lets a minute pass. */
async function resume(lists: object, save = async () => {}) {
  // Has to come before the jobs are created and resumed, so that their waits run on the fake
  // clock.
  vi.useFakeTimers();
  // The caller's object is the board itself, not a copy, so a test can look for new jobs on it.
  const board = lists as CanvasBoard;
  const node = (id: string) => board.nodes.find(one => one.id === id);
  const store = { board, owner: '兰', holds: () => true, markChanged() {}, save, node } as unknown as BoardStore;
  const apply = vi.fn();
  const jobs = createJobs({ store, apply, assertProject() {}, busy: () => false, redraw() {}, toast() {} });
  jobs.resume();
  await vi.advanceTimersByTimeAsync(60_000);
  return { jobs, apply };
}

/**
 * Gives the same answer to every request, whatever its path. Each call builds a new response,
 * because a body can be read only once.
 */
const answer = (status: number, body: object) => vi.stubGlobal('fetch', async () => Response.json(body, { status }));

test.each<[number, object, Partial<CanvasJob>, boolean]>([
  [426, { error: '请先更新客户端', video_submitted: false }, { status: 'failed', message: '请先更新客户端' }, false],
  [401, {}, { status: 'queued', message: '登录已失效，请重新登录后继续查看任务' }, false],
  [500, {}, { status: 'queued', message: '连接中断，正在恢复任务…' }, true],
  [
    200,
    { status: 'completed', images: [{ index: 0, dataUrl: '/api/image-generation/jobs/other/images/0' }] },
    { status: 'queued' },
    true,
  ],
])('an image job that the cloud answers with %i %j becomes %j', async (status, body, expected, holdsUpRestart) => {
  // Status 426 isn't among the refusals, but `video_submitted: false` still ends the job. After
  // 401 the job stays queued and is no longer followed, so a restart needn't wait. In the last
  // case the address names the job `other` instead of `j`, so the picture is rejected and the job
  // stays queued.
  answer(status, body);
  const job = { ...JOB, request: { jobId: 'j' } };
  const { jobs, apply } = await resume({ imageJobs: [job] });
  expect(job).toMatchObject(expected);
  expect([jobs.holdsUpRestart(), apply.mock.calls]).toEqual([holdsUpRestart, []]);
});

test('an order has the words that the card had when its button was pressed', async () => {
  answer(200, { status: 'completed' });
  const card = { id: 'n', type: 'image', prompt: '一盏灯' } as CanvasNode;
  const board: Partial<CanvasBoard> = { projectId: 'p', nodes: [card], edges: [] };
  const { jobs } = await resume(board);
  // Nothing moves the fake clock from here on, so a timer inside `start` would never fire.
  vi.useRealTimers();
  // Passed as `checkPrice`, so the card's words change in the middle of `start`.
  const typeOn = async () => void (card.prompt += '，改成');
  await jobs.images.start(card, { configured: true, sizes: { '1:1': '1024x1024' } }, typeOn);
  expect(board.imageJobs?.[0]?.request.prompt).toBe('一盏灯');
});

const HOUR = 3_600_000;

test.each([
  ['an hour ago', HOUR, ['GET', 'POST'], 'completed'],
  ['two days ago', 48 * HOUR, ['GET'], 'failed'],
  ['on an older board', undefined, ['GET'], 'failed'],
])('an image job that the cloud does not know is sent again only within a day: ordered %s', async (_, age, sent, status) => {
  const methods: string[] = [];
  vi.stubGlobal('fetch', async (_path: string, { method = '' }) => {
    methods.push(method);
    return method === 'POST' ? Response.json({ status: 'completed' }) : Response.json({ error: '任务不存在' }, { status: 404 });
  });
  // Without an age, `orderedAt` stays undefined, as on a job that was stored without a time.
  const job = { ...JOB, request: { jobId: 'j' }, orderedAt: age && Date.now() - age };
  await resume({ imageJobs: [job] });
  expect([methods, job.status]).toEqual([sent, status]);
});

// Picture 1 is already copied, so it isn't tried. Picture 0 fails once and succeeds the second
// time. Picture 2 gets status 410, which settles it at the first try. That makes the three tries
// expected below.
test('copying a picture is tried until it succeeds or the picture is gone', async () => {
  const tries: string[] = [];
  const request = vi.fn(async (_path: string, { body }: { body: string }) => {
    const { id, projectId, sourceImageId } = JSON.parse(body);
    tries.push(sourceImageId);
    if (sourceImageId === 'j-2') throw Object.assign(new Error('gone'), { status: 410 });
    if (tries.filter(id => id === sourceImageId).length === 1) throw new Error('offline');
    return { asset: { id, projectId, localSaved: true } };
  });
  vi.stubGlobal('rozudovuLibrary', { request, isLocal: () => true });
  const job = { ...JOB, status: 'completed', request: { prompt: '灯' }, applied: [0, 1, 2], copied: [1] };
  await resume({ projectId: 'p', nodes: [], imageJobs: [job] });
  while (job.copied.length < 3) await vi.advanceTimersByTimeAsync(10_000);
  // Pictures 0 and 2 are copied at the same time, so the order of the tries can vary.
  expect(tries.sort()).toEqual(['j-0', 'j-0', 'j-2']);
});

test('while copying fails, each picture is tried once a minute', async () => {
  const request = vi.fn(async () => {
    await new Promise(resolve => setTimeout(resolve, 500));
    throw new Error('offline');
  });
  vi.stubGlobal('rozudovuLibrary', { request, isLocal: () => true });
  const job = { ...JOB, status: 'completed', request: { prompt: '灯' }, applied: [0, 1, 2, 3] };
  const imageJobs = Array.from({ length: 5 }, (_, index) => ({ ...job, id: `j${index}` }));
  await resume({ projectId: 'p', nodes: [], imageJobs });
  const began = Date.now();
  while (request.mock.calls.length < 200) await vi.advanceTimersByTimeAsync(100);
  // Five jobs with four pictures each make 20 tries a round, so 200 tries are ten rounds. The
  // first round falls into the minute before `began`, and the tenth can't start sooner than nine
  // minutes after the first.
  expect(Date.now() - began).toBeGreaterThan(8 * 60_000);
});

/**
 * Two queued videos whose submission fails with `failure` and whose lookup finds nothing. The
 * third part of each key is the time it was made, from which the video code tells the order's age.
 */
function videoJob(failure: object, made = Date.now()) {
  const submit = vi.fn().mockRejectedValue(failure);
  vi.stubGlobal('RozudovuWorkspace', {
    videoService: async () => ({ submit, lookupCanvas: async () => ({ state: 'not_found' }) }),
  });
  const items = [0, 1].map(
    (index): CanvasVideoItem => ({ index, key: `canvas:j2:${made}:${index}`, status: 'queued', taskId: '' }),
  );
  return { submit, job: { ...JOB, request: {}, items } };
}

/**
 * Status 422 alone would count as a refusal. The second field puts the outcome in doubt, so the
 * order is looked for instead.
 */
const IN_DOUBT = { status: 422, submissionOutcomeUnknown: true };
const LOOKING = '正在核对原提交，请勿重复生成；暂未查到记录，可联系管理员核对';

// The cloud closes the key of an order that it doesn't know, and then refuses orders with this key. If the key can't be closed,
// the page keeps looking for the order, but a program update doesn't wait for the search.
test.each<[string, object, number, [number, object], string]>([
  [
    'refused',
    { message: '模型已下线', videoSubmitted: false },
    0,
    [500, {}],
    '0 段视频已完成，部分失败：模型已下线；本批已停止，未提交',
  ],
  [
    'lost',
    IN_DOUBT,
    0,
    [200, { state: 'not_submitted', message: '视频未提交' }],
    '0 段视频已完成，部分失败：视频未提交；视频未提交',
  ],
  ['lost, with a key that could not be closed,', IN_DOUBT, 0, [404, {}], LOOKING],
  ['lost days ago', IN_DOUBT, 2 * 86_400_000, [200, { state: 'not_submitted' }], LOOKING],
])('a submission that was %s is not sent again', async (_, failure, age, closing, message) => {
  answer(...closing);
  const { submit, job } = videoJob(failure, Date.now() - age);
  // The minute in `resume` is longer than the 30 seconds that must pass before a key may be
  // closed, so the closing falls within the test. For the order from two days ago no closing is
  // requested, although the stub would grant it.
  const { jobs } = await resume({ videoJobs: [job] });
  expect([submit.mock.calls.length, job.message, jobs.holdsUpRestart()]).toEqual([1, message, false]);
});

test('a video whose submission could not be stored first is not sent, and stays queued', async () => {
  const { submit, job } = videoJob({});
  // The first video is marked as submitting, the save fails, and the mark is taken back before the
  // service is called.
  await resume({ videoJobs: [job] }, () => Promise.reject(new Error('full')));
  expect([submit.mock.calls, job.items[0]?.status]).toEqual([[], 'queued']);
});

test('an old upscale is found by its key; an upscale that the cloud has lost does not delay a restart', async () => {
  answer(200, { ok: true, optionalJobs: [{ id: 'up-1', clientKey: 'known', status: 'succeeded', attempt: 2 }] });
  const upscaleJobs = ['known', 'lost'].map(id => ({ ...JOB, id, sourceId: 't', payload: { requestId: id } }));
  const { jobs, apply } = await resume({ upscaleJobs });
  // The key `known` leads to the upscale `up-1`, and its id and attempt 2 make up the address.
  expect(apply.mock.calls).toEqual([[upscaleJobs[0], [{ index: 0, resultUrl: '/api/user/tasks/up-1-upscale-2/content' }]]]);
  expect([upscaleJobs[1]?.message.slice(0, 7), jobs.holdsUpRestart()]).toEqual(['自主超分已移除', false]);
});
