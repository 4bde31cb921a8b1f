import type { ComponentChildren, VNode } from 'preact';
import { Icon, type IconName } from './icon.tsx';

/** The state of a task: shape, colour and words say the same thing. */
export function Badge({
  kind,
  children,
}: {
  kind: 'ok' | 'waiting' | 'processing' | 'fail' | 'yours';
  children: ComponentChildren;
}): VNode {
  return <span class={`badge ${kind}`}>{children}</span>;
}

/** A message about a whole page or a part of it, with at most one action. */
export function Notice({
  kind = 'info',
  icon,
  children,
  action,
}: {
  kind?: 'info' | 'fail';
  icon?: IconName;
  children: ComponentChildren;
  action?: ComponentChildren;
}): VNode {
  return (
    <div class={`notice ${kind}`} role={kind === 'fail' ? 'alert' : 'status'}>
      <Icon name={icon ?? (kind === 'fail' ? 'triangle-alert' : 'info')} />
      <span>{children}</span>
      {action}
    </div>
  );
}

/**
 * Shown in place of missing content. The kind "empty" has a picture, one line that says what this place is for, and at most one
 * button. The kind "fail" says what happened, what became of the user's data and what to do next.
 */
export function Blank({
  kind = 'empty',
  title,
  children,
  action,
}: {
  kind?: 'empty' | 'fail';
  title: string;
  children?: ComponentChildren;
  action?: ComponentChildren;
}): VNode {
  return (
    <section class={`blank ${kind}`} role={kind === 'fail' ? 'alert' : undefined}>
      {kind === 'fail' ? <Icon name="triangle-alert" /> : <img src="/playful-davedu.svg" alt="" />}
      <h3>{title}</h3>
      {children && <p>{children}</p>}
      {action}
    </section>
  );
}

/** Placeholder rows for a list that loads for the first time. A refresh keeps the old rows instead. */
export function Skeletons({ count, label, children }: { count: number; label: string; children: ComponentChildren }): VNode {
  return (
    <div role="status" aria-label={label}>
      {Array.from({ length: count }, (_, index) => (
        <div key={index} aria-hidden="true">
          {children}
        </div>
      ))}
    </div>
  );
}
