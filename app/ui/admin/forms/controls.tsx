// Labelled controls that are tied to the members of a form's state.
import './forms.css';
import type { ComponentChildren, VNode } from 'preact';
import { messageOf } from '../../../rules/failure.ts';
import { Checkbox } from '../../kit/design/checkbox.tsx';
import { Field } from '../../kit/design/field.tsx';
import { SecretField } from '../../kit/design/secret-field.tsx';
import { Select } from '../../kit/design/select.tsx';
import type { Message } from '../frame/parts.tsx';

/**
 * The names of those members whose type fits `Value`. For a form { q: string; on: boolean },
 * asking for string gives 'q' only, so tying a text field to `on` is a type error.
 */
type NamesOf<Form, Value> = { [Name in keyof Form & string]: Form[Name] extends Value ? Name : never }[keyof Form & string];

interface ControlOptions {
  id?: string;
  /** By default the member's name. */
  name?: string;
  placeholder?: string;
  maxLength?: number;
  required?: boolean;
  disabled?: boolean;
  readOnly?: boolean;
  onBlur?(event: FocusEvent): void;
}

/**
 * There is no 'text' among the types: leaving `type` out gives a plain text input, the browser's
 * default.
 */
interface InputOptions extends ControlOptions {
  type?: 'url' | 'number' | 'date';
  min?: number | string;
  max?: number;
  step?: number | 'any';
  pattern?: string;
  list?: string;
  autofocus?: boolean;
  onChange?(): void;
}

/** Values with their labels, in the order in which they are offered. */
export type Choices = readonly (readonly [value: string, label: string, disabled?: boolean])[];

export const optionsOf = (choices: Choices) => choices.map(([value, label, disabled]) => ({ value, label, disabled }));
/**
 * For values that serve as their own labels: ['a'] becomes [['a', 'a']].
 */
export const plainChoices = (values: readonly string[]): Choices => values.map(value => [value, value]);

export const done = (text: string): Message => ({ text, kind: 'ok' });
/**
 * `fallback` is handed to `messageOf` together with the error.
 */
export const failed = (error: unknown, fallback?: string): Message => ({ text: messageOf(error, fallback), kind: 'fail' });

/** `changed` runs after the member has its new value and before the page is redrawn. */
export function controlsOf<Form extends object>(page: { redraw(): void }, form: Form, changed?: (name: keyof Form) => void) {
  // Each control writes through here. The order matters: `changed` can read the new value and
  // adjust other members, and the redraw then shows all of it at once.
  const set = (name: keyof Form, value: string | boolean) => {
    Object.assign(form, { [name]: value });
    changed?.(name);
    page.redraw();
  };
  // What the input and the textarea have in common. The value comes from the form on each draw, so
  // a change made in code shows up as well.
  const tied = (name: NamesOf<Form, string>) => ({
    name,
    value: String(form[name]),
    spellcheck: false,
    onInput: (event: { currentTarget: { value: string } }) => set(name, event.currentTarget.value),
  });
  return {
    // The options are spread last, so a `name` given there replaces the member's name on the
    // element, while `set` still writes to the member. A number or date field also stores its text
    // as a string, so the form has to convert it.
    text: (name: NamesOf<Form, string>, label: ComponentChildren, { type, ...options }: InputOptions = {}): VNode => (
      <Field key={name} label={label}>
        <input class="input" type={type as 'text' | undefined} autocomplete="off" {...tied(name)} {...options} />
      </Field>
    ),
    area: (name: NamesOf<Form, string>, label: ComponentChildren, options: ControlOptions & { rows?: number } = {}): VNode => (
      <Field key={name} label={label}>
        <textarea class="input" rows={4} {...tied(name)} {...options} />
      </Field>
    ),
    // `SecretField` hands over the value itself and not an event, so `tied` doesn't fit here.
    secret: (name: NamesOf<Form, string>, label: ComponentChildren, options: ControlOptions = {}): VNode => (
      <SecretField
        key={name}
        label={label}
        name={name}
        value={String(form[name])}
        onInput={value => set(name, value)}
        {...options}
      />
    ),
    select: (name: NamesOf<Form, string>, label: ComponentChildren, choices: Choices, options: ControlOptions = {}): VNode => (
      <Field key={name} label={label}>
        <Select
          name={name}
          value={String(form[name])}
          options={optionsOf(choices)}
          onChange={value => set(name, value)}
          {...options}
        />
      </Field>
    ),
    // Takes boolean members only. The `label` parameter is the visible content, while
    // `options.label` goes to the checkbox as a property.
    check: (name: NamesOf<Form, boolean>, label: ComponentChildren, options: ControlOptions & { label?: string } = {}): VNode => (
      <Checkbox key={name} name={name} checked={Boolean(form[name])} onChange={checked => set(name, checked)} {...options}>
        {label}
      </Checkbox>
    ),
  };
}

interface GroupProps {
  id?: string;
  legend?: ComponentChildren;
  disabled?: boolean;
  children: ComponentChildren;
}

/**
 * Disabling the group disables the controls inside it, as a native fieldset does. The class comes
 * after the spread, so it can't be overridden, and an empty legend is left out altogether.
 */
export function Group({ legend, children, ...native }: GroupProps): VNode {
  return (
    <fieldset {...native} class="admin-group">
      {legend && <legend>{legend}</legend>}
      {children}
    </fieldset>
  );
}

/** For a form's `onInvalidCapture`: the browser can't point at a wrong field inside a closed `<details>`. */
export const unfoldWrongField = (event: Event): unknown =>
  (event.target as HTMLElement).closest('details')?.toggleAttribute('open', true);

/** The chosen values with one added or removed, in the order in which they are offered. */
export const withChoice = <Value,>(
  { offered, ticked }: { offered: readonly Value[]; ticked: readonly Value[] },
  value: Value,
  chosen: boolean,
): Value[] => offered.filter(other => (other === value ? chosen : ticked.includes(other)));
