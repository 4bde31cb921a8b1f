/*
 * Checks how the batch import notices that handed-over episodes no longer match the draft. Each
 * test starts from `handedOver`, which splits one episode by hand and runs the import, then
 * changes the draft, the stored record or the selection. The tests compare `status`, which looks
 * at the received episodes, with `isReceived`, which also requires that exactly the chosen
 * episodes were received.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { storedKeys } from '../../../../rules/stored-keys.ts';
import type { NovelScriptDraft, StudioAsset } from '../../core/types.ts';
import { draftWith, testStudio } from '../test-studio.ts';

// Confirmations are answered with yes at once, so no test waits for a dialog.
vi.mock('../../../kit/site-dialogs.tsx', () => ({ siteConfirm: async () => true, siteAlert: async () => {} }));

// The record of a hand-over lies in `localStorage` and would otherwise carry over into the next
// test.
beforeEach(() => {
  sessionStorage.clear();
  localStorage.clear();
});

const lady: StudioAsset = {
  ...{ id: 'lady', identityId: 'lady', versionName: '基础版', kind: 'character', name: '沈青梧', description: '', prompt: '' },
  ...{ evidence: [], manual: true, libraryId: 'face', libraryUrl: '/face?signed=1' },
};

/** Makes two episodes, splits the first by hand into one shot, and hands it over to the batch runner. */
async function handedOver() {
  // The asset is cloned because tests change it in place. Changes to `lady` itself would leak into
  // later tests.
  const { studio, draft, restart } = testStudio({ ...draftWith('甲。', '乙。'), projectAssets: [structuredClone(lady)] });
  const episode = draft.episodes[0]!;
  episode.assetRefs = [{ assetId: lady.id, evidence: [], manual: true }];
  const { script: text } = episode;
  const rules = { pattern: 'lines', prefix: '', suffix: '' } as const;
  await studio.applyManual({ target: episode, text, rules, shots: [{ title: '一', text }] });
  const { batchImport } = studio;
  await batchImport.run();
  return { draft, restart, batchImport, episode, shot: episode.shots![0]!, asset: draft.projectAssets![0]! };
}
type HandedOver = Awaited<ReturnType<typeof handedOver>>;

const RECEIVED = { text: '已在当前项目工作台接收分镜与资产，共 1 镜；核对后点击运行。', error: false };
const CHANGED = { text: '分镜或资产在导入后有变化，请重新导入后再运行。', error: true };

test.each<[string, (later: HandedOver) => unknown]>([
  ['a description', ({ shot }) => Object.assign(shot, { prompt: '改过' })],
  ['the assets chosen for a shot', ({ shot }) => Object.assign(shot, { assetIds: [] })],
  ['the script', ({ episode }) => Object.assign(episode, { script: '甲！' })],
  ['a new split', ({ episode }) => Object.assign(episode.shotBatch!, { complete: false })],
  ['a picture', ({ asset }) => Object.assign(asset, { libraryId: 'other' })],
  ['a voice', ({ asset }) => Object.assign(asset, { voiceId: 'voice' })],
  ['the art style', ({ draft }) => Object.assign(draft.studio!.styleChoice!, { id: 'anime' })],
  ['the episode is deleted', ({ draft }) => draft.episodes.shift()],
])('asks for a new hand-over after a change: %s', async (_, change) => {
  const later = await handedOver();
  const { batchImport } = later;
  // Checked before the change as well, so that the change alone accounts for the different result
  // below.
  expect([batchImport.status, batchImport.isReceived()]).toEqual([RECEIVED, true]);
  change(later);
  expect([batchImport.status, batchImport.isReceived()]).toEqual([CHANGED, false]);
});

test('a change after a restart is noticed, and a damaged record counts as none', async () => {
  const { studio, draft } = (await handedOver()).restart();
  const { batchImport } = studio;
  expect([batchImport.status.error, batchImport.isReceived()]).toEqual([false, true]);
  draft.episodes[0]!.shots![0]!.prompt = '改过';
  expect([batchImport.status, batchImport.isReceived()]).toEqual([CHANGED, false]);
  // Broken JSON reads as an empty record. Nothing counts as received then, so there is also
  // nothing to report as changed.
  localStorage.setItem(storedKeys.studioBatchReceived('demo', 'project'), '{');
  expect([batchImport.status.error, batchImport.isReceived()]).toEqual([false, false]);
});

test('offers another hand-over as soon as another document has replaced the storyboard in the batch', async () => {
  const { batchImport } = await handedOver();
  // The first hand-over was stored, so no copy is held in memory that could stand in for the
  // removed record.
  localStorage.removeItem(storedKeys.studioBatchReceived('demo', 'project'));
  expect([batchImport.status.text, batchImport.isReceived()]).toEqual([expect.stringMatching(/^导入后核对素材/), false]);
});

test('if the store is full, a change is noticed until the page is closed', async () => {
  // Leaves an older record in the store. The second hand-over can't overwrite it and has to remove
  // it, because a stored record takes precedence over the one in memory.
  await handedOver();
  const full = vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
    throw new DOMException('', 'QuotaExceededError');
  });
  const { batchImport, shot, restart } = await handedOver();
  full.mockRestore();
  shot.prompt = '改过';
  expect([batchImport.status, batchImport.isReceived()]).toEqual([CHANGED, false]);
  // The restarted studio has neither the stored record nor the one in memory, so the edit goes
  // unnoticed.
  expect(restart().studio.batchImport.status.error).toBe(false);
});

test('a new picture address, a restored equal draft, and another selected episode do not count as changes', async () => {
  const { draft, batchImport, asset } = await handedOver();
  asset.libraryUrl = '/face?signed=2';
  // Restoring the same state gives new objects with equal content.
  draft.episodes = JSON.parse(JSON.stringify(draft.episodes)) as NovelScriptDraft['episodes'];
  expect([batchImport.status, batchImport.isReceived()]).toEqual([RECEIVED, true]);
  // `status` still compares the first episode, which hasn't changed. `isReceived` asks for the
  // newly selected one, which was never handed over.
  draft.selected = 1;
  expect([batchImport.status, batchImport.isReceived()]).toEqual([RECEIVED, false]);
});

test('the reason why a later hand-over failed stays visible', async () => {
  const { batchImport, episode } = await handedOver();
  // The changed script makes the second run fail. Its error text must win over the general notice
  // about changes.
  episode.script = '甲！';
  await batchImport.run();
  expect(batchImport.status.text).toContain('导入未完成：集1 的分镜尚未完成或已变化');
});
