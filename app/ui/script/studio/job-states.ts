// The state of a batch's jobs and of an episode's shots, as the runner and the buttons read it.
import { studioShotDescription } from '../../../rules/prompt-display.ts';
import type { StudioBatch, StudioEpisode, StudioJob, StudioShot } from '../core/types.ts';

const unsent = (job: StudioJob) => !job.result && !job.request;

/** The job whose request is saved, and perhaps sent, but not yet answered. */
export const pendingJob = (batch: StudioBatch | undefined): StudioJob | undefined =>
  batch?.jobs.find(job => job.request && !job.result);

export const failedJob = (batch: StudioBatch | undefined): StudioJob | undefined =>
  batch?.jobs.find(job => unsent(job) && job.failedRequest);

/** The job whose answer broke off. The shots that arrived wait for the user's review. */
export const jobUnderReview = (batch: StudioBatch | undefined): StudioJob | undefined =>
  batch?.jobs.find(job => unsent(job) && job.streamRecovery);

/** The job with the text that an earlier answer didn't cover. */
export const remainderJob = (batch: StudioBatch | undefined): StudioJob | undefined =>
  batch?.jobs.find(job => unsent(job) && job.continuationOf);

export const awaitsReview = (batch: StudioBatch | undefined): boolean =>
  batch?.complete === true && batch.assetReview?.confirmed === false;

export const pendingShots = (episode: StudioEpisode): StudioShot[] => (episode.shots ?? []).filter(shot => shot.request);

/** True if descriptions or chosen assets would be lost when these shots replace the episode's own. */
export function dropsWork(episode: StudioEpisode, shots: StudioShot[] = []): boolean {
  const kept = new Set<unknown>(shots.flatMap(shot => [shot.prompt, shot.assetIds]));
  return (episode.shots ?? []).some(
    shot => (studioShotDescription(shot, episode) && !kept.has(shot.prompt)) || (shot.assetIds && !kept.has(shot.assetIds)),
  );
}

/**
 * Joins the shots of the answered jobs. Shots that are already in the episode stay as they are: the user may have edited them, or
 * paid for their descriptions, before the rest of the text was split.
 */
export function answeredShots(episode: StudioEpisode, batch: StudioBatch): StudioShot[] {
  const present = new Map(episode.shots?.map(shot => [shot.id, shot]));
  return batch.jobs.flatMap(job => job.result?.shots ?? []).map(shot => present.get(shot.id) ?? structuredClone(shot));
}
