import type { VNode } from 'preact';
import { copyText } from '../../kit/copy.ts';
import { toast } from '../../kit/design/toast.tsx';

const NOTICE_MS = 1800;
let closeNotice = () => {};

export async function copyAdminText(text: string, successMessage: string, failureMessage: string): Promise<void> {
  const copied = await copyText(text).then(
    () => true,
    () => false,
  );
  closeNotice();
  closeNotice = toast(copied ? successMessage : failureMessage, { kind: copied ? 'ok' : 'fail', ms: NOTICE_MS });
}

interface CopyableProps {
  text: string;
  /** The text on the screen, if it differs from the copied text. */
  shown?: string;
  label: string;
  title: string;
  class?: string;
  messages: [success: string, failure: string];
}

/** A text that is copied when it is clicked. Holding down Enter copies it only once. */
export function Copyable({ text, shown = text, label, title, class: more = '', messages }: CopyableProps): VNode {
  return (
    <button
      type="button"
      class={`copy ${more}`}
      aria-label={`${label}：${shown}`}
      title={title}
      onClick={() => text && copyAdminText(text, ...messages)}
      onKeyDown={event => event.repeat && event.key === 'Enter' && event.preventDefault()}
    >
      {shown}
    </button>
  );
}
