/*
 * Runs a real `WorkflowAssistant` on the browser's storage, with the network, the locks and the
 * question about dropping an edit replaced. Each test stores a conversation, drives sending,
 * editing or image orders, and then checks the document. `doc.value` is the state in memory, while
 * `doc.reload()` shows what has really been stored.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { MissingFiles } from '../context/turn-input.ts';
import { ChatFileStore } from '../files/store.ts';
import { ChatImageStore } from '../images/store.ts';
import { type AssistantOptions, WorkflowAssistant } from './assistant.ts';
import type { AssistantConversation } from './conversation.ts';

/**
 * `vi.mock` is moved above the imports, so the function that its factory uses has to be created
 * there too. The other exports of the dialog module stay real.
 */
const mayDiscard = vi.hoisted(() => vi.fn<() => Promise<boolean>>());
vi.mock('../../kit/design/dialog.tsx', async original => ({ ...(await original<object>()), mayDiscard }));

const INPUT = { action: 'creative', task: 'chat', text: '{}', instructions: '' } as const;
/**
 * Holds a step open for good, so that a test can act in the middle of it.
 */
const never = () => new Promise<never>(() => {});
/**
 * The reply to every request whose path lacks 'settings'. That includes reading the price of an
 * image, which is why the image tests set prices here.
 */
const answer = vi.fn<() => Promise<Response>>();

beforeEach(() => {
  localStorage.clear();
  answer.mockReset().mockImplementation(async () => Response.json({ content: '答' }));
  // Grants every lock at once, as if no other window had the conversation open.
  vi.stubGlobal('navigator', {
    locks: { request: (_name: string, _options: object, work: (lock: object) => unknown) => work({}) },
  });
  const settings = { endpoint: 'e', model: 'm', modelId: 'm', configured: true };
  vi.stubGlobal('fetch', async (path: string) => (path.includes('settings') ? Response.json({ settings }) : answer()));
});
afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
});

/**
 * The conversation must be in storage before the assistant is created, under the same key.
 * `options` is spread last, so a test can replace any of the defaults.
 */
function assistantWith(value: AssistantConversation, options: Partial<AssistantOptions> = {}): WorkflowAssistant {
  localStorage.setItem('k', JSON.stringify(value));
  const nothing = async () => {};
  return new WorkflowAssistant({
    ...{ owner: 'demo', key: 'k', linkedProjectId: '', projectName: '', images: new ChatImageStore('demo') },
    ...{ guard: nothing, onSave: nothing, draw: nothing, keepPaid: nothing, forgetPaid: nothing },
    files: { store: new ChatFileStore('demo'), scope: () => 's' },
    context: async () => ({}),
    modelProjectId: () => '',
    prepare: async () => 'p',
    buildInput: async () => ({ input: INPUT }),
    ...options,
  });
}

it('a stop before the request is made writes no turn and keeps the draft', async () => {
  // Sending waits for its input for ever here, so the stop comes before a pending request is
  // written.
  const assistant = assistantWith({ draft: '问' }, { buildInput: never });
  const sent = assistant.send();
  assistant.turns.stop();
  await sent;
  expect(assistant.doc.reload()).toEqual({ draft: '问' });
});

it('the end of the session leaves the request pending', async () => {
  answer.mockImplementation(never);
  const assistant = assistantWith({ draft: '问' });
  const sent = assistant.send();
  // Waits until the request is out, so that the session ends during the reply. Unlike a stop, this
  // leaves `pending` in storage, and the reply can be continued later.
  await vi.waitFor(() => expect(answer).toHaveBeenCalled());
  assistant.dispose();
  await sent;
  expect(assistant.doc.reload()).toEqual({ draft: '问', pending: expect.objectContaining({ question: '问' }) });
});

