// A searchable menu in place of a select of text models. The select still holds the state: the menu reads its options and
// dispatches its ordinary change event.
import './model-select.css';
import { render, type VNode } from 'preact';
import { useLayoutEffect, useRef } from 'preact/hooks';
import { onPageEvent } from '../../../rules/events.ts';
import { Icon } from './icon.tsx';
import { moveFocusAmong } from './popover.tsx';

interface EnhancedSelect {
  /** Call this after the value was set in code. */
  refresh(): void;
  destroy(): void;
}

/**
 * In pixels. The menu is 400 wide unless the window is narrower than 424, which leaves 12 free on
 * each side.
 */
const EDGE = 12;
const GAP = 6;
const WIDTH = 400;
const ROOM_BELOW = 220;
const [LOWEST, HIGHEST] = [140, 380];

/**
 * Only the room below decides the side, so filtering the list can't move the menu. In a window 700
 * high, a trigger that ends at 400 leaves 300 below, more than 220: the menu opens there, at most
 * 300 - 12 - 6 = 282 high.
 */
function place(menu: HTMLElement, trigger: HTMLElement): void {
  const at = trigger.getBoundingClientRect();
  const width = Math.min(WIDTH, innerWidth - 2 * EDGE);
  const below = innerHeight - at.bottom > ROOM_BELOW;
  const room = (below ? innerHeight - at.bottom : at.top) - EDGE - GAP;
  Object.assign(menu.style, {
    width: `${width}px`,
    left: `${Math.max(EDGE, Math.min(at.left, innerWidth - width - EDGE))}px`,
    top: below ? `${at.bottom + GAP}px` : 'auto',
    bottom: below ? 'auto' : `${innerHeight - at.top + GAP}px`,
    maxHeight: `${Math.max(LOWEST, Math.min(HIGHEST, room))}px`,
  });
}

/**
 * Returns undefined without a select, or if this one is already enhanced: the data attribute keeps
 * a second call from adding a second button.
 */
