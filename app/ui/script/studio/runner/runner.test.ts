/*
 * Drives splits, shot descriptions and asset extractions from start to finish through a studio
 * made by `testStudio`, and checks what was sent, what was saved and what the user is told.
 * `cloud.answer` decides how each request ends, and `cloud.received` counts the requests. That
 * count carries on after `restart()`, so an unchanged length proves that a resumed run fetched an
 * old answer instead of sending a new request. Cut-off cases leave a run hanging, restart, call
 * `resumePending()` and wait for `idle()` before they look at the saved draft.
 */
import { beforeEach, describe, expect, test, vi } from 'vitest';
import { siteConfirm } from '../../../kit/site-dialogs.tsx';
import type { NovelScriptDraft } from '../../core/types.ts';
import { defaultAnswer, draftWith, refusal, scriptOf, shotsOf, neverAnswer, testStudio } from '../test-studio.ts';
import { splitRunLabel } from '../views/texts.ts';
import { stopCurrentTask } from './tasks.ts';

// Says yes to every question, so runs go ahead unless a test overrides the answer.
vi.mock('../../../kit/site-dialogs.tsx', () => ({ siteConfirm: vi.fn(async () => true) }));
// Because `notify` does nothing, the `onCurrent` callback that would open the review is not
// called, and finished extractions stay waiting for review.
vi.mock('../completion.ts', () => ({ createStudioCompletion: () => ({ notify() {}, close() {} }) }));

beforeEach(() => {
  sessionStorage.clear();
  // Forgets the recorded calls but keeps the mocked answer, so a test that changes the answer has
  // to change it back itself.
  vi.mocked(siteConfirm).mockClear();
});

/**
 * The step matters because `run` takes the kind of work from the step on screen: assets on
 * "assets", otherwise shots.
 */
function on(step: 'shots' | 'assets', script: string) {
  const world = testStudio(draftWith(script));
  world.studio.switchStep(step);
  return world;
}
const shotTexts = (draft: NovelScriptDraft) => draft.episodes[0]?.shots?.map(shot => shot.text);
const linesOf = (script: string) => shotsOf(script).map(shot => shot.text);
const labelOf = (draft: NovelScriptDraft) => splitRunLabel(draft.episodes[0]?.shotBatch);

