// Storyboard tables, pasted from a spreadsheet (tabs) or written in Markdown (pipes): one shot for each numbered row.
import { LABEL } from './headings.ts';
import { hasRows, type ManualCandidate, type ManualLine, type ManualRow, type Rows, rowTitle } from './lines.ts';
import { increasing, NUMBER, ordinal } from './numbers.ts';

const VISUAL_COLUMN = /^(?:画面|画面描述|画面内容|景别|运镜|镜头描述|时长|构图|visuals?|description|camera|duration|shot size)$/i;
const NUMBER_COLUMN = /^(?:镜号|镜头|镜头号|镜头编号|分镜|分镜号|分镜编号|序号|编号|shot(?: *(?:id|no\.?|number))?|no\.?|#)$/i;
const KEY_CELL = new RegExp(`^(?:(?:${LABEL})[ \\t]*#?)?(${NUMBER})$`, 'i');
const ALIGNMENT = /^:?-{2,}:?$/;

function tableCells(raw: string): string[] {
  if (raw.includes('\t')) return raw.split('\t').map(cell => cell.trim());
  if (!raw.includes('|')) return [];
  const cells = raw.split(/(?<!\\)\|/).map(cell => cell.replaceAll('\\|', '|').trim());
  if (cells[0] === '') cells.shift();
  if (cells.at(-1) === '') cells.pop();
  return cells;
}

interface TableLine {
  line: ManualLine;
  cells: string[];
  /** The cells without emphasis marks. */
  plain: string[];
  /** For a header, the column that numbers the shots; else -1. */
  keyColumn: number;
}

function tableLine(line: ManualLine): TableLine {
  const cells = tableCells(line.raw);
  const plain = cells.map(cell => cell.replace(/[*_]/g, '').trim());
  const keyColumn = plain.some(cell => VISUAL_COLUMN.test(cell)) ? plain.findIndex(cell => NUMBER_COLUMN.test(cell)) : -1;
  return { line, cells, plain, keyColumn };
}

/** Reads the rows below one header, up to the line where the table ends. `rows` is null if they can't be trusted. */
function readTable(lines: readonly TableLine[], headerAt: number): { rows: ManualRow[] | null; end: number } {
  const header = lines[headerAt]!;
  const rows: ManualRow[] = [];
  let end = headerAt + 1;
  for (; end < lines.length && lines[end]!.keyColumn < 0; end++) {
    const { line, cells, plain } = lines[end]!;
    if (!cells.length) {
      // If more rows follow a line without cells, that line belongs to a cell with line breaks. Don't use such a table: it would
      // end here, and its last shot would get all the remaining text.
      let next = end;
      while (lines[next]?.cells.length === 0) next++;
      return { rows: lines[next]?.keyColumn === -1 ? null : rows, end };
    }
    if (plain.every(cell => ALIGNMENT.test(cell))) continue;
    if (cells.length !== header.cells.length) return { rows: null, end };
    const key = plain[header.keyColumn];
    if (!key) continue;
    const number = KEY_CELL.exec(key)?.[1];
    if (!number) return { rows: null, end };
    rows.push({ kind: 'table', title: rowTitle(cells[header.keyColumn] ?? key), n: ordinal(number), ...line });
  }
  return { rows, end };
}

/** Joins tables with the same header into one storyboard if their numbers continue, or if each table has its own scene. */
function joinTables(tables: ManualCandidate[]): ManualCandidate[] {
  const [first, ...later] = tables;
  if (!first || !later.length || later.some(table => table.columns !== first.columns)) return tables;
  const rows: Rows = [...first.rows, ...later.flatMap(table => table.rows)];
  const inScenes = tables.every(table => table.scene);
  if (!inScenes && !increasing(rows)) return tables;
  const confidence = inScenes ? '独立场景、同结构表头与场内编号' : '同结构表头与跨表递增编号';
  return [{ ...first, rows, label: '多段分镜表格 · 按编号列', confidence }];
}

export function tableCandidates(
  textLines: readonly ManualLine[],
  headings: readonly ManualRow[],
): { candidates: ManualCandidate[]; ambiguous: boolean } {
  const lines = textLines.map(tableLine);
  const sceneLines = new Set(headings.filter(row => row.type === '场景').map(row => row.index));
  const tables: ManualCandidate[] = [];
  let ambiguous = false;
  for (let at = 0; at < lines.length; ) {
    const header = lines[at]!;
    if (header.keyColumn < 0) {
      at++;
      continue;
    }
    const { rows, end } = readTable(lines, at);
    if (!rows || !increasing(rows)) ambiguous = true;
    else if (hasRows(rows)) {
      // The header, and the scene heading above it, belong to the table's first shot.
      const scene = sceneLines.has(at - 1);
      rows[0].start = textLines[scene ? at - 1 : at]!.start;
      const columns = header.plain.join('|');
      tables.push({
        rows,
        kind: 'table',
        label: '分镜表格 · 按编号列',
        confidence: '分镜表头、固定列数与递增编号',
        columns,
        scene,
      });
    }
    at = end;
  }
  return { candidates: joinTables(tables), ambiguous };
}
