/*
 * Runs the composer's draft handling against a simulated page and the database, switching between
 * projects, breaking reads or writes, and checking what the editor, the status line and the
 * database then hold. All tests share one page, one signed-in account and the module's own state,
 * so they run in order and clean up through the hook before each test. A test enters a project,
 * types, and leaves or waits; edits are saved after a delay, which is why many checks poll with
 * `vi.waitFor`.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { pageEvent } from '../../../rules/events.ts';
import type { DaveduProjects } from '../../kit/contracts/projects.ts';
import { authState } from '../account/state.ts';
import { videoModels } from '../models/state.ts';
import { answerPageUpdates, answerRestarts } from '../restart.ts';
import type { ReferenceImageItem } from '../tasks/record.ts';
import { loadStoredTaskIndex } from '../tasks/restore.ts';
import { readDraft, writeDraft } from './draft-store.ts';
import { projectEditor } from './drafts.ts';
import { bindEditor, clearUndoHistory } from './editor.ts';
import { appendPlainTextWithBreaks } from './helpers.ts';
import {
  captureProjectEditorDraft,
  followProjectChanges,
  joinDrafts,
  saveProjectEditorDraft,
  switchProjectEditor,
} from './project-draft.ts';
import { exportPrompt } from './prompt-text.ts';
import { composer, type ProjectEditorDraft } from './state.ts';

let project = '';
// The functions read `project` when they are called, so assigning that variable is enough to
// change the open project.
window.DaveduProjects = {
  enabled: true,
  id: () => project,
  requireCurrent: () => ({ id: project }),
} as unknown as DaveduProjects;
Object.assign(authState, { authenticated: true, user: { username: 'linxi', role: 'user' } });
document.body.innerHTML =
  '<div id="editor" contenteditable></div><textarea id="fixedPromptInput"></textarea><p id="statusLine"></p>';
bindEditor();

const image = (name: string, more: Partial<ReferenceImageItem> = {}): ReferenceImageItem => ({
  id: `${name}-${more.url ?? ''}`,
  name,
  status: 'ok',
  url: '/api/uploaded-image/a.png',
  ...more,
});
/**
 * The ratio differs from the fallback "16:9", so a test can tell a restored choice from a default
 * one. The owner must be the user name set in `authState`, or the draft would belong to another
 * account.
 */
const draft = (projectId: string, prompt: string, images: ReferenceImageItem[] = []): ProjectEditorDraft => ({
  key: JSON.stringify(['linxi', projectId]),
  owner: 'linxi',
  projectId,
  prompt,
  fixedPrompt: '',
  images,
  media: [],
  ratio: '9:16',
  model: '',
  resolution: '',
  duration: '',
  count: '2',
  options: {},
  updatedAt: 1,
});
/**
 * The variable must change first, because `switchProjectEditor` returns at once if the scope is
 * still the open one. The promise also fulfils when the draft can't be read; that failure only
 * reaches the status line.
 */
const enter = (id: string) => {
  project = id;
  return switchProjectEditor();
};
const write = (text: string) => appendPlainTextWithBreaks(text);
/**
 * Reads through the draft store and not the drafts kept in memory, so it shows what a write has
 * really left behind.
 */
const stored = async (id: string) => (await readDraft('linxi', id))?.prompt;
const status = () => document.querySelector('#statusLine')?.textContent;
/** The database fails until the returned function is called. */
function breakDatabase(): () => void {
  // Patching the prototype also affects connections that are already open, and it stops reads and
  // writes alike, since both need a transaction.
  const broken = vi.spyOn(IDBDatabase.prototype, 'transaction').mockImplementation(() => {
    throw new DOMException('broken', 'UnknownError');
  });
  return () => broken.mockRestore();
}

followProjectChanges();

beforeEach(async () => {
  // Leaving must come before clearing. With the map already empty, the old project would count as
  // unread, and its text would be joined to its own stored copy. Clearing afterwards makes the
  // next visit read the database.
  await enter('');
  projectEditor.projectEditorDrafts.clear();
});

