/*
 * Pins down when a queued shot may be submitted, what it may cost and how it is queued again after
 * a failure. The fixtures describe a run of two shots, the second continuing from the first, and
 * two models with different billing. Tests build their own variants by spreading these objects,
 * since reserving, falling back and requeueing change the job or run passed in. The copies are
 * shallow, so a nested object that a test lets change must be its own.
 */
import { expect, test } from 'vitest';
import { relayDependency, videoOutputJob } from './video-outputs.ts';
import { rememberFailedAttempt, requeueFailedWithSettings, videoCostEstimate } from './video-recovery.ts';
import { buildVideoRoute, reserveRouteAttempt, tryVideoFallback, validateRouteCatalog } from './video-route.ts';
import type { VideoServiceModel, WorkflowVideoJob, WorkflowVideoRun } from './video-run.ts';
import { validateVideoSettings } from './video-settings.ts';

const settings = { model: 'm', duration: 5, ratio: '16:9', resolution: '720p', retries: 0 };
/**
 * The cast allows fields to be left out. Missing flags are undefined and count as unsupported,
 * which the native first frame case below relies on.
 */
const model = {
  ...{ id: 'm', durations: [5], ratios: ['16:9'], variants: [{ resolution: '720p', price: 0.1 }], billingMode: 'per_second' },
  ...{ maxImages: 1, maxAudios: null, referenceLimitPolicy: {} },
} as VideoServiceModel;
/**
 * One attempt of five seconds costs 5 × 0.1 = 0.5 with m, but a flat 1.5 with n.
 */
const models: VideoServiceModel[] = [
  model,
  { ...model, id: 'n', billingMode: 'per_task', variants: [{ resolution: '720p', price: 1.5 }] },
];
const first: WorkflowVideoJob = { id: 'a', index: 1, state: 'pending', prompt: '', refs: [], shot: { id: 'one' } };
const second: WorkflowVideoJob = { ...first, id: 'b', index: 2, shot: { id: 'two', continuityFrom: 'one' } };
const run: WorkflowVideoRun = {
  key: 'demo:p',
  revision: 0,
  mode: 'running',
  id: 'r',
  owner: 'demo',
  projectId: 'p',
  projectName: '',
  settings,
  jobs: [first, second],
};

// The relay from shot one counts as an image even without refs, so one added ref makes 1 + 1 = 2
// against a limit of 1. A shot given in a row replaces the whole shot, so the last row has to
// repeat continuityFrom.
test.each<[Partial<VideoServiceModel>, Partial<WorkflowVideoJob>, string]>([
  [{ catalogStatus: 'loading' }, {}, '当前模型正在加载，请稍候；视频尚未提交'],
  [{ durations: [10] }, {}, '当前时长、比例或分辨率不受所选模型支持'],
  [{ capabilitiesSource: 'live', maxImages: null }, {}, '当前模型的参考图片能力尚未确认'],
  [{}, { refs: [{ id: 'i', name: '', version: 1 }] }, '参考图与接力首帧共 2 张，超出模型上限 1 张'],
  [{}, { shot: { id: 'two', continuityFrom: 'one', relayMode: 'native' } }, '当前模型未声明原生首帧能力'],
])('refuses a model with %j and a job with %j: %s', (ofModel, ofJob, message) => {
  expect(() => validateVideoSettings(settings, [{ ...model, ...ofModel }], { ...second, ...ofJob })).toThrow(message);
});

test('a confirmed route refuses a higher price and other settings', () => {
  const routed = { ...run, autoRoute: buildVideoRoute(run, models, 'n', 10) };
  const check = (job: WorkflowVideoJob, price: number) => () =>
    validateRouteCatalog(routed, job, { key: 'k', prompt: '', settings, images: [] }, [
      { ...model, variants: [{ resolution: '720p', price }] },
    ]);
  expect(check(first, 0.1)).not.toThrow();
  expect(check(first, 0.11)).toThrow('模型价格已上涨');
  // A job that has switched to its backup is held to n's settings, so a request that still names m
  // no longer matches.
  expect(check({ ...first, autoRouteUsed: true }, 0.1)).toThrow('生成参数已变化');
});

