/*
 * Lets the user type a model name or pick one from the list that the service returns. The editor
 * holds the names, the search text and whether the picker is open, and the component filters and
 * draws them. Fetching the list opens the picker, and picking a name writes it to the draft and
 * closes the picker again. Keyboard handling and focus work through fixed element ids, so just one
 * such control can be on the page at a time.
 */
import type { VNode } from 'preact';
import { useEffect, useRef } from 'preact/hooks';
import { Button } from '../kit/design/button.tsx';
import { Field } from '../kit/design/field.tsx';
import type { PurposeEditor } from './purpose-editor.ts';

export const focusOn = (id: string) => document.getElementById(id)?.focus();

/**
 * The order matters: a running request hides the other states. An empty list is still truthy, so
 * after an empty reply the button offers to choose rather than to fetch; only null means that no
 * list is held.
 */
function buttonLabel({ work, list }: PurposeEditor): string {
  if (work === 'listing') return '正在拉取…';
  if (list.open) return '收起列表';
  return list.names ? '选择模型' : '拉取模型';
}

/**
 * With 3 matches among 40 names, a search gives "3 / 40 个"; without a search, 40 names give "40
 * 个模型". Zero shown without a search means the service listed no usable name.
 */
function countText(shown: number, total: number, query: string): string {
  if (!shown) return query ? '没有匹配的模型' : '服务商返回了空列表，可手动填写';
  return query ? `${shown} / ${total} 个` : `${shown} 个模型`;
}

/** The model field, with the names that the service lists. */
export function ModelControl({ editor }: { editor: PurposeEditor }): VNode {
  const control = useRef<HTMLDivElement>(null);
  const { names, open, query, choice } = editor.list;
  const shown = (names ?? []).filter(name => name.toLowerCase().includes(query.toLowerCase()));
  const close = () => editor.showList({ open: false });

  // Runs after the picker is drawn, so the search field exists when it gets the focus. The cleanup
  // removes the listener when the picker closes or another editor is passed in; otherwise an old
  // listener would go on closing the earlier editor's list.
  useEffect(() => {
    if (!open) return;
    focusOn('apiModelSearch');
    // The event's path is fixed when the click is dispatched, so a click on a button that a redraw
    // has since removed still counts as inside.
    const outside = (event: Event) => control.current && !event.composedPath().includes(control.current) && close();
    document.addEventListener('click', outside);
    return () => document.removeEventListener('click', outside);
  }, [open, editor]);

  function list(): void {
    // Checks the address alone. Validating the whole form would fail on the required model name,
    // which the user may be fetching the list to find.
    if (document.querySelector<HTMLInputElement>('#apiEndpoint')?.reportValidity()) void editor.listModels();
  }
  function pick(name: string): void {
    editor.pick(name);
    // Picking closes the list and removes the focused option, so the focus moves to the field that
    // now holds the name.
    focusOn('apiModel');
  }
  function onKey(event: KeyboardEvent): void {
    // While an input method is composing, Enter and the arrows belong to it.
    if (!open || event.isComposing) return;
    const options = [...document.querySelectorAll<HTMLElement>('#apiModelOptions > button')];
    const at = event.target instanceof HTMLElement ? options.indexOf(event.target) : -1;
    const inSearch = event.target instanceof Element && event.target.id === 'apiModelSearch';
    // With 5 options, ArrowDown on the last gives (4 + 1) % 5 = 0, the first. ArrowUp on the first
    // gives -1, which `at` reads as the last, as it does for End.
    const moves: Record<string, number> =
      at >= 0 ? { ArrowDown: (at + 1) % options.length, ArrowUp: at - 1, Home: 0, End: -1 } : {};
    const next = inSearch && event.key === 'ArrowDown' ? 0 : moves[event.key];
    if (event.key === 'Escape') {
      close();
      focusOn('apiFetchModels');
    } else if (inSearch && event.key === 'Enter') {
      // Enter takes the first match. With no match nothing is picked, but the key is still handled
      // below.
      if (shown[0]) pick(shown[0]);
    } else if (next === undefined) return;
    else options.at(next)?.focus();
    // Reached only for the keys handled above. It keeps Enter in the search field from submitting
    // the settings form, and the arrows from scrolling.
    event.preventDefault();
  }

  return (
    <div ref={control} class="api-model-control" role="group" aria-label="模型" onKeyDown={onKey}>
      <Field label="模型名称">
        <input
          id="apiModel"
          class="input"
          required
          maxLength={200}
          value={editor.draft.model}
          onInput={event => editor.edit({ model: event.currentTarget.value })}
        />
      </Field>
      <Button
        id="apiFetchModels"
        aria-expanded={open}
        onClick={() => (names ? editor.showList({ open: !open, query: '' }) : list())}
      >
        {buttonLabel(editor)}
      </Button>
      {choice && (
        <p
          id="apiModelSelection"
          class="hint"
        >{`已选择 ${choice}${editor.dirty ? ' · 待保存，请点击“保存配置”' : ' · 已保存'}`}</p>
      )}
      {open && (
        <div id="apiModelPicker">
          <div class="row">
            <input
              id="apiModelSearch"
              class="input"
              type="search"
              aria-label="搜索模型"
              placeholder="搜索模型"
              value={query}
              onInput={event => editor.showList({ query: event.currentTarget.value })}
            />
            <Button id="apiRefreshModels" kind="quiet" onClick={list}>
              重新拉取
            </Button>
            <Button id="apiCloseModels" kind="quiet" onClick={close}>
              收起
            </Button>
          </div>
          <p id="apiModelCount" class="hint" role="status">
            {countText(shown.length, names?.length ?? 0, query)}
          </p>
          <div id="apiModelOptions">
            {shown.map(name => (
              <Button key={name} kind="quiet" aria-pressed={name === editor.draft.model} onClick={() => pick(name)}>
                <span class="one-line">{name}</span>
                {name === editor.draft.model && '✓'}
              </Button>
            ))}
          </div>
        </div>
      )}
    </div>
  );
}
