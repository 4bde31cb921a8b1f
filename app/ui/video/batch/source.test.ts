/*
 * Plays through replacing a batch's shots, by importing a document or splitting the text again,
 * with a real session and real stored records. `openPage` gives each test a signed-in page with
 * one shot, and the test then acts as the user, or as a second page that writes the same stored
 * batch. The confirm dialog and the asset library are mocked, so a test sets the user's answers
 * and counts the questions. The checks read the session's batch and notice afterwards.
 */
import { expect, test, vi } from 'vitest';
import { siteConfirm } from '../../kit/site-dialogs.tsx';
import { authState } from '../account/state.ts';
import { projectEditor } from '../composer/drafts.ts';
import { makeGenerationTask } from '../tasks/record.ts';
import { taskList } from '../tasks/state.ts';
import { type BatchRecord, freshBatch } from './records/batch.ts';
import { StoredBatch } from './records/store.ts';
import { ShotReview } from './review/review.tsx';
import type { BatchRun } from './run/run.ts';
import { BatchSession } from './session.ts';
import { BatchSource } from './source.ts';

vi.mock('../../kit/site-dialogs.tsx', async original => ({ ...(await original<object>()), siteConfirm: vi.fn() }));
vi.mock('../assets/store.ts', async original => ({
  ...(await original<object>()),
  // With a state other than 'failed', `reloadAssets` goes on with an empty library instead of
  // throwing.
  loadAssets: async () => [],
  assetListState: () => 'read',
}));

/** A page whose panel shows a batch with one shot. */
function openPage(more: Partial<BatchRecord>) {
  authState.set({ authenticated: true, user: { username: 'demo', role: 'user' } });
  // Otherwise `reloadAssets` would poll for the editor and the replacements would never finish.
  projectEditor.set({ projectEditorInitialized: true });
  taskList.set({ tasks: [] });
  const settings = { model: 'a', resolution: '720p', ratio: '16:9', duration: 5, concurrency: 2 };
  // The text between the markers is 新 while the shot says 旧, so a test can tell a new split from
  // the kept shot.
  const before = { ...freshBatch('demo', '', settings), source: '始\n新\n终', startMarker: '始', endMarker: '终' };
  const session = new BatchSession();
  session.load(before);
  // `load` may find a batch that an earlier test stored for this account and project, so the
  // wanted shot is put in by a replacement.
  session.replace({ ...before, shots: [{ id: 's1', title: '', text: '旧' }], ...more });
  return { session, source: new BatchSource(session) };
}

test('the notice about a batch goes when another page has replaced the batch', () => {
  const { session } = openPage({});
  session.say('第 3 镜已准备好');
  const fresh = freshBatch('demo', '', session.batch!.settings);
  // Writes the record without this session, as another page would. The session notices only when
  // `newest` syncs.
  new StoredBatch(fresh).replace(fresh);
  session.newest();
  expect([session.batch?.id, session.notice.text]).toEqual([fresh.id, '批次已在另一页面更换，现已显示最新批次']);
});

const REPLACEMENTS: [string, (source: BatchSource) => Promise<void>][] = [
  ['importing another document', source => source.importFiles([new File(['["新"]'], '新.json')])],
  ['splitting the text again', source => source.analyze()],
];

test.each(REPLACEMENTS)('after %s, a regenerated video of an old shot is not assigned to a new shot', async (_, replace) => {
  const { session, source } = openPage({ shots: [{ id: 's1', title: '', text: '旧', history: ['refused'] }] });
  const { id: batchId } = session.batch!;
  await replace(source);
  // Points at the first shot of the batch as it was before the replacement.
  const automationReferences = { batchId, shotIndex: 1 } as never;
  const task = { prompt: '旧', fixedPrompt: '', requestPrompt: '旧', images: [], media: [], options: {}, taskNo: 1 };
  // The regenerated task appears only now, and its source is in the old shot's history.
  taskList.set({
    tasks: [{ ...makeGenerationTask({ ...task, sourceTaskId: 'refused' }), automationReferences, status: 'succeed' }],
  });
  session.sync();
  expect(session.batch?.shots.map(shot => [shot.id === 's1', shot.taskId])).toEqual([[false, undefined]]);
});

test.each(REPLACEMENTS)('%s asks only if the user has changed a shot, and keeps the shot if they decline', async (_, replace) => {
  const { session, source } = openPage({});
  const review = new ShotReview(session, {} as BatchRun);
  // The reset also clears the call count of earlier tests. The first question is declined, later
  // ones are accepted.
  const asked = vi.mocked(siteConfirm).mockReset().mockResolvedValueOnce(false).mockResolvedValue(true);
  const write = (text: string) => review.setText(session.batch!.shots[0]!, text);
  const replaceAndLook = async () => {
    await replace(source);
    return [session.batch?.shots[0]?.text.includes('新'), asked.mock.calls.length];
  };
  write('改过');
  expect(await replaceAndLook()).toEqual([false, 1]);
  expect(await replaceAndLook()).toEqual([true, 2]);
  const { text } = session.batch!.shots[0]!;
  write('改过');
  // With its text put back, the shot no longer counts as changed, so the count stays at 2.
  write(text);
  expect(await replaceAndLook()).toEqual([true, 2]);
});

test('a batch can run again when its markers are changed back, but not if another text was uploaded', async () => {
  const { session, source } = openPage({});
  const isDirtyWith = (startMarker: string) => {
    source.setMarkers({ startMarker });
    return session.batch?.dirty;
  };
  // The last marker equals 始 once trimmed, so the shots fit the rules again.
  expect(['始始', '', '始 '].map(isDirtyWith)).toEqual([true, true, false]);
  isDirtyWith('始始');
  await source.importFiles([new File(['雪'], '新.txt')]);
  // The upload cleared `rulesBefore`, so even the first marker can't make the old shots valid for
  // 雪.
  expect(['始', '始x', '始'].map(isDirtyWith)).toEqual([true, true, true]);
});

test('another text asks before it stops changed shots from running, and its split doesn’t ask again', async () => {
  const { session, source } = openPage({});
  new ShotReview(session, {} as BatchRun).setText(session.batch!.shots[0]!, '改过');
  const asked = vi.mocked(siteConfirm).mockReset().mockResolvedValueOnce(false).mockResolvedValue(true);
  const upload = async () => {
    await source.importFiles([new File(['始\n雪\n终'], '新.txt')]);
    return [session.batch?.dirty, asked.mock.calls.length];
  };
  expect([await upload(), await upload()]).toEqual([
    [false, 1],
    [true, 2],
  ]);
  // The accepted upload dropped the shots' `original`, so nothing counts as changed here.
  await source.analyze();
  expect([session.batch?.shots[0]?.text.includes('雪'), asked.mock.calls.length]).toEqual([true, 2]);
});

test('shots are refused if another page has uploaded another text while they were made', async () => {
  const { session, source } = openPage({});
  // Not awaited: the split pauses while the library loads, and the other page's upload lands in
  // that gap.
  const split = source.analyze();
  const other = new BatchSession();
  other.load(session.batch!);
  other.replace({ ...other.batch!, source: '始\n雪\n终', dirty: true });
  await split;
  expect([session.batch?.dirty, session.batch?.shots[0]?.text]).toEqual([true, '旧']);
});
