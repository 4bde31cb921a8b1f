// A table for many records, and the pager below it. Rows are keyed, so a refresh keeps the focus and the scroll position.
import type { ComponentChildren, VNode } from 'preact';
import { useLayoutEffect, useRef } from 'preact/hooks';
import { Button } from './button.tsx';

export interface Column<Row> {
  head: ComponentChildren;
  /** The column's name, if `head` isn't text. */
  label?: string;
  cell(row: Row, index: number): ComponentChildren;
  /** Aligns the column to the right, for numbers and actions. */
  right?: boolean;
  /** In pixels. Columns without a width share the remaining space. */
  width?: number;
  /** In a table with two lines per row: the column's share of the free space in the first line. */
  share?: number;
  /** In a table with the class `two-lined`: moves into a second line of each row when the window is narrow. */
  secondLine?: boolean;
  class?: string;
}

interface TableProps<Row> {
  /** Says what the table lists, for screen readers. */
  label: string;
  columns: readonly Column<Row>[];
  rows: readonly Row[];
  keyOf(row: Row, index: number): string | number;
  /** Shown while there are no rows, for example "loading" or an error. */
  empty: ComponentChildren;
  busy?: boolean;
  /** The page that the rows belong to. Another page is shown from its first row on. */
  page?: number;
  selected?(row: Row): boolean;
  rowAttributes?(row: Row): Record<string, string | undefined>;
  id?: string;
  bodyId?: string;
  class?: string;
}

const classOf = <Row,>(column: Column<Row>) =>
  [column.right && 'right', column.secondLine && 'second-line', column.class].filter(Boolean).join(' ') || undefined;

const firstLine = <Row,>(columns: readonly Column<Row>[]) =>
  columns
    .filter(column => !column.secondLine)
    .map(({ width, share = width ? 0 : 1 }) => (share ? `minmax(0, ${share}fr)` : `${width}px`))
    .join(' ');

export function Table<Row>(props: TableProps<Row>): VNode {
  const { label, columns, rows, keyOf, empty, busy, page, selected, rowAttributes, id, bodyId } = props;
  const head = useRef<HTMLTableSectionElement>(null);
  const shownPage = useRef(page);
  useLayoutEffect(() => {
    if (page !== shownPage.current) head.current?.scrollIntoView({ block: 'nearest' });
    shownPage.current = page;
  }, [page]);
  return (
    <div class={`table-wrap ${props.class ?? ''}`} style={{ '--columns': firstLine(columns) }}>
      <table class="table" id={id} aria-label={label} aria-busy={busy || undefined}>
        <thead ref={head}>
          <tr>
            {columns.map((column, index) => (
              <th
                key={index}
                scope="col"
                class={classOf(column)}
                style={column.width ? { width: `${column.width}px` } : undefined}
              >
                {column.head}
              </th>
            ))}
          </tr>
        </thead>
        <tbody id={bodyId}>
          {rows.map((row, rowIndex) => (
            <tr key={keyOf(row, rowIndex)} data-selected={selected?.(row) ? '' : undefined} {...rowAttributes?.(row)}>
              {columns.map((column, index) => (
                <td
                  key={index}
                  class={classOf(column)}
                  data-label={column.label ?? (typeof column.head === 'string' ? column.head : undefined)}
                >
                  {column.cell(row, rowIndex)}
                </td>
              ))}
            </tr>
          ))}
          {!rows.length && (
            <tr>
              <td class="empty" colSpan={columns.length}>
                {empty}
              </td>
            </tr>
          )}
        </tbody>
      </table>
    </div>
  );
}

interface PagerProps {
  /** Says what is paged, for screen readers. */
  label?: string;
  /** Counted from 1. */
  page: number;
  /** For a list that is read by cursor: `page + 1` if there are more entries. */
  pages: number;
  disabled?: boolean;
  ids?: { previous?: string; text?: string; next?: string };
  onChange(page: number): void;
  /** Replaces the text between the buttons, "第 1 / 12 页". */
  children?: ComponentChildren;
}

export function Pager({ label = '分页', page, pages, disabled, ids, onChange, children }: PagerProps): VNode {
  return (
    <nav class="pager" aria-label={label}>
      <Button size="s" id={ids?.previous} disabled={disabled || page <= 1} onClick={() => onChange(page - 1)}>
        上一页
      </Button>
      <span class="muted number" id={ids?.text} aria-live="polite">
        {children ?? `第 ${page} / ${Math.max(1, pages)} 页`}
      </span>
      <Button size="s" id={ids?.next} disabled={disabled || page >= pages} onClick={() => onChange(page + 1)}>
        下一页
      </Button>
    </nav>
  );
}
