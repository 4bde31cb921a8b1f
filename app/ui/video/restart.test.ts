/*
 * Checks the two answers that restart.ts registers for the page: whether a restart is permitted,
 * and whether the page may reload without asking. The tests change the shared state objects and
 * the document, then call the hooks on `window`, so the guards run as they would in the page. A
 * refusal arrives as a rejected promise; the `restart` helper turns it into its message, so that a
 * test compares either `true` or the text the user would read.
 */
import { beforeEach, expect, test } from 'vitest';
import { authState } from './account/state.ts';
import { projectEditor } from './composer/drafts.ts';
import { composer } from './composer/state.ts';
import { answerPageUpdates, answerRestarts } from './restart.ts';
import type { ReferenceImageItem, VideoTaskRecord } from './tasks/record.ts';
import { taskList } from './tasks/state.ts';

/**
 * The guards in restart.ts read only the status of a task, so a partial record is enough.
 */
const task = (status: VideoTaskRecord['status']) => ({ status }) as VideoTaskRecord;

// The state objects are shared by the tests of this file, so each test starts from an idle,
// signed-out page. The editor holds only whitespace, which the guards trim and take for empty.
beforeEach(() => {
  taskList.set({ tasks: [], taskClearInFlight: false });
  composer.set({ images: [] });
  projectEditor.set({ projectEditorScope: null, projectEditorRestoring: false });
  Object.assign(authState, { authenticated: false, user: null });
  document.body.innerHTML = '<div id="editor"> \n</div>';
  document.body.dataset.studioView = 'generate';
  answerRestarts();
  answerPageUpdates();
});

const restart = (discardUnsaved = false) =>
  window.DaveduUpdateRestartPage?.({ discardUnsaved }).catch(error => (error as Error).message);

test.each([
  [
    'a task is being submitted',
    () => taskList.set({ tasks: [task('submitting')] }),
    '视频任务仍在准备或提交，请等待提交完成后再更新。',
  ],
  ['records are being cleared', () => taskList.set({ taskClearInFlight: true }), '视频任务记录正在清理或同步，请完成后再更新。'],
  ['a draft is being read', () => projectEditor.set({ projectEditorRestoring: true }), '项目草稿正在读取，请读取完成后再更新。'],
  [
    'a reference is being uploaded',
    () => composer.set({ images: [{ id: 'a', name: 'a', status: 'uploading' } as ReferenceImageItem] }),
    '参考素材仍在上传，请上传完成后再更新。',
  ],
])('refuses a restart while %s, even with `discardUnsaved`', async (_case, change, text) => {
  // Passing `true` shows that these checks come before the branch for `discardUnsaved`.
  change();
  expect(await restart(true)).toBe(text);
});

test('unsaved work prevents a restart; `discardUnsaved` gives up drafts, but not the task list', async () => {
  expect(await restart()).toBe(true);
  document.body.dataset.studioView = 'models';
  expect(await restart()).toBe('请先保存当前设置，并返回项目首页或生成视频页面后再更新。');
  document.body.dataset.studioView = 'generate';
  // No project scope is set, so there is no project to save this text to, and only giving it up
  // lets the restart go on.
  (document.getElementById('editor') as HTMLElement).textContent = '雨夜';
  expect([await restart(), await restart(true)]).toEqual(['视频草稿尚未保存到项目，请先保存内容再更新。', true]);

  // The account's task list was never read, so it must not be written.
  Object.assign(authState, { authenticated: true, user: { username: 'lin', role: 'user' } });
  // Up to here nobody was signed in, and saving the tasks ended at once without writing.
  expect(await restart(true)).toBe('任务记录未能保存，请稍后重试。');
});

test('the page may reload without asking only in its home view, with no input and no running work', () => {
  const idle = () => window.DaveduUiUpdatePage?.();
  // `beforeEach` has chosen the `generate` view, which permits a restart but not a quiet reload.
  expect(idle()).toBe(false);
  document.body.dataset.studioView = 'home';
  taskList.set({ tasks: [task('succeed'), task('submit_failed')] });
  expect(idle()).toBe(true);
  // This status isn't among the ended ones, so it counts as running work.
  taskList.set({ tasks: [task('reconciliation_required')] });
  expect(idle()).toBe(false);
});
