// Draws only the rows around the view, and empty boxes of the same height for the others, so that a library of thousands opens as
// fast as a small one. Rows with the card that the keyboard is on, or with a playing sound or video, are always drawn.
import { Component, type VNode } from 'preact';
import type { PageAsset } from './state.ts';

/** How many cards are drawn before their size is known. */
const FIRST_CARDS = 120;
/** How much is drawn above and below the view, in heights of the view. */
const MARGIN = 1;

interface Layout {
  columns: number;
  /** From the top of one row to the top of the next. */
  pitch: number;
  gap: number;
}

export const columnsOf = (grid: Element): number => getComputedStyle(grid).gridTemplateColumns.split(' ').length;

function layoutOf(grid: HTMLElement): Layout | null {
  const height = grid.querySelector('[data-asset]')?.getBoundingClientRect().height;
  if (!height) return null;
  const gap = Number.parseFloat(getComputedStyle(grid).rowGap) || 0;
  return { columns: columnsOf(grid), pitch: height + gap, gap };
}

interface LongGridProps {
  grid(): HTMLElement | null;
  assets: readonly PageAsset[];
  /** The card that the keyboard is on. */
  active: string;
  card(asset: PageAsset): VNode;
}

interface LongGridState {
  layout: Layout | null;
  from: number;
  to: number;
  /** Cards whose sound or video plays. */
  playing: string[];
}

export class LongGrid extends Component<LongGridProps, LongGridState> {
  override state: LongGridState = { layout: null, from: 0, to: 0, playing: [] };
  private readonly ended = new AbortController();
  private resized: ResizeObserver | undefined;

  override componentDidMount(): void {
    const grid = this.props.grid();
    if (!grid) return;
    grid.addEventListener('scroll', this.follow, { passive: true, signal: this.ended.signal });
    if (typeof ResizeObserver === 'function') {
      this.resized = new ResizeObserver(this.follow);
      this.resized.observe(grid);
    }
    this.follow();
  }

  override componentDidUpdate(): void {
    this.follow();
  }

  override componentWillUnmount(): void {
    this.ended.abort();
    this.resized?.disconnect();
  }

  private readonly follow = (): void => {
    const grid = this.props.grid();
    const layout = grid && layoutOf(grid);
    if (!layout) return;
    const { state } = this;
    const { clientHeight: height, scrollTop: top } = grid;
    const rowAt = (y: number) => Math.max(0, Math.floor(y / layout.pitch));
    const isSame = state.layout?.columns === layout.columns && Math.abs(state.layout.pitch - layout.pitch) < 0.01;
    // Redraw only when less than half of the margin is left.
    const [near, far] = [height * (MARGIN / 2), height * MARGIN];
    if (isSame && state.from <= rowAt(top - near) && state.to > rowAt(top + height + near)) return;
    const players = [...grid.querySelectorAll<HTMLMediaElement>('audio, video')].filter(({ paused }) => !paused);
    const playing = players.map(player => player.closest<HTMLElement>('[data-asset]')?.dataset.asset ?? '');
    this.setState({ layout, from: rowAt(top - far), to: rowAt(top + height + far) + 1, playing });
  };

  override render({ assets, active, card }: LongGridProps, { layout, from, to, playing }: LongGridState): VNode[] {
    if (!layout) return assets.slice(0, FIRST_CARDS).map(card);
    const { columns, pitch, gap } = layout;
    const end = Math.ceil(assets.length / columns);
    const rows = new Set<number>();
    for (const id of new Set([active, ...playing])) {
      const index = assets.findIndex(asset => asset.id === id);
      if (index >= 0) rows.add(Math.floor(index / columns));
    }
    // When the list has become shorter, draw its last rows.
    for (let row = Math.min(from, Math.max(0, end - (to - from))); row < Math.min(to, end); row++) rows.add(row);
    const drawn: VNode[] = [];
    let next = 0;
    const skipTo = (row: number) => {
      const height = (row - next) * pitch - gap;
      if (row > next) drawn.push(<div key={`rows before ${row}`} style={{ gridColumn: '1 / -1', height: `${height}px` }} />);
    };
    for (const row of [...rows].sort((a, b) => a - b)) {
      skipTo(row);
      drawn.push(...assets.slice(row * columns, (row + 1) * columns).map(card));
      next = row + 1;
    }
    skipTo(end);
    return drawn;
  }
}
