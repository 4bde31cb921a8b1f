import { pause } from '../../rules/waits.ts';

const PIECE = 1 << 21;

export const isLong = (text: unknown): text is string => typeof text === 'string' && text.length > PIECE;

/**
 * A text as a file. The browser needs seconds to take in many megabytes of text, during which the page stands still; so it gets them
 * piece by piece.
 */
export async function fileOf(text: string): Promise<Blob> {
  const pieces: Blob[] = [];
  for (let at = 0; at < text.length; ) {
    if (at) await pause(0);
    // No piece ends within a character.
    const piece = text.slice(at, at + PIECE).replace(/(?<=.)[\ud800-\udbff]$/s, '');
    pieces.push(new Blob([piece]));
    at += piece.length;
  }
  return new Blob(pieces);
}
