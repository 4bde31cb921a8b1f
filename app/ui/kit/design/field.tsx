import { cloneElement, type ComponentChildren, type VNode } from 'preact';
import { useId } from 'preact/hooks';

interface FieldProps {
  label: ComponentChildren;
  /** What is wrong with the entry. What the user typed stays. */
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