test('a shot waits for the previous one, and continues from the version that the user chose', () => {
  expect(relayDependency(run, second)).toEqual({ ready: false, waiting: '等待第 1 镜归档后接力' });
  expect(relayDependency({ ...run, scope: [2] }, second).error).toMatch('不在生成范围内');
  const saved = (id: string) => ({ id, version: 1, dataUrl: `/${id}`, name: '', mimeType: '' });
  const jobs = [{ ...first, saved: saved('new'), selectedVideoVersionId: 'old:1' }, second];
  const videoHistory = { one: [{ id: 'old:1', saved: saved('old') }] };
  // The history is keyed by shot id, not job id. The chosen version old:1 wins over the newer
  // video in the job's own saved field.
  expect(relayDependency({ ...run, jobs, videoHistory }, second).source?.saved.id).toBe('old');
  expect(videoOutputJob(run, jobs[0])).toMatchObject({ id: 'a', state: 'succeeded', saved: { id: 'new' }, request: null });
});

test('a route reserves the price of each request once, uses its backup model once, and stops at its cost limit', () => {
  // A copy, because the fallback below changes the job, and reserve reads its nextSettings anew on
  // each call.
  const job = { ...first };
  const routed = { ...run, settings: { ...settings, retries: 2 }, jobs: [job] };
  // The worst case is three attempts with m and one with n: 3 × 0.5 + 1.5 = 3, so a limit of 2.99
  // is just too low.
  expect(() => buildVideoRoute(routed, models, 'n', 2.99)).toThrow('最多预计 3，超过费用上限 2.99');
  routed.autoRoute = buildVideoRoute(routed, models, 'n', 3);
  const reserve = (key: string) =>
    reserveRouteAttempt(routed, job, { key, prompt: '', images: [], settings: { ...routed.settings, ...job.nextSettings } });
  // Key 1 comes twice but is charged once, which leaves 3 × 0.5 = 1.5 committed.
  for (const key of ['1', '1', '2', '3']) reserve(key);
  expect(routed.autoRoute.committed).toBe(1.5);
  expect(tryVideoFallback({ ...routed, mode: 'paused' }, job)).toBe(false);
  expect([tryVideoFallback(routed, job), tryVideoFallback(routed, job)]).toEqual([true, false]);
  // The backup attempt brings the total to 1.5 + 1.5 = 3, exactly the limit, so the next new key
  // is refused.
  reserve('4');
  expect(() => reserve('5')).toThrow(expect.objectContaining({ status: 402 }));
});

test('chosen shots are queued again only if all of them have failed, and they keep a record of the failed attempt', () => {
  const request = { key: 'k', prompt: '', settings, images: [] };
  const failed: WorkflowVideoJob = { ...first, state: 'failed', taskId: 't', request, nextSettings: { model: 'n' } };
  const paused = { ...run, mode: 'paused', jobs: [failed, second] };
  // The failed job is priced by its prepared request with m, not by its nextSettings with n, which
  // would give 1.5. The unlisted model adds nothing to the sums and only sets unknown.
  expect(videoCostEstimate(paused, [failed, { ...second, nextSettings: { model: 'gone' } }], models)).toEqual({
    base: 0.5,
    max: 0.5,
    unknown: true,
  });
  const other = { ...settings, model: 'n' };
  expect(() => requeueFailedWithSettings(paused, ['a', 'b'], other, models)).toThrow('镜头状态已变化');
  // The record takes its key from the request, which requeueing then sets to null.
  rememberFailedAttempt(paused, failed);
  requeueFailedWithSettings(paused, ['a'], other, models, { uuid: () => 'new' });
  expect(failed).toMatchObject({ id: 'new', state: 'pending', request: null, attemptHistory: [{ key: 'k', error: '生成失败' }] });
});
