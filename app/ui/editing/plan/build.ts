// Turns the clips and their analysis into a plan, which says what time ranges of each clip to use. Suspected problems are marked,
// not cut out. A montage keeps only the best highlight of each clip, or the whole clip if it has none.
import { isObject, type JsonObject, objectOf } from '../../../rules/records.ts';
import { splitEpisodes } from './episodes.ts';
import { type EditingSettings, normalizeSettings } from './settings.ts';
import { clipIdOf, rangeFields } from './timeline.ts';
import type { CharacterAppearance, EditPlan, PictureIssue, PlanClip, Segment } from './types.ts';
import { byStart, clamp, clippedTo, EPSILON, type Interval, overlaps, readNumber, readText, timedItems } from './values.ts';

/**
 * Both limits are inclusive, and confidence alone isn't enough: `readScene` also asks for a
 * written reason.
 */
const SCENE_CHANGE_CONFIDENCE = 0.85;
const STORY_BOUNDARY_CONFIDENCE = 0.65;

type Item = JsonObject & Interval;

/**
 * A value that yields no number counts as 0, so a missing confidence fails the limits above and a
 * missing score ranks lowest.
 */
const readShare = (value: unknown, most = 1) => clamp(readNumber(value) ?? 0, 0, most);
/**
 * Keys are compared for equality later, so case and runs of white space are evened out: "Old
 * House" and "old house" become the same key.
 */
const readKey = (value: unknown) => readText(value, 200).replace(/\s+/g, ' ').toLowerCase();

/**
 * Stands in for the stretches that no scene covers. Its empty `sceneKey` makes the episode rules
 * compare clip ids instead.
 */
const NO_SCENE = {
  label: '',
  summary: '',
  sceneKey: '',
  sceneChange: false,
  sceneFromKey: '',
  storyBoundary: false,
  boundaryReason: '',
  boundaryConfidence: 0,
};

type Piece = typeof NO_SCENE & Interval & { boundaryAt?: number };

/**
 * The two flags hold only for a literal `true` with a non-empty reason and enough confidence; the
 * string "true" is refused. Without a scene key, the location and then the label serve as the key.
 */
function readScene(item: Item): Piece {
  const boundaryReason = readText(item.boundaryReason, 1000);
  const boundaryConfidence = readShare(item.boundaryConfidence);
  return {
    start: item.start,
    end: item.end,
    label: readText(item.label, 200),
    summary: readText(item.summary, 1000),
    sceneKey: readKey(item.sceneKey || item.location || item.label),
    sceneChange:
      item.sceneChange === true &&
      readText(item.sceneChangeReason, 1000) !== '' &&
      readShare(item.sceneChangeConfidence) >= SCENE_CHANGE_CONFIDENCE,
    sceneFromKey: readKey(item.sceneFromKey),
    storyBoundary: item.storyBoundary === true && boundaryReason !== '' && boundaryConfidence >= STORY_BOUNDARY_CONFIDENCE,
    boundaryAt: item.start,
    boundaryReason,
    boundaryConfidence,
  };
}

const readIssue = ({ start, end, reason, confidence }: Item): PictureIssue => ({
  start,
  end,
  reason: readText(reason, 1000) || '待人工复核的画面问题',
  confidence: readShare(confidence),
});

const readCharacter = (item: Item, clipId: string): CharacterAppearance => ({
  clipId,
  start: item.start,
  end: item.end,
  name: readText(item.name, 100),
  description: readText(item.description, 1500),
  characterId: readText(item.characterId, 250),
  identityStatus: item.identityStatus === 'confirmed' ? 'confirmed' : 'unconfirmed',
});

/** The middle of the best highlight, at most `longest` seconds of it. */
function selectHighlight(items: Item[], longest: number): (Interval & { reason: string }) | undefined {
  // Sorts a copy. The sort is stable, so of two equal scores the one that comes first in `items`
  // wins, which is the earlier one because `planClip` passes them in order of start.
  const [best] = [...items].sort((a, b) => readShare(b.score, 100) - readShare(a.score, 100));
  if (!best) return undefined;
  const length = Math.min(longest, best.end - best.start);
  // A highlight from 10 to 30 with `longest` 8 leaves 12 seconds over, 6 on each side, so 16 to 24
  // is used. A shorter highlight is used whole.
  const start = best.start + (best.end - best.start - length) / 2;
  return { start, end: start + length, reason: readText(best.reason, 1000) };
}

