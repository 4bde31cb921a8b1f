// What all ways of cutting a prompt document into shots share. A shot's text is always a slice of the document.

export interface SplitShot {
  title: string;
  text: string;
}

export interface SplitResult {
  shots: SplitShot[];
  /** A sentence for the user; may be empty. */
  note: string;
}

export const MOST_CHARACTERS = 500_000;
export const LONGEST_TITLE = 120;

/** How a heading line begins, and the numbers that it may count with: parts of regular expressions. */
export const HEADING_START = '^[ \\t]*(?:#{1,6}[ \\t]*)?[【[]?[ \\t]*';
export const HEADING_NUMBER = '[\\d一二三四五六七八九十百零]+';

export const normalizeDocument = (input: string): string =>
  input
    .replace(/^\uFEFF/, '')
    .replace(/\r\n?/g, '\n')
    .trim();