it('sending an earlier stopped turn again keeps that turn and the draft', async () => {
  const stopped = (id: string) => ({ id, question: id, answer: '', stopped: true, mode: 'chat', createdAt: 0 });
  const assistant = assistantWith({ draft: '下一句', history: [stopped('甲'), stopped('乙')] });
  await assistant.turns.editStopped('甲', { send: true });
  // Both stopped turns stay where they were, and the new answer is added as a third turn. The
  // empty objects match any turn, but the length of the list has to be three.
  expect(assistant.doc.value).toMatchObject({
    draft: '下一句',
    retry: null,
    history: [{}, {}, { question: '甲', answer: '答' }],
  });
});

it('a changed edit is dropped only if the user agrees', async () => {
  const stopped = (id: string) => ({ id, question: id, answer: '', stopped: true, mode: 'chat', createdAt: 0 });
  const { turns, doc } = assistantWith({ history: [stopped('甲'), stopped('乙')] });
  await turns.editStopped('甲');
  await turns.editStopped('乙');
  // The open edit still had the text of its turn, so it was replaced without a question.
  expect(mayDiscard).not.toHaveBeenCalled();
  // Now the text differs from the turn's own, and dropping it would lose work. While the user
  // refuses, neither sending another message nor cancelling may touch it.
  doc.save({ ...doc.value, retry: { turnId: '乙', question: '乙，重写' } });
  mayDiscard.mockResolvedValue(false);
  await turns.editStopped('甲', { send: true });
  await turns.cancelEdit();
  expect(doc.value.retry?.question).toBe('乙，重写');
  mayDiscard.mockResolvedValue(true);
  await turns.cancelEdit();
  expect(doc.value.retry).toBeNull();
});

it('an image description opens again as the user left it, and nothing is ordered at a higher price than shown', async () => {
  const assistant = assistantWith({ history: [{ id: 't', question: '画', answer: '江面', mode: 'chat', createdAt: 0 }] });
  const setPrice = (price: number, source = 'site') =>
    answer.mockImplementation(async () =>
      Response.json({ settings: { configured: true, sizes: { '1:1': '', '16:9': '' }, price, source } }),
    );
  const priced = (price: number) => {
    setPrice(price);
    return assistant.images.imageEditor('t');
  };
  await priced(0.1);
  assistant.keepImageDraft({ ...assistant.images.editor!, prompt: '江面，千灯', ratio: '16:9' });
  // Drawing everything again closes the image editor. Opening it once more must bring back the
  // changed description and ratio, but with the price read anew.
  assistant.render();
  await priced(0.2);
  expect(assistant.images.editor).toMatchObject({ prompt: '江面，千灯', ratio: '16:9', price: 0.2 });

  // The editor shows 0.2 while the price has become 0.3. The order is refused before a job is
  // written to the turn, and the editor takes over 0.3 for the next try.
  setPrice(0.3);
  await expect(assistant.images.generateImage('t')).rejects.toThrow('价格刚刚调整为 ¥0.3，尚未提交');
  expect([assistant.images.editor?.price, assistant.doc.value.history?.[0]?.image]).toEqual([0.3, undefined]);

  // Here the number stays 0.3 and just the source changes between showing and ordering. That is
  // refused as well.
  setPrice(0.3, 'custom');
  await assistant.images.imageEditor('t');
  setPrice(0.3);
  await expect(assistant.images.generateImage('t')).rejects.toThrow('价格刚刚调整为 ¥0.3，尚未提交');
});

it('while an image’s price is being read, for at most 15 seconds, the page shows that it takes no words', async () => {
  vi.useFakeTimers();
  const drawn: boolean[] = [];
  const history = [{ id: 't', question: '画', answer: '好', mode: 'chat', createdAt: 0 }] as const;
  // Notes at each drawing whether the assistant was busy.
  const assistant = assistantWith({ history: [...history] }, { draw: () => drawn.push(assistant.busy) });
  assistant.shown = true;
  assistant.images.editor = { turnId: 't', prompt: '江面', ratio: '1:1', ratios: [], resolution: '1k', model: '' };
  answer.mockImplementation(never);
  // The failure is expected. It is caught right here, so that it doesn't count as an unhandled
  // rejection while the clock is moved on.
  const ordered = assistant.images.generateImage('t').catch(() => {});
  // Nothing has been awaited since the order, so the busy state must be set and drawn in the same
  // step as the click.
  expect([drawn, assistant.images.editor?.prompt]).toEqual([[true], '江面']);
  await vi.advanceTimersByTimeAsync(15_000);
  await ordered;
  expect([assistant.busy, assistant.images.editor?.prompt]).toEqual([false, '江面']);
  vi.useRealTimers();
});

