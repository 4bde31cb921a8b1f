// Parses JSON that contains whole files as text. Parsing such long texts with the rest would block a page or the main process for
// too long. So they are left out of the parsing and put in afterwards.
import { readChunks } from './bytes.ts';

/** Reads a stream as text. Returns the text in the pieces in which it arrived. */
export async function readPieces(
  body: ReadableStream<Uint8Array> | null,
  maxBytes = Number.POSITIVE_INFINITY,
  tooLarge = () => new Error('The text is too long'),
): Promise<string[]> {
  const decoder = new TextDecoder();
  const pieces: string[] = [];
  if (body) await readChunks(body, chunk => pieces.push(decoder.decode(chunk, { stream: true })), maxBytes, tooLarge);
  return [...pieces, decoder.decode()];
}

/** Characters that end a text in JSON, begin an escape sequence, or aren't allowed in a text. */
const SPECIAL = /["\\\x00-\x1f]/;

/** Returns the same as `JSON.parse` for the whole text. */
export function parsePieces(pieces: readonly string[]): unknown {
  const id = crypto.randomUUID();
  const frame: string[] = [];
  const texts: string[] = [];
  let isWithin = false;
  for (const piece of pieces) {
    const isPlain = piece !== '' && !SPECIAL.test(piece);
    if (!isPlain) frame.push(piece);
    // `+=` is cheap: the engine joins the parts only when the text is read.
    else if (isWithin) texts[texts.length - 1] += piece;
    // If the piece isn't inside a text, or follows half an escape sequence, `frame` becomes invalid JSON. Then the whole text is
    // parsed below.
    else frame.push(`~${id}:${texts.push(piece) - 1}~`);
    isWithin = isPlain;
  }
  if (texts.length) {
    const places = new RegExp(`~${id}:(\\d+)~`);
    const putIn = (text: string, part: string, at: number) => text + (at % 2 ? texts[Number(part)] : part);
    const whole = (name: string, value: unknown) => {
      if (name.includes(id)) throw new SyntaxError('The name of a field came in pieces');
      return typeof value === 'string' && value.includes(id) ? value.split(places).reduce(putIn, '') : value;
    };
    try {
      return JSON.parse(frame.join(''), whole);
    } catch {}
  }
  return JSON.parse(pieces.join(''));
}
