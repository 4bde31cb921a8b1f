// Finds the pictures that a prompt names. The search doesn't understand the text: it finds Anna's picture in "without Anna", too.
// So a name without "@" is only a suggestion that the user must confirm.
import { delimiterClass, isDelimiter, nameKey } from './references.ts';

/** A reference by its number, such as "图2", instead of by a name. */
export const NUMBERED_TOKEN = /^(?:图|图片|音频|视频)\d+$/;

export interface Matchable {
  id: string;
  name: string;
  aliases?: readonly string[];
}

export type MatchMode = 'full' | 'explicit' | 'strict';

export interface MatchResult<A extends Matchable> {
  matches: { asset: A; name: string; reason: string }[];
  issues: { name: string; status: 'missing' | 'ambiguous'; candidates: string[] }[];
}

/** Matches "@{名称}", "@名称" and "名称=@". The name may have spaces, except in "@名称". */
const REFERENCE = new RegExp(
  `@\\{([^}\\r\\n]+)\\}|@([^${delimiterClass}]+)|((?:[^${delimiterClass}]|[^\\S\\r\\n])+?)\\s*=\\s*@`,
  'g',
);

function indexBy<A extends Matchable>(assets: readonly A[], namesOf: (asset: A) => readonly string[]): Map<string, A[]> {
  const index = new Map<string, A[]>();
  for (const asset of assets) {
    for (const key of new Set(namesOf(asset).map(nameKey))) if (key) index.set(key, [...(index.get(key) ?? []), asset]);
  }
  return index;
}

/**
 * Whether the text from `start` to `end` is a whole word: "Ann" isn't one in "Anna". A name of one character needs delimiters on
 * both sides.
 */
function isWholeWord(text: string, start: number, end: number): boolean {
  const joinsWord = (at: number) => /^\w\w$/.test(text.charAt(at - 1) + text.charAt(at));
  const isEdge = (character: string) => !character || isDelimiter(character);
  return (
    !joinsWord(start) && !joinsWord(end) && (end - start > 1 || (isEdge(text.charAt(start - 1)) && isEdge(text.charAt(end))))
  );
}

export function matchReferenceCandidates<A extends Matchable>(
  prompt: string,
  assets: readonly A[],
  { mode = 'full', strictNames = [] }: { mode?: MatchMode; strictNames?: readonly string[] } = {},
): MatchResult<A> {
  const usable = assets.filter(asset => asset.id && nameKey(asset.name));
  const names = indexBy(usable, asset => [asset.name]);
  const aliases = indexBy(usable, asset => (mode === 'strict' ? [] : (asset.aliases ?? [])));
  const result: MatchResult<A> = { matches: [], issues: [] };
  const resolve = (name: string, reason: string) => {
    const candidates = names.get(nameKey(name)) ?? aliases.get(nameKey(name)) ?? [];
    const [asset] = candidates;
    if (asset && candidates.length === 1) {
      if (!result.matches.some(match => match.asset === asset)) result.matches.push({ asset, name, reason });
    } else if (!result.issues.some(issue => issue.name === name)) {
      result.issues.push({ name, status: asset ? 'ambiguous' : 'missing', candidates: candidates.map(one => one.name) });
    }
  };
  if (mode === 'strict') {
    for (const name of strictNames) resolve(name, '主体格式');
    return result;
  }

  const text = nameKey(prompt);
  const covered = new Uint8Array(text.length);
  for (const match of text.includes('@') ? text.matchAll(REFERENCE) : []) {
    covered.fill(1, match.index, match.index + match[0].length);
    const name = (match[1] ?? match[2] ?? match[3] ?? '').trim();
    if (name && !NUMBERED_TOKEN.test(name)) resolve(name, '明确引用');
  }
  if (mode !== 'full') return result;

  // Where names overlap, the longest one counts.
  for (const key of [...new Set([...names.keys(), ...aliases.keys()])].sort((a, b) => b.length - a.length)) {
    for (let start = text.indexOf(key); start >= 0; start = text.indexOf(key, start + 1)) {
      const end = start + key.length;
      if (covered.subarray(start, end).includes(1) || !isWholeWord(text, start, end)) continue;
      covered.fill(1, start, end);
      resolve(key, names.has(key) ? '正文名称 · 待确认' : '正文别名 · 待确认');
    }
  }
  return result;
}
