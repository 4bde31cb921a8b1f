import type { ComponentChildren, ComponentProps, VNode } from 'preact';
import { Icon, type IconName } from './icon.tsx';

type Native = Omit<ComponentProps<'button'>, 'icon' | 'size' | 'class' | 'aria-busy'>;

export interface ButtonProps extends Native {
  /** "primary": the one action the page or dialog is for. "danger": inside a confirmation only. "quiet": repeats in rows and cards. */
  kind?: 'primary' | 'danger' | 'quiet';
  size?: 's' | 'l';
  icon?: IconName;
  /** The button keeps its place and its focus, turns, and can't be pressed again, by keyboard either. */
  busy?: boolean;
  class?: string;
  children?: ComponentChildren;
}

const classes = (...names: (string | undefined | false)[]) => names.filter(Boolean).join(' ');

export function Button({ kind, size, icon, busy = false, class: more, children, onClick, ...native }: ButtonProps): VNode {
  return (
    <button
      type="button"
      {...native}
      class={classes('btn', kind, size, more)}
      aria-busy={busy || undefined}
      onClick={busy ? event => event.preventDefault() : onClick}
    >
      {icon && <Icon name={icon} />}
      {children}
    </button>
  );
}

/** For work that costs something: neither the second half of a double click nor a key that is held down does it again. */
export const pressedOnce = (work: (event: MouseEvent) => unknown) => ({
  onClick: (event: MouseEvent) => void (event.detail < 2 && work(event)),
  onKeyDown: (event: KeyboardEvent) => event.repeat && event.key === 'Enter' && event.preventDefault(),
});

/** For what everybody knows by its picture: close, folder, menu, zoom. Its name is read out and shown as a tooltip. */
export function IconButton({
  label,
  kind = 'quiet',
  class: more,
  ...rest
}: ButtonProps & { icon: IconName; label: string }): VNode {
  return <Button title={label} {...rest} kind={kind} class={classes('only-icon', more)} aria-label={label} />;
}
