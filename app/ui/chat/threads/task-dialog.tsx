/*
 * Shows a dialog with one text field and saves the entered name as a new or renamed task. The form
 * holds the draft name and the error text, while `editTask` supplies the saving and decides what
 * happens afterwards.
 */
import type { VNode } from 'preact';
import { useState } from 'preact/hooks';
import { Button } from '../../kit/design/button.tsx';
import { openDialog } from '../../kit/design/dialog.tsx';
import { Field } from '../../kit/design/field.tsx';
import { failureText } from '../assistant/host.ts';
import type { ChatWorkbench } from '../page/workbench.ts';
import type { ChatTaskEntry } from './chat-index.ts';
import { saveTask } from './operations.ts';

function TaskForm(props: { title: string; name: string; onSave(name: string): void; onCancel(): void }): VNode {
  const [name, setName] = useState(props.name);
  const [error, setError] = useState('');
  const submit = (event: Event) => {
    event.preventDefault();
    try {
      // `onSave` runs synchronously, so an error from saving is caught here and appears at the
      // field, with the typed name intact.
      props.onSave(name);
    } catch (error) {
      setError(failureText(error));
    }
  };
  return (
    <form noValidate onSubmit={submit}>
      <h2>{props.title}</h2>
      <p class="muted">同一任务内的对话共享资料、前文摘要和重要信息。</p>
      <Field label="任务名称" wrong={error}>
        <input
          class="input"
          required
          maxLength={80}
          placeholder="例如：品牌视频、旅行计划"
          value={name}
          onInput={event => setName(event.currentTarget.value)}
        />
      </Field>
      <div class="actions">
        <Button onClick={props.onCancel}>取消</Button>
        <Button kind="primary" type="submit">
          保存
        </Button>
      </div>
    </form>
  );
}

/** Asks for the name of a new task, or for another name of `task`. */
export function editTask(chat: ChatWorkbench, task?: ChatTaskEntry): void {
  const title = task ? '重命名任务' : '新建任务';
  const save = (name: string) => {
    // Saving comes before `finish`, because an error must leave the dialog open. A rename then
    // only redraws the panel, whereas a new task gets its first thread through `id`.
    const id = saveTask(chat, name, task?.id);
    dialog.finish();
    if (task) chat.screen.drawPanel();
    else void chat.attempt(() => chat.newThread('', id));
  };
  // The callbacks use `dialog` before its declaration, which works because they run only after it
  // is assigned.
  const body = <TaskForm title={title} name={task?.name ?? ''} onSave={save} onCancel={() => dialog.close()} />;
  const dialog = openDialog({ id: 'chatTaskDialog', label: title, class: 'task-dialog', unsaved: false, body });
}
