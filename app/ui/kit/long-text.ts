// Sends very long texts from a page in pieces. Converting or sending many megabytes at once would freeze the page for seconds.
import { nextTurn } from './turn.ts';

const PIECE = 1 << 18;

const isLong = (value: unknown): value is string => typeof value === 'string' && value.length > PIECE;

function* piecesOf(text: string): Generator<string> {
  for (let at = 0, end = 0; at < text.length; at = end) {
    end = at + PIECE;
    // Don't cut a character that takes two code units.
    if ((text.charCodeAt(end - 1) & 0xfc00) === 0xd800) end--;
    yield text.slice(at, end);
  }
}

function* jsonPieces(frame: string[], texts: string[]): Generator<string> {
  for (const [at, part] of frame.entries()) {
    yield* piecesOf(part);
    const text = texts[at];
    if (text === undefined) return;
    yield '"';
    for (const piece of piecesOf(text)) yield JSON.stringify(piece).slice(1, -1);
    yield '"';
  }
}

function streamOf(pieces: Generator<string>): ReadableStream<Uint8Array> {
  const encoder = new TextEncoder();
  const pull = async (sink: ReadableStreamDefaultController<Uint8Array>) => {
    // Let other work run between the pieces. Otherwise a fast reader would take all pieces in one turn and freeze the page.
    await nextTurn();
    const { done, value } = pieces.next();
    if (done) sink.close();
    else sink.enqueue(encoder.encode(value));
  };
  return new ReadableStream({ pull }, { highWaterMark: 0 });
}

/** The body of a request. A long text becomes a stream. */
export const textBody = (text: string): string | ReadableStream<Uint8Array> => (isLong(text) ? streamOf(piecesOf(text)) : text);

/** Returns the value as JSON for the body of a request. A long text becomes a stream. */
export function jsonBody(value: unknown): string | ReadableStream<Uint8Array> {
  const texts: string[] = [];
  const place = crypto.randomUUID();
  const frame = JSON.stringify(value, (_key, field) => {
    if (!isLong(field)) return field;
    texts.push(field);
    return place;
  });
  return texts.length ? streamOf(jsonPieces(frame.split(`"${place}"`), texts)) : textBody(frame);
}

/** Returns the value as a JSON file. Copying or sending the file doesn't block the page. */
export const jsonFile = (value: unknown): Promise<Blob> => new Response(jsonBody(value)).blob();
