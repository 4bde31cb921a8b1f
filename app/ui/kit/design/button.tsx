import type { ComponentChildren, ComponentProps, VNode } from 'preact';
import { Icon, type IconName } from './icon.tsx';

type Native = Omit<ComponentProps<'button'>, 'icon' | 'size' | 'class' | 'aria-busy'>;

export interface ButtonProps extends Native {
  /** "primary": the main action of the page or dialog. "danger": only in a confirmation. "quiet": for rows and cards. */
  kind?: 'primary' | 'danger' | 'quiet';
  size?: 's' | 'l';
  icon?: IconName;
  /** Shows a spinner. The button keeps its place and its focus, but can't be pressed. */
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

/** For buttons that cost something: a double click or a key that is held down runs `work` only once. */
export const pressedOnce = (work: (event: MouseEvent) => unknown) => ({
  onClick: (event: MouseEvent) => void (event.detail < 2 && work(event)),
  onKeyDown: (event: KeyboardEvent) => event.repeat && event.key === 'Enter' && event.preventDefault(),
});

/** For actions that everybody knows by their icon, such as close or zoom. `label` is the tooltip and the accessible name. */
export function IconButton({
  label,
  kind = 'quiet',
  class: more,
  ...rest
}: ButtonProps & { icon: IconName; label: string }): VNode {
  return <Button title={label} {...rest} kind={kind} class={classes('only-icon', more)} aria-label={label} />;
}
