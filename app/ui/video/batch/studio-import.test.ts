/*
 * Checks what a storyboard import does to the batch it replaces: which waiting videos may still be
 * sent, what the user is warned about, and when a storyboard stops counting as received.
 * `openPage` joins a session, a run and an importer around a first storyboard and returns the
 * batch as it then was. `waitingCards` puts tasks of that batch into the shared task list, and the
 * tests ask `run.gate` about them after further steps. Login state, task list and local storage
 * outlive a test, so they are reset before each one.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { storedKeys } from '../../../rules/stored-keys.ts';
import { authState } from '../account/state.ts';
import { projectEditor } from '../composer/drafts.ts';
import type { VideoTaskRecord } from '../tasks/record.ts';
import { taskList } from '../tasks/state.ts';
import { type BatchRecord, emptyBatchDraft, freshBatch } from './records/batch.ts';
import { BatchRun } from './run/run.ts';
import { BatchSession } from './session.ts';
import { BatchSource } from './source.ts';
import { StudioImport } from './studio-import.ts';

/**
 * `vi.mock` factories are moved above the imports, so the mock they use has to come from
 * `vi.hoisted`. It answers yes; after a no, `importStudio` throws and keeps the old batch.
 */
const asked = vi.hoisted(() => vi.fn(async () => true));
vi.mock('../../kit/site-dialogs.tsx', async original => ({ ...(await original<object>()), siteConfirm: asked }));
vi.mock('../assets/store.ts', async original => ({
  ...(await original<object>()),
  loadAssets: async () => [],
  assetListState: () => 'read',
}));

let id = 0;
const storyboard = (...texts: string[]) => {
  const shots = texts.map((text, index) => ({ title: `镜头 ${index + 1}`, text, selection: [] }));
  // The id counts up because `importStudio` returns without a change when the batch already has
  // the payload's id. Owner and project must equal the signed-in name and the current project, or
  // `checkPayload` throws.
  return { id: `${++id}`, owner: 'demo', projectId: '', shots };
};

/** A page whose panel is open, with the first storyboard in it. */
async function openPage(...texts: string[]) {
  const session = new BatchSession();
  session.load(freshBatch('demo', '', { model: 'a', resolution: '720p', ratio: '16:9', duration: 5, concurrency: 2 }));
  const run = new BatchRun(session, () => {});
  const studio = new StudioImport(session, {
    open: async () => {},
    isOpen: () => true,
    isRunning: batch => run.isRunning(batch),
  });
  await studio.importStudio(storyboard(...texts));
  return { session, run, studio, batch: session.batch as BatchRecord };
}

function waitingCards({ id: batchId }: BatchRecord, count: number): VideoTaskRecord[] {
  // The batch id ties the card to its batch, whichever batch the session holds later.
  const card = { status: 'queued', projectId: '', automationReferences: { batchId, shotIndex: 1 } };
  const tasks = Array.from(
    { length: count },
    (_, index) => ({ ...card, localId: `card ${index}` }) as unknown as VideoTaskRecord,
  );
  taskList.set({ tasks });
  return tasks;
}

beforeEach(() => {
  localStorage.clear();
  asked.mockClear();
  authState.set({ authenticated: true, user: { username: 'demo', role: 'user' } });
  projectEditor.set({ projectEditorInitialized: true });
  taskList.set({ tasks: [] });
});

test('a video that the user has ordered again is sent after a document upload, but not after a storyboard import', async () => {
  const { session, run, studio, batch } = await openPage('雨');
  run.setRunning(batch, true);
  run.setRunning(batch, false);
  const [first, second] = waitingCards(batch, 2);
  const areLetThrough = () => [first!, second!].map(task => run.gate.eligibleTask(task));

  run.gate.authoriseRetry(first!);
  session.replace(emptyBatchDraft(batch));
  // Replacing the batch with an empty draft, as an upload does, keeps the first card's permission.
  // The second card hasn't been given one yet.
  expect(areLetThrough()).toEqual([true, false]);
  await studio.importStudio(storyboard('雨停了'));
  run.gate.authoriseRetry(second!);
  // The import withdrew the first card's permission. The second got its own after the import, so
  // it holds until the next one.
  expect(areLetThrough()).toEqual([false, true]);
  await studio.importStudio(storyboard('雨停了。'));
  expect(areLetThrough()).toEqual([false, false]);
});

test('the script workbench counts a storyboard as received until another document replaces it', async () => {
  const { session } = await openPage('雨');
  const received = storedKeys.studioBatchReceived('demo', '');
  localStorage.setItem(received, '{}');
  const source = new BatchSource(session);
  // The batch's source is the JSON `[{"title":"镜头 1","text":"雨"}]`, so these markers enclose the
  // whole object. The shot cut from it contains 雨 with its quotation marks, which the imported
  // shot didn't have.
  source.setMarkers({ startMarker: '[', endMarker: ']', markerPosition: 'anywhere' });
  await source.analyze();
  expect([session.batch?.shots[0]?.text, localStorage.getItem(received)]).toEqual([expect.stringContaining('"雨"'), '{}']);
  await source.importFiles([new File(['[风]'], '风.txt')]);
  expect([session.batch?.shots[0]?.text, localStorage.getItem(received)]).toEqual([expect.stringContaining('"雨"'), '{}']);
  await source.analyze();
  expect([session.batch?.shots[0]?.text, localStorage.getItem(received)]).toEqual([expect.stringContaining('风'), null]);
});

