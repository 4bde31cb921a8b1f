// Texts of many megabytes on their way out of a page. Whole, each step with them, such as writing them as JSON or handing them to the
// browser, makes the page stand still for seconds; so they go piece by piece.
import { nextTurn } from './turn.ts';

const PIECE = 1 << 18;

const isLong = (value: unknown): value is string => typeof value === 'string' && value.length > PIECE;

function* piecesOf(text: string): Generator<string> {
  for (let at = 0, end = 0; at < text.length; at = end) {
    end = at + PIECE;
    // No piece ends within a character.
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
    // Whoever takes the pieces without a pause would take them all at once.
    await nextTurn();
    const { done, value } = pieces.next();
    if (done) sink.close();
    else sink.enqueue(encoder.encode(value));
  };
  return new ReadableStream({ pull }, { highWaterMark: 0 });
}

/** What a request sends: a stream in place of a long text. */
export const textBody = (text: string): string | ReadableStream<Uint8Array> => (isLong(text) ? streamOf(piecesOf(text)) : text);

/** The same text as `JSON.stringify` gives. */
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

/** The same as a file, which no longer takes the page's time when it is copied or sent. */
export const jsonFile = (value: unknown): Promise<Blob> => new Response(jsonBody(value)).blob();