describe('a split', () => {
  // Long enough for three jobs, so a run can be cut off with one job done, one waiting and one not
  // yet sent.
  const script = scriptOf(45);

  // Leaves the first job answered and the second one sent but unanswered. The run isn't awaited,
  // because it can't end while that request hangs. The count already includes the request being
  // answered, so 2 means the second job.
  async function cutOffInSecondJob() {
    const world = on('shots', script);
    world.cloud.answer = (body, signal) => (world.cloud.received.length === 2 ? neverAnswer(signal) : defaultAnswer(body));
    void world.studio.runs.run();
    await vi.waitUntil(() => world.cloud.received.length === 2);
    return world;
  }

  // Nothing stops the run before the restart, so its saved plan still says "running", which marks
  // it as cut off. If the second piece were sent again, the joined texts would be longer than the
  // script.
  test('continues at the next start if the page was closed, and sends each piece once', async () => {
    const next = (await cutOffInSecondJob()).restart();
    await next.studio.resumePending();
    await next.idle();
    expect(next.cloud.received.map(body => body.text).join('')).toBe(script);
    expect(shotTexts(next.disk.draft)).toEqual(linesOf(script));
    expect([next.studio.step(), next.disk.draft.studioRuns?.shots?.state]).toEqual(['shots', 'finished']);
  });

  // Differs from a closed page only in the saved plan: `stopCurrentTask` writes "stopped" into it,
  // and `startTask` keeps that state when the aborted work ends.
  test('that the user stopped does not continue automatically', async () => {
    const world = await cutOffInSecondJob();
    await stopCurrentTask(world.studio.session);
    await world.idle();
    expect(world.studio.activity()).toMatchObject({ state: 'stopped', error: false });
    const next = world.restart();
    await next.studio.resumePending();
    expect([next.studio.running(), labelOf(next.draft)]).toEqual([false, '继续拆镜 / 查询原请求']);
  });

  test('whose script has changed fetches the answer to its last request, and sends no new one', async () => {
    const next = (await cutOffInSecondJob()).restart();
    Object.assign(next.draft.episodes[0] ?? {}, { script: '另一个故事。' });
    await next.studio.resumePending();
    await next.idle();
    // Still the two requests from before the restart: the second answer was fetched, and the third
    // job, which would be cut from the old script, was not sent.
    expect(next.cloud.received).toHaveLength(2);
    expect(next.disk.draft.episodes[0]?.shotBatch?.jobs.map(job => Boolean(job.result))).toEqual([true, true, false]);
    expect(next.studio.activity().text).toBe('旧请求已取回。剧本或设置已变化，请核对结果后重新处理。');
  });

  test('keeps an answer that came after a change of settings, and adds its shots when the change is undone', async () => {
    const { studio, cloud, disk, idle } = on('shots', script);
    cloud.answer = (body, signal) => (cloud.received.length === 3 ? neverAnswer(signal) : defaultAnswer(body));
    void studio.runs.run();
    await vi.waitUntil(() => cloud.received.length === 3);
    await stopCurrentTask(studio.session);
    await idle();
    cloud.answer = defaultAnswer;
    // Makes the batch stale while its third request is pending. The next run may fetch that
    // answer, but must not add its shots under the new ratio.
    studio.navigation.setRatio('1:1');
    await studio.runs.run();
    expect(studio.activity().text).toContain('修改前的原请求已全部取回');
    studio.navigation.setRatio('9:16');
    // The split must still count as unfinished. Otherwise the user could make videos of it, but a third of its shots is missing.
    expect(disk.draft.episodes[0]?.shotBatch?.complete).toBe(false);
    // With the ratio back, the batch is current again, and the last shots come from the answer
    // already fetched. The count therefore stays at 3.
    await studio.runs.run();
    expect([shotTexts(disk.draft), cloud.received.length]).toEqual([linesOf(script), 3]);
  });

  // The saved failure must outweigh a plan that still says "running". Resuming leaves the count at
  // 1, and only the explicit `run()` afterwards tries again.
  test('that has failed is not paid for again by a resumed run', async () => {
    const world = on('shots', scriptOf(3));
    world.cloud.answer = () => Promise.reject(refusal('upstream_timeout'));
    await world.studio.runs.run();
    expect(world.studio.activity().text).toContain(`主动重试。原编号：${world.cloud.received[0]?.requestId}`);
    // As if the program had ended after saving the failure, but before saving the plan.
    Object.assign(world.disk.draft.studioRuns?.shots ?? {}, { state: 'running' });
    const next = world.restart();
    await next.studio.resumePending();
    await next.idle();
    expect([next.cloud.received.length, labelOf(next.draft)]).toEqual([1, '重试本批拆镜']);
    await next.studio.runs.run();
    expect(shotTexts(next.disk.draft)).toHaveLength(3);
  });

  test('asks only for the rest if the answer covered only a part, and keeps what the user has written since', async () => {
    const whole = scriptOf(5);
    const covered = scriptOf(2);
    const { studio, cloud, draft, disk } = on('shots', whole);
    // The refusal itself carries the shots for the first two of five sentences.
    // `coveredCharacters` is where the rest begins, so the second request must be exactly
    // `whole.slice(covered.length)`.
    const details = { type: 'split_coverage_incomplete', coveredCharacters: covered.length, totalCharacters: whole.length };
    cloud.answer = () => Promise.reject(refusal('invalid_upstream', { ...details, shots: shotsOf(covered) }));
    await studio.runs.run();
    expect(labelOf(disk.draft)).toBe('继续剩余原文拆镜');
    Object.assign(draft.episodes[0]?.shots?.[0] ?? {}, { prompt: '我写的' });
    cloud.answer = defaultAnswer;
    await studio.runs.run();
    expect(cloud.received[1]?.text).toBe(whole.slice(covered.length));
    expect(shotTexts(disk.draft)).toEqual(linesOf(whole));
    expect(disk.draft.episodes[0]?.shots?.[0]?.prompt).toBe('我写的');
  });

  test('that replaces all storyboards keeps the old ones in one restore point, even if it is retried', async () => {
    const { studio, cloud, draft, disk } = testStudio(draftWith(scriptOf(25), scriptOf(3)));
    studio.switchStep('shots');
    await studio.runs.run({ all: true });
    const mine = () => disk.draft.episodes[1]?.shots?.[0]?.prompt === '我写的';
    Object.assign(draft.episodes[1]?.shots?.[0] ?? {}, { prompt: '我写的' });
    studio.navigation.setRatio('1:1');
    // A full run takes three requests: two for the 25 sentences and one for the other episode.
    // Requests 1 to 3 belong to the first run, so number 6 is the second episode's in the second
    // run. Its old shots must survive that refusal.
    cloud.answer = body => (cloud.received.length === 6 ? Promise.reject(refusal('insufficient_credits')) : defaultAnswer(body));
    await studio.runs.run({ all: true });
    expect(mine()).toBe(true);
    await studio.runs.run({ all: true });
    expect(mine()).toBe(false);
    // One point with 25 and 3 shots: the retry must not add a second one, which would hold the
    // half-replaced draft.
    expect(disk.points.map(({ episodes }) => episodes.map(({ shots }) => shots?.length))).toEqual([[25, 3]]);
    expect(disk.points[0]?.episodes[1]?.shots?.[0]?.prompt).toBe('我写的');
  });

  // The last value is used twice: as the expected end of the question, and to tell whether one
  // restore point or none is expected.
  test.each([
    ['shots with a description', { prompt: '我写的', edited: true }, '当前版本会先保存在草稿管理的恢复列表中。'],
    ['shots with only their source text', {}, ''],
  ])('that replaces hand-split shots mentions a restore point only if there is work to keep: %s', async (_, work, kept) => {
    const { studio, draft, disk } = on('shots', '雨停了。');
    const [target = null] = draft.episodes;
    const rules = { pattern: 'auto', prefix: '', suffix: '' } as const;
    await studio.applyManual({ target, text: '雨停了。', rules, shots: [{ title: '一', text: '雨停了。' }] });
    Object.assign(target?.shots?.[0] ?? {}, work);
    await studio.runs.run();
    expect(siteConfirm).toHaveBeenCalledWith(`剧本或设置已变化，按当前内容重新处理？${kept}`);
    expect(disk.points).toHaveLength(kept ? 1 : 0);
  });
});

