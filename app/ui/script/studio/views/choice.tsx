// The page's select field: a button that opens a dialog with the options.
import type { VNode } from 'preact';
import { useEffect, useRef, useState } from 'preact/hooks';
import { DialogClose, type OpenDialog, openDialog } from '../../../kit/design/dialog.tsx';
import { Icon } from '../../../kit/design/icon.tsx';
import type { SelectOption } from '../../../kit/design/select.tsx';
import './choice.css';

/**
 * Counts the whole list, not the matches: 8 options show no search box, 9 do. Typing can therefore
 * never make the box disappear.
 */
const SEARCH_FROM = 9;

/**
 * `Choice` builds this from its props and `listOf` from a native field, so the dialog needn't know
 * which of the two it serves.
 */
interface OptionList<Value extends string> {
  label: string;
  value: string | undefined;
  options: readonly SelectOption<Value>[];
  onChange(value: Value): void;
}

function Options<Value extends string>({ list, close }: { list: OptionList<Value>; close(): void }): VNode {
  const [search, setSearch] = useState('');
  // A blank search becomes an empty string, which every label includes, so the full list shows.
  // Letter case is ignored on both sides.
  const wanted = search.trim().toLowerCase();
  const found = list.options.filter(option => option.label.toLowerCase().includes(wanted));
  const choose = (value: Value) => {
    close();
    list.onChange(value);
  };
  return (
    <>
      <h2>{list.label}</h2>
      <DialogClose label="关闭选项" onPress={close} />
      {list.options.length >= SEARCH_FROM && (
        <label class="search">
          <Icon name="search" />
          <input
            class="input"
            type="search"
            placeholder="搜索选项"
            aria-label="搜索选项"
            onInput={event => setSearch(event.currentTarget.value)}
          />
        </label>
      )}
      <div class="options">
        {found.map(({ value, label, disabled }) => (
          <button
            key={value}
            type="button"
            data-value={value}
            aria-pressed={value === list.value}
            disabled={disabled}
            onClick={() => choose(value)}
          >
            <span>{label}</span>
            {value === list.value && <Icon name="check" />}
          </button>
        ))}
        {found.length === 0 && <p class="hint">没有匹配的选项</p>}
      </div>
    </>
  );
}

interface OpenOptions<Value extends string> extends Pick<OpenDialog, 'close'> {
  update(list: OptionList<Value>): void;
}

function openOptions<Value extends string>(first: OptionList<Value>, onClose: () => void): OpenOptions<Value> {
  // The arrow reads `dialog` only when it is called. That lets `body(first)` run while `dialog` is
  // still being assigned; calling the arrow that early would throw.
  const body = (list: OptionList<Value>) => <Options list={list} close={() => dialog.close()} />;
  const dialog = openDialog({
    id: 'studioOptionDialog',
    class: 'studio-options',
    label: first.label,
    unsaved: false,
    body: body(first),
    onClose,
  });
  // Needs the options to be in the page as soon as `openDialog` returns. A disabled button can't
  // take the focus, so a chosen but disabled option is passed over for the close button.
  const chosen = dialog.element.querySelector<HTMLElement>('[aria-pressed="true"]:enabled');
  (chosen ?? dialog.element.querySelector<HTMLElement>('.close'))?.focus();
  return { close: dialog.finish, update: list => dialog.update(body(list)) };
}

interface ChoiceProps<Value extends string> extends OptionList<Value> {
  id?: string;
  class?: string;
  disabled?: boolean;
}

export function Choice<Value extends string>({ id, class: more = '', disabled, ...list }: ChoiceProps<Value>): VNode {
  const open = useRef<OpenOptions<Value> | null>(null);
  // Has no dependency list on purpose: after every render an open dialog gets the newest label,
  // value and options, or is closed if the field has become disabled.
  useEffect(() => (disabled ? open.current?.close() : open.current?.update(list)));
  // The empty list makes this cleanup run only when the field leaves the page, so its dialog
  // doesn't outlive it.
  useEffect(() => () => open.current?.close(), []);
  const text = list.options.find(option => option.value === list.value)?.label ?? '请选择';
  const show = () => {
    // `??=` keeps a second press from opening a second dialog. The callback must clear the ref, or
    // the field could never open again.
    open.current ??= openOptions(list, () => {
      open.current = null;
    });
  };
  return (
    <button
      id={id}
      type="button"
      class={`input choice ${more}`.trim()}
      data-select={id ?? 'option'}
      aria-haspopup="dialog"
      aria-label={`${list.label}：${text}`}
      title={text}
      disabled={disabled}
      onClick={show}
    >
      <span class="one-line">{text}</span>
      <Icon name="chevron-down" />
    </button>
  );
}

function listOf(select: HTMLSelectElement): OptionList<string> {
  const label = select.closest('label');
  // Uses `||`, so an empty name falls through to the next source. A name of only spaces ends the
  // search, but trimming then leads to the default label below.
  const named = select.getAttribute('aria-label') || label?.querySelector('span')?.textContent || label?.firstChild?.textContent;
  // Hidden options are left out. Disabled ones stay, and `:disabled` also covers an option whose
  // group is disabled.
  const shown = [...select.options].filter(option => !option.hidden);
  return {
    label: named?.trim() || '选择选项',
    value: select.value,
    options: shown.map(option => ({ value: option.value, label: option.text, disabled: option.matches(':disabled') })),
    onChange(value) {
      const view = select.ownerDocument.defaultView;
      // The page may have removed or disabled the field while the dialog was open; the choice is
      // then dropped.
      if (!view || !select.isConnected || select.disabled) return;
      select.value = value;
      // Setting `value` from a script fires no events, so both are sent by hand, made with the
      // constructor of the field's own window.
      for (const type of ['input', 'change']) select.dispatchEvent(new view.Event(type, { bubbles: true }));
    },
  };
}

const OPENING_KEYS = [' ', 'Enter', 'ArrowDown', 'ArrowUp'];

/** Opens the same dialog for the native select fields of an embedded page. The page's markup isn't changed. */
export function createStudioOptions(): { observe(document: Document): void; close(): void } {
  const observed = new WeakSet<Document>();
  const ended = new AbortController();
  let open: OpenOptions<string> | null = null;

  function show(select: HTMLSelectElement): void {
    // Runs after the current script, when `open` is already set. Setting only the field's `value`
    // changes no markup, so it doesn't refresh the list.
    const changes = new MutationObserver(() =>
      select.isConnected && !select.disabled ? open?.update(listOf(select)) : open?.close(),
    );
    changes.observe(select.ownerDocument.body, {
      subtree: true,
      childList: true,
      characterData: true,
      attributeFilter: ['disabled', 'hidden'],
    });
    open = openOptions(listOf(select), () => {
      changes.disconnect();
      open = null;
    });
  }

  function opening(event: Event): void {
    const select = (event.target as Element).closest<HTMLSelectElement>('select:enabled:not([data-inline-choices])');
    if (!select) return;
    // Keeps the browser's own list from appearing, even when a dialog is already open and nothing
    // new is shown.
    event.preventDefault();
    if (!open) show(select);
  }

  return {
    observe(document) {
      if (observed.has(document)) return;
      observed.add(document);
      document.addEventListener('mousedown', event => event.button === 0 && opening(event), { signal: ended.signal });
      document.addEventListener('keydown', event => OPENING_KEYS.includes(event.key) && opening(event), { signal: ended.signal });
    },
    close() {
      // Removes the listeners from all observed documents at once. This is final: a listener added
      // later with the ended signal is never attached.
      ended.abort();
      open?.close();
    },
  };
}
