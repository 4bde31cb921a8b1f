import type { VNode } from 'preact';
import { useState } from 'preact/hooks';
import { Icon } from './icon.tsx';

/** A text of any length, folded away. It enters the page only when it is opened. */
export function WholeText({ label, text }: { label: string; text: string }): VNode {
  const [open, setOpen] = useState(false);
  return (
    <details class="fold whole-text" onToggle={event => setOpen(event.currentTarget.open)}>
      <summary>
        <Icon name="chevron-right" />
        {label}
      </summary>
      {open && <p>{text}</p>}
    </details>
  );
}
