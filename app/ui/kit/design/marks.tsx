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

/** Something that is true for the whole list below it, with its one action. */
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
 * What stands where nothing is. Empty: a picture, one line of what this place is for, at most one button. Failed: what
 * happened, what became of the user's things, what to do next; the creature never appears in a failure.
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

/** Rows in the shape of what is being read for the first time. A refresh leaves the old rows in place instead. */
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
