// The list of the project's boards, shown while no board is open.
import './library.css';
import type { VNode } from 'preact';
import { useState } from 'preact/hooks';
import { Button, IconButton } from '../../kit/design/button.tsx';
import { Icon } from '../../kit/design/icon.tsx';
import { Blank } from '../../kit/design/marks.tsx';
import { Select } from '../../kit/design/select.tsx';
import type { BoardSummary } from '../board/document.ts';
import { boundsOf } from '../board/geometry.ts';
import { MASCOT } from '../page/elements.ts';

/**
 * Draws the boards it is given as cards that can be searched and sorted, with a small SVG drawing
 * of their nodes. The search text, the sort order and the choice of grid or list are state of
 * `Library`, and the shown cards are worked out again from them and the `boards` prop at each
 * render. Opening and deleting go to the caller with the board's id, so a deleted board leaves the
 * list when a new `boards` prop arrives. The buttons for home, import and new have a `data-action`
 * and no click handler here.
 */
const MINIATURE = { cards: 60, width: 340, height: 220, audioHeight: 120 };
const SORTS = [
  { value: 'recent', label: '最近更新' },
  { value: 'name', label: '名称排序' },
] as const;
/**
 * No time zone is set, so times appear in that of the browser. One formatter serves all the cards,
 * as building one is costly.
 */
const CHANGED_AT = new Intl.DateTimeFormat('zh-CN', { month: 'short', day: 'numeric', hour: '2-digit', minute: '2-digit' });

function Miniature({ nodes }: { nodes: BoardSummary['preview'] }): VNode {
  if (!nodes.length) return <img src={MASCOT} alt="空画布" />;
  const { width, height, audioHeight } = MINIATURE;
  // Takes in all the given nodes, also those past the first 60 that are not drawn, so the scale
  // fits the full extent.
  const all = boundsOf(nodes.map(({ x, y }) => ({ x, y, width, height })));
  // The smaller ratio wins, so both sides fit into 260 by 115. Bounds of 680 by 220 give about
  // 0.38 and 0.52, so the width decides.
  const scale = Math.min(260 / all.width, 115 / all.height);
  // The drawing of the cards begins at 20, 20. This view box centres it.
  const [left, top] = [(all.width * scale - 260) / 2, (all.height * scale - 115) / 2];
  // With bounds of 340 by 220 the scale is about 0.523 and the drawing 178 wide. `left` is then
  // about -41, so the view box runs from -41 to 259, and its centre, 109, is also that of the
  // drawing, which starts at 20.
  return (
    <svg viewBox={`${left} ${top} 300 155`} aria-hidden="true">
      {nodes.slice(0, MINIATURE.cards).map(({ type, x, y }, index) => (
        <rect
          key={index}
          class={type}
          x={20 + (x - all.x) * scale}
          y={20 + (y - all.y) * scale}
          width={width * scale}
          height={(type === 'audio' ? audioHeight : height) * scale}
          rx={Math.max(2, 12 * scale)}
        />
      ))}
    </svg>
  );
}

interface LibraryProps {
  title: string;
  boards: readonly BoardSummary[];
  onOpen(id: string): void;
  onDelete(id: string): void;
}

export function Library({ title, boards, onOpen, onDelete }: LibraryProps): VNode {
  const [search, setSearch] = useState('');
  const [sort, setSort] = useState<'recent' | 'name'>('recent');
  const [isList, setList] = useState(false);
  // `sort` works in place, but on the new array from `filter`, so the caller's `boards` keep their
  // order.
  const matches = boards
    .filter(({ name }) => name.toLowerCase().includes(search.trim().toLowerCase()))
    .sort((a, b) => (sort === 'name' ? a.name.localeCompare(b.name, 'zh-CN') : b.updatedAt - a.updatedAt));
  // Adds up all the boards and not just the matches, so the totals stay the same during a search.
  const nodeCount = boards.reduce((sum, { count }) => sum + count, 0);
  return (
    <>
      <header class="library-summary">
        <div class="row library-actions">
          <Button data-action="home" kind="quiet">
            ← 项目首页
          </Button>
          <Button data-action="import">↥ 导入画布</Button>
          <Button data-action="new" kind="primary">
            ＋ 新建画布
          </Button>
        </div>
        <h1 class="one-line" title={title}>
          {title}
        </h1>
        <p class="muted">连接素材与灵感，接着上次继续创作。</p>
      </header>
      <div class="row library-filters">
        <div class="search">
          <Icon name="search" />
          <input
            id="librarySearch"
            class="input"
            type="search"
            placeholder="搜索画布"
            aria-label="搜索画布"
            value={search}
            onInput={event => setSearch(event.currentTarget.value)}
          />
        </div>
        <Select<typeof sort> id="librarySort" label="画布排序" value={sort} options={SORTS} onChange={setSort} />
        <span id="libraryCount" class="hint number end">{`共 ${boards.length} 个画布\u3000${nodeCount} 个节点`}</span>
        <IconButton icon="grid-2x2" label="网格视图" aria-pressed={!isList} onClick={() => setList(false)} />
        <IconButton icon="menu" label="列表视图" aria-pressed={isList} onClick={() => setList(true)} />
      </div>
      <div id="libraryCards" class={isList ? 'list' : undefined}>
        {matches.map(({ id, name, count, updatedAt, preview }) => (
          <article key={id} class="card pressable">
            <button type="button" class="open-board" title={name} onClick={() => onOpen(id)}>
              <span class="miniature">
                <Miniature nodes={preview} />
              </span>
              <b class="one-line">{name}</b>
              <small class="hint number">{`${count} 个节点 · ${CHANGED_AT.format(updatedAt)}`}</small>
            </button>
            <Button kind="quiet" size="s" class="removes" aria-label={`删除画布：${name}`} onClick={() => onDelete(id)}>
              删除
            </Button>
          </article>
        ))}
      </div>
      <div id="libraryEmpty" hidden={matches.length > 0}>
        <Blank
          title={boards.length ? '没有找到匹配的画布' : '从一张画布开始'}
          action={<Button data-action="new">＋ 新建画布</Button>}
        >
          {boards.length ? '试试其他关键词，或新建一张画布。' : '把文字、画面和声音连接起来，整理你的创作思路。'}
        </Blank>
      </div>
    </>
  );
}