it('a message with a missing file is not sent, and the file is removed from it', async () => {
  // Stands for a draft with two files, of which one can no longer be found. The text and the other
  // file must remain, ready to be sent again.
  const buildInput = () => Promise.reject(new MissingFiles(['gone']));
  const assistant = assistantWith({ draft: '问', draftFiles: ['gone', 'kept'] }, { buildInput });
  await assistant.send();
  expect(assistant.message.text).toContain('请重新选择附件');
  expect(assistant.doc.value).toEqual({ draft: '问', draftFiles: ['kept'] });
});

it("text that can't be saved stays in its field, and the older draft is not sent in its place", async () => {
  const assistant = assistantWith({ draft: '旧' });
  // Replaced after the assistant was created, because `assistantWith` itself needs to write to
  // storage.
  vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
    throw new DOMException('full', 'QuotaExceededError');
  });
  assistant.type('draft', '新');
  await assistant.send();
  // The new text is still in the field though it isn't stored, and no request was made with the
  // old one.
  expect([assistant.typed('draft'), answer.mock.calls.length]).toEqual(['新', 0]);
  expect(assistant.message.text).toContain('本机草稿空间不足');
});

// No job remains if the reply shows that nothing was ordered, as with 402, or 503 with
// `video_submitted` false. A plain 503 leaves that open, so the job stays 'processing', as it does
// for an unknown status or a picture at another site. A clear refusal makes it 'failed'.
it.each([
  [{ status: 402, body: { error: '余额不足' } }, undefined],
  [{ status: 503, body: { error: '服务已关闭', video_submitted: false } }, undefined],
  [{ status: 503, body: { error: '服务繁忙' } }, 'processing'],
  [{ status: 400, body: { error: '描述无效' } }, 'failed'],
  [{ status: 200, body: { status: 'rejected' } }, 'failed'],
  [{ status: 200, body: { status: 'other' } }, 'processing'],
  [{ status: 200, body: { status: 'completed', images: [{ dataUrl: 'https://elsewhere.test/x' }] } }, 'processing'],
])('when an image order gets the reply %j, the status of its job is %s', async ({ status, body }, expected) => {
  // The reply given once is used first, for the price. Every later request gets the row's reply.
  answer.mockResolvedValue(Response.json(body, { status })).mockResolvedValueOnce(Response.json({ settings: {} }));
  const { images, doc } = assistantWith({ history: [{ id: 't', question: '画', answer: '好', mode: 'chat', createdAt: 0 }] });
  // Set directly, since opening the editor through `imageEditor` would already use up the one
  // reply with settings.
  images.editor = { turnId: 't', prompt: '江面', ratio: '1:1', ratios: [], resolution: '1k', model: '' };
  await expect(images.generateImage('t')).rejects.toThrow();
  expect(doc.value.history?.[0]?.image?.status).toBe(expected);
});

it('a long conversation saves typed text when the typing pauses, and when the conversation ends', async () => {
  const turn = { id: 't', question: '问', answer: '答', mode: 'chat', createdAt: 0 };
  const assistant = assistantWith({ history: Array.from({ length: 100 }, () => turn) });
  assistant.type('draft', '一');
  // With 100 turns the text isn't written at each input: right after typing, storage has no draft
  // yet.
  expect(assistant.doc.reload().draft).toBeUndefined();
  await vi.waitFor(() => expect(assistant.doc.reload().draft).toBe('一'), 20_000);
  assistant.type('draft', '一二');
  // Ending the conversation stores the waiting text at once, without the pause that the first text
  // needed.
  assistant.dispose();
  expect(assistant.doc.reload().draft).toBe('一二');
});
