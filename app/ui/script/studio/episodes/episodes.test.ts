/*
 * Tests the episode actions of the studio against a test studio with a simulated disk and cloud:
 * splitting by hand, deleting, dividing into episodes, recovering an AI split and receiving text
 * from another page. Most tests build a draft, call the action, then read the draft in memory or
 * the copy on the disk. The transfer tests also work through `localStorage`, the page address and
 * the real import dialog in the document, so their order of sending, receiving and clicking
 * matters.
 */
import { beforeEach, describe, expect, test, vi } from 'vitest';
import { storedKeys } from '../../../../rules/stored-keys.ts';
import { studioStale } from '../../core/batches.ts';
import { importStudioSource } from '../../core/episodes.ts';
import { splitManualShots } from '../../core/manual/split.ts';
import type { ManualSplitSnapshot, NovelScriptDraft, ShotSlice, StudioEpisode, StudioRequest } from '../../core/types.ts';
import { draftWith, scriptOf, testStudio } from '../test-studio.ts';
import { checkEpisode } from './reports.ts';

// Deleting an episode asks for confirmation. The mock agrees at once, so the deletion goes ahead.
vi.mock('../../../kit/site-dialogs.tsx', () => ({ siteConfirm: async () => true }));
vi.mock('../completion.ts', () => ({ createStudioCompletion: () => ({ notify() {}, close() {} }) }));

// The transfer tests leave an `extract` parameter in the address. Resetting it keeps a later
// studio from looking for that text.
beforeEach(() => {
  sessionStorage.clear();
  history.replaceState(null, '', '/');
});

/**
 * Makes a split in which the whole script is one shot. Callers pass different prefixes, so that
 * each split changes the setting that hand-split episodes share.
 */
function byHand(target: StudioEpisode | undefined, prefix: string): ManualSplitSnapshot {
  const text = target?.script ?? '';
  return { target: target ?? null, text, rules: { pattern: 'markers', prefix, suffix: '' }, shots: [{ title: '一', text }] };
}
const staleness = (draft: NovelScriptDraft) => draft.episodes.map(episode => studioStale(episode.shotBatch, episode, draft));

test('a split by hand does not change which other hand-split episodes count as outdated', async () => {
  const { studio, draft, disk } = testStudio(draftWith('甲。', '乙。', '丙。'));
  const [first, second, third] = draft.episodes;
  await studio.applyManual(byHand(first, 'A'));
  await studio.applyManual(byHand(second, 'B'));
  // Edited after its split, the second episode is truly outdated. The third split must not make it
  // look current again.
  Object.assign(second ?? {}, { script: '改过。' });

  // The failed save below must restore this state exactly. `toStrictEqual` also notices a key that
  // was added and left behind as undefined.
  const before = structuredClone(draft);
  disk.full = true;
  await expect(studio.applyManual(byHand(third, 'C'))).rejects.toThrow('disk full');
  expect(structuredClone(draft)).toStrictEqual(before);

  disk.full = false;
  await studio.applyManual(byHand(third, 'C'));
  // The shared prefix went from A to B to C, yet the first episode stays current. Only the second,
  // whose script was edited, is outdated.
  expect(staleness(disk.draft)).toEqual([false, true, false]);
});