// Two different kinds of error must lead to the same message, and neither's own English text may
// reach the user.
test.each([new TypeError('network error'), new DOMException('signal timed out', 'TimeoutError')])(
  'a broken connection gives a message in plain words: %s',
  async error => {
    const { studio, host } = on('shots', scriptOf(2));
    vi.mocked(host.preflight).mockRejectedValueOnce(error);
    await studio.runs.run();
    expect(studio.activity()).toMatchObject({ state: 'error', text: '连接中断，请重试' });
  },
);

// The second row has no `edited` mark, so a description must be protected by its content and not
// by that mark alone.
test.each([
  ['that the user wrote', { prompt: '我写的', edited: true }, true],
  ['that the user imported', { prompt: '导入的' }, true],
  ['that only repeats the script', {}, false],
])('before all shots are described, the user is asked about a description %s', async (_, work, asks) => {
  const { studio, draft, cloud } = on('shots', '雨停了。');
  const [target = null] = draft.episodes;
  const rules = { pattern: 'auto', prefix: '', suffix: '' } as const;
  await studio.applyManual({ target, text: '雨停了。', rules, shots: [{ title: '一', text: '雨停了。' }] });
  Object.assign(target?.shots?.[0] ?? {}, work);
  vi.mocked(siteConfirm).mockResolvedValue(false);
  await studio.describe();
  // Restored before the check, because a failing `expect` would end the test and leave later tests
  // with a user who refuses everything.
  vi.mocked(siteConfirm).mockResolvedValue(true);
  expect([vi.mocked(siteConfirm).mock.calls.length > 0, cloud.received.length]).toEqual([asks, asks ? 0 : 1]);
});

test('descriptions run three at a time; after a failure no further one starts, and the running ones stay pending', async () => {
  const { studio, cloud, host, draft, disk } = on('shots', scriptOf(5));
  await studio.runs.run();
  // Gives `describe` something to do for all five shots.
  for (const shot of draft.episodes[0]?.shots ?? []) shot.prompt = '';
  cloud.received.length = 0;
  vi.mocked(host.preflight).mockClear();
  // Sentence 1 is the second shot. It fails only after three requests are out, so the failure
  // surely finds two others running. The queue then aborts their waiting, and they keep their
  // `request`.
  cloud.answer = async (body, signal) => {
    if (!body.text.startsWith('第1句')) return neverAnswer(signal);
    await vi.waitUntil(() => cloud.received.length === 3);
    throw refusal('insufficient_credits');
  };
  await studio.describe();
  const states = disk.draft.episodes[0]?.shots?.map(shot => (shot.request ? 'pending' : shot.failedRequest && 'failed'));
  expect(states).toEqual(['pending', 'failed', 'pending', undefined, undefined]);
  expect(studio.activity()).toMatchObject({ state: 'error', text: 'insufficient_credits' });
  expect(host.preflight).toHaveBeenCalledOnce();

  cloud.answer = defaultAnswer;
  await studio.describe();
  // Three old requests plus three new ones: for the failed shot and the two that never started.
  // The two pending shots only fetch their answers.
  expect(cloud.received).toHaveLength(6);
  expect(disk.draft.episodes[0]?.shots?.every(shot => shot.prompt === `描述 ${shot.text}` && !shot.request)).toBe(true);
});

