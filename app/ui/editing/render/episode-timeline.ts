// One episode as it is played into the recorder: its items in order, its captions and its character introductions.
import { Failure } from '../../../rules/failure.ts';
import { stringOf } from '../../../rules/records.ts';
import { captionsForSegment } from '../plan/captions.ts';
import { normalizeSettings } from '../plan/settings.ts';
import { clipsById, timelineSegments } from '../plan/timeline.ts';
import type { Cue, Episode, Segment, SourceClip } from '../plan/types.ts';
import { byStart } from '../plan/values.ts';
import type { Introduction } from './paint.ts';

const INTRODUCTION_SECONDS = 3;

export type EpisodeToRender = Partial<Omit<Episode, 'segments'>> & { segments: readonly Segment[] };

export interface TimelineItem {
  kind: 'video' | 'black';
  clip: SourceClip;
  /** For a black flash, `start` and `end` are seconds from the beginning of the flash. */
  segment: Segment;
  /** Seconds from the start of the episode. */
  timelineStart: number;
  /** The captions to burn in. Their times count from the item's start. */
  relativeCues: Cue[];
  /** The captions of the item even if none are burnt in, because the music gets quieter during dialogue. */
  dialogueCues: Cue[];
}

export interface EpisodeTimeline {
  segments: TimelineItem[];
  cues: Cue[];
  introductions: Introduction[];
  duration: number;
}

/** Each character is introduced once in an episode. `introduced` holds the characters that were introduced earlier. */
function introductionsOf({ clip, segment, timelineStart }: TimelineItem, introduced: Set<string>): Introduction[] {
  return [...(clip.analysis?.characters ?? [])].sort(byStart).flatMap(character => {
    const name = stringOf(character.name).trim();
    const from = Math.max(segment.start, character.start);
    const to = Math.min(segment.end, character.end);
    const identity = stringOf(character.characterId) || `${clip.id}:${name.toLowerCase()}`;
    if (!name || introduced.has(identity) || !(to > from)) return [];
    introduced.add(identity);
    const start = timelineStart + from - segment.start;
    return { name, start, end: start + Math.min(INTRODUCTION_SECONDS, to - from) };
  });
}

export function makeTimeline(episode: EpisodeToRender, clips: readonly SourceClip[], raw: unknown): EpisodeTimeline {
  const settings = normalizeSettings(raw);
  const index = clipsById(clips);
  // A prepared episode already contains its black flashes, so none are added.
  const planned = episode.effectsPrepared ? episode.segments : timelineSegments(episode.segments, clips, settings);
  const timeline: EpisodeTimeline = { segments: [], cues: [], introductions: [], duration: 0 };
  const introduced = new Set<string>();
  for (const given of planned) {
    if (given.enabled === false) continue;
    const clip = index.get(String(given.clipId));
    if (!clip?.file) throw new Failure('成片引用的素材不存在，请重新导入。');
    const kind = given.kind === 'black' ? 'black' : 'video';
    const start = Math.max(0, given.start);
    const end = kind === 'black' ? given.end : Math.min(clip.duration, given.end);
    if (!Number.isFinite(end) || !(end > start)) throw new Failure(`片段裁剪时间无效：${clip.name || '未命名素材'}`);

    const segment: Segment = { ...given, kind, start, end };
    const timelineStart = timeline.duration;
    const dialogueCues = captionsForSegment(clip, segment);
    const relativeCues = settings.subtitles ? dialogueCues : [];
    const item: TimelineItem = { kind, clip, segment, timelineStart, relativeCues, dialogueCues };
    timeline.segments.push(item);
    timeline.cues.push(...relativeCues.map(cue => ({ ...cue, start: timelineStart + cue.start, end: timelineStart + cue.end })));
    if (kind === 'video' && settings.characters) timeline.introductions.push(...introductionsOf(item, introduced));
    timeline.duration += end - start;
  }
  if (!timeline.segments.length) throw new Failure('没有启用的片段可以导出。');
  return timeline;
}