/** Divides the kept range into pieces without gaps. Where scenes overlap, the earlier one keeps the shared time. */
function sourcePieces(kept: Interval, scenes: Piece[]): Piece[] {
  const pieces: Piece[] = [];
  // Everything before the cursor is already covered, which works only if the scenes come sorted by
  // start. Keeping 0 to 10 with scenes 2 to 5 and 4 to 8 gives a filler 0 to 2, the scenes 2 to 5
  // and 5 to 8, and a filler 8 to 10.
  let cursor = kept.start;
  for (const scene of scenes) {
    const start = Math.max(cursor, scene.start);
    const end = Math.min(kept.end, scene.end);
    // Skips a scene that lies outside the kept range or under an earlier one. The cursor stays, so
    // the next piece still joins on without a gap.
    if (end - start <= EPSILON) continue;
    if (start - cursor > EPSILON) pieces.push({ ...NO_SCENE, start: cursor, end: start });
    // A story boundary belongs to the scene's start. If that start was cut away, as for the scene
    // that now begins at 5 instead of 4, the flag is dropped, while `boundaryAt` still holds 4.
    pieces.push({ ...scene, start, end, storyBoundary: scene.storyBoundary && start - scene.start <= EPSILON });
    cursor = end;
  }
  if (kept.end - cursor > EPSILON) pieces.push({ ...NO_SCENE, start: cursor, end: kept.end });
  return pieces;
}

function planClip(
  clip: PlanClip,
  index: number,
  settings: EditingSettings,
): Pick<EditPlan, 'segments' | 'warnings' | 'characters'> {
  const clipId = clipIdOf(clip, index);
  const name = readText(clip.name, 250) || `素材 ${index + 1}`;
  const duration = readNumber(clip.duration) ?? 0;
  if (duration <= EPSILON) return { segments: [], warnings: [`“${name}”时长无效，无法生成剪辑计划。`], characters: [] };

  // Reads one list of the analysis within the clip's duration. The order by start is what
  // `sourcePieces` relies on.
  const items = (list: string) => timedItems(objectOf(clip.analysis)[list], duration).sort(byStart);
  const warnings: string[] = [];
  const isMontage = settings.mode === 'montage';
  const highlight = isMontage ? selectHighlight(items('highlights'), settings.highlightDuration) : undefined;
  if (isMontage && !highlight) warnings.push(`“${name}”没有有效的 AI 精彩片段分析，已保留整条素材；未自动猜测精彩内容。`);
  const kept = highlight ?? { start: 0, end: duration };
  const issues = items('issues').map(readIssue);
  // An issue outside the kept range gives no warning, so a montage reports only what its highlight
  // shows.
  if (issues.some(issue => overlaps(issue, kept))) warnings.push(`“${name}”有待复核的画面问题，仅作标记，未自动删除素材。`);

  // `planned` repeats the times as first planned. `isCutByHand` compares them with the current
  // times to find out whether the user has trimmed the segment, so they must not follow later
  // edits.
  const segments = sourcePieces(kept, items('scenes').map(readScene)).map(
    (piece, count): Segment => ({
      id: `${clipId}:segment:${count + 1}`,
      clipId,
      ...rangeFields(piece),
      planned: { start: piece.start, end: piece.end },
      label: piece.label || name,
      summary: piece.summary || (highlight?.reason ?? ''),
      sceneKey: piece.sceneKey,
      enabled: true,
      source: highlight ? 'highlight' : 'full',
      sceneChange: piece.sceneChange,
      sceneFromKey: piece.sceneFromKey,
      storyBoundary: piece.storyBoundary,
      ...(piece.boundaryAt !== undefined && { boundaryAt: piece.boundaryAt }),
      boundaryReason: piece.boundaryReason,
      boundaryConfidence: piece.boundaryConfidence,
      issues: clippedTo(issues, piece),
    }),
  );
  const seen = settings.characters ? items('characters').map(item => readCharacter(item, clipId)) : [];
  return { segments, warnings, characters: clippedTo(seen, kept).filter(character => character.name) };
}

/** Problems become warnings instead of errors, so the plan may have no segments. */
export function buildPlan(clips: readonly PlanClip[], raw?: unknown): EditPlan {
  const settings = normalizeSettings(raw);
  const list: readonly PlanClip[] = Array.isArray(clips) ? clips : [];
  // An entry that isn't an object is skipped but still uses up its index: in a list of null and
  // one unnamed clip, that clip is called `素材 2`.
  const parts = list.flatMap((clip, index) => (isObject(clip) ? [planClip(clip, index, settings)] : []));
  const segments = parts.flatMap(part => part.segments);
  const episodes = splitEpisodes(segments, settings, list);
  // The set drops repeated texts and keeps the order: the clips' warnings first, then those of the
  // episodes.
  const warnings = [...new Set([...parts, ...episodes].flatMap(part => part.warnings))];
  return { settings, segments, warnings, characters: parts.flatMap(part => part.characters), episodes };
}
