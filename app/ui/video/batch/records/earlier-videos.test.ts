/*
 * Puts one task at a time before `earlierVideos` and asks whether it counts as a video already
 * made for the text 雨 in batch `hang-now`. Each row changes a card that would otherwise match, so
 * a `false` comes from that one change. The same task is looked up twice, first from the page's
 * list and then from the mocked record store, whose content is the shared `stored` array.
 */
import { expect, test, vi } from 'vitest';
import { authState } from '../../account/state.ts';
import type { VideoTaskRecord } from '../../tasks/record.ts';
import { taskList } from '../../tasks/state.ts';
import { freshBatch } from './batch.ts';
import { earlierVideos } from './earlier-videos.ts';

let stored: object[] = [];
// Vitest hoists this call above the imports. That works because `stored` is read only when
// `newest` runs, so each lookup also sees the array assigned last.
vi.mock('../../tasks/record-store.ts', () => ({
  DaveduTaskRecordStore: { newest: async () => JSON.stringify(stored), get: () => '[]' },
}));

/**
 * Another `file` changes the media but not `source`. The order with `/lamp?v=2` is therefore still
 * found by its text, and only the comparison of fingerprints can reject it.
 */
const order = (source: string, file = '/lamp?v=1') =>
  JSON.stringify({ source, bindings: [['lamp', '红灯笼', 'image']], media: [['lamp', 1, file]], issues: [file] });
/**
 * `sourceText` must equal the fingerprint's `source`, because earlier orders are grouped by the
 * one and looked up by the other.
 */
const references = (fingerprint: string, batchId = 'hang-before') => ({
  batchId,
  reviewFingerprint: fingerprint,
  sourceText: JSON.parse(fingerprint).source,
});
const card = (more: object) => ({ localId: 'a', parentTaskId: 'task-a', projectId: 'p', status: 'succeed', ...more });
const SAME = { automationReferences: references(order('雨')) };

test.each<[of: string, task: object, has: boolean]>([
  ['a finished video', SAME, true],
  ['a video under way', { ...SAME, status: 'processing' }, true],
  ['a task whose outcome is unknown', { ...SAME, status: 'reconciliation_required' }, true],
  ['a failed task', { ...SAME, status: 'failed' }, false],
  ['a queued task that will be sent', { ...SAME, status: 'queued', localId: 'runs' }, true],
  ['a queued task that will never be sent', { ...SAME, status: 'queued' }, false],
  ['a video that has expired', { ...SAME, parentTaskId: 'expired' }, false],
  ['a video that was thrown away', { ...SAME, parentTaskId: 'discarded' }, false],
  ['a video of another text', { automationReferences: references(order('雪')) }, false],
  ['a video with another picture', { automationReferences: references(order('雨', '/lamp?v=2')) }, false],
  ['a video of another project', { ...SAME, projectId: 'q' }, false],
  ['a video of the same batch', { automationReferences: references(order('雨'), 'hang-now') }, false],
  ['a video that no batch has made', { automationReferences: null }, false],
])('decides whether %s counts as an earlier video of the shot', async (_of, more, has) => {
  authState.set({ authenticated: true, user: { username: 'demo', role: 'user' } });
  const results = ['expired', 'discarded', 'saved'].map(state => ({ taskId: state, state }));
  // The owner must be the batch's owner. Otherwise the results are ignored, and the expired and
  // discarded videos would count.
  vi.stubGlobal('fetch', async () => Response.json({ ok: true, owner: 'demo', results }));
  const settings = { model: 'a', resolution: '720p', ratio: '16:9', duration: 5, concurrency: 2 };
  const batch = { ...freshBatch('demo', 'p', settings), id: 'hang-now' };
  // Each call builds a new lookup, since the returned function keeps the tasks read at that time.
  const look = async () => (await earlierVideos(batch, ({ localId }) => localId === 'runs'))(order('雨'));

  const task = card(more) as unknown as VideoTaskRecord;
  taskList.set({ tasks: [task] });
  expect(await look()).toBe(has);

  // A task that is stored but not in the page's list yet gives the same result. But while it is queued, it never counts.
  taskList.set({ tasks: [] });
  const { localId, parentTaskId, projectId, status, automationReferences } = task;
  stored = [
    {
      local_id: localId,
      parent_task_id: parentTaskId,
      project_id: projectId,
      status,
      automation_references: automationReferences,
    },
  ];
  // For the queued task `runs`, `has` is true, yet the stored copy must give false.
  expect(await look()).toBe(has && status !== 'queued');
  stored = [];
});
