import type { ComponentChildren, VNode } from 'preact';

interface CheckboxProps {
  /** "mixed": only some of the items that the box stands for are chosen. */
  checked: boolean | 'mixed';
  /** The accessible name of a box without text beside it. */
  label?: string;
  id?: string;
  name?: string;
  title?: string;
  class?: string;
  disabled?: boolean;
  onChange(checked: boolean, event: Event): void;
  /** The text beside the box. A click on it counts too. */
  children?: ComponentChildren;
}

export function Checkbox({ checked, label, class: more = '', onChange, children, ...native }: CheckboxProps): VNode {
  const box = (
    <input
      {...native}
      type="checkbox"
      class={children ? 'check' : `check ${more}`}
      aria-label={label}
      checked={checked === true}
      indeterminate={checked === 'mixed'}
      onChange={event => onChange(event.currentTarget.checked, event)}
    />
  );
  if (!children) return box;
  return (
    // biome-ignore lint/a11y/noLabelWithoutControl: the box is its control
    <label class={`check-label ${more}`} title={native.title}>
      {box}
      <span>{children}</span>
    </label>
  );
}
