// Finds out who speaks in a line of a prompt.
import { nameKey } from '../../../rules/references.ts';
import {
  clean,
  headingAt,
  isBlank,
  isCameraLabel,
  type KnownNames,
  piecesOf,
  promptFieldLabel,
  SPEECH_LABELS,
  trimPrefix,
  visitGroupsAndStops,
} from './prompt-layout.ts';

export interface Speaker {
  /** A known name is spelled as in `KnownNames`, any other name as in the prompt. */
  role: string;
  /** What is noted about the line, such as "画外音" or "低声". */
  annotation: string;
  unknown: boolean;
}

const QUOTE_CLOSERS = new Map([
  ['“', '”'],
  ['「', '」'],
  ['『', '』'],
  ['"', '"'],
]);
const DELIMITERS = /[:：=“「『"]|(?<=\s)[—–-](?=\s)/g;
const SEGMENT_ENDS = /[“「『"；;]/g;
const LONGEST_SPEAKER = 30;
const MAX_HEADINGS = 3;

export const joinNotes = (...notes: string[]): string => notes.join(' ').trim();

export function speakerPrefix(prefix: string, known: KnownNames): Speaker | undefined {
  const text = trimPrefix(prefix);
  const spelling = (name: string) => known.get(nameKey(clean(name)));
  const whole = spelling(text);
  if (whole) return { role: whole, annotation: '', unknown: false };

  let plain = '';
  const notes: string[] = [];
  for (const piece of piecesOf(text)) {
    if (typeof piece === 'string') plain += piece;
    else if (!isBlank(plain)) notes.push(piece.inner);
    else if (spelling(piece.inner)) plain = clean(piece.inner);
    else {
      const label = promptFieldLabel(piece.inner);
      notes.push(SPEECH_LABELS.has(label) ? label : piece.inner);
    }
  }
  const annotation = joinNotes(...notes);
  const name = clean(plain).replace(/^(?:台词|对白|对话|画外音|旁白)\s*[:：]\s*/, '');
  const withoutVerb = name.replace(/(?:说道|问道|喊道|说|问)$/, '').trim();
  const role = spelling(name) ?? spelling(withoutVerb);
  if (role) return { role, annotation, unknown: false };
  const isName = withoutVerb.length <= LONGEST_SPEAKER && /^[\p{L}\p{N}_·]+$/u.test(withoutVerb);
  return isName && !promptFieldLabel(withoutVerb) ? { role: withoutVerb, annotation, unknown: true } : undefined;
}

const mayHoldDialogue = (label: string) =>
  SPEECH_LABELS.has(label) || label === '正文' || label === '提示词' || isCameraLabel(label);

/** Where the speaker ends and the speech begins; -1 without such a place. */
function delimiterIn(text: string): number {
  let found = -1;
  visitGroupsAndStops(text, DELIMITERS, (at, group) => {
    if (group) return undefined;
    found = at;
    return text.length;
  });
  return found;
}

/** The speaker of a text that holds a line of dialogue. `context` is the label of the section that contains the text. */
export function dialogueAt(text: string, known: KnownNames, context = ''): Speaker | undefined {
  let content = trimPrefix(text);
  let notes = context;
  for (let peeled = 0; peeled < MAX_HEADINGS; peeled++) {
    const heading = headingAt(content);
    if (!heading?.known || !mayHoldDialogue(heading.label)) break;
    notes += ` ${heading.label}`;
    content = content.slice(heading.start);
  }
  const delimiter = delimiterIn(content);
  if (delimiter < 0) return undefined;
  const speaker = speakerPrefix(content.slice(0, delimiter), known);
  const speech = content
    .slice(delimiter)
    .replace(/^[:：=—–-]/, '')
    .trim();
  if (!speaker || !speech) return undefined;
  // Any word before a colon could be a heading. An unknown name is a speaker only before quotes or in a dialogue section.
  if (speaker.unknown && !QUOTE_CLOSERS.has(speech.charAt(0)) && !notes.includes('台词')) return undefined;
  return { ...speaker, annotation: joinNotes(notes, speaker.annotation) };
}

/** Splits a row into pieces, because it may hold several speakers. A piece ends with its quote or at a semicolon. */
export function dialogueSegments(text: string): string[] {
  const segments: string[] = [];
  let start = 0;
  visitGroupsAndStops(text, SEGMENT_ENDS, (at, group) => {
    const closer = QUOTE_CLOSERS.get(text.charAt(at));
    const quoteEnd = closer ? text.indexOf(closer, at + 1) + 1 : 0;
    if (group || (closer && !quoteEnd)) return undefined;
    segments.push(text.slice(start, quoteEnd || at));
    start = quoteEnd || at + 1;
    return start;
  });
  return [...segments, text.slice(start)].map(segment => segment.replace(/^[\s，,；;]+/, '')).filter(Boolean);
}
