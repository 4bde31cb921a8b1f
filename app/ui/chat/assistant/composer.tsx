// The box at the bottom of a conversation, with everything that is sent with the next message.
import type { VNode } from 'preact';
import { Button, pressedOnce } from '../../kit/design/button.tsx';
import { SkillPicker } from '../../kit/skills/picker.tsx';
import { AddFiles, Chips } from '../files/chips.tsx';
import { ModelPicker } from '../pickers/model-menu.tsx';
import { ChatReasoningPicker } from '../pickers/reasoning-picker.tsx';
import type { WorkflowAssistant } from './assistant.ts';
import { MAX_MESSAGE } from './conversation.ts';

export const KEYS_HINT = 'Enter 发送 · Shift + Enter 换行';
/** The `keyCode` of a key that an input method handles itself. `isComposing` can be false for such a key. */
const INPUT_METHOD_KEY = 229;

export const isComposing = (event: KeyboardEvent): boolean => event.isComposing || event.keyCode === INPUT_METHOD_KEY;

export function sendOnEnter(event: KeyboardEvent, send: () => unknown): void {
  if (event.key !== 'Enter' || isComposing(event) || (event.shiftKey && !event.ctrlKey && !event.metaKey)) return;
  event.preventDefault();
  send();
}

/**
 * "发送" and "停止" appear in the same place. So `pressedOnce` ignores the second click of a double click, which could stop a paid
 * reply or send a message.
 */
function SendButton({ assistant }: { assistant: WorkflowAssistant }): VNode {
  const { busy, turns, doc, images } = assistant;
  if (turns.replyRun) {
    return (
      <Button
        key="stop"
        id="chatStop"
        size="l"
        icon="square"
        title="停止回复"
        aria-label="停止回复"
        {...pressedOnce(() => turns.stop())}
      >
        停止
      </Button>
    );
  }
  const [text, name] = busy ? ['处理中', '正在处理'] : doc.value.pending ? ['继续回复'] : ['发送', '发送消息'];
  // While the image editor is open, or an earlier question is being edited, the button there is the primary one.
  const kind = images.editor || (doc.value.retry && !doc.value.pending) ? undefined : 'primary';
  return (
    <Button
      key="send"
      id="chatSend"
      size="l"
      kind={kind}
      icon="arrow-up"
      aria-label={name}
      disabled={busy}
      {...pressedOnce(() => assistant.send())}
    >
      {text}
    </Button>
  );
}

/** Not a `<form>`: Enter in the search field of the model menu would submit it. */
export function Composer({ assistant }: { assistant: WorkflowAssistant }): VNode {
  const { attachments, models } = assistant;
  const { pending } = assistant.doc.value;
  const locked = assistant.busy || Boolean(pending);
  return (
    <div class="assistant-composer">
      <div class="private-skill-row">
        <SkillPicker />
      </div>
      <Chips files={attachments} locked={locked} onPreview={id => assistant.attempt(() => assistant.filesDialog.preview(id))} />
      <textarea
        data-assistant-field="draft"
        rows={3}
        maxLength={MAX_MESSAGE}
        aria-label="发送给 AI 的消息"
        placeholder="发消息，聊聊你想问的事…"
        disabled={locked}
        value={pending && !pending.retryOf ? '' : assistant.typed('draft')}
        onInput={event => assistant.type('draft', event.currentTarget.value)}
        onKeyDown={event => sendOnEnter(event, () => assistant.send())}
      />
      <div class="row send">
        <div class="row pickers" role="toolbar" aria-label="附件与模型">
          <AddFiles files={attachments} locked={locked} />
          <ModelPicker models={models} locked={locked} />
          <ChatReasoningPicker host={assistant} models={models} locked={locked} />
        </div>
        <span class="hint end keys">{!locked && KEYS_HINT}</span>
        <SendButton assistant={assistant} />
      </div>
    </div>
  );
}
