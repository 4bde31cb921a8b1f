// The list of conversations: first the tasks, shown as folders, then the conversations without a task.
import type { VNode } from 'preact';
import { useState } from 'preact/hooks';
import { Button, IconButton } from '../../kit/design/button.tsx';
import { Icon } from '../../kit/design/icon.tsx';
import { Tabs } from '../../kit/design/tabs.tsx';
import type { ChatWorkbench } from '../page/workbench.ts';
import { type ChatTaskEntry, type ChatThreadEntry, NEW_THREAD } from './chat-index.ts';
import { archiveThread, deleteThread } from './operations.ts';
import { editTask } from './task-dialog.tsx';

/**
 * Search uses this too, so a thread without a title can be found by the default one.
 */
const titleOf = (entry: ChatThreadEntry) => entry.title || NEW_THREAD;

/**
 * `alone` is set for a thread shown outside the folders. Only then does the row add the kind of
 * conversation and the date of its last change.
 */
function ThreadRow({ chat, entry, alone }: { chat: ChatWorkbench; entry: ChatThreadEntry; alone?: boolean }): VNode {
  const { id } = entry;
  const title = titleOf(entry);
  // Must use the same test as `archiveThread`, which decides from `archivedAt` whether a click
  // archives or restores.
  const archiving = entry.archivedAt ? '恢复对话' : '归档对话';
  return (
    <li class="thread">
      <button
        type="button"
        title={title}
        aria-current={id === chat.active || undefined}
        onClick={() => chat.attempt(() => chat.open(id))}
      >
        <span class="one-line">{title}</span>
        {alone && (
          <span class="facts">
            <span>{chat.index.hasLinkedProject(entry) ? '项目对话' : '对话'}</span>
            <time>{new Date(entry.updatedAt).toLocaleDateString('zh-CN')}</time>
          </span>
        )}
      </button>
      <span class="acts">
        <IconButton
          icon={entry.archivedAt ? 'undo-2' : 'archive'}
          size="s"
          title={archiving}
          label={`${archiving} ${title}`}
          onClick={() => chat.attempt(() => archiveThread(chat, id))}
        />
        <IconButton
          icon="trash-2"
          size="s"
          class="removes"
          title="删除对话"
          label={`删除对话 ${title}`}
          onClick={() => chat.attempt(() => deleteThread(chat, id))}
        />
      </span>
    </li>
  );
}

function TaskGroup(props: { chat: ChatWorkbench; task: ChatTaskEntry; threads: ChatThreadEntry[]; searching: boolean }): VNode {
  const { chat, task, threads } = props;
  // A search opens folded tasks so that their matches are visible. The stored `collapsed` flag
  // isn't touched, so the folders fold again once the search is cleared.
  const isOpen = props.searching || !task.collapsed;
  // Saved in the index instead of component state, so the folding outlives this page.
  const fold = () => chat.attempt(() => chat.index.changeTask(task.id, { collapsed: !task.collapsed }));
  return (
    <section class="task">
      <header>
        <button type="button" title={task.name} aria-expanded={isOpen} onClick={fold}>
          <Icon name={isOpen ? 'folder-open' : 'folder'} />
          <b class="one-line">{task.name}</b>
          <span class="hint number">{threads.length}</span>
        </button>
        <IconButton
          icon="plus"
          size="s"
          title="在任务中新开对话"
          label={`在 ${task.name} 中新开对话`}
          onClick={() => chat.attempt(() => chat.newThread('', task.id))}
        />
        <IconButton
          icon="ellipsis"
          size="s"
          title="重命名任务"
          label={`重命名 ${task.name}`}
          onClick={() => editTask(chat, task)}
        />
      </header>
      {isOpen && !threads.length && <p class="hint">任务内的新对话共享前文和资料</p>}
      <ul>{isOpen && threads.map(entry => <ThreadRow key={entry.id} chat={chat} entry={entry} />)}</ul>
    </section>
  );
}

/**
 * Filters the threads once and then splits them into folders and the rest. `search` must already
 * be trimmed and in lower case, as `History` passes it, because only the texts compared with it
 * are lowered here.
 */
