/**
 * The text of records that grow with everything an account makes. Most of such a record stands there already: each entry keeps its
 * text as long as it isn't replaced, so that a change encodes one entry and copies the others, piece by piece, and holds no request
 * up meanwhile.
 */
import { recordText } from '../disk/record-file.ts';

/** It holds only because nobody changes an entry in place. */
const texts = new WeakMap<object, Uint8Array>();

/** The text that an entry already has in a file, inside its map. */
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

/** Entries come with their text, everything else is encoded anew. */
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

/** The same bytes as the record's text as a whole, in pieces of about a megabyte. `maps` names the members that hold entries. */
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