describe('a second split by hand', () => {
  /** Splits a script into four shots, two of them with equal texts. Then edits the shots, and splits a corrected script. */
  async function cutAgain(corrected: ShotSlice[]) {
    const { studio, host, draft, disk } = testStudio(draftWith('甲。\n甲。\n乙。\n丙。'));
    const episode = draft.episodes[0] as StudioEpisode;
    // The script is set to the joined shot texts first, because a split is refused if its text
    // differs from the episode's script.
    const cut = (shots: ShotSlice[]) => {
      episode.script = shots.map(shot => shot.text).join('');
      return studio.applyManual({ ...byHand(episode, '\n'), shots });
    };
    await cut(splitManualShots(episode.script, { pattern: 'lines' }));
    const worked = episode.shots ?? [];
    // The four shots cover different cases: edited, filled from a template with an asset, assets
    // deliberately emptied, and edited with an asset.
    Object.assign(worked[0] ?? {}, { prompt: '一', edited: true });
    Object.assign(worked[1] ?? {}, { prompt: '二', generatedInstructions: '模板', assetIds: ['灯'] });
    Object.assign(worked[2] ?? {}, { assetIds: [] });
    Object.assign(worked[3] ?? {}, { prompt: '四', edited: true, assetIds: ['灯'] });
    await host.save();
    await cut(corrected);
    const ids = new Set(disk.draft.episodes[0]?.shots?.map(shot => shot.id));
    // All four shots of the new split have ids of their own, and none reuses an id from the
    // earlier split, even where the content was carried over.
    expect([ids.size, worked.some(shot => ids.has(shot.id))]).toEqual([worked.length, false]);
    const shots = disk.draft.episodes[0]?.shots?.map(({ id, title, ...shot }) => shot);
    return { shots, kept: disk.points.map(point => point.episodes[0]?.shots?.map(shot => shot.prompt)) };
  }
  // Against the first split, the third text only gains an ideographic space at its start, which
  // trimming removes, so it still matches. The fourth, 丁。, is new and replaces 丙。.
  const texts = ['甲。\n', '甲。\n', '\u3000乙。\n', '丁。'].map(text => ({ title: '镜', text }));

  test('keeps the description and assets of a shot with unchanged text; a restore point holds what is lost', async () => {
    const { shots, kept } = await cutAgain(texts);
    // The two equal texts are matched in order, so the first gets 一 and the second 二. The third
    // had no description beyond its own text, so it takes the new text and keeps only its empty
    // asset list.
    expect(shots).toEqual([
      { text: '甲。\n', prompt: '一', edited: true },
      { text: '甲。\n', prompt: '二', generatedInstructions: '模板', assetIds: ['灯'] },
      { text: '\u3000乙。\n', prompt: '\u3000乙。\n', assetIds: [] },
      { text: '丁。', prompt: '丁。' },
    ]);
    // One restore point holds the earlier prompts, among them 四, whose shot is gone. With 丙。 still
    // present, as in the next check, no work is lost and no restore point is made.
    expect(kept).toEqual([['一', '二', '乙。\n', '四']]);
    expect((await cutAgain([...texts.slice(0, 3), { title: '镜', text: '丙。' }])).kept).toEqual([]);
  });

  test('takes the descriptions of a template, and keeps the chosen assets', async () => {
    const { shots } = await cutAgain(texts.map(shot => ({ ...shot, prompt: '模板' })));
    // Each new slice brings a prompt, so no old description or `edited` mark survives. The asset
    // lists do: the third shot keeps its empty list, while the first and last have none.
    expect(shots?.map(shot => [shot.prompt, shot.edited, shot.assetIds])).toEqual([
      ['模板', undefined, undefined],
      ['模板', undefined, ['灯']],
      ['模板', undefined, []],
      ['模板', undefined, undefined],
    ]);
  });
});

// Deleting index 1 while 3 is selected moves the selection to 2, which is still 集4. Deleting the
// selected last episode limits 3 to the new last index 2, which is 集3.
test.each([
  [3, 3, '集3'],
  [1, 3, '集4'],
  [1, 1, '集3'],
  [2, 0, '集1'],
])('deleting the episode at index %i while index %i is selected selects %s', async (deleted, selected, title) => {
  const { studio, draft } = testStudio({ ...draftWith('a', 'b', 'c', 'd'), selected });
  await studio.flows.deleteEpisode(draft.episodes[deleted]);
  expect([draft.episodes.length, studio.episode()?.title]).toEqual([3, title]);
});

test('the preview of new episodes follows the text, and parts that the user merges become one episode', async () => {
  const chapters = (count: number) => Array.from({ length: count }, (_, index) => `第${index + 1}章 雨\n正文。\n`).join('');
  // The draft starts with three chapters. The script is replaced by 120 while the partition is
  // open, so a preview of the old text would be easy to tell apart.
  const { studio, draft } = testStudio({ ...draftWith(), episodes: importStudioSource(chapters(3), '小说') });
  const { partition } = studio;
  partition.toggle();
  Object.assign(draft.episodes[0] ?? {}, { script: chapters(120) });
  studio.render();
  // Straight after the render there is no preview: the old one is gone, and the new one is made
  // later.
  expect(partition.preview).toBeUndefined();
  await vi.waitUntil(() => partition.preview);
  // Merging the first two of 120 parts leaves 119 episodes. Joined together, their scripts must
  // still give the whole text.
  partition.mergeWithNext(0);
  partition.confirm();
  expect(draft.episodes).toHaveLength(119);
  expect(draft.episodes.map(episode => episode.script).join('')).toBe(chapters(120));
});

test('the answer to an older AI episode split is fetched only once, and applied only to the text it was made from', async () => {
  const request = {
    action: 'split-episodes',
    requestId: 'older-split',
    projectId: 'project',
    text: '甲。乙。',
    knownAssets: [],
  } as StudioRequest;
  // The script differs from the text the request was made with, so the first recovery may keep the
  // answer but not apply it.
  const episodes = importStudioSource('改过。', '小说');
  const episode = Object.assign(episodes[0] as StudioEpisode, { episodeSplit: { source: request.text, request } });
  const { studio, cloud, disk } = testStudio({ ...draftWith(), episodes }, [request]);
  cloud.answer = vi.fn(() => ({ episodes: ['甲。', '乙。'].map(script => ({ title: script, script })) }));
  expect(await studio.recoverEpisode(episode)).toMatchObject({ text: '原文已变化，AI 分集结果已保留；恢复原文后可继续应用' });
  episode.script = request.text;
  await studio.recoverEpisode(episode);
  expect(disk.draft.episodes.map(each => each.script)).toEqual(['甲。', '乙。']);
  // Counted over both recoveries: the second one must apply the kept answer without asking the
  // cloud again.
  expect(cloud.answer).toHaveBeenCalledOnce();
});

