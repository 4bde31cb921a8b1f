import type { ComponentChildren, VNode } from 'preact';
import { Icon } from '../../kit/design/icon.tsx';
import type { Activity } from '../studio/contract.ts';

const BADGES: Record<Activity['state'], string> = { idle: '', running: 'processing', stopped: '', finished: 'ok', error: 'fail' };

interface ActivityBoxProps {
  task: Activity;
  /** The id of the status text. */
  id?: string;
  /** Buttons after the text. */
  children?: ComponentChildren;
}

/** Shows what a task is doing. A new text doesn't replace the elements, so the progress animation doesn't start again. */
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
