// Reads the layout of one shot prompt: its labelled sections, its tables and who speaks in it.
import { nameKey } from '../../../rules/references.ts';
import { dialogueAt, dialogueSegments, joinNotes, type Speaker, speakerPrefix } from './dialogue.ts';
import {
  clean,
  type Heading,
  headingAt,
  isBlank,
  type KnownNames,
  knownNames,
  maskPromptQuotes,
  maskSpeech,
  promptFieldLabel,
  readBrackets,
  SPEECH_LABELS,
  visitGroupsAndStops,
} from './prompt-layout.ts';

/**
 * `start` is a position in the whole prompt. For a chunk from a table it is the start of the row,
 * not of the value.
 */
export interface Chunk extends Heading {
  value: string;
}

export interface Dialogue extends Speaker {
  /** The text that the dialogue was read from. */
  evidence: string;
  /** Where its row begins. */
  index: number;
}

interface ParsedPrompt {
  chunks: Chunk[];
  dialogues: Dialogue[];
  unquoted: string;
}

/**
 * All three texts have the same length, so a position found in one is valid in the others, and
 * adding `start` gives the position in the prompt.
 */
interface Row {
  start: number;
  end: number;
  text: string;
  /** The row with spaces in place of each quote and its quotation marks. */
  unquoted: string;
  /** The same, but with the quotation marks kept. */
  speech: string;
}

/**
 * A bracket with one of these labels doesn't begin a new field in the middle of a line: in
 * `【道具】青霜剑【音效】风` the sound stays in the value of 道具.
 */
const SOUND_LABELS = new Set(['声音', '音色', '音效', '画外音', '旁白']);
const SPEAKER_COLUMNS = new Set(['人物', '角色', '出场人物', '说话人']);
const FIELD_SEPARATORS = /[|｜；;]/g;
/**
 * No dialogue is looked for in these sections. The first words may stand anywhere in the label, so
 * 风格参考 matches, but the last group must be the whole label, so 音色参考 doesn't.
 */
const METADATA = /风格|负向|禁止|示例|参考资料|人物设定|^(?:声音|音色|音效|前缀|时长自检)$/;
/**
 * A known name alone on a row of these sections is a list entry, so it doesn't wait for speech on
 * the next row.
 */
const DECLARATION = /^(?:主体|出场人物|人物|角色|场景|背景|道具|音色参考|音频参考|图片参考|视频参考|参考视频)$/;

// ---- Rows

/** Returns the rows of a prompt. Each line is a row, but while a bracket is open, the next line belongs to the same row. */
function rowsOf(source: string): [start: number, end: number][] {
  const rows: [number, number][] = [];
  let start = 0;
  readBrackets(source, {
    lineFeed(at) {
      rows.push([start, at]);
      start = at + 1;
    },
  });
  // An unclosed bracket suppresses all later line feeds, so the rest of the prompt becomes one row
  // here.
  if (start < source.length) rows.push([start, source.length]);
  return rows;
}

const isTableRow = (row: Row) => row.text.trimStart().startsWith('|');