test('the integrity check accepts an episode with more shots than one answer may hold', async () => {
  const { studio, draft } = testStudio(draftWith(scriptOf(120)));
  await studio.runs.run();
  expect(checkEpisode(draft, draft.episodes[0])).toBe('本集 120 镜原文覆盖检查通过；120 镜已有描述。');
});

test.each([
  ['a text at the limit is opened, and removed from the store', { text: '字'.repeat(1_000_000) }, true],
  ['a longer text is refused, and stays in the store', { text: '字'.repeat(1_000_001) }, false],
  ["another project's text is refused, and stays in the store", { projectId: 'other' }, false],
])('a script sent by another page: %s', async (_, fields, received) => {
  const key = storedKeys.projectExtract('demo', 'project', 'sent');
  localStorage.setItem(key, JSON.stringify({ owner: 'demo', projectId: 'project', text: '正文', ...fields }));
  history.replaceState(null, '', '/novel-script.html?project=project&extract=sent');
  const { studio } = testStudio(draftWith());
  studio.receiveTransfer();
  await Promise.resolve();
  // All three must agree. An accepted text leaves unsaved work, an empty store entry and a clean
  // address; a refused one leaves none of these.
  expect([studio.unsaved(), localStorage.getItem(key) === null, !location.search.includes('extract')]).toEqual(
    Array(3).fill(received),
  );
});

/** Sends a text as another page does. */
function send(text: string): void {
  // The text serves as its own id in the key and the address, so several texts can wait in the
  // store side by side.
  const record = JSON.stringify({ owner: 'demo', projectId: 'project', text });
  localStorage.setItem(storedKeys.projectExtract('demo', 'project', text), record);
  history.replaceState(null, '', `/novel-script.html?project=project&extract=${text}`);
}
/**
 * A dialog that is closing may still be in the document while the next one opens, so it is
 * excluded here and in `appendText`.
 */
const sentText = () => document.querySelector<HTMLTextAreaElement>('#studioImportDialog:not(.is-closing) textarea')?.value;
function appendText(clicks = 1): void {
  const button = document.querySelector('#studioImportDialog:not(.is-closing) #studioImportSave');
  button?.dispatchEvent(new MouseEvent('click', { bubbles: true, detail: clicks }));
}

test('texts that arrive before a style is chosen are announced, and opened afterwards, one after another', async () => {
  document.body.replaceChildren();
  send('甲');
  // Without a style choice the text can't be opened yet, only announced.
  const { studio, host, draft } = testStudio({ ...draftWith(), studio: {} });
  // The second text arrives while the page is still loading.
  send('乙');
  studio.receiveTransfer();
  await vi.waitFor(() => expect(host.status).toHaveBeenLastCalledWith(expect.stringContaining('文字已收到'), false, false));
  expect(sentText()).toBeUndefined();
  draft.studio = { styleChoice: { type: 'preset', id: 'ink', version: 1 } };
  studio.beforeRender();
  studio.switchStep('script');
  // Each text must open by itself once the one before has been appended. The click with a count of
  // 2 must do nothing, or a double click would also append the next text before the user has seen
  // it.
  for (const text of ['甲', '乙']) {
    await vi.waitFor(() => expect(sentText()).toBe(text));
    // The second click of a double click on the text before.
    appendText(2);
    expect(sentText()).toBe(text);
    appendText();
  }
  expect(draft.episodes.map(({ script }) => script)).toEqual(['甲', '乙']);
  // A step back in the history names the first text again.
  history.replaceState(null, '', '/novel-script.html?project=project&extract=甲');
  // The first text was already taken from the store. Naming it again must neither open a dialog
  // nor report an error, but the parameter still has to go.
  studio.receiveTransfer();
  await new Promise(done => setTimeout(done));
  expect(host.status).not.toHaveBeenCalledWith(expect.anything(), true, false);
  expect(location.search).toBe('?project=project');
});

test('a text that arrives while the user checks an earlier one is opened afterwards, and a note says so', async () => {
  document.body.replaceChildren();
  const { studio, draft } = testStudio(draftWith());
  for (const text of ['甲', '乙']) {
    send(text);
    studio.receiveTransfer();
  }
  // The second text must not replace the one being checked, so only the note changes for now.
  expect([sentText(), document.querySelector('#studioImportNote')?.textContent]).toEqual([
    '甲',
    expect.stringContaining('上一段'),
  ]);
  appendText();
  await vi.waitFor(() => expect(sentText()).toBe('乙'));
  expect(draft.episodes.at(-1)?.script).toBe('甲');
});
