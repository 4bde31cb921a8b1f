// Gathers the conversations and files of a thread's task and makes the request of one turn from them.
import { Failure } from '../../../rules/failure.ts';
import { STORYBOARD_PATH } from '../../kit/durable-request.ts';
import { RequestFailure, request } from '../../kit/request.ts';
import type { AssistantConversation, AssistantPendingRequest } from '../assistant/conversation.ts';
import type { ChatFileStore } from '../files/store.ts';
import { type ChatIndex, fileScope } from '../threads/chat-index.ts';
import { assistantInput, type BoundedContext } from './bounds.ts';
import { buildTaskContext } from './task-context.ts';

export interface TurnOrder {
  context: BoundedContext;
  question: string;
  /** The conversation, with the message that is being sent as its draft. */
  state: AssistantConversation;
  /**
   * Checked again after waiting, so that a cancelled turn ends there and no input is returned for
   * it.
   */
  signal: AbortSignal;
}

/**
 * The attachments listed here are just those of this message, although the input may also quote
 * other files of the same scope.
 */
export type BuiltInput = Pick<AssistantPendingRequest, 'input' | 'attachments' | 'contextInfo'>;

/**
 * A class of its own, so that a caller can tell it from other failures and knows which ids have no
 * file.
 */
export class MissingFiles extends Failure {
  constructor(readonly ids: string[]) {
    super('本次消息中有附件已移除或属于原任务，请重新选择附件');
  }
}

/**
 * The returned function remembers between turns that the server accepts attachments. `guard` is
 * run again after waiting, because the page's state may have changed meanwhile.
 */
export function createInputBuilder(index: ChatIndex, fileStore: ChatFileStore, guard: () => void) {
  // Only a positive answer is kept. After a failure, the next message with frames asks again.
  let attachmentCapability = false;

  async function ensureAttachmentCapability(signal: AbortSignal): Promise<void> {
    if (attachmentCapability) return;
    // A `RequestFailure` leaves `reply` undefined and so ends in the message below. Other errors
    // go on to the caller.
    const reply = await request(STORYBOARD_PATH, { owner: index.owner, timeoutMs: 15_000, signal }).catch(error => {
      if (!(error instanceof RequestFailure)) throw error;
    });
    // These checks come before the reply is judged, so a cancelled turn is not reported as a
    // missing interface.
    guard();
    signal.throwIfAborted();
    if (reply?.chatAttachments !== true)
      throw new Failure('云端附件读取接口尚未就绪，文件已保留，请同步接口后再发送图片或视频画面');
    attachmentCapability = true;
  }

  return async function buildInput(threadId: string, { context, question, state, signal }: TurnOrder): Promise<BuiltInput> {
    const thread = index.thread(threadId);
    if (!thread) throw new Failure('这段对话已被移除');
    const task = index.taskOf(thread);
    // Without a task, the thread itself is the only member, and `documents` holds just that
    // conversation.
    const members = task ? index.threads().filter(entry => entry.taskId === task.id) : [thread];
    const documents = members.map(entry => ({ entry, value: index.conversation(entry) }));
    const files = await fileStore.list(fileScope(thread));
    guard();
    signal.throwIfAborted();

    const selectedIds = state.draftFiles ?? [];
    // Runs before the selection is built, so that from there on each id has a file.
    const missing = selectedIds.filter(id => !files.some(file => file.id === id));
    if (missing.length) throw new MissingFiles(missing);
    // Starts from the ids to keep the order in which the draft lists them.
    const selected = selectedIds.flatMap(id => files.filter(file => file.id === id));
    // Applies to audio alone; a video passes without a transcript. Files that are not attached to
    // this message are not checked.
    if (selected.some(file => file.kind === 'audio' && !file.transcribed))
      throw new Failure('请先打开音频附件，点击“转录声音”，再发送给 AI');

    // Gets all files of the scope, not just the selected ones; `selectedIds` only moves those to
    // the front.
    const built = buildTaskContext({ base: context, task, thread, documents, files, question, selectedIds });
    const input = assistantInput(built.context, question, { reasoningEffort: state.reasoningEffort || 'auto', summarize: true });
    // A turn without frames is sent without asking for the capability, so text questions work even
    // where attachments are not supported.
    if (built.frames.length) {
      await ensureAttachmentCapability(signal);
      input.frames = built.frames;
    }
    return { input, attachments: selected.map(({ id, name, kind }) => ({ id, name, kind })), contextInfo: built.info };
  };
}
