import type { VNode } from 'preact';
import { useState } from 'preact/hooks';
import { Icon } from './icon.tsx';

/** A collapsed text of any length. The text is in the page only while it is open. */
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
