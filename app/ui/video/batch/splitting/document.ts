// Shared by all ways of splitting a prompt document into shots. The text of a shot is always taken from the document.

export interface SplitShot {
  title: string;
  text: string;
}

export interface SplitResult {
  shots: SplitShot[];
  /** A sentence for the user; may be empty. */
  note: string;
}

export const MAX_CHARACTERS = 500_000;
export const LONGEST_TITLE = 120;

/** Parts of regular expressions: the beginning of a heading line, and the numbers in a heading. */
export const HEADING_START = '^[ \\t]*(?:#{1,6}[ \\t]*)?[【[]?[ \\t]*';
export const HEADING_NUMBER = '[\\d一二三四五六七八九十百零]+';

export const normalizeDocument = (input: string): string =>
  input
    .replace(/^\uFEFF/, '')
    .replace(/\r\n?/g, '\n')
    .trim();
