// JSON that holds files as text. To parse such a text with the rest holds up a page, or the main process, for long; so it is left
// out of the parsing and put in afterwards.
import { readChunks } from './bytes.ts';

/** A text in the pieces in which it comes. */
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

/** What ends a text in JSON, or stands for something else in it, or may not stand there. */
const SPECIAL = /["\\\x00-\x1f]/;

/** The same as `JSON.parse` of the whole. */
export function parsePieces(pieces: readonly string[]): unknown {
  const id = crypto.randomUUID();
  const frame: string[] = [];
  const texts: string[] = [];
  let isWithin = false;
  for (const piece of pieces) {
    const isPlain = piece !== '' && !SPECIAL.test(piece);
    if (!isPlain) frame.push(piece);
    // Added up, a text is only put together where somebody reads it.
    else if (isWithin) texts[texts.length - 1] += piece;
    // Outside a text, or after half an escape, this is no JSON.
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