test('a draft that cannot be read is not overwritten, and new input is added to it once it can be read', async () => {
  await writeDraft(draft('a', '旧稿 @猫', [image('猫', { url: '/old.png' })]));
  const mend = breakDatabase();
  await enter('a');
  expect([exportPrompt(), status()]).toEqual(['', '项目草稿读取失败']);
  composer.images.push(image('猫', { url: '/new.png' }));
  write('新稿 @猫');
  await vi.waitFor(() => expect(status()).toBe('项目草稿暂时无法保存，请保留当前窗口后重试'));
  mend();
  expect(await stored('a')).toBe('旧稿 @猫');

  // This edit schedules another save. As the stored draft was never read, the save reads it first
  // and joins both: the stored "猫" keeps its name, and the new picture and its reference become
  // "猫_2".
  write('。');
  await vi.waitFor(() => expect(exportPrompt()).toBe('旧稿 @猫\n新稿 @猫_2。'));
  expect(composer.images.map(({ name, url }) => [name, url])).toEqual([
    ['猫', '/old.png'],
    ['猫_2', '/new.png'],
  ]);
  // The stored ratio is applied because no select was changed in this project.
  expect(videoModels.selectedRatio).toBe('9:16');
  await vi.waitFor(async () => expect(await stored('a')).toBe('旧稿 @猫\n新稿 @猫_2。'));
});

test('a project that is left before its draft could be read keeps the old and the new text', async () => {
  await writeDraft(draft('b', '旧稿'));
  const mend = breakDatabase();
  await enter('b');
  write('新稿');
  // Leaving "b" keeps its text in memory as unmerged, because the read fails again. The next visit
  // to "b" shows that text and then puts the stored "旧稿" in front of it.
  await enter('c');
  write('别处');
  mend();
  await enter('b');
  expect(exportPrompt()).toBe('旧稿\n新稿');
  await enter('c');
  expect(exportPrompt()).toBe('别处');
});

test.each(['get', 'put'] as const)(
  'no restart loses a draft of another project when the database refuses a `%s`',
  async method => {
    const id = `restart ${method}`;
    // Taken before the spy is installed; calling the method by name inside the mock would call the
    // mock again.
    const call = IDBObjectStore.prototype[method] as (this: IDBObjectStore, value: unknown) => IDBRequest;
    const broken = vi.spyOn(IDBObjectStore.prototype, method).mockImplementation(function (this: IDBObjectStore, value: unknown) {
      // Only requests whose key or record contains this project's id fail, so "elsewhere" can
      // still be saved.
      if (JSON.stringify(value).includes(id)) throw new DOMException('full', 'QuotaExceededError');
      return call.call(this, value);
    });
    await enter(id);
    write('雨夜');
    await enter('elsewhere');
    write('别处');
    await vi.waitFor(async () => expect(await stored('elsewhere')).toContain('别处'));

    answerRestarts();
    answerPageUpdates();
    await loadStoredTaskIndex();
    document.body.dataset.studioView = 'home';
    const restart = (discardUnsaved = false) =>
      window.DaveduUpdateRestartPage?.({ discardUnsaved }).catch(error => (error as Error).message);
    // Without `discardUnsaved` the restart is refused with the message; with it, the restart goes
    // ahead despite the unsaved text.
    expect([await restart(), await restart(true)]).toEqual(['项目草稿暂时无法保存，请保留当前窗口后重试', true]);
    await enter('');
    expect([await restart(), window.DaveduUiUpdatePage?.()]).toEqual(['项目草稿暂时无法保存，请保留当前窗口后重试', false]);
    broken.mockRestore();
    expect([await restart(), window.DaveduUiUpdatePage?.()]).toEqual([true, true]);
    expect(await stored(id)).toBe('雨夜');
  },
);

test('closing the window writes the draft of another project again if its last write failed', async () => {
  await enter('closed');
  const mend = breakDatabase();
  write('雨夜');
  await enter('elsewhere');
  // The failed write has to be registered before the database works again, or the write on leaving
  // might succeed and `pagehide` would have nothing to repeat.
  await vi.waitFor(() => expect(projectEditor.unsavedProjects.size).toBe(1));
  mend();
  window.dispatchEvent(new Event('pagehide'));
  window.dispatchEvent(new Event('pageshow'));
  await vi.waitFor(async () => expect(await stored('closed')).toBe('雨夜'));
});

