// The screen of the open conversation. Files may be dropped or pasted anywhere on it.
import type { VNode } from 'preact';
import { useLayoutEffect, useRef, useState } from 'preact/hooks';
import type { WorkflowAssistant } from './assistant.ts';
import { Composer } from './composer.tsx';
import { Log } from './log.tsx';
import { Memory, type TaskMembership } from './memory.tsx';
import type { FocusTarget } from './turns.ts';

/**
 * Carries out a request for focus and puts the cursor after the text of a field. If the wanted
 * element isn't drawn, nothing happens.
 */
function moveFocus(panel: HTMLElement, target: FocusTarget): void {
  const fields = { composer: '[data-assistant-field="draft"]', edit: '.edit textarea' };
  // For a turn, this finds the edit button of a stopped message. The id is escaped because it
  // becomes part of a selector.
  const selector = typeof target === 'string' ? fields[target] : `[data-turn="${CSS.escape(target.turnId)}"] footer button`;
  const element = panel.querySelector<HTMLElement>(selector);
  // The log does its own scrolling for the fields. The button of a turn may be out of view, so
  // there the browser may scroll.
  element?.focus({ preventScroll: typeof target === 'string' });
  if (element instanceof HTMLTextAreaElement) element.setSelectionRange(element.value.length, element.value.length);
}

export function AssistantPanel({ assistant, membership }: { assistant: WorkflowAssistant; membership: TaskMembership }): VNode {
  const panel = useRef<HTMLElement>(null);
  const [dropping, setDropping] = useState(false);
  // Runs after each drawing, since the wanted element may have just appeared. The request is
  // cleared so that later drawings don't pull the focus away again.
  useLayoutEffect(() => {
    if (assistant.focus && panel.current) moveFocus(panel.current, assistant.focus);
    assistant.focus = null;
  });

  const take = (event: Event, data: DataTransfer | null) => {
    setDropping(false);
    // Without files the event keeps its default, so dragged text can still be dropped into a
    // field.
    if (!data?.files.length) return;
    event.preventDefault();
    void assistant.attachments.import([...data.files]);
  };
  const onPaste = (event: ClipboardEvent) => {
    // Spreadsheets and word processors add a picture of the copied text. The browser then pastes the text. Copied files have
    // none.
    if (!event.clipboardData?.getData('text/plain').trim()) take(event, event.clipboardData);
  };
  const onDragOver = (event: DragEvent) => {
    if (!event.dataTransfer?.types.includes('Files')) return;
    // Browsers refuse a drop unless the default of this event is prevented.
    event.preventDefault();
    setDropping(true);
  };
  const onDragLeave = ({ relatedTarget }: DragEvent) => {
    // This event also fires when the pointer moves between elements inside the panel. The hint
    // goes away when the pointer has really left.
    if (!(relatedTarget instanceof Node && panel.current?.contains(relatedTarget))) setDropping(false);
  };
  return (
    <section
      ref={panel}
      class="assistant"
      aria-label="AI 对话助手"
      aria-busy={assistant.working}
      onDragOver={onDragOver}
      onDragLeave={onDragLeave}
      onDrop={event => take(event, event.dataTransfer)}
      onPaste={onPaste}
    >
      <Memory assistant={assistant} membership={membership} />
      <Log assistant={assistant} />
      <Composer assistant={assistant} />
      {dropping && <p class="drop-target">松开以添加文件</p>}
    </section>
  );
}
