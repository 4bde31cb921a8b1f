import type { ComponentChildren, VNode } from 'preact';
import { Icon } from '../../kit/design/icon.tsx';
import type { Activity } from '../studio/contract.ts';

const BADGES: Record<Activity['state'], string> = { idle: '', running: 'processing', stopped: '', finished: 'ok', error: 'fail' };

interface ActivityBoxProps {
  task: Activity;
  /** Of the status line. */
  id?: string;
  /** Its buttons. */
  children?: ComponentChildren;
}

/** The line in which every task reports. Its elements stay while texts change, so that the running light never starts anew. */
export function ActivityBox({ task, id, children }: ActivityBoxProps): VNode {
  const { state, label, badge, text, error } = task;
  const failed = error || state === 'error';
  return (
    <div
      class={failed ? 'notice fail activity' : 'notice activity'}
      data-state={state}
      hidden={state === 'idle' && !text && !children}
    >
      {failed ? <Icon name="triangle-alert" /> : <img src="/playful-davedu.svg" alt="" />}
      {label && state !== 'idle' && <b>{label}</b>}
      {badge && state !== 'idle' && <span class={`badge ${BADGES[state]}`}>{badge}</span>}
      <p id={id} role="status" data-error={error || undefined}>
        {text}
      </p>
      {children}
      {state === 'running' && <progress class="progress" aria-hidden="true" />}
    </div>
  );
}
