import type { ComponentChildren, VNode } from 'preact';
import { Field } from './field.tsx';

interface SecretFieldProps {
  label: ComponentChildren;
  /** What the user has typed since the last save. A stored secret is never put here: an empty field keeps it. */
  value: string;
  /** Says whether a secret is stored, and what leaving the field empty does. */
  placeholder?: string;
  wrong?: string;
  id?: string;
  name?: string;
  maxLength?: number;
  required?: boolean;
  disabled?: boolean;
  readOnly?: boolean;
  onBlur?(event: FocusEvent): void;
  onInput(value: string): void;
}

/** A field for a key that is never shown again: masked, and excluded from the browser's form history and spelling check. */
export function SecretField({ label, wrong, onInput, ...native }: SecretFieldProps): VNode {
  return (
    <Field label={label} wrong={wrong}>
      <input
        {...native}
        class="input"
        type="password"
        autocomplete="new-password"
        spellcheck={false}
        onInput={event => onInput(event.currentTarget.value)}
      />
    </Field>
  );
}

/** True if a stored secret would go to another origin than the one it was entered for. The user must then type it again. */
export function changesOrigin(storedAddress: string, typedAddress: string): boolean {
  const originOf = (address: string) => (URL.canParse(address) ? new URL(address).origin : address.trim());
  return originOf(storedAddress) !== originOf(typedAddress);
}
