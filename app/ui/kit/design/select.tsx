/*
 * Draws a native select from a list of options and reports the choice in the list's own value
 * type. The caller holds the state: a change only calls `onChange`, and the new choice comes back
 * as `value`.
 */
import type { ComponentProps, VNode } from 'preact';

export interface SelectOption<Value extends string> {
  value: Value;
  label: string;
  disabled?: boolean;
}

/**
 * `multiple` is left out because `onChange` reports a single value.
 */
type Native = Omit<ComponentProps<'select'>, 'value' | 'onChange' | 'class' | 'children' | 'role' | 'size' | 'multiple'>;

interface SelectProps<Value extends string> extends Native {
  value: Value;
  options: readonly SelectOption<Value>[];
  /** Says what is chosen here, for screen readers. Not needed inside a `Field`. */
  label?: string;
  class?: string;
  onChange(value: Value): void;
}

export function Select<Value extends string>({ options, label, class: more, onChange, ...native }: SelectProps<Value>): VNode {
  return (
    <select
      aria-label={label}
      {...native}
      class={more ? `input ${more}` : 'input'}
      onChange={event => onChange(event.currentTarget.value as Value)}
    >
      {options.map(option => (
        <option key={option.value} value={option.value} disabled={option.disabled}>
          {option.label}
        </option>
      ))}
    </select>
  );
}