/** The rows of a prompt. A line with several fields gives one row for each field. */
function structureRows(source: string, unquoted: string, known: KnownNames): Row[] {
  const speech = maskSpeech(source);
  const rowAt = (start: number, end: number): Row => ({
    start,
    end,
    text: source.slice(start, end),
    unquoted: unquoted.slice(start, end),
    speech: speech.slice(start, end),
  });
  return rowsOf(source).flatMap(([start, end]) => {
    const row = rowAt(start, end);
    // A row that begins with dialogue stays whole, because `dialogueSegments` separates its
    // speakers later.
    if (!/[【[〔|｜；;]/.test(row.unquoted) || isTableRow(row) || dialogueAt(row.speech, known)) return [row];
    const pieces: Row[] = [];
    let from = 0;
    visitGroupsAndStops(row.unquoted, FIELD_SEPARATORS, (at, group) => {
      // A bracket at `from` already opens the current piece, and cutting there would add an empty
      // one. `【场景】竹林【道具】青霜剑` is cut only at 6, and the bracket stays with the new piece, while a
      // separator is skipped.
      const label = group && at > from && '【[〔'.includes(row.unquoted.charAt(at)) ? promptFieldLabel(group.inner) : '';
      const opensField = label && !SOUND_LABELS.has(label);
      const separates = !group && headingAt(row.unquoted.slice(at + 1));
      if (!opensField && !separates) return undefined;
      pieces.push(rowAt(start + from, start + at));
      from = separates ? at + 1 : at;
      return undefined;
    });
    return [...pieces, rowAt(start + from, end)].filter(piece => !isBlank(piece.unquoted));
  });
}

// ---- Tables

const tableCells = (text: string): string[] =>
  text
    .trim()
    .replace(/^\||\|$/g, '')
    .split(/(?<!\\)\|/)
    .map(clean);

const isDivider = (cells: readonly string[]) => cells.every(cell => /^:?-{2,}:?$/.test(cell));

/**
 * Carries the open section, the table headers and a waiting speaker from row to row. Rows must
 * therefore arrive in order, and `closeSection` must follow the last one, or its section is lost.
 */
class PromptReader {
  readonly chunks: Chunk[] = [];
  readonly dialogues: Dialogue[] = [];
  private section: Heading | undefined;
  private headers: string[] | undefined;
  /** A speaker alone on a row, whose speech is expected on the next. */
  private pending: { text: string; start: number; context: string } | undefined;

  constructor(
    private readonly source: string,
    private readonly known: KnownNames,
  ) {}

  read(row: Row, next: Row | undefined): void {
    if (this.continuesSpeaker(row)) return;
    if (isTableRow(row)) this.readTableRow(row, next);
    else this.readTextRow(row);
  }

  closeSection(end: number): void {
    // The value is cut from the source up to where the next row starts, so it includes quotes and
    // a separator skipped between rows: `出现人物：林川；场景：竹林` gives 林川； for the first field.
    if (this.section) this.chunks.push({ ...this.section, value: this.source.slice(this.section.start, end).trim() });
    this.section = undefined;
  }

  private isKnownSpeaker(text: string): boolean {
    return speakerPrefix(text, this.known)?.unknown === false;
  }

  private continuesSpeaker(row: Row): boolean {
    const { pending } = this;
    if (!pending) return false;
    // Cleared first, so that a row that doesn't continue the speaker is read normally, exactly
    // once.
    this.pending = undefined;
    const text = `${pending.text}\n${row.speech}`;
    const speaker = dialogueAt(text, this.known, pending.context);
    if (speaker) {
      this.dialogues.push({ ...speaker, evidence: this.source.slice(pending.start, row.end), index: pending.start });
      return true;
    }
    // A row may add only a note: after 林川 and （低声）, the speaker keeps waiting, and “好” on the
    // third row completes the dialogue. A blank row ends the wait.
    if (isBlank(row.speech) || !this.isKnownSpeaker(text)) return false;
    this.pending = { ...pending, text };
    return true;
  }

  private readTextRow(row: Row): void {
    if (isBlank(row.text)) return;
    this.headers = undefined;
    const heading = headingAt(row.unquoted);
    // A known name before a colon is a speaker, not a heading, so the section around it stays
    // open.
    if (heading && !this.known.has(nameKey(heading.label))) {
      this.closeSection(row.start);
      this.section = { ...heading, start: row.start + heading.start };
    }
    const label = this.section?.label ?? '';
    if (METADATA.test(label)) return;
    const context = SPEECH_LABELS.has(label) ? label : '';
    const speakers = dialogueSegments(row.speech).flatMap(segment => dialogueAt(segment, this.known, context) ?? []);
    for (const speaker of speakers) this.dialogues.push({ ...speaker, evidence: row.text, index: row.start });
    if (!speakers.length && !DECLARATION.test(label) && this.isKnownSpeaker(row.speech)) {
      this.pending = { text: row.speech, start: row.start, context };
    }
  }

  private readTableRow(row: Row, next: Row | undefined): void {
    this.closeSection(row.start);
    const cells = tableCells(row.text);
    if (isDivider(cells)) return;
    const labels = cells.map(promptFieldLabel);
    const isUnderlined = next && isTableRow(next) && isDivider(tableCells(next.text));
    // With a divider below, one field label is enough, so 备注 may stand beside 场景. Without one, at
    // least two cells are needed and all must be fields: `| 道具 | 剑 | 伞 |` is read as a pair
    // instead.
    if (labels.some(Boolean) && (isUnderlined || (labels.length >= 2 && labels.every(Boolean)))) this.headers = labels;
    else if (this.headers) this.readColumns(row, cells, this.headers);
    else this.readPair(row, cells, labels[0] ?? '');
  }

  private readColumns(row: Row, cells: readonly string[], headers: readonly string[]): void {
    const unquoted = tableCells(row.unquoted);
    const speakerColumn = headers.findIndex(label => SPEAKER_COLUMNS.has(label));
    const speechColumn = headers.indexOf('台词');
    // Without a 台词 column the index is -1 and the cell undefined, so the row gives chunks. A row
    // with speech gives no chunks, and its other cells become notes.
    if (speakerColumn >= 0 && cells[speechColumn]) {
      const speaker = speakerPrefix(unquoted[speakerColumn] ?? '', this.known);
      if (!speaker) return;
      const others = cells.filter((_, column) => column !== speakerColumn && column !== speechColumn);
      this.dialogues.push({
        ...speaker,
        annotation: joinNotes(speaker.annotation, ...others),
        evidence: row.text,
        index: row.start,
      });
      return;
    }
    for (const [column, label] of headers.entries()) {
      if (label && unquoted[column]) this.chunks.push({ label, known: true, start: row.start, value: cells[column] ?? '' });
    }
  }

  /** A row of a table without headers: a field and its value, or a speaker and the spoken words. */
  private readPair(row: Row, cells: readonly string[], label: string): void {
    const values = cells.slice(1);
    if (label && values[0]) {
      this.chunks.push({ label, known: true, start: row.start, value: values.join('、') });
      const evidence = values.join(' ');
      const speaker = SPEECH_LABELS.has(label) ? dialogueAt(evidence, this.known, label) : undefined;
      if (speaker) this.dialogues.push({ ...speaker, evidence, index: row.start });
      return;
    }
    // In `| 老郑 | 好 | 低声 |` the second cell is the speech and the cells after it are notes. The
    // first must be a known name, and a name without a second cell is ignored.
    const role = values.length ? this.known.get(nameKey(tableCells(row.unquoted)[0] ?? '')) : undefined;
    if (!role) return;
    this.dialogues.push({ role, annotation: joinNotes(...cells.slice(2)), unknown: false, evidence: row.text, index: row.start });
  }
}

export function parseAutomationPrompt(source: string, names: readonly string[] | KnownNames = []): ParsedPrompt {
  const known = knownNames(names);
  const unquoted = maskPromptQuotes(source);
  const rows = structureRows(source, unquoted, known);
  const reader = new PromptReader(source, known);
  // The next row is passed along because a header may be recognised only by the divider below it.
  for (const [index, row] of rows.entries()) reader.read(row, rows[index + 1]);
  reader.closeSection(source.length);
  return { chunks: reader.chunks, dialogues: reader.dialogues, unquoted };
}
