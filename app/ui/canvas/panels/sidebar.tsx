// The open board's cards as a list. Tab, filter and search are kept until the page is closed.
import type { VNode } from 'preact';
import { useState } from 'preact/hooks';
import { IconButton } from '../../kit/design/button.tsx';
import { Icon } from '../../kit/design/icon.tsx';
import { Select } from '../../kit/design/select.tsx';
import { Tabs } from '../../kit/design/tabs.tsx';
import { type CanvasNode, KINDS } from '../board/document.ts';
import type { Editor } from '../board/editor.ts';
import type { BoardStore } from '../board/store.ts';
import { MASCOT, TYPE_ICONS } from '../page/elements.ts';
import { Memo } from '../stage/card.tsx';

/**
 * Lists the nodes of the editor, narrowed in steps by tab, type and search text, and reports the
 * id of a chosen row through `onChoose`. The three choices are state of `Sidebar`, while nodes,
 * selection and media addresses are read from the editor and the store during the render. Nothing
 * here subscribes to those two, so the parent has to render the sidebar again when they change.
 * Rows go through `Memo`, which skips the ones that look the same.
 */
const TABS = [
  { value: 'nodes', label: '画布' },
  { value: 'assets', label: '资产' },
] as const;
/**
 * Built from `KINDS`, so a new type of card gets its filter without a change here. `all` is put
 * first and is no card type.
 */
const FILTERS = Object.entries({ all: '全部', ...KINDS }).map(([value, label]) => ({ value, label }));

export function Sidebar({ store, editor, onChoose }: { store: BoardStore; editor: Editor; onChoose(id: string): void }): VNode {
  const [tab, setTab] = useState<'nodes' | 'assets'>('nodes');
  const [filter, setFilter] = useState('all');
  const [search, setSearch] = useState('');
  const isAssets = tab === 'assets';
  const query = search.trim().toLowerCase();
  // The number beside the tabs counts this list, so it ignores the type filter and the search.
  const ofTab = editor.nodes.filter(node => !isAssets || node.asset);
  // The defaults keep a missing text or prompt from being searched as the word `undefined`. The
  // spaces keep fields apart: name `cat` and text `dog` match `cat dog` but not `catdog`.
  const matches = ({ name, text = '', prompt = '' }: CanvasNode) =>
    !query || `${name} ${text} ${prompt}`.toLowerCase().includes(query);
  const listed = ofTab.filter(node => (filter === 'all' || node.type === filter) && matches(node));
  const nothing = isAssets ? '上传素材后会显示在这里' : '画布暂无节点';

  function row(node: CanvasNode): VNode {
    const { id, type, name } = node;
    // Stays falsy on the board tab, for other types and for images without an address, and the row
    // then shows the icon of its type.
    const picture = isAssets && type === 'image' && store.mediaURL(node);
    const isCurrent = editor.selected.has(id);
    const draw = () => (
      <button type="button" title={name} aria-current={isCurrent || undefined} onClick={() => onChoose(id)}>
        {picture ? (
          <span class="picture">
            <img src={picture} alt="" loading="lazy" decoding="async" />
          </span>
        ) : (
          <span class="sort">
            <Icon name={TYPE_ICONS[type]} />
          </span>
        )}
        <b class="one-line">{name}</b>
        <small>{KINDS[type] + (isAssets ? ' · 点击定位' : '')}</small>
      </button>
    );
    // What a row shows and can change must be in this string, or the row goes stale. A selected
    // `cat` on the board tab gives `cat`, `false`, `true` and `nodes`; the null characters between
    // them keep different values from running together into the same text.
    return <Memo key={id} shows={[name, picture, isCurrent, tab].join('\0')} draw={draw} />;
  }

  return (
    <>
      <div class="studio-rail-brand" aria-hidden="true">
        <img src={MASCOT} alt="" />
        <b>Davedu创作屋</b>
        <small>陪你把灵感变成作品</small>
      </div>
      <div class="row sidebar-tabs">
        <Tabs<typeof tab> label="节点栏" value={tab} choices={TABS} onChange={setTab} />
        <span id="nodeTotal" class="hint number end">{`${isAssets ? '画布资产' : '画布元素'} ${ofTab.length}`}</span>
        <IconButton data-action="boards" size="s" icon="arrow-up-left" label="返回我的画布" />
      </div>
      <div class="row">
        <Select id="nodeFilter" label="筛选节点类型" value={filter} options={FILTERS} onChange={setFilter} />
        <input
          id="nodeSearch"
          class="input"
          type="search"
          placeholder="搜索节点"
          aria-label="搜索节点"
          value={search}
          onInput={event => setSearch(event.currentTarget.value)}
        />
      </div>
      {isAssets && (
        <p id="assetScope" class="hint">
          当前画布内已上传的素材
        </p>
      )}
      <nav id="nodeList" aria-label="画布节点">
        {listed.length ? listed.map(row) : <p class="hint">{query ? '没有匹配的节点' : nothing}</p>}
      </nav>
    </>
  );
}
