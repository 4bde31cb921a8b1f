/*
 * Draws the chat page's top bar: the button that folds the history, a subtitle about the open
 * thread, and controls for its project. It keeps no state; the values are read from the workbench
 * and the sidebar while drawing, so a change shows up only when the bar is drawn again. Without a
 * workbench it still draws, with the general subtitle and no projects to choose.
 */
import type { VNode } from 'preact';
import { IconButton } from '../../kit/design/button.tsx';
import { Select } from '../../kit/design/select.tsx';
import type { ChatThreadEntry } from '../threads/chat-index.ts';
import { associateProject } from '../threads/operations.ts';
import type { Sidebar } from './sidebar.ts';
import type { ChatWorkbench } from './workbench.ts';

function subtitleOf(chat: ChatWorkbench | null, entry?: ChatThreadEntry): string {
  if (!chat || !entry) return chat && !chat.index.projectScope ? '未归属项目的旧对话' : '随时提问，接着上文继续聊';
  // The task wins over the project: a thread that has both shows the task's name, because the
  // project is looked up only afterwards.
  const task = chat.index.taskOf(entry);
  if (task) return `${task.name} · 同任务对话共享上下文`;
  const project = chat.projectOf(entry);
  return project ? `${project.name} · 已关联项目资料` : '独立对话 · 可移入任务共享上下文';
}

export function Topbar({ chat, sidebar, legacy }: { chat: ChatWorkbench | null; sidebar: Sidebar; legacy: boolean }): VNode {
  const entry = chat?.index.thread(chat.active);
  // Also undefined when the thread's project isn't in the list; then the link is left out and the
  // select shows no project.
  const project = entry && chat?.projectOf(entry);
  const subtitle = subtitleOf(chat, entry);
  const projects = chat?.projects.map(({ id, name }) => ({ value: id, label: name })) ?? [];
  return (
    <>
      <IconButton
        id="historyToggle"
        icon="history"
        label={sidebar.visible ? '收起对话历史' : '展开对话历史'}
        aria-controls="chatHistory"
        aria-expanded={sidebar.visible}
        onClick={sidebar.toggle}
      />
      <h2>AI 对话</h2>
      <span class="muted one-line" title={subtitle}>
        {subtitle}
      </span>
      {legacy && (
        <div class="row end">
          <span class="label">关联项目</span>
          <Select
            label="关联项目"
            value={project?.id ?? ''}
            options={[{ value: '', label: '不关联项目' }, ...projects]}
            disabled={!chat?.assistantOf(chat.active)?.shown}
            onChange={id => chat?.attempt(() => associateProject(chat, chat.active, id))}
          />
        </div>
      )}
      {project && (
        <a class="btn quiet end" href={`/novel-script.html?project=${encodeURIComponent(project.id)}`}>
          网文转剧本 ↗
        </a>
      )}
    </>
  );
}
