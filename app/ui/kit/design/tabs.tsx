import type { ComponentChildren, VNode } from 'preact';

export interface Choice<Value extends string> {
  id?: string;
  value: Value;
  label: ComponentChildren;
  disabled?: boolean;
}

interface ChoicesProps<Value extends string> {
  /** The name of the group, for screen readers. */
  label: string;
  value: Value;
  choices: readonly Choice<Value>[];
  onChange(value: Value): void;
}

const STEPS: Record<string, number> = { ArrowLeft: -1, ArrowRight: 1 };

/** Switches between contents in the same place. The Tab key reaches only the chosen tab; the arrow keys change the tab. */
export function Tabs<Value extends string>({ label, value, choices, onChange }: ChoicesProps<Value>): VNode {
  const move = (event: KeyboardEvent) => {
    const usable = choices.filter(choice => !choice.disabled);
    const at = usable.findIndex(choice => choice.value === value);
    const step = STEPS[event.key];
    const next =
      step !== undefined
        ? usable[(at + step + usable.length) % usable.length]
        : event.key === 'Home'
          ? usable[0]
          : event.key === 'End'
            ? usable.at(-1)
            : undefined;
    if (!next) return;
    event.preventDefault();
    const list = event.currentTarget as HTMLElement;
    onChange(next.value);
    list.querySelector<HTMLElement>(`[data-value="${CSS.escape(next.value)}"]`)?.focus();
  };
  return (
    <div class="tabs" role="tablist" aria-label={label} onKeyDown={move}>
      {choices.map(choice => (
        <button
          key={choice.value}
          type="button"
          role="tab"
          id={choice.id}
          data-value={choice.value}
          aria-selected={choice.value === value}
          tabIndex={choice.value === value ? 0 : -1}
          disabled={choice.disabled}
          onClick={() => onChange(choice.value)}
        >
          {choice.label}
        </button>
      ))}
    </div>
  );
}

/** Filters a list or sets an option. Unlike in `Tabs`, the Tab key reaches every button. */
export function Filter<Value extends string>({ label, value, choices, onChange }: ChoicesProps<Value>): VNode {
  return (
    <div class="filter" role="group" aria-label={label}>
      {choices.map(choice => (
        <button
          key={choice.value}
          type="button"
          aria-pressed={choice.value === value}
          disabled={choice.disabled}
          onClick={() => onChange(choice.value)}
        >
          {choice.label}
        </button>
      ))}
    </div>
  );
}
