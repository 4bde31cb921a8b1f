// Turns a clip's transcript into the captions of one segment, and captions into a subtitle file.
import { lineFeeds } from '../../../rules/text.ts';
import type { Cue, PlanClip, Segment } from './types.ts';
import { byStart, clippedTo, readInterval, readText, timedItems } from './values.ts';

const readCues = (list: unknown, bound?: number): Cue[] =>
  timedItems(list, bound)
    .map(({ start, end, text }) => ({ start, end, text: readText(text, 10_000) }))
    .filter(cue => cue.text);

/** Returns the captions of a segment. Their times count from the segment's start. */
export function captionsForSegment(
  clip: Pick<PlanClip, 'subtitles'> | undefined,
  segment: Pick<Segment, 'start' | 'end' | 'kind'>,
): Cue[] {
  const range = readInterval(segment);
  if (!range || segment.kind === 'black') return [];
  return clippedTo(readCues(clip?.subtitles), range)
    .map(({ start, end, text }) => ({ start: start - range.start, end: end - range.start, text }))
    .sort(byStart);
}

function timecode(ms: number): string {
  const digits = (value: number, count: number) => String(Math.floor(value)).padStart(count, '0');
  return `${digits(ms / 3_600_000, 2)}:${digits((ms / 60_000) % 60, 2)}:${digits((ms / 1000) % 60, 2)},${digits(ms % 1000, 3)}`;
}

export const exportSrt = (cues: readonly Cue[]): string =>
  readCues(cues, Number.MAX_SAFE_INTEGER / 1000)
    .sort(byStart)
    .map((cue, index) => {
      const start = Math.round(cue.start * 1000);
      const end = Math.max(start + 1, Math.round(cue.end * 1000));
      // Leave out blank lines, because a blank line ends the cue in a subtitle file.
      const lines = lineFeeds(cue.text)
        .split('\n')
        .filter(line => /[^ \t]/.test(line));
      return `${[index + 1, `${timecode(start)} --> ${timecode(end)}`, ...lines].join('\r\n')}\r\n`;
    })
    .join('\r\n');
