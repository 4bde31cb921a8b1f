// The controls of the editing settings. All are disabled while the page is locked.
import type { VNode } from 'preact';
import { Checkbox } from '../../kit/design/checkbox.tsx';
import { Field } from '../../kit/design/field.tsx';
import { Select } from '../../kit/design/select.tsx';
import { type ControlId, type ControlValue, settingOf } from '../page/settings-form.ts';
import type { PageProps } from './parts.tsx';

interface SettingProps extends PageProps {
  id: ControlId;
  label: string;
}

/**
 * Ties one control to its setting: the id is translated to the setting's name, the value is read
 * from the form, and changes go out through the page's settings. It is called at every render, so
 * the lock and the value are as fresh as the last redraw.
 */
function control({ page, id }: SettingProps) {
  const name = settingOf(id);
  return {
    native: { id, disabled: page.shell.locked() },
    value: page.form.controlValue(name),
    // Passes the value on as the control delivers it: text fields send strings, even for numbers,
    // and the checkbox sends what its own handler gets.
    change: (value: ControlValue) => page.settings.change(name, value),
  };
}

/** Each keystroke changes the setting. When the user leaves the field, it shows the value that is really used. */
function inputProps(props: SettingProps) {
  // The value taken here is the one of this render. Both handlers below close over it, and
  // `onChange` compares against it.
  const { native, value, change } = control(props);
  const { form, shell } = props.page;
  type Typed = { currentTarget: HTMLInputElement };
  return {
    ...native,
    value: String(value),
    // Unfinished input, such as an empty field, is passed on too.
    onInput: (event: Typed) => change(event.currentTarget.value),
    onChange({ currentTarget: field }: Typed) {
      // Sends the text again only if it differs from the value last drawn, so that typing which
      // has already been taken over isn't reported twice.
      if (field.value !== String(value)) change(field.value);
      // This has to precede the redraw, which reads the form's value again through `control`.
      form.showSetting(settingOf(props.id));
      shell.draw();
    },
  };
}

/**
 * The box is ticked for the boolean `true` alone; a string such as "true" would leave it empty.
 * Hiding the option doesn't change its setting.
 */
export function FlagSetting({ note, hidden, ...props }: SettingProps & { note?: string; hidden?: boolean }): VNode {
  const { native, value, change } = control(props);
  return (
    <label class="option" htmlFor={native.id} hidden={hidden}>
      <Checkbox {...native} checked={value === true} onChange={change} />
      <span>{props.label}</span>
      {note && <small class="hint">{note}</small>}
    </label>
  );
}

/**
 * The value is turned into a string, because the choices are strings: a setting of 30 has to match
 * the choice "30".
 */
export function ChoiceSetting({ choices, ...props }: SettingProps & { choices: [value: string, label: string][] }): VNode {
  const { native, value, change } = control(props);
  return (
    <Field label={props.label}>
      <Select {...native} value={String(value)} options={choices.map(([value, label]) => ({ value, label }))} onChange={change} />
    </Field>
  );
}

interface NumberProps extends SettingProps {
  range: [min: number, max: number, step: number];
  unit?: string;
  note?: string;
  hidden?: boolean;
}

/**
 * The range guides the browser's arrows and validity marks, but typed text outside it still
 * reaches the setting. `inputProps` is spread last, so its id, value, lock and handlers take
 * precedence over the attributes before it.
 */
export function NumberSetting({ range: [min, max, step], unit, note, hidden, ...props }: NumberProps): VNode {
  return (
    <label class="field" hidden={hidden}>
      <span>
        <span id={`${props.id}Label`}>{props.label}</span>
        {note && ` · ${note}`}
      </span>
      <span class={unit && 'unit'}>
        <input class="input number" type="number" min={min} max={max} step={step} {...inputProps(props)} />
        {unit && <span>{unit}</span>}
      </span>
    </label>
  );
}

/**
 * Shares the handlers of the number field, so it too shows the setting's own value after the user
 * leaves it. `maxLength` limits what the user types, not a value that code puts in.
 */
export function TextSetting({
  maxLength,
  placeholder,
  ...props
}: SettingProps & { maxLength: number; placeholder: string }): VNode {
  return (
    <Field label={props.label}>
      <input class="input" type="text" maxLength={maxLength} placeholder={placeholder} {...inputProps(props)} />
    </Field>
  );
}
