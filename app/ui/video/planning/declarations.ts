// The names that a field such as "主体" or "场景" lists.
import { nameKey } from '../../../rules/references.ts';
import {
  clean,
  isBlank,
  type KnownNames,
  knownNames,
  leadingGroup,
  piecesOf,
  trimPrefix,
  visitGroupsAndStops,
} from './prompt-layout.ts';

interface DeclaredName {
  name: string;
  /** The notes in brackets behind the name. */
  annotation: string;
}

/**
 * Lines are NFKC-normalised before they are split, so full-width commas, semicolons and bars
 * already match their ASCII forms here.
 */
const SEPARATORS = /[,、;|]/g;
const SEPARATORS_AND_PROSE = /[,、;|:。“”「」]/g;

export const firstParagraph = (text: string): string => text.split(/\n\s*\n/, 1)[0] ?? '';

/**
 * An empty JSON list is still a list and declares no names. Undefined sends the caller on to read
 * the value as plain lines.
 */
function jsonNames(value: string): string[] | undefined {
  if (!value.trimStart().startsWith('[')) return undefined;
  try {
    const list: unknown = JSON.parse(value);
    return Array.isArray(list) && list.every(item => typeof item === 'string') ? list : undefined;
  } catch {
    return undefined;
  }
}

/** Splits a line into names. Returns undefined for prose, which ends the list. The first line never counts as prose. */
function tokensOf(line: string, isFirst: boolean): string[] | undefined {
  const tokens: string[] = [];
  let start = 0;
  let isProse = false;
  // Separators inside brackets don't split. On a later line, a stop such as ":" marks prose:
  // "A:走来" gives undefined, while "A、B" gives two tokens.
  visitGroupsAndStops(line, isFirst ? SEPARATORS : SEPARATORS_AND_PROSE, (at, group) => {
    if (group) return undefined;
    isProse ||= !',、;|'.includes(line.charAt(at));
    tokens.push(line.slice(start, at));
    start = at + 1;
    return start;
  });
  return isProse ? undefined : [...tokens, line.slice(start)];
}

/**
 * A token that matches a known name stays whole, even with spaces in it. Otherwise "A B(画外)"
 * becomes two names that share the note 画外. Brackets before any name hold the name itself, so
 * "(A)" gives A.
 */
function namesIn(token: string, known: KnownNames): DeclaredName[] {
  const spelling = known.get(nameKey(clean(token)));
  if (spelling) return [{ name: spelling, annotation: '' }];
  let plain = '';
  const notes: string[] = [];
  for (const piece of piecesOf(token)) {
    if (typeof piece === 'string') plain += piece;
    else if (isBlank(plain) && /^[@\p{L}\p{N}_·\s]+$/u.test(piece.inner)) plain += piece.inner;
    else notes.push(piece.inner);
  }
  const names = clean(plain).split(/\s+/).filter(Boolean);
  return names.map(name => ({ name, annotation: notes.join(' ') }));
}

export function declarationNames(value: string, names: readonly string[] | KnownNames = []): DeclaredName[] {
  const listed = jsonNames(value);
  if (listed) return listed.map(name => ({ name, annotation: '' }));
  const known = knownNames(names);
  const entries: DeclaredName[] = [];
  for (const [index, written] of firstParagraph(value).split('\n').entries()) {
    const line = clean(trimPrefix(written)).normalize('NFKC');
    const group = leadingGroup(line);
    // A line that is one bracket group from end to end is unwrapped first, or its separators would
    // be skipped.
    const tokens = tokensOf(group?.end === line.length ? group.inner : line, index === 0);
    // Prose drops its own line and the rest of the paragraph, but keeps the names found so far.
    if (!tokens) break;
    entries.push(...tokens.flatMap(token => namesIn(token, known)));
  }
  return entries;
}
