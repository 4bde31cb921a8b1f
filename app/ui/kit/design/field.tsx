import { type ComponentChildren, cloneElement, type VNode } from 'preact';
import { useId } from 'preact/hooks';
import { Icon } from './icon.tsx';

interface FieldProps {
  label: ComponentChildren;
  /** The error message for the entry. What the user typed stays. */
  wrong?: string;
  /** The control itself, of class `input`. */
  children: VNode<{ id?: string }>;
}

export function Field({ label, wrong, children }: FieldProps): VNode {
  const own = useId();
  const id = children.props.id ?? own;
  const errorAttributes = wrong ? { 'aria-invalid': 'true', 'aria-describedby': `${id}-wrong` } : {};
  return (
    <label class="field" htmlFor={id}>
      <span>{label}</span>
      {cloneElement(children, { id, ...errorAttributes })}
      {wrong && (
        <span class="wrong" id={`${id}-wrong`} role="alert">
          {wrong}
        </span>
      )}
    </label>
  );
}

interface SearchProps {
  id?: string;
  class?: string;
  /** Says what is searched, for screen readers. */
  label: string;
  /** Shown while nothing is typed. By default, this is the label. */
  placeholder?: string;
  value?: string;
  onChange(text: string): void;
}

/** The search field of a list that is filtered while the user types. */
export const Search = ({ id, class: more = '', label, placeholder = label, value, onChange }: SearchProps): VNode => (
  <label class={`search ${more}`.trim()}>
    <Icon name="search" />
    <input
      id={id}
      class="input"
      type="search"
      autocomplete="off"
      aria-label={label}
      placeholder={placeholder}
      value={value}
      onInput={event => onChange(event.currentTarget.value)}
    />
  </label>
);