test('a video that the user has ordered again is not sent after another page has started to run a new storyboard', async () => {
  const { session, run, studio, batch } = await openPage('雨');
  run.setRunning(batch, true);
  await studio.importStudio(storyboard('雨停了'));
  const next = session.batch as BatchRecord;
  const [card] = waitingCards(batch, 1);
  const isLetThroughAfter = (act: () => void) => {
    act();
    return run.gate.eligibleTask(card!);
  };
  const press = () => run.gate.authoriseRetry(card!);
  const runHere = () => run.setRunning(next, true);
  const workbench = new BatchRun(session, () => {});
  const runThere = () => workbench.setRunning(next, true);
  // `map` runs the steps in order on the same gate, so each result builds on the one before.
  // Running the new batch here keeps the permission. `runThere` uses a second `BatchRun` on the
  // same session and ends it, and a new press grants it again.
  expect([press, runHere, runThere, press, runThere].map(isLetThroughAfter)).toEqual([true, true, false, true, false]);
});

// The last column is the version group of both tasks. An empty string doesn't trigger the default
// 'group', so in the last row nothing links the finished video to the waiting card.
test.each<[string, video: object, isSent: boolean, group?: string]>([
  ['the video is finished', { status: 'succeed' }, true],
  ['the user has thrown the video away', { status: 'succeed', localResult: { state: 'discarded' } }, false],
  ['the video has failed', { status: 'failed' }, false],
  ['only another video is finished', { status: 'succeed' }, false, ''],
])('a storyboard import and another attempt at a video that still waits: %s', async (_, video, isSent, group = 'group') => {
  const { run, studio, batch } = await openPage('雨');
  run.setRunning(batch, true);
  run.setRunning(batch, false);
  const [card, source] = waitingCards(batch, 2).map(task => Object.assign(task, { versionGroupId: group }));
  Object.assign(source!, video);
  run.gate.authoriseRetry(card!);
  await studio.importStudio(storyboard('雨停了'));
  const state = () => [run.gate.eligibleTask(card!), run.waitingStatus(card!).isLeftBehind];
  expect(state()).toEqual([isSent, isSent ? undefined : true]);
  // As when the balance has run out.
  run.haltAll();
  expect(state()).toEqual([false, true]);
  await run.takeRegenerated(card!);
  expect(state()).toEqual([true, undefined]);
});

test('“开始生成” under a shot whose batch was replaced sends this shot, and does not run the new batch', async () => {
  const { session, studio, batch } = await openPage('雨');
  const start = vi.fn();
  const run = new BatchRun(session, start);
  const [card] = waitingCards(batch, 1);
  const press = () => run.preview['host'].resume(card!);
  press();
  expect(start).toHaveBeenCalledTimes(1);
  await studio.importStudio(storyboard('雨停了'));
  press();
  // The count is still 1 from the first press, when the card's batch was the current one. The
  // second press only lets the card through the gate.
  expect([start.mock.calls.length, run.gate.eligibleTask(card!)]).toEqual([1, true]);
});

test.each<[string, texts: string[], named: string | undefined, source?: string, original?: string]>([
  ['names the shots that the user has reworded', ['雨\n', '雪落灯灭', '雾落灯灭'], '第 2、3 镜'],
  ['ignores lost white space', ['雨', '雪', '雾'], undefined],
  ['ignores a new wording that the storyboard has too', ['雨\n', '雪停了。', '雾\n'], undefined],
  ['ignores the shots of an uploaded document', ['雾散了'], undefined, '雾散了'],
  ['names the reworded shots of an uploaded document', ['雾没散'], '第 1 镜', '雾散了', '雾散了'],
])('the question before a storyboard import %s', async (_, texts, named, source, original) => {
  const { session, studio, batch } = await openPage('雨\n', '雪\n', '雾\n');
  const shots = batch.shots.slice(0, texts.length).map((shot, index) => ({
    ...shot,
    ...(original && { original: { text: original } }),
    text: texts[index] ?? '',
  }));
  // A source that isn't JSON stands for an uploaded document: parsing fails, so there are no
  // delivered texts, and only a shot's `original` can show that it was reworded.
  session.replace({ ...batch, shots, source: source ?? batch.source });
  // Without white space, the coming texts are 雨, 雪停了。 and 雾. In the first row, shots 2 and 3
  // changed from 雪 and 雾 to wordings that aren't among these, so the question names 2 and 3.
  await studio.importStudio(storyboard('雨\n', '雪停了。\n', '雾\n'));
  const loss = named ? `${named}的文字在批量制作中改过，导入后换成剧本工作台的内容，需要保留的请先复制。` : '';
  const description = `当前批次将保留为备份，已提交任务保持原状态；新批次不会自动开始。${loss}`;
  expect(asked).toHaveBeenCalledWith(expect.objectContaining({ description }));
});