export function enhanceInferenceSelect(select: HTMLSelectElement | null): EnhancedSelect | undefined {
  if (!select || select.dataset.searchable === 'true') return undefined;
  select.dataset.searchable = 'true';
  let search = '';

  const trigger = Object.assign(document.createElement('button'), { type: 'button', className: 'input model-trigger' });
  trigger.setAttribute('aria-haspopup', 'listbox');
  trigger.setAttribute('aria-expanded', 'false');
  const menu = Object.assign(document.createElement('div'), { className: 'menu model-menu', popover: 'auto' });
  menu.setAttribute('aria-label', '可用推理模型');
  // Does nothing while the menu is closed, so the page event below may call it even before the
  // first opening.
  const hide = () => menu.matches(':popover-open') && menu.hidePopover();

  // Setting `value` in code fires no event, so the change event is dispatched by hand. It bubbles,
  // and the last `draw` also shows what a handler further up may have changed.
  const choose = (value: string) => {
    if (select.disabled) return;
    select.value = value;
    select.dispatchEvent(new Event('change', { bubbles: true }));
    hide();
    draw();
    trigger.focus();
  };

  // Rebuilds button and list from the select's present state. Preact updates the existing
  // elements, so the search field keeps its focus while the user types.
  const draw = () => {
    const text = select.selectedOptions[0]?.text || '选择模型';
    trigger.disabled = select.disabled;
    trigger.title = text;
    trigger.setAttribute('aria-label', select.getAttribute('aria-label') || '选择推理模型');
    render(
      <>
        <span class="one-line">{text}</span>
        <Icon name="chevron-down" />
      </>,
      trigger,
    );
    // The search ignores case and matches any part of the text: "PRO" finds "model-pro". An empty
    // search finds every option that has a value.
    const found = [...select.options].filter(option => option.value && option.text.toLowerCase().includes(search.toLowerCase()));
    render(
      <>
        <input
          class="input"
          type="search"
          placeholder="搜索模型…"
          aria-label="搜索推理模型"
          value={search}
          onInput={event => {
            // `search` is a plain variable, so nothing is drawn again unless `draw` is called.
            search = event.currentTarget.value;
            draw();
          }}
        />
        <div role="listbox">
          {found.map(option => (
            <button
              key={option.value}
              type="button"
              role="option"
              aria-selected={option.selected}
              disabled={option.disabled || select.disabled}
              onClick={() => choose(option.value)}
            >
              {option.text}
            </button>
          ))}
          {!found.length && <p class="muted">没有可选模型</p>}
        </div>
      </>,
      menu,
    );
  };

  trigger.addEventListener('click', () => {
    if (select.disabled) return;
    search = '';
    draw();
    // Inside a modal dialog, the menu must be part of it: the user can't click anything outside.
    (trigger.closest('dialog') ?? document.body).append(menu);
    // The menu must be in the document before it can be shown, and shown before its field can take
    // the focus.
    menu.showPopover();
    place(menu, trigger);
    menu.querySelector('input')?.focus();
  });
  // This event also comes when a press elsewhere closes the menu, so the attribute is right then,
  // too.
  menu.addEventListener('toggle', event => trigger.setAttribute('aria-expanded', String(event.newState === 'open')));
  // From the search field, which isn't among the stops, the down arrow leads to the first entry
  // and the up arrow to the last. Home and End stay with the text. While an input method is
  // composing, Escape belongs to it.
  menu.addEventListener('keydown', event => {
    if (event.key === 'ArrowDown' || event.key === 'ArrowUp')
      moveFocusAmong([...menu.querySelectorAll<HTMLElement>('button:enabled')], event.key);
    else if (event.key === 'Escape' && !event.isComposing) {
      hide();
      trigger.focus();
    } else return;
    event.preventDefault();
    event.stopPropagation();
  });

  // Catches options that are added, renamed or disabled later. A value set in code changes neither
  // children nor attributes, hence `refresh`.
  const changes = new MutationObserver(draw);
  changes.observe(select, {
    childList: true,
    subtree: true,
    characterData: true,
    attributeFilter: ['disabled', 'selected', 'label'],
  });
  select.addEventListener('change', draw);
  const stopListening = onPageEvent(window, 'workspace:session-end', hide);
  select.after(trigger);
  draw();

  return {
    refresh: draw,
    // Removing the data attribute lets the same select be enhanced again.
    destroy() {
      changes.disconnect();
      select.removeEventListener('change', draw);
      stopListening();
      menu.remove();
      trigger.remove();
      delete select.dataset.searchable;
    },
  };
}

interface ModelSelectProps {
  id?: string;
  /** Says what is chosen here, for screen readers. */
  label: string;
  value: string;
  /** An entry with an empty value shows on the button while it is chosen, but never in the menu. */
  choices: readonly { value: string; label: string }[];
  disabled?: boolean;
  onChange(value: string): void;
}

export function ModelSelect({ id, label, value, choices, disabled, onChange }: ModelSelectProps): VNode {
  const select = useRef<HTMLSelectElement>(null);
  const enhanced = useRef<EnhancedSelect | undefined>(undefined);
  useLayoutEffect(() => {
    enhanced.current = enhanceInferenceSelect(select.current);
    return () => enhanced.current?.destroy();
  }, []);
  // Without a dependency list this runs after every render, so a new `value` reaches the button.
  // It must stay below the effect that fills `enhanced`, since effects run in order.
  useLayoutEffect(() => enhanced.current?.refresh());
  return (
    <span class="model-select">
      <select
        id={id}
        ref={select}
        aria-label={label}
        value={value}
        disabled={disabled}
        onChange={event => onChange(event.currentTarget.value)}
      >
        {choices.map(choice => (
          <option key={choice.value} value={choice.value}>
            {choice.label}
          </option>
        ))}
      </select>
    </span>
  );
}
