/*
 * Runs `start` against a real session and store, with the model dialog, the asset list and the
 * model catalog mocked. The catalog and dialog mocks call hooks that a test can set, so a write
 * from another page lands exactly while `start` is awaiting. Both tests then read the outcome from
 * the session's notice, because `start` reports failures there instead of throwing.
 */
import { expect, test, vi } from 'vitest';
import { authState } from '../../account/state.ts';
import { projectEditor } from '../../composer/drafts.ts';
import { loadStoredTaskIndex } from '../../tasks/restore.ts';
import { freshBatch } from '../records/batch.ts';
import { readControl, StoredBatch } from '../records/store.ts';
import { BatchSession } from '../session.ts';
import { BatchRun } from './run.ts';
import { start } from './start.ts';

/**
 * Vitest moves `vi.mock` above the imports, so the objects that its factories use must be hoisted
 * too.
 */
const catalog = vi.hoisted(() => ({ read: () => {} }));
const dialog = vi.hoisted(() => ({ answer: () => ({}) }));
vi.mock('./model-dialog.tsx', () => ({ chooseBatchModel: async () => dialog.answer() }));
vi.mock('../../assets/store.ts', async original => ({
  ...(await original<object>()),
  loadAssets: async () => [],
  assetListState: () => 'read',
}));
vi.mock('../../video-service/catalog.ts', () => ({
  async videoServiceCatalog() {
    catalog.read();
    // An empty list is enough: the resume path never looks up a model, and the second test stops
    // at the `dirty` check before `checkedOptions`.
    return { models: [] };
  },
}));

const SETTINGS = { model: 'a', resolution: '720p', ratio: '16:9', duration: 5, concurrency: 2 };

test.each([false, true])('a batch is resumed unless another batch has replaced it (replaced: %s)', async isReplaced => {
  authState.set({ authenticated: true, user: { username: 'demo', role: 'user' } });
  await loadStoredTaskIndex();
  const fresh = () => freshBatch('demo', '', SETTINGS);
  const items = [{ id: 's1', fingerprint: '' }];
  const execution = { options: {}, fixedPrompt: '', items, errors: {} };
  const batch = { ...fresh(), shots: [{ id: 's1', title: '', text: '雨' }], execution };
  const session = new BatchSession();
  session.load(batch);
  session.replace(batch);
  // Runs after `start` has decided to resume but before `session.sync()`, which must notice the
  // replacement.
  catalog.read = () => isReplaced && new StoredBatch(fresh()).replace(fresh());
  await start(new BatchRun(session, () => {}));
  expect([session.notice.text, readControl('demo', batch.id).running]).toEqual(
    isReplaced ? ['批次已在另一页面更换，现已显示最新批次', undefined] : ['已继续本批任务；失败分镜将按备用模型设置重试。', true],
  );
});

test('a run does not start if another page has uploaded another text while the model was chosen', async () => {
  authState.set({ authenticated: true, user: { username: 'demo', role: 'user' } });
  projectEditor.set({ projectEditorInitialized: true });
  await loadStoredTaskIndex();
  const batch = { ...freshBatch('demo', '', SETTINGS), shots: [{ id: 's1', title: '', text: '雨' }] };
  const session = new BatchSession();
  session.load(batch);
  session.replace(batch);
  // The hook object is shared, and the previous test leaves its replacing callback in it.
  catalog.read = () => {};
  dialog.answer = () => {
    // Keeps the batch's id, so this is an edit of the same batch, not a replacement.
    new StoredBatch(batch).replace({ ...batch, source: '雪', dirty: true });
    return SETTINGS;
  };
  await start(new BatchRun(session, () => {}));
  expect(session.notice.text).toBe('提示词已在另一页面修改，请先重新识别分镜');
});
