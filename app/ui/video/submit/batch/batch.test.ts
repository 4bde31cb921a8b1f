/*
 * Checks how a batch shot is made ready and when it may be sent. Most tests start from one valid
 * queued task, change a detail and look at the resulting prompt, error or delay. The tests on
 * pacing also put their tasks into the shared task list, because the result depends on the
 * neighbouring shots and on whether the task is still listed.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { automationSubjectInfo } from '../../tasks/batch-subject.ts';
import type { VideoTaskRecord } from '../../tasks/record.ts';
import { taskList } from '../../tasks/state.ts';
import { submissionQueue } from '../state.ts';
import { automationSubmissionDelay, waitForAutomationRequestTurn } from './pacing.ts';
import { prepareAutomationTask } from './references.ts';

// The task list and the submission queue outlive a test, so leftover tasks or send times could
// hold up the shots of the next one.
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  taskList.set({ tasks: [] });
  submissionQueue.set({ legacyTaskQueue: {} });
});

const item = (name: string) => ({
  id: name,
  name,
  assetId: name,
  automationContextId: 'hang-1',
  status: 'ok' as const,
  url: `https://x/${name}`,
});
/**
 * Both the bindings and the fingerprint are built from this list, so they agree until a test
 * changes the task.
 */
const BINDINGS = [
  ['林雨', '林雨', 'image'],
  ['林雨音色', '林雨音色', 'audio'],
  ['客厅', '客厅', 'image'],
];

/**
 * The prompt is trimmed while sourceText keeps its line break, and the pictures are in the
 * opposite order to the bindings. The first test needs both differences.
 */
function shotTask(sourceText = '林雨推门走进客厅。\n'): VideoTaskRecord {
  const task: Partial<VideoTaskRecord> = {
    status: 'queued',
    prompt: sourceText.trim(),
    fixedPrompt: '电影质感',
    images: [item('客厅'), item('林雨')],
    media: [{ ...item('林雨音色'), type: 'audio' }],
    automationReferences: {
      ...{ bindingVersion: 2, policyVersion: 1, contextId: 'hang-1', batchId: 'hang-1', sourceText },
      reviewFingerprint: JSON.stringify({ source: sourceText, bindings: BINDINGS }),
      bindings: BINDINGS.map(([assetId, name, type]) => ({ assetId, name, type, automatic: type === 'audio' })),
      allowedAssetIds: ['林雨', '客厅'],
      allowedMediaAssetIds: ['林雨音色'],
    },
  };
  return task as VideoTaskRecord;
}

test('the request names the references in the order of the bindings, even if the prompt was stored trimmed', () => {
  const task = shotTask();
  prepareAutomationTask(task);
  expect(task.requestPrompt).toBe('图片参考：林雨=@图1，客厅=@图2\n音频参考：林雨音色=@林雨音色\n林雨推门走进客厅。\n电影质感');
  expect(task.images.map(({ name }) => name)).toEqual(['林雨', '客厅']);
});

// Each case spoils one detail of a valid task, so the expected part of the message belongs to that
// detail.
test.each<[string, (task: VideoTaskRecord) => unknown, string]>([
  ['another prompt', task => (task.prompt = '雪'), '不一致'],
  ['an additional picture', task => task.images.push(item('路人')), '不一致'],
  ['a missing picture', task => task.images.pop(), '不一致'],
  ['no snapshot', task => delete task.automationReferences?.reviewFingerprint, '快照缺失'],
  ['a picture that is still uploading', task => (task.images[0]!.status = 'uploading'), '参考图片未上传完整'],
  ["another batch's picture", task => (task.images[0]!.automationContextId = 'hang-2'), '参考图片未上传完整'],
  ['a voice that was not uploaded', task => (task.media[0]!.url = 'blob:x'), '参考音频或视频未上传完整'],
])('a task with %s is not sent', (_name, change, message) => {
  const task = shotTask();
  change(task);
  expect(() => prepareAutomationTask(task)).toThrow(message);
});

test.each([
  ['主体：林雨=@，客厅 = @ 提示词：走\n路人=@', ['林雨', '客厅']],
  ['开场\n主体\n林雨=@\n\n客厅=@；门=@\n她说=@好\n路人=@', ['林雨', '客厅', '门']],
  ['主体：林雨=@，门口的台阶=@是石头做的，客厅=@', ['林雨']],
  ['主体是林雨=@', []],
])('finds the subjects of %j', (text, names) => expect(automationSubjectInfo(text).bindingNames).toEqual(names));

test('in a task from an older version, references are filled in only in the subject block', () => {
  const task = shotTask('主体：林雨=@，路人=@，客厅=@ 提示词：林雨=@');
  Object.assign(task.automationReferences!, { bindingVersion: undefined, policyVersion: undefined });
  prepareAutomationTask(task);
  expect(task.requestPrompt).toBe('音频参考：林雨音色=@林雨音色\n主体：林雨=@图1，路人=@，客厅=@图2 提示词：林雨=@\n电影质感');
});

test('a shot waits until the batch runner releases it and the previous shot has its references', () => {
  const [before, task] = [shotTask(), shotTask()];
  taskList.set({ tasks: [before, task] });
  // Infinity means that no waiting time can be given: here no batch runner exists yet, and below
  // the previous shot is still preparing its references.
  expect(automationSubmissionDelay(task)).toBe(Number.POSITIVE_INFINITY);
  vi.stubGlobal('DaveduBatchRunner', { canSubmit: () => true });
  before.status = 'submitting';
  expect(automationSubmissionDelay(task)).toBe(Number.POSITIVE_INFINITY);
  before.referencePreparationComplete = true;
  expect(automationSubmissionDelay(task)).toBe(0);
});

test('requests leave at least two seconds apart, and a removed task sends none', async () => {
  vi.useFakeTimers({ now: 0 });
  const tasks = [shotTask(), shotTask(), shotTask()];
  taskList.set({ tasks });
  const sent: number[] = [];
  const turns = tasks.map((task, index) =>
    waitForAutomationRequestTurn(task, async dispatching => {
      // The first shot spends three seconds before it calls dispatching. The second leaves at
      // 5,000, not 2,000, so the gap counts from the actual dispatch.
      if (!index) await new Promise(stored => setTimeout(stored, 3_000));
      dispatching();
      sent.push(Date.now());
    }).catch(error => error.message),
  );
  // The third task is removed after it has asked for its turn, so its wait must end in an error.
  taskList.set({ tasks: tasks.slice(0, 2) });
  await vi.runAllTimersAsync();
  expect([sent, await turns[2]]).toEqual([[3_000, 5_000], '任务已停止或清空，未发送生成请求']);
});

test('setting the clock back does not delay a shot', async () => {
  const now = 3_600_000;
  vi.useFakeTimers({ now });
  vi.stubGlobal('DaveduBatchRunner', { canSubmit: () => true });
  const task = shotTask();
  taskList.set({ tasks: [task] });
  submissionQueue.set({ legacyTaskQueue: { nextSubmissionAt: now + 2_000, nextRequestAt: now + 2_000 } });
  const before = automationSubmissionDelay(task);
  // The stored times now lie 3,602 seconds ahead instead of two. Taken literally, they would block
  // the shot for an hour, but the delay must be 0.
  vi.setSystemTime(0);
  expect([before, automationSubmissionDelay(task)]).toEqual([2_000, 0]);
  const send = vi.fn(async () => {});
  void waitForAutomationRequestTurn(task, send);
  await vi.advanceTimersByTimeAsync(2_000);
  expect(send).toHaveBeenCalled();
});
