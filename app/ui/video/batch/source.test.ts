import { expect, test, vi } from 'vitest';
import { authState } from '../account/state.ts';
import { projectEditor } from '../composer/drafts.ts';
import { makeGenerationTask } from '../tasks/record.ts';
import { taskList } from '../tasks/state.ts';
import { freshBatch } from './records/batch.ts';
import { BatchSession } from './session.ts';
import { BatchSource } from './source.ts';

vi.mock('../assets/store.ts', async original => ({
  ...(await original<object>()),
  loadAssets: async () => [],
  assetListState: () => 'read',
}));

test.each([
  ['importing another document', (source: BatchSource) => source.importFiles([new File(['["新"]'], '新.json')])],
  ['splitting the text again', (source: BatchSource) => source.analyze()],
])('after %s, a regenerated video of an old shot is not assigned to a new shot', async (_, change) => {
  authState.set({ authenticated: true, user: { username: 'demo', role: 'user' } });
  projectEditor.set({ projectEditorInitialized: true });
  taskList.set({ tasks: [] });
  const settings = { model: 'a', resolution: '720p', ratio: '16:9', duration: 5, concurrency: 2 };
  const before = { ...freshBatch('demo', '', settings), source: '始\n新\n终', startMarker: '始', endMarker: '终' };
  const session = new BatchSession();
  session.load(before);
  session.replace({ ...before, shots: [{ id: 's1', title: '', text: '旧', history: ['refused'] }] });
  await change(new BatchSource(session));
  const automationReferences = { batchId: before.id, shotIndex: 1 } as never;
  const task = { prompt: '旧', fixedPrompt: '', requestPrompt: '旧', images: [], media: [], options: {}, taskNo: 1 };
  taskList.set({
    tasks: [{ ...makeGenerationTask({ ...task, sourceTaskId: 'refused' }), automationReferences, status: 'succeed' }],
  });
  session.sync();
  expect(session.batch?.shots.map(shot => [shot.id === 's1', shot.taskId])).toEqual([[false, undefined]]);
});
