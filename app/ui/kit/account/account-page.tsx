// What the pages about an account have in common: one column, sections with a heading, figures, and a line for messages.
import './account-page.css';
import type { ComponentChildren, VNode } from 'preact';
import { messageOf } from '../../../rules/failure.ts';
import { notice } from '../../../rules/notice.ts';
import { withUserMessage } from '../request.ts';

export interface Message {
  text: string;
  /**
   * Also used as a class name of the line. Without it the message gets no colouring class of its
   * own.
   */
  kind?: 'ok' | 'fail';
}

export const NO_MESSAGE: Message = { text: '' };

/**
 * The error passes through `withUserMessage` before its text is taken, and `fallback` is handed on
 * to `messageOf`.
 */
export const failed = (error: unknown, fallback = ''): Message => ({
  text: messageOf(withUserMessage(error), fallback),
  kind: 'fail',
});

/**
 * The paragraph is drawn even when the text is empty. Screen readers announce a status region
 * reliably if it already exists when its text changes.
 */
export const MessageLine = ({ id, message }: { id?: string; message: Message }): VNode => (
  <p id={id} class={`message-line ${message.kind ?? ''}`} role="status">
    {notice.text(message.text)}
  </p>
);

interface SectionProps {
  id?: string;
  title: string;
  about?: string;
  tools?: ComponentChildren;
  children: ComponentChildren;
}

/**
 * The hint and the row of tools are drawn only if they are given, so a plain section leaves no
 * empty boxes.
 */
export const Section = ({ id, title, about, tools, children }: SectionProps): VNode => (
  <section id={id} class="account-section">
    <header>
      <div>
        <h2>{title}</h2>
        {about && <p class="hint">{about}</p>}
      </div>
      {tools && (
        <div class="row" data-unsaved="false">
          {tools}
        </div>
      )}
    </header>
    {children}
  </section>
);

/**
 * `id` goes to the number and not to the card, so looking it up yields the value's element. The
 * caller formats `value`.
 */
export const Figure = ({ id, label, value, note }: { id?: string; label: string; value: string; note: string }): VNode => (
  <div class="card account-figure">
    <span class="label">{label}</span>
    <b id={id} class="number">
      {value}
    </b>
    <span class="hint">{note}</span>
  </div>
);

/** Where credits came from. */
export const SOURCE_LABELS = {
  cash: '实际充值',
  signin: '签到赠送',
  invite: '邀请赠送',
  admin: '管理赠送',
  transfer: '团队转入',
  marketplace: '模板销售收入',
};
