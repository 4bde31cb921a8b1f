import type { VNode } from 'preact';
import { useState } from 'preact/hooks';
import { Icon } from './icon.tsx';

/** A long text that the user can expand. While it is collapsed, the text isn't in the page. */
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
