/**
 * Encodes records with very many entries. Each entry keeps its text until it is replaced. So a change encodes one entry and
 * copies the others, in pieces, and doesn't block the program.
 */
import { recordText } from '../disk/record-file.ts';

/** Entries must be replaced, never changed in place: otherwise their old text would be written. */
const texts = new WeakMap<object, Uint8Array>();

/** Remembers the text that an entry has in a file. */
export const rememberText = (entry: object, text: Uint8Array): void => void texts.set(entry, text);

function textOf(entry: object): Uint8Array {
  let text = texts.get(entry);
  if (!text) {
    text = Buffer.from(recordText(entry).replaceAll('\n', '\n    '));
    texts.set(entry, text);
  }
  return text;
}

const PIECE_BYTES = 1 << 20;

/** Takes the entries' remembered texts, and encodes everything else each time. */
function* parts(record: object, maps: readonly string[]): Generator<Uint8Array> {
  let first = true;
  for (const [key, value] of Object.entries(record)) {
    if (value === undefined) continue;
    yield Buffer.from(`${first ? '{' : ','}\n  ${JSON.stringify(key)}: `);
    first = false;
    const entries = maps.includes(key) ? Object.entries(value as Record<string, object>) : [];
    if (!entries.length) {
      yield Buffer.from(recordText(value).replaceAll('\n', '\n  '));
      continue;
    }
    for (const [n, [id, entry]] of entries.entries()) {
      yield Buffer.from(`${n ? ',' : '{'}\n    ${JSON.stringify(id)}: `);
      yield textOf(entry);
    }
    yield Buffer.from('\n  }');
  }
  yield Buffer.from(first ? '{}' : '\n}');
}

/**
 * The record's text in pieces of about a megabyte, the same bytes as from `recordText`. `maps` names the members that hold
 * entries.
 */
export const recordPieces = (record: object, maps: readonly string[]): (() => Iterable<Uint8Array>) =>
  function* () {
    let piece: Uint8Array[] = [];
    let size = 0;
    for (const part of parts(record, maps)) {
      piece.push(part);
      size += part.length;
      if (size < PIECE_BYTES) continue;
      yield Buffer.concat(piece);
      [piece, size] = [[], 0];
    }
    if (size) yield Buffer.concat(piece);
  };
