/*
 * Renders the button that names the current model and, while the picker object is open, a flyout
 * with a searchable list of models. The search text is the one piece of state kept here. Names,
 * prices, errors and the open flag are read from `ChatModelPicker` on each render, and clicks go
 * back to it through `open`, `close`, `fetchModels` and `apply`. That object changes its own
 * fields and then asks its host to redraw, so new state reaches the screen without any setter in
 * these components.
 */
import type { VNode } from 'preact';
import { useRef, useState } from 'preact/hooks';
import { inferencePriceLabel } from '../../../rules/inference-models.ts';
import { Button } from '../../kit/design/button.tsx';
import { Icon } from '../../kit/design/icon.tsx';
import { moveFocusAmong, Popover } from '../../kit/design/popover.tsx';
import type { ChatModelPicker } from './model-picker.ts';
import { placeAbove } from './placement.ts';

const PLACE = placeAbove(280);

function moveAmongOptions(event: KeyboardEvent): void {
  // Starts from the element that handles the key, so the same function serves both the search
  // field and the list. It relies on the `model-menu` class given to the popover below.
  const menu = (event.currentTarget as HTMLElement).closest('.model-menu')!;
  // Disabled options are left out, so there is nothing to move to while the list is loading or a
  // choice is being saved.
  const options = menu.querySelectorAll<HTMLElement>('.options > button:enabled');
  if (!moveFocusAmong([...options], event.key)) return;
  event.preventDefault();
  event.stopPropagation();
}

function ModelList({ models }: { models: ChatModelPicker }): VNode {
  const [search, setSearch] = useState('');
  const working = models.reading || Boolean(models.saving);
  // Searches the id and the label as one text: "5 sol" finds `gpt-5-sol` through its label "5
  // Sol", and "gpt-5" finds it through the id. An empty search keeps every name.
  const names = models.names.filter(name => `${name} ${models.label(name)}`.toLowerCase().includes(search.toLowerCase()));
  const profile = models.data?.profile;
  return (
    <>
      <header class="row">
        <h3>选择模型</h3>
        <Button
          kind="quiet"
          size="s"
          class="end"
          title="刷新平台可用模型"
          disabled={working || !models.configured}
          onClick={() => models.fetchModels(true)}
        >
          刷新列表
        </Button>
      </header>
      <label class="search">
        <Icon name="search" />
        <input
          class="input"
          type="search"
          autofocus
          aria-label="搜索模型"
          placeholder="搜索模型…"
          value={search}
          onInput={event => setSearch(event.currentTarget.value)}
          onKeyDown={event => event.key === 'ArrowDown' && moveAmongOptions(event)}
        />
      </label>
      <div class="options" role="menu" aria-label="可用模型" onKeyDown={moveAmongOptions}>
        {names.map(name => (
          <button
            key={name}
            type="button"
            role="menuitemradio"
            aria-checked={name === models.model}
            title={name}
            disabled={working}
            onClick={() => models.apply(name)}
          >
            <span>{models.label(name)}</span>
            <small class="hint number">{models.price(name)}</small>
            <i>{name === models.saving ? '…' : name === models.model && '✓'}</i>
          </button>
        ))}
      </div>
      {!names.length && <p class="hint">没有匹配的模型</p>}
      {models.reading && <p class="hint">正在加载可用模型…</p>}
      <p class="hint status" role="status" data-failed hidden={!models.error}>
        {models.error}
      </p>
      <footer class="hint ruled">
        已上架模型 · 点选即生效
        <br />
        {`平台服务 · ${profile?.billingUnit ? inferencePriceLabel(profile) : models.price(models.model)}`}
      </footer>
    </>
  );
}

/**
 * The list is mounted only while the flyout is open, so each opening starts with an empty search.
 */
export function ModelPicker({ models, locked }: { models: ChatModelPicker; locked: boolean }): VNode {
  const button = useRef<HTMLButtonElement>(null);
  // The id is empty until a route has been read, and again after a failed read; the prompt is
  // shown then.
  const label = models.model ? models.label(models.model) : '选择模型';
  return (
    <>
      <button
        ref={button}
        id="chatModel"
        type="button"
        class="btn quiet"
        title={`选择模型 · ${models.model || label}`}
        aria-label={`选择模型：${label}`}
        aria-haspopup="dialog"
        aria-expanded={models.isOpen}
        disabled={locked}
        onClick={() => (models.isOpen ? models.close() : models.open())}
      >
        <span class="one-line">{label}</span>
        <Icon name="chevron-down" class="small" />
      </button>
      {models.isOpen && (
        <Popover anchor={button} label="选择模型" class="flyout model-menu" place={PLACE} onClose={() => models.close()}>
          <ModelList models={models} />
        </Popover>
      )}
    </>
  );
}
