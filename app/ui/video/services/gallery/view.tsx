// "模型/价格": what the account's models can do and what they cost, side by side.
import './gallery.css';
import { render, type VNode } from 'preact';
import { useState } from 'preact/hooks';
import { onPageEvent } from '../../../../rules/events.ts';
import { billingUnit } from '../../../../rules/prices.ts';
import { Button } from '../../../kit/design/button.tsx';
import { Search } from '../../../kit/design/field.tsx';
import { Icon } from '../../../kit/design/icon.tsx';
import { Blank } from '../../../kit/design/marks.tsx';
import { Select } from '../../../kit/design/select.tsx';
import { Filter } from '../../../kit/design/tabs.tsx';
import { authState } from '../../account/state.ts';
import { currentView } from '../../current-view.ts';
import { element } from '../../elements.ts';
import { loadDerodoModels } from '../../models/loading.ts';
import type { ViewFeature } from '../../views.ts';
import { amountText } from '../numbers.ts';
import { type Ability, type GalleryEntry, type GalleryOrder, galleryEntries, matchingEntries } from './entries.ts';

/**
 * Each `value` is the name of a field in `GalleryEntry`. The empty `reference` of text marks it as
 * an ability that needs no material.
 */
const ABILITIES = [
  { value: 'text', label: '文生视频', reference: '' },
  { value: 'image', label: '图片参考', reference: '图片' },
  { value: 'video', label: '视频参考', reference: '视频' },
  { value: 'audio', label: '音频参考', reference: '音频' },
] as const;
/**
 * Built from the abilities, so a new one appears in the filter and on the cards together.
 */
const FILTERS = [{ value: 'all', label: '全部' }, ...ABILITIES] as const;
const ORDERS = [
  { value: 'default', label: '默认排序' },
  { value: 'name', label: '按名称' },
  { value: 'price', label: '价格从低到高' },
] as const;

const unitOf = (entry: GalleryEntry): string => `余额 / ${billingUnit(entry.billingMode).word}`;

/**
 * The list has a line for durations, one for ratios and one for each variant. A name and its value
 * become siblings, so the colon keeps their keys apart; two variants with the same label would
 * share a key.
 */
function Details({ entry }: { entry: GalleryEntry }): VNode {
  const { durations, ratios, variants } = entry;
  const rows = [
    ['时长', durations.length ? `${durations.join(' / ')} 秒` : '以生成参数为准'],
    ['画幅', ratios.join(' · ') || '以生成参数为准'],
    ...variants.map(({ label, resolution, price }) => [label || resolution, `${amountText(price)} ${unitOf(entry)}`]),
  ];
  return (
    <details class="fold">
      <summary>
        <Icon name="chevron-right" />
        规格与价格详情
      </summary>
      <dl class="number">{rows.map(([name, value]) => [<dt key={name}>{name}</dt>, <dd key={`${name}:`}>{value}</dd>])}</dl>
      {!variants.length && <p class="hint">价格以生成页面为准</p>}
    </details>
  );
}

/**
 * The word "起" ("from") follows the price only if the variants differ in price: 8 and 12 show it,
 * 8 and 8 don't. The price itself is the lowest, as worked out by `entryOf`.
 */
function ModelCard({ entry, selected, choose }: { entry: GalleryEntry; selected: boolean; choose(): void }): VNode {
  const { durations, ratios, variants, price } = entry;
  const abilities = ABILITIES.filter(({ value }) => entry[value]);
  // Dropping the empty text leaves only real material. A model with text and image gets two labels
  // but just "图片" in the sentence, and a model with text alone gets the other sentence.
  const references = abilities.map(({ reference }) => reference).filter(Boolean);
  const highlights = [
    ['最长时长', durations.length ? `${durations.at(-1)} 秒` : '—'],
    ['画面比例', `${ratios.length || '—'} 种`],
    ['可选画质', variants.map(({ label, resolution }) => label || resolution).join(' / ') || entry.resolution || '—'],
  ];
  // Undefined removes the attribute. Preact would write `false` into a data attribute as text, and
  // a style for `[data-selected]` would then match every card.
  return (
    <li class="card model-card" data-selected={selected || undefined}>
      <header class="row">
        <h3>{entry.name}</h3>
        <span class="end hint">{selected ? '✓ 当前选择' : '视频生成'}</span>
      </header>
      <p>{references.length ? `用${references.join('、')}参考，让创作更有方向。` : '从文字出发，让想象中的画面动起来。'}</p>
      <p class="facts">
        {abilities.map(({ label }) => (
          <span key={label}>{label}</span>
        ))}
      </p>
      <dl class="model-highlights">
        {highlights.map(([name, value]) => (
          <div key={name}>
            <dt class="hint">{name}</dt>
            <dd class="number">{value}</dd>
          </div>
        ))}
      </dl>
      <div class="row model-price">
        <p>
          <span class="hint">生成价格</span>
          <b class="number">{price === null ? '—' : amountText(price)}</b> {unitOf(entry)}
          {new Set(variants.map(variant => variant.price)).size > 1 && ' 起'}
        </p>
        <Button class="end" kind={selected ? 'primary' : undefined} onClick={choose}>
          {selected ? '去生成视频' : '使用此模型'}
        </Button>
      </div>
      <Details entry={entry} />
    </li>
  );
}

