/*
 * Tests the edit dialog from opening to sending, with real task records in `taskList` and requests
 * that never get an answer. A pure function that shortens subject lines is tested first by a
 * table. The others open a task, change the editor's DOM directly as typing would, and then send
 * or leave. `bindEditPromptUi` is called only in the last test, which needs its handlers for
 * closing.
 */
import { render } from 'preact';
import { beforeEach, expect, test, vi } from 'vitest';
import { element } from '../elements.ts';
import { finishModal, isModalOpen } from '../modals.tsx';
import type { VideoTaskRecord } from '../tasks/record.ts';
import { taskList } from '../tasks/state.ts';
import {
  bindEditPromptUi,
  canonicalizeEditSubjectReferences,
  EditPromptDialog,
  hasUnsentEdit,
  openEditPromptModal,
  sendEditedPromptAsReroll,
} from './regenerate.tsx';
import { editedTask } from './state.ts';

// The first row leaves `小红` alone, as it has no reference. The second and third stay as they are
// because a subject line needs a colon after `主体`. The fourth has a name that begins with another,
// and spaces around `=`. The last shows that the dot in `A.B` doesn't match `AxB`.
test.each([
  ['主体：小明=@小明，小红', ['小明'], '主体：@小明，小红'],
  ['主体 小明=@小明', ['小明'], '主体 小明=@小明'],
  ['小明=@小明', ['小明'], '小明=@小明'],
  ['主体：小明同学=@小明同学、小明 = @小明', ['小明', '小明同学'], '主体：@小明同学、@小明'],
  ['主体：A.B=@A.B|AxB=@AxB', ['A.B'], '主体：@A.B|AxB=@AxB'],
])('shortens only known subjects in a subject line: %j', (prompt, names, shorter) => {
  expect(
    canonicalizeEditSubjectReferences(
      prompt,
      names.map(name => ({ name })),
    ),
  ).toBe(shorter);
});

const picture = (id: string, name: string, more = {}) => ({ id, name, url: `https://cloud.test/${id}.jpg`, ...more });

beforeEach(() => {
  vi.stubGlobal('matchMedia', () => ({ matches: true }));
  vi.stubGlobal('fetch', () => new Promise(() => {}));
  document.body.innerHTML = '<p id="statusLine"></p><main></main>';
  render(EditPromptDialog(), document.querySelector('main') as HTMLElement);
});

/**
 * `more` comes last, so it overrides the defaults. Media items may lack a `status`, as in finished
 * records; the dialog then treats them as `ok`.
 */
const finished = (more: object): VideoTaskRecord =>
  ({
    ...{ localId: 'a', parentTaskId: 't1', taskNo: 1, time: 1, status: 'succeed', options: {}, images: [], media: [] },
    ...more,
  }) as unknown as VideoTaskRecord;

test('the new request contains every picture and clip of the task, and the task itself doesn’t change', async () => {
  // Two pictures share a name, one is a first frame and one is mentioned in the prompt. The last
  // two get no row, but all four have to be sent.
  const images = [
    picture('one', '小明'),
    picture('two', '小明'),
    picture('first', '开场', { frameRole: 'first_frame' }),
    picture('said', '灯笼'),
  ];
  const media = [
    { id: 'clip', type: 'video', name: '推镜' },
    { id: 'voice', type: 'audio', name: '旁白' },
  ];
  const task = finished({ prompt: '@灯笼 亮起', images, media });
  const before = structuredClone(task);
  taskList.set({ tasks: [task] });
  openEditPromptModal(task);
  element('editEditor')?.append('，镜头推近');
  await sendEditedPromptAsReroll();
  const [sent] = taskList.tasks;
  const rows = ['图片参考：小明=@图1，小明=@图2', '视频参考：推镜=@视频1', '音色参考：旁白=@旁白'];
  expect(sent?.prompt).toBe([...rows, '@图4 亮起，镜头推近'].join('\n'));
  expect(sent?.images.map(({ id }) => id)).toEqual(['one', 'two', 'first', 'said']);
  expect(task).toEqual(before);
  expect(element('editPromptModal')?.classList.contains('hidden')).toBe(true);
});

test('nothing is sent while a picture is uploading or the task isn’t finished', async () => {
  const task = finished({ prompt: '雨夜', images: [picture('one', '小明', { status: 'uploading' })] });
  taskList.set({ tasks: [task] });
  openEditPromptModal(task);
  await sendEditedPromptAsReroll();
  const said = () => document.querySelector('#statusLine')?.textContent;
  expect(said()).toBe('素材上传中，请等待上传完成后再发送');
  // The dialog holds copies, so the upload is finished there. The task's status is read from the
  // original record at the time of sending.
  for (const image of editedTask.editImages) image.status = 'ok';
  task.status = 'processing';
  await sendEditedPromptAsReroll();
  expect(said()).toBe('请等待当前任务结束后再重新生成');
  expect([taskList.tasks.length, element('editPromptModal')?.classList.contains('hidden')]).toEqual([1, false]);
});

test('a changed prompt is still there after another page was opened; only leaving a changed prompt asks', async () => {
  const siteConfirm = vi.fn(async () => false);
  vi.stubGlobal('siteConfirm', siteConfirm);
  // Has to follow the drawing of the dialog, because it returns early when the elements don't
  // exist.
  bindEditPromptUi();
  const id = 'editPromptModal';
  const [task, other] = [finished({ prompt: '雨夜' }), finished({ localId: 'b', prompt: '晴天' })];
  taskList.set({ tasks: [task, other] });
  const text = () => element('editEditor')?.textContent;
  const leave = () => element('closeEditPromptBtn')?.click();
  openEditPromptModal(task);
  element('editEditor')?.append('，灯灭');
  // Closes the dialog as a change of page would, without a question, so the edit is kept.
  finishModal(id);
  openEditPromptModal(other);
  expect(text()).toBe('晴天');
  leave();
  // The second task is unchanged and closes without a question, yet the kept edit of the first
  // still counts as unsent.
  expect([isModalOpen(id), siteConfirm.mock.calls.length, hasUnsentEdit()]).toEqual([false, 0, true]);

  openEditPromptModal(task);
  expect(text()).toBe('雨夜，灯灭');
  leave();
  // The question is answered asynchronously, so the test waits for it. The answer `false` keeps
  // the dialog open.
  await vi.waitFor(() => expect(siteConfirm).toHaveBeenCalledOnce());
  expect(isModalOpen(id)).toBe(true);
  siteConfirm.mockResolvedValue(true);
  leave();
  await vi.waitFor(() => expect(isModalOpen(id)).toBe(false));
  // Leaving after a confirmed question discards the edit, so the task opens with its own prompt
  // again.
  openEditPromptModal(task);
  expect([text(), hasUnsentEdit()]).toEqual(['雨夜', false]);
});