function Threads({ chat, search }: { chat: ChatWorkbench; search: string }): VNode {
  const { archiveView, index } = chat;
  const tasks = index.projectTasks();
  // Looks only among the tasks of this view. A thread whose task was removed or belongs to another
  // project gets undefined and is listed among the independent ones instead of vanishing.
  const taskOf = (entry: ChatThreadEntry) => tasks.find(({ id }) => id === entry.taskId);
  // The task's name counts as well: a search for "film" shows every thread of the task "Film A" in
  // the current tab, whatever their titles are.
  const matches = (entry: ChatThreadEntry) =>
    [titleOf(entry), taskOf(entry)?.name ?? ''].some(text => text.toLowerCase().includes(search));
  // A missing `archivedAt` and the null left by restoring both count as not archived.
  const shown = index.threads().filter(entry => Boolean(entry.archivedAt) === archiveView && matches(entry));
  // Folders keep the stored order of the tasks. An empty one is shown only in the recent view
  // without a search, so a task just created is visible there. With three tasks and a search that
  // matches threads in one, a single folder remains.
  const groups = tasks
    .map(task => ({ task, threads: shown.filter(entry => entry.taskId === task.id) }))
    .filter(({ threads }) => threads.length > 0 || (!search && !archiveView));
  const alone = shown.filter(entry => !taskOf(entry));
  // Reached in the recent view only if there are no tasks either, since empty folders count as
  // groups there.
  if (!groups.length && !alone.length) {
    const nothing = archiveView ? '归档的对话会保留在这里' : '从一个新对话开始';
    return <p class="hint nothing">{search ? '没有匹配的对话' : nothing}</p>;
  }
  return (
    <>
      {groups.map(group => (
        <TaskGroup key={group.task.id} chat={chat} searching={search !== ''} {...group} />
      ))}
      <section class="alone" hidden={!alone.length}>
        {tasks.length > 0 && <p class="label">独立对话</p>}
        <ul>
          {alone.map(entry => (
            <ThreadRow key={entry.id} chat={chat} entry={entry} alone />
          ))}
        </ul>
      </section>
    </>
  );
}

/** `chat` is null before the page has started and after the sign-in has ended. */
export function History({ chat, account }: { chat: ChatWorkbench | null; account: string }): VNode {
  // Holds the trimmed, lower-case form. The input isn't bound to it, so the user's own spelling
  // and spaces stay in the field.
  const [search, setSearch] = useState('');
  // Counts the archived threads of this view regardless of the search. Zero is shown as no number.
  const archived = chat?.index.threads().filter(entry => entry.archivedAt).length;
  const archivedLabel = (
    <>
      已归档 <span class="number">{archived || ''}</span>
    </>
  );
  // A new thread joins the task of the open one. If the open thread isn't in this view or has no
  // task, the new one starts without a task.
  const newThread = () => chat?.attempt(() => chat.newThread('', chat.index.thread(chat.active)?.taskId));
  return (
    <>
      <header class="head">
        <h2>对话与任务</h2>
        <span class="hint">接着上次继续</span>
      </header>
      <div class="row starts">
        <Button disabled={!chat} onClick={newThread}>
          ＋ 新对话
        </Button>
        <Button disabled={!chat} onClick={() => chat && editTask(chat)}>
          新任务
        </Button>
      </div>
      <label class="search">
        <Icon name="search" />
        <input
          class="input"
          type="search"
          aria-label="搜索对话"
          placeholder="搜索历史对话"
          onInput={event => setSearch(event.currentTarget.value.trim().toLowerCase())}
        />
      </label>
      <Tabs
        label="对话历史"
        value={chat?.archiveView ? 'archived' : 'recent'}
        choices={[
          { value: 'recent', label: '最近对话' },
          { value: 'archived', label: archivedLabel },
        ]}
        onChange={view => chat?.showArchive(view === 'archived')}
      />
      <nav class="threads" aria-label={chat?.archiveView ? '已归档对话' : '最近对话'}>
        {chat && <Threads chat={chat} search={search} />}
      </nav>
      <footer class="row">
        <Icon name="circle-user-round" />
        <span class="one-line">{account}</span>
      </footer>
    </>
  );
}
