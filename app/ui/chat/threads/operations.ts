// User actions on whole threads and tasks. A thread that is being worked on can't be moved, linked to a project or deleted.
import { Failure } from '../../../rules/failure.ts';
import { withLockIfFree } from '../../kit/locks.ts';
import { siteConfirm } from '../../kit/site-dialogs.tsx';
import { LocalProjectDocument, stored } from '../../kit/stored.ts';
import { type AssistantConversation, hasUnfinishedWork, imagesOf } from '../assistant/conversation.ts';
import type { ChatWorkbench } from '../page/workbench.ts';
import { type ChatThreadEntry, fileScope, hasSharedDocument } from './chat-index.ts';
import { forgetPaidRequest } from './paid-requests.ts';

const CHANGED = '对话已变化，请重新打开';

/**
 * Makes the callback that `withLockIfFree` takes next to the work itself; it ends the action with
 * this message.
 */
const refusing = (text: string) => (): never => {
  throw new Failure(text);
};

/**
 * Looks at two places: the instance running in this page, if there is one, and the stored
 * conversation, which can hold unfinished work without such an instance. Returns the value it
 * checked, so callers needn't read it again.
 */
function checkThreadIdle(chat: ChatWorkbench, entry: ChatThreadEntry, action: string): AssistantConversation {
  if (chat.assistantOf(entry.id)?.working) throw new Failure(`这段对话仍在处理，请完成后再${action}`);
  const value = chat.index.conversation(entry);
  if (hasUnfinishedWork(value)) throw new Failure(`这段对话有待恢复的任务，请先恢复并确认结果后再${action}`);
  return value;
}

/** Archives a thread, or restores an archived one. */
export async function archiveThread(chat: ChatWorkbench, id: string): Promise<void> {
  chat.guard();
  const entry = chat.index.thread(id);
  if (!entry) return;
  chat.index.update({ ...entry, archivedAt: entry.archivedAt ? null : Date.now() });
  // `entry` is the copy from before the update, so this branch handles a thread that was just
  // restored. Leaving the archive view keeps it visible in the list.
  if (entry.archivedAt) {
    chat.archiveView = false;
    await chat.open(id);
  } else if (id === chat.active) {
    await chat.openFirst(false);
  }
}

/** Moves a thread to another task. A thread without a task takes its files along; files of a task stay with that task. */
export async function moveThread(chat: ChatWorkbench, id: string, taskId: string): Promise<void> {
  const { index, fileStore } = chat;
  chat.guard();
  const entry = index.thread(id);
  if (!entry) throw new Failure('对话已变化');
  const assistant = chat.assistantOf(id);
  if (assistant?.working || assistant?.doc.value.pending) throw new Failure('请完成当前请求后再移动对话');
  const from = fileScope(entry);
  const to = fileScope({ ...entry, taskId });
  // Thread "a" without a task moves its files from `thread:a` to the scope of the new task. A
  // thread that already has a task moves none, since its siblings share them.
  const moved = entry.taskId ? [] : await fileStore.moveScope(from, to);
  try {
    // Read again because another window may have changed the entry during the file move; saving
    // the earlier copy would undo that change.
    const now = index.thread(id);
    if (!now) throw new Failure('对话已变化');
    index.update({ ...now, taskId });
  } catch (error) {
    // Names the moved files, because the target scope can also hold files of the task's other
    // threads, which must stay there.
    await fileStore.moveScope(to, from, moved);
    throw error;
  }
  if (id === chat.active) await chat.open(id);
}

export async function associateProject(chat: ChatWorkbench, id: string, projectId: string): Promise<void> {
  const { index } = chat;
  chat.guard();
  const before = index.thread(id);
  if (!before) throw new Failure(CHANGED);
  const key = index.keyOf(before);
  // Refuses early, before the lock is requested. The check inside `link` is the one that counts,
  // as the thread can change in between.
  checkThreadIdle(chat, before, '关联项目');
  const link = async () => {
    chat.guard();
    const entry = index.unchanged(before);
    if (!entry) throw new Failure(CHANGED);
    const value = checkThreadIdle(chat, entry, '关联项目');
    const linked = { ...entry, projectId, documentKind: 'chat' };
    // With the kind "chat", the key depends on the thread's id. A thread on a project's shared
    // document therefore gets its own copy, while one that had its own keeps the key and needs
    // none. The copy is saved before the index refers to it.
    if (index.keyOf(linked) !== key) new LocalProjectDocument<AssistantConversation>(index.keyOf(linked)).save(value);
    index.update(linked);
    chat.disposeInstance(id);
    // The thread disappears from this view, so tell the user where it is now.
    chat.screen.status(`对话已关联到“${chat.projectOf(linked)?.name ?? ''}”，可在该项目的“AI 对话”中继续`);
  };
  await withLockIfFree(key, link, refusing('这段对话仍在处理，请完成后再关联项目'));
}

export async function deleteThread(chat: ChatWorkbench, id: string): Promise<void> {
  const { index } = chat;
  chat.guard();
  const entry = index.thread(id);
  if (!entry) return;
  const key = index.keyOf(entry);
  checkThreadIdle(chat, entry, '删除');
  const description = hasSharedDocument(entry)
    ? '删除本机的这段聊天记录与记忆（包括工作流中共用的记录），无法撤销。项目剧本、资产和生成结果会保留。'
    : '删除本机的这段聊天记录与记忆，无法撤销。项目资料和已生成的云端图片会保留。';
  if (!(await siteConfirm({ title: '删除这段对话？', description, confirmText: '删除对话' }))) return;
  const remove = async () => {
    chat.guard();
    // Another window deleted it during the dialog. The result false keeps the current conversation
    // open.
    if (!index.thread(id)) return false;
    // The user confirmed a text that depends on the kind of document, and the lock is held for the
    // old key, so a changed link calls for a new confirmation.
    if (!index.unchanged(entry)) throw new Failure('对话关联已变化，请重新确认删除');
    // Collected before the record is removed, since the image list comes from the conversation.
    const images = imagesOf(checkThreadIdle(chat, entry, '删除'));
    // Comes before the removals: if it fails, the thread and its record are still there.
    await forgetPaidRequest(chat.owner, id);
    const wasOpen = id === chat.active;
    index.remove(id);
    stored(key).remove();
    chat.disposeInstance(id);
    // The thread is already gone at this point, so a failure to forget its images is ignored.
    await chat.imageStore.forget(images).catch(() => {});
    return wasOpen;
  };
  if (await withLockIfFree(key, remove, refusing('这段对话仍在处理，请稍后再删除'))) await chat.openFirst();
}

/** Renames the task with this id, or creates a task if no id is given. Returns the task's id. */
export function saveTask(chat: ChatWorkbench, typed: string, id?: string): string {
  chat.guard();
  const name = typed.trim();
  if (!name) throw new Failure('请填写任务名称');
  // A name of nothing but spaces has been refused above, so neither path stores an empty one.
  if (!id) return chat.index.addTask(name);
  chat.index.changeTask(id, { name });
  return id;
}
