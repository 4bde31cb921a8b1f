// Finds the scene headings that apply to each shot. Only the script's own headings count, not a place that a character mentions
// or that appears in a generated description.
import { cut, lineFeeds, lines, skipSpace } from '../../../rules/text.ts';
import { quotationTracker } from './quotations.ts';
import type { StudioEpisode } from './types.ts';

const NUMBER = '[\\d一二三四五六七八九十百零〇两]+';
const NAMED_SCENE = new RegExp(`^(?:场景|场次|地点)\\s*(?:第?${NUMBER}[场幕]?\\s*)?[：:、.．]`);
const NUMBERED_SCENE = new RegExp(
  `^(?:第\\s*${NUMBER}\\s*[场幕]|(?:场景|场次)\\s*${NUMBER}|\\d+[-－]\\d+|内景|外景|INT\\.|EXT\\.)(?:$|[\\s：:、])`,
  'i',
);
const PLACE = '[^：:“”「」『』‘’"。！？!?]{1,100}';
const DAYTIME = '(?:日|夜|晨|晚|黄昏|清晨)';
const LOCATION = new RegExp(`^(?:${PLACE}\\s+${DAYTIME}[\\s·/／-]*[内外]景?|[内外]景?[\\s·/／-]+${PLACE}\\s+${DAYTIME})$`);
const MAX_LOCATION_LENGTH = 200;

interface SceneHeading {
  start: number;
  end: number;
  text: string;
}

function isSceneHeading(line: string): boolean {
  const words = line
    .trim()
    .replace(/^#{1,6}\s*/, '')
    .replace(/^\*\*(.*)\*\*$/, '$1')
    .replace(/^[【[](场景|场次|地点)[】\]]\s*[：:]?/, '$1：')
    .replace(/^[【[](.*)[】\]]$/, '$1');
  return NAMED_SCENE.test(words) || NUMBERED_SCENE.test(words) || (words.length <= MAX_LOCATION_LENGTH && LOCATION.test(words));
}

/** The offsets refer to the text with line feeds as its line ends. */
export function studioSceneHeadings(text: string): SceneHeading[] {
  const quotations = quotationTracker('“”「」『』""');
  return lines(lineFeeds(text))
    .filter(line => !quotations.openBefore(line.text) && isSceneHeading(line.text))
    .map(line => ({ start: line.start, end: line.start + line.text.length, text: line.text.trim() }));
}

type Storyboard = Pick<StudioEpisode, 'script'> & { shots?: readonly { id: string; text: string }[] };

/** Finds a shot's text from the cursor on. Returns -1 if it is missing, or if it doesn't come next and occurs again later. */
function locate(script: string, text: string, cursor: number): number {
  const start = text ? script.indexOf(text, cursor) : -1;
  const skipped = start > skipSpace(script, cursor);
  return skipped && script.includes(text, start + 1) ? -1 : start;
}

/** The heading texts of each shot, by its id. */
export function studioEpisodeSceneContexts(episode: Storyboard): Map<string, string[]> {
  const script = lineFeeds(episode.script);
  const headings = studioSceneHeadings(script);
  const contexts = new Map<string, string[]>();
  let cursor = 0;
  let next = 0;
  for (const shot of episode.shots ?? []) {
    const text = lineFeeds(shot.text).trim();
    const start = locate(script, text, cursor);
    if (start < 0) {
      contexts.set(shot.id, []);
      continue;
    }
    cursor = start + text.length;
    while ((headings[next]?.start ?? Infinity) < start) next++;
    const firstInner = next;
    while ((headings[next]?.start ?? Infinity) < cursor) next++;
    const opensWithHeading = headings[firstInner]?.start === start;
    const applying = headings.slice(opensWithHeading ? firstInner : Math.max(0, firstInner - 1), next);
    contexts.set(
      shot.id,
      applying.map(heading => heading.text),
    );
  }
  return contexts;
}

export const studioShotContinuityContext = (
  episode: Storyboard,
  shot: { id: string },
  contexts = studioEpisodeSceneContexts(episode),
): string => cut((contexts.get(shot.id) ?? []).join('\n'), 2000);
