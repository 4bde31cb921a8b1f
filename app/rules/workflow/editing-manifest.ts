// The saved shot videos of one video run, in order, as automatic editing imports them.
import { ALL_EPISODES, episodeJobs, episodeKey, episodeLabel } from './episode-scope.ts';
import { Failure } from '../failure.ts';
import { isId, objectOf } from '../records.ts';
import { productionScope, storedKeys } from '../stored-keys.ts';
import { videoOutputJob } from './video-outputs.ts';
import type { SavedVideo, VideoShot, WorkflowVideoRun } from './video-run.ts';

/**
 * One saved video in the manifest. The optional shot is needed when the manifest covers a single
 * episode, because validation works out the clip's episode from it.
 */
export interface ManifestClip {
  /** The shot's place in the run, from 1. */
  index: number;
  assetId: string;
  version: number;
  name: string;
  shot?: VideoShot;
}

export interface EditingManifest {
  version: 1;
  owner: string;
  projectId: string;
  projectName: string;
  runId: string;
  episodeId?: string;
  /** The `episodeKey` of the chosen episode. Missing if the manifest covers all episodes. */
  episodeScope?: string;
  clips: ManifestClip[];
  /** The places of the shots that have no saved video. */
  missing: number[];
}

/**
 * A manifest needs 1 to 200 clips. A longer one is refused as a whole, not cut.
 */
const MAX_CLIPS = 200;

export const editingKey = storedKeys.workflowEditing;

const isPosition = (value: unknown): value is number => Number.isInteger(value) && Number(value) >= 1;

/**
 * Throws at the first rule that is broken. The identity checks come first, then the lists, then
 * each clip.
 */
export function validateEditingManifest(value: unknown, owner: string, projectId: string, episodeId?: string): EditingManifest {
  const manifest: Partial<EditingManifest> = objectOf(value);
  if (!owner || manifest.owner !== owner || manifest.projectId !== projectId || !isId(projectId) || !isId(manifest.runId))
    throw new Failure('剪辑素材与当前账号或项目不一致');
  // Leaving out `episodeId` skips this check, while an empty text demands a manifest that has no
  // episode id.
  if (episodeId !== undefined && (manifest.episodeId ?? '') !== episodeId) throw new Failure('剪辑素材不属于当前集');
  productionScope(projectId, manifest.episodeId);
  const { clips, missing, episodeScope = ALL_EPISODES } = manifest;
  if (!Array.isArray(clips) || !clips.length || clips.length > MAX_CLIPS) throw new Failure('当前批次没有可转入的视频');
  if (!Array.isArray(missing) || !missing.every(isPosition)) throw new Failure('缺失镜头信息无效');
  // Called only because it throws for a key that is neither `ALL_EPISODES` nor a JSON text; the
  // label isn't used.
  episodeLabel(episodeScope);

  const seen = new Set<string>();
  // Starting from 0, each index must be greater than the one before: 2, 5, 9 passes, but 5, 2
  // fails at the second clip. This also rules out duplicate places.
  let previous = 0;
  for (const clip of clips) {
    const { index, assetId, version, shot }: Partial<ManifestClip> = objectOf(clip);
    // A clip without a shot has the key of an unset episode, so it fits only that scope or all
    // episodes.
    if (episodeScope !== ALL_EPISODES && episodeKey(shot) !== episodeScope) throw new Failure('剪辑素材不属于所选集数');
    if (!isId(assetId) || seen.has(assetId) || !isPosition(index) || index <= previous || !isPosition(version))
      throw new Failure('剪辑素材顺序或版本无效');
    seen.add(assetId);
    previous = index;
  }
  return manifest as EditingManifest;
}

/** Manifests with the same run, episode and clips have the same signature. */
export function editingSignature({ owner, projectId, runId, clips, episodeScope, episodeId }: EditingManifest): string {
  // Names and missing places are left out, so a changed clip name alone keeps the signature. A new
  // version or another order of clips changes it.
  const parts: unknown[] = [owner, projectId, runId, clips.map(clip => [clip.index, clip.assetId, clip.version])];
  if (episodeScope && episodeScope !== ALL_EPISODES) parts.push(episodeScope);
  if (episodeId) parts.push(episodeId);
  return JSON.stringify(parts);
}

/**
 * A missing or zero version is read from the address: "?version=4" gives 4. With no match the
 * result is NaN, which validation refuses as a version.
 */
const versionOf = (saved: SavedVideo): number => saved.version || Number(/[?&]version=(\d+)/.exec(saved.dataUrl)?.[1]);

/**
 * Takes the jobs from `episodeJobs` sorted by index, which gives the rising order that validation
 * demands. If no chosen shot has a saved video, validation throws instead of returning an empty
 * manifest.
 */
export function makeEditingManifest(run: WorkflowVideoRun | null | undefined, scope = ALL_EPISODES): EditingManifest {
  if (!run) throw new Failure('请先生成项目视频');
  const clips: ManifestClip[] = [];
  const missing: number[] = [];
  for (const job of episodeJobs(run.jobs, scope)) {
    // Follows the version that the user selected, so the clip can differ from the job's own latest
    // result.
    const output = videoOutputJob(run, job);
    if (!output?.saved) {
      missing.push(job.index);
      continue;
    }
    const { saved, shot } = output;
    // The shot is cloned, so that later edits to the run don't reach into the manifest.
    clips.push({
      index: job.index,
      assetId: saved.id,
      version: versionOf(saved),
      name: saved.name,
      ...(shot && { shot: structuredClone(shot) }),
    });
  }
  const manifest: EditingManifest = {
    version: 1,
    owner: run.owner,
    projectId: run.projectId,
    projectName: run.projectName,
    runId: run.id,
    ...(run.episodeId && { episodeId: run.episodeId }),
    ...(scope !== ALL_EPISODES && { episodeScope: scope }),
    clips,
    missing,
  };
  return validateEditingManifest(manifest, run.owner, run.projectId);
}