/**
 * `filtered` means that the account has models but none fits the search and filter. Without any
 * models, the text depends on whether a read is running and whether someone is signed in.
 */
function NoModels({ filtered, refreshing }: { filtered: boolean; refreshing: boolean }): VNode {
  if (filtered) return <Blank title="没有找到匹配的模型">调整关键词或参考类型后再试。</Blank>;
  return (
    <Blank title={refreshing ? '正在读取模型列表' : '暂无可用模型'}>
      {authState.authenticated ? '点击刷新，读取当前账号可用的模型。' : '登录后查看当前账号可用的模型。'}
    </Blank>
  );
}

/**
 * Search, filter and order are local state and redraw the gallery by themselves. The models and
 * the selection come from outside, so changes there appear only when something calls `draw`.
 */
function Gallery({ choose }: { choose(id: string): void }): VNode {
  const [search, setSearch] = useState('');
  const [filter, setFilter] = useState<Ability | 'all'>('all');
  const [order, setOrder] = useState<GalleryOrder>('default');
  const [refreshing, setRefreshing] = useState(false);
  const entries = galleryEntries();
  const shown = matchingEntries(entries, { search, filter, order });
  // The composer's select element holds the choice; the gallery keeps no copy that could differ
  // from it.
  const selected = element('derodoModel')?.value;
  const refresh = () => {
    setRefreshing(true);
    // `finally` ends the busy state after a failure too, so the button can be used again.
    void loadDerodoModels().finally(() => setRefreshing(false));
  };
  return (
    <>
      <header class="row">
        <h2>模型/价格</h2>
        <span class="muted number" role="status">
          显示 {shown.length} / {entries.length} 个模型
        </span>
      </header>
      <div class="row gallery-bar">
        <Filter<Ability | 'all'> label="参考类型" value={filter} choices={FILTERS} onChange={setFilter} />
        <Search class="end" label="搜索模型" value={search} onChange={setSearch} />
        <Select<GalleryOrder> label="排序" value={order} options={ORDERS} onChange={setOrder} />
        <Button icon="refresh-cw" busy={refreshing} disabled={!authState.authenticated} onClick={refresh}>
          刷新
        </Button>
      </div>
      <ul class="model-cards">
        {shown.map(entry => (
          <ModelCard key={entry.id} entry={entry} selected={entry.id === selected} choose={() => choose(entry.id)} />
        ))}
      </ul>
      {!shown.length && <NoModels filtered={entries.length > 0} refreshing={refreshing} />}
    </>
  );
}

/** `goOn` is called after the user has chosen a model. It opens the composer. */
export function createGallery(goOn: () => void): ViewFeature {
  // Looked up once, so the select has to be in the page before the gallery is created. Otherwise
  // `choose` does nothing.
  const select = element('derodoModel');
  function choose(id: string): void {
    // The options can have changed since the card was drawn. Assigning a value that no option has
    // would leave the select with no selection, so such a choice is ignored.
    if (!authState.authenticated || !select || select.disabled || ![...select.options].some(({ value }) => value === id)) return;
    select.value = id;
    // A value set by code fires no `change` event. Without this one, neither the listener below
    // nor others would learn of the choice. It comes before `goOn`, so the composer opens with the
    // new model already announced.
    select.dispatchEvent(new Event('change', { bubbles: true }));
    goOn();
  }
  // Outside the models view nothing is drawn. Changes that happen meanwhile show up when `show`
  // calls this again.
  function draw(): void {
    const section = element('studioModelsView');
    if (section && currentView() === 'models') render(<Gallery choose={choose} />, section);
  }
  // Two sources of change: new model data, and a selection made in the composer or by `choose`.
  onPageEvent(window, 'rozudovu:models-updated', draw);
  select?.addEventListener('change', draw);
  return { show: draw, syncAccount: draw };
}
