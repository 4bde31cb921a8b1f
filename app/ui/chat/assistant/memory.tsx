// The buttons at the right end of the top bar: one for a conversation's files, and a menu with its memory, task and archive.
import type { VNode } from 'preact';
import { useEffect, useRef } from 'preact/hooks';
import { cut } from '../../../rules/text.ts';
import { Button } from '../../kit/design/button.tsx';
import { Field } from '../../kit/design/field.tsx';
import { Icon } from '../../kit/design/icon.tsx';
import { Select } from '../../kit/design/select.tsx';
import type { ChatTaskEntry } from '../threads/chat-index.ts';
import type { WorkflowAssistant } from './assistant.ts';
import { type AssistantArchiveEntry, type ContextInfo, MAX_MEMORY } from './conversation.ts';

/**
 * What the task field of the menu works with. The component keeps no copy of the choice: a pick
 * goes straight to `move`, and the field shows the new task once `taskId` arrives changed.
 */
export interface TaskMembership {
  tasks: ChatTaskEntry[];
  /** Empty for a conversation that belongs to no task. */
  taskId: string;
  /**
   * Gets the value of the picked option: the id of a task, or an empty string for 独立对话.
   */
  move(taskId: string): void;
}

/**
 * With 3 conversations, 2 files, 12000 of 48000 characters and `compacted` set, this gives "上次参考 3
 * 段对话 · 2 份文件 · 12,000 / 48,000 字符 · 已整理长上下文" in a locale that groups digits with commas.
 */
function meterText(info?: ContextInfo): string {
  // Without stored numbers there is nothing to measure, so the line explains the use of context in
  // general.
  if (!info) return '发送时参考任务内的对话摘要和相关原文，完整记录保留在本机。';
  const size = `${info.characters.toLocaleString()} / ${info.budget.toLocaleString()} 字符`;
  return `上次参考 ${info.conversations} 段对话 · ${info.files} 份文件 · ${size}${info.compacted ? ' · 已整理长上下文' : ''}`;
}

function archiveName({ history, pending, draft, createdAt }: AssistantArchiveEntry): string {
  // Uses `||` and not `??`, so that an empty question or draft also gives way to the next choice.
  // An entry with no history and no pending request is named after its draft.
  const name = history?.[0]?.question || pending?.question || draft || '空白对话';
  return `${cut(name, 100)} · ${new Date(createdAt).toLocaleDateString('zh-CN')}`;
}

/**
 * Returns a ref for the element around the menu. A click outside that element or the Escape key
 * then closes the menu, which `<details>` doesn't do by itself.
 */
function useClosedFromOutside() {
  const section = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const listening = new AbortController();
    const { signal } = listening;
    // The first `details` in the section is the menu itself. The list of earlier conversations is
    // nested in it and keeps its own open state. No `open` property is drawn, so a later drawing
    // doesn't undo this.
    const close = () => section.current?.querySelector('details')?.removeAttribute('open');
    // The path is fixed when the event is dispatched. A click on a button that a drawing has since
    // removed still counts as inside, where `contains` would take it for outside.
    const isInside = (event: Event) => section.current !== null && event.composedPath().includes(section.current);
    document.addEventListener('click', event => isInside(event) || close(), { signal });
    // While an input method is composing, Escape belongs to it and must not close the menu around
    // the memory field.
    document.addEventListener('keydown', event => event.key === 'Escape' && !event.isComposing && close(), { signal });
    return () => listening.abort();
  }, []);
  return section;
}

export function Memory({ assistant, membership }: { assistant: WorkflowAssistant; membership: TaskMembership }): VNode {
  const { act, busy, attachments } = assistant;
  const { pending, archive = [], lastContext } = assistant.doc.value;
  // A pending request also locks the task and the memory text, not just running work. Buttons such
  // as export and the archive check `busy` alone, so they stay usable while a request waits to be
  // continued.
  const locked = busy || Boolean(pending);
  const count = attachments.files.length;
  const tasks = membership.tasks.map(({ id, name }) => ({ value: id, label: name }));
  // Shared by the button in the bar and the one in the menu. Neither is disabled, so the files can
  // be looked at during work.
  const showFiles = () => assistant.attempt(() => assistant.filesDialog.show());
  return (
    <div ref={useClosedFromOutside()} class="memory">
      <Button size="s" class="number" onClick={showFiles}>{`资料 · ${count}`}</Button>
      <details>
        <summary class="btn quiet">
          <Icon name="notebook-text" />
          记忆与上下文
          <small class="hint">{membership.taskId ? '任务内共享 · 自动整理' : '自动整理长对话'}</small>
          <Icon name="chevron-down" class="small" />
        </summary>
        <div class="menu flyout">
          <Field label="所属任务">
            <Select
              id="chatTask"
              value={membership.taskId}
              options={[{ value: '', label: '独立对话' }, ...tasks]}
              disabled={locked}
              onChange={membership.move}
            />
          </Field>
          <div class="row">
            {assistant.linkedProjectId && (
              <Button disabled={busy || attachments.importing} onClick={() => act(() => attachments.importFromProject())}>
                提取项目素材
              </Button>
            )}
            <Button onClick={showFiles}>{`${attachments.inTask ? '任务资料' : '对话资料'} · ${count}`}</Button>
          </div>
          <p class="hint ruled">记住你的偏好与重要信息，后续对话继续参考。关联项目后，还可参考项目资料。</p>
          <Field label="长期记忆">
            <textarea
              class="input"
              data-assistant-field="memory"
              rows={3}
              maxLength={MAX_MEMORY}
              placeholder="例如：女主叫林晚，始终穿黑色风衣……"
              disabled={locked}
              value={assistant.typed('memory')}
              onInput={event => assistant.type('memory', event.currentTarget.value)}
            />
          </Field>
          <div>
            <Button size="s" disabled={busy} onClick={() => act(() => assistant.showContextRange())}>
              查看本次上下文范围
            </Button>
            <p class="hint range" hidden={!assistant.contextRange}>
              {assistant.contextRange}
            </p>
          </div>
          {archive.length > 0 && (
            <details class="fold archive">
              <summary>
                <Icon name="chevron-right" class="small" />
                {`历史对话（${archive.length}）`}
              </summary>
              {archive.map((entry, index) => (
                <Button key={index} kind="quiet" size="s" disabled={busy} onClick={() => act(() => assistant.restore(index))}>
                  <span class="one-line">{archiveName(entry)}</span>
                </Button>
              ))}
            </details>
          )}
          <div class="row ruled">
            <span class="hint">自动保存到本机 · 超长上下文会截取</span>
            <Button kind="quiet" size="s" class="end" disabled={busy} onClick={() => act(() => assistant.export())}>
              导出对话
            </Button>
          </div>
          <p class="hint number meter">{meterText(lastContext)}</p>
        </div>
      </details>
    </div>
  );
}
