// Repairs storyboards that stored the shots of one segment separately. Joins these shots without using a model. Keeps a backup.
import { Failure } from '../../../rules/failure.ts';
import { isObject, own, setOwn } from '../../../rules/records.ts';
import { assertCompleteSegments, joinExplicitSegments, segmentSubshot } from './segments.ts';
import type { NovelScriptDraft, SegmentGroup, StudioEpisode, StudioShot } from './types.ts';

interface SegmentRepairPlan {
  shots: StudioShot[];
  groups: SegmentGroup[];
  /** The script and the shots' JSON when the plan was made. The plan is saved only if both are still the same. */
  source: string;
  before: string;
}

const splitPending = (episode: StudioEpisode): boolean => Boolean(episode.shotBatch?.jobs.some(job => job.request));

export function needsSegmentRepair(episode: StudioEpisode | undefined): boolean {
  if (!episode?.shots?.some(segmentSubshot)) return false;
  try {
    assertCompleteSegments(episode.shots);
    return false;
  } catch {
    return true;
  }
}

/** Keeps the white space around the parts, because shots that were cut by hand must give exactly the source when joined. */
function keepExactSlices(joined: Pick<SegmentRepairPlan, 'shots' | 'groups'>, parts: readonly StudioShot[]): void {
  const texts = new Map(parts.map(part => [part.id, part.text]));
  const groups = new Map(joined.groups.map(group => [group.id, group.originalIds]));
  for (const shot of joined.shots) {
    const ids = groups.get(shot.id);
    if (ids) shot.text = ids.map(id => texts.get(id)).join('');
  }
}

/** Returns the episode's shots with their segments joined, or null if there is nothing to join. */
export function segmentRepairPlan(episode: StudioEpisode | undefined): SegmentRepairPlan | null {
  if (!episode?.shots?.some(segmentSubshot)) return null;
  if (!episode.shotBatch?.complete || episode.shots.some(shot => shot.request) || splitPending(episode))
    throw new Failure('请先查询完成本集原请求，再修复片段。');
  const joined = joinExplicitSegments(episode.shots, episode.script);
  if (episode.shotBatch.method === 'manual') keepExactSlices(joined, episode.shots);
  return joined.groups.length ? { ...joined, source: episode.script, before: JSON.stringify(episode.shots) } : null;
}

/** Replaces the ids of this episode's chosen shots in every extraction selection, at any depth of the settings. */
function renameChosenShots(value: unknown, episodeId: string, newIds: ReadonlyMap<string, string>): void {
  if (typeof value !== 'object' || value === null) return;
  for (const [key, inner] of Object.entries(value)) {
    const chosen = key === 'extractionShotIds' && isObject(inner) ? own(inner, episodeId) : undefined;
    if (Array.isArray(chosen)) setOwn(inner, episodeId, [...new Set(chosen.map(id => newIds.get(id) ?? id))]);
    else renameChosenShots(inner, episodeId, newIds);
  }
}

export async function saveSegmentRepair(
  draft: NovelScriptDraft,
  episode: StudioEpisode,
  plan: SegmentRepairPlan,
  save: () => Promise<unknown>,
): Promise<void> {
  const { shots = [], segmentRepair } = episode;
  const { studio } = draft;
  const unchanged = draft.episodes.includes(episode) && episode.script === plan.source && JSON.stringify(shots) === plan.before;
  if (!unchanged || splitPending(episode)) throw new Failure('分镜已变化，请重新核对片段。');

  const newIds = new Map(plan.groups.flatMap(group => group.originalIds.map(id => [id, group.id ?? id] as const)));
  episode.segmentRepair = structuredClone({
    at: Date.now(),
    originalShots: shots,
    originalExtractionSettings: studio ?? {},
    groups: plan.groups,
  });
  episode.shots = plan.shots;
  // Don't add an empty settings object to a draft without settings: the draft's backup file could then not be read.
  if (studio) draft.studio = structuredClone(studio);
  renameChosenShots(draft.studio, episode.id, newIds);
  try {
    await save();
  } catch (error) {
    episode.shots = shots;
    if (segmentRepair) episode.segmentRepair = segmentRepair;
    else delete episode.segmentRepair;
    if (studio) draft.studio = studio;
    throw error;
  }
}