test('an unreadable draft does not count as unsaved if nothing was entered', async () => {
  const mend = breakDatabase();
  await enter('unreadable');
  // Saving tries to read the draft and fails, but neither the drafts in memory nor the unmerged
  // ones have an entry for this project, so nothing could be lost.
  await saveProjectEditorDraft();
  expect(projectEditor.unsavedProjects.size).toBe(0);
  mend();
});

test('after two quick changes of the project, only the second one fills the composer', async () => {
  await writeDraft(draft('d', '第一'));
  await writeDraft(draft('e', '第二'));
  // The second switch starts while "d" is still being read. When that read ends, "d" is no longer
  // in view and its revision is outdated, so it neither fills the composer nor ends the restoring
  // state of "e".
  await Promise.all([enter('d'), enter('e')]);
  expect([exportPrompt(), projectEditor.projectEditorRestoring]).toEqual(['第二', false]);
});

test('an interrupted upload is restored as failed, with its file', async () => {
  const file = new File(['x'], 'cat.png', { type: 'image/png' });
  await enter('f');
  composer.images.push(image('cat', { url: 'blob:gone', preview: 'blob:gone', originalFile: file, status: 'uploading' }));
  await enter('g');
  expect(composer.images).toEqual([]);
  await enter('f');
  const [back] = composer.images;
  // The old blob address is dropped from `url`, and the preview gets a new address made from the
  // file.
  expect([back?.status, back?.url, back?.originalFile]).toEqual(['failed', '', file]);
  expect(back?.preview).toMatch(/^blob:(?!gone)/);
});

test('signing out empties the composer, and signing in again restores the draft', async () => {
  // The listeners for account and project events ignore them until this is set.
  projectEditor.set({ projectEditorInitialized: true });
  await enter('h');
  write('雨夜');
  // Signing out cancels a pending save and doesn't save for the old owner, so the text must be
  // stored before.
  await vi.waitFor(async () => expect(await stored('h')).toBe('雨夜'));
  authState.set({ authenticated: false });
  window.dispatchEvent(pageEvent('rozudovu:account-updated'));
  expect([exportPrompt(), captureProjectEditorDraft()]).toEqual(['', null]);
  authState.set({ authenticated: true });
  window.dispatchEvent(pageEvent('rozudovu:account-updated'));
  await vi.waitFor(() => expect(exportPrompt()).toBe('雨夜'));
  clearUndoHistory();
});

test('pictures with the same name get different names when drafts are joined', () => {
  const joined = joinDrafts(
    draft('i', '@猫', [image('猫'), image('狗')]),
    draft('i', '看@图1，@猫 和 @鸟', [image('猫'), image('鸟')]),
  );
  expect(joined.prompt).toBe('@猫\n看@猫_2，@猫_2 和 @鸟');
  expect(joined.images.map(({ name }) => name)).toEqual(['猫', '狗', '猫_2', '鸟']);
});

/**
 * Each file gets one byte of text, so name, size and date are equal and only the content differs.
 */
const withFile = (name: string, text: string) => image(name, { originalFile: new File([text], 'same.png', { lastModified: 1 }) });

test('a cleared draft stays cleared when the delayed write of an older version is due', async () => {
  const images = [withFile('猫', 'a')];
  await writeDraft(draft('cleared', '旧', images));
  await Promise.all([writeDraft(draft('cleared', '旧稿', images)), writeDraft(draft('cleared', ''))]);
  // Leaves time for a write that is still waiting after both promises have settled; it must not
  // bring "旧稿" back.
  await new Promise(later => setTimeout(later, 1200));
  expect(await stored('cleared')).toBe('');
});

test('two files with the same name, size and date are each restored with their own bytes', async () => {
  const images = [withFile('甲', 'a'), withFile('乙', 'b')];
  for (const prompt of ['一', '一二']) await writeDraft(draft('twins', prompt, images));
  const read = (await readDraft('linxi', 'twins'))?.images ?? [];
  // The set compares `File` objects by identity, so one object shared by both pictures would give
  // 1.
  expect(new Set(read.map(({ originalFile }) => originalFile)).size).toBe(2);
});