test.each([
  ['no plan', () => undefined],
  ['the plan under its older key', (draft: NovelScriptDraft) => ({ assets: draft.studioRuns?.['assets:scene'] })],
])('a pending extraction of scenes is resumed for scenes, even in an older draft with %s', async (_, olderRuns) => {
  const world = on('assets', scriptOf(3));
  world.cloud.answer = (_body, signal) => neverAnswer(signal);
  void world.studio.runs.run({ groupKind: 'scene' });
  await vi.waitUntil(() => world.cloud.received.length);
  // Changes the saved draft directly, so the restart reads it as an older draft. In the first row,
  // only the pending batch still tells that scenes were wanted.
  world.disk.draft.studioRuns = olderRuns(world.disk.draft);
  const next = world.restart();
  await next.studio.resumePending();
  await next.idle();
  expect(next.cloud.received).toHaveLength(1);
  expect(next.disk.draft.episodes[0]?.assetBatch).toMatchObject({ assetKind: 'scene', complete: true });
  // `checkpoint` saves the plan under the key of its kind and deletes the older `assets` entry if
  // it has the same kind.
  expect(Object.keys(next.disk.draft.studioRuns ?? {})).toEqual(['assets:scene']);
});

// Both runs have the same scope, so the second task replaces the first in `session.tasks`. The
// reason for the first episode must therefore outlive its task.
test('a failed extraction shows its reason even after other news, and again after another episode was extracted', async () => {
  const { studio, cloud } = testStudio(draftWith(scriptOf(2), scriptOf(3)));
  await studio.navigation.selectCategory('character');
  cloud.answer = () => Promise.reject(refusal('insufficient_credits'));
  await studio.runs.run();
  studio.showStatus('已选择推理模型', false);
  expect(studio.activity().text).toContain('余额不足');
  cloud.answer = defaultAnswer;
  studio.navigation.chooseEpisode(1);
  await studio.runs.run();
  studio.navigation.chooseEpisode(0);
  expect(studio.activity().text).toContain('余额不足');
});

describe('the extraction of all kinds', () => {
  test('asks the user for confirmation once, and leaves three batches to review', async () => {
    const { studio, cloud, disk } = on('assets', scriptOf(3));
    await studio.runs.runCurrent(false);
    expect(siteConfirm).toHaveBeenCalledOnce();
    expect(cloud.received.map(body => body.kinds)).toEqual([['character'], ['scene'], ['prop']]);
    const { assetBatch, assetBatches } = disk.draft.episodes[0] ?? {};
    const batches = [assetBatch, ...Object.values(assetBatches ?? {})];
    // Gives the number of selected results only for a complete batch, so each 1 proves both that
    // the kind is finished and that it has a result to review.
    expect(batches.map(batch => batch?.complete && batch.assetReview?.selectedIds.length)).toEqual([1, 1, 1]);
  });

  // Characters are done, scenes hang and props were never requested. The resumed plan covers
  // scenes alone, so the count stays at 2 and `missingKinds` finds only props.
  test('finishes only the kind that was running when the page was closed, and names the kinds that are left', async () => {
    const world = on('assets', scriptOf(3));
    world.cloud.answer = (body, signal) => (body.kinds?.includes('scene') ? neverAnswer(signal) : defaultAnswer(body));
    void world.studio.runs.runCurrent(false);
    await vi.waitUntil(() => world.cloud.received.length === 2);
    const next = world.restart();
    await next.studio.resumePending();
    await next.idle();
    expect(next.cloud.received).toHaveLength(2);
    expect(next.studio.activity().text).toBe('本集场景已完成提取，请选择需要制作的结果。道具尚未提取。');
  });

  // The first step asks for characters but gets a scene. That makes `run` return false, which ends
  // the sequence before scenes and props are requested. The job keeps its request, so the answer
  // can still be checked.
  test('stops when an answer is of another kind', async () => {
    const { studio, cloud, disk } = on('assets', scriptOf(3));
    cloud.answer = body => defaultAnswer({ ...body, kinds: ['scene'] });
    await studio.runs.runCurrent(false);
    expect(cloud.received).toHaveLength(1);
    expect(studio.activity().text).toBe('提取结果包含其他类型，请核对原请求结果');
    expect(disk.draft.episodes[0]?.assetBatch?.jobs[0]?.request).toBeDefined();
  });
});
