// Which episode each shot of a video run belongs to.
import { Failure } from '../failure.ts';
import type { VideoShot, WorkflowVideoJob } from './video-run.ts';

export const ALL_EPISODES = 'all';

/** Always begins with a quotation mark, so that it never equals `ALL_EPISODES`. */
export const episodeKey = (shot?: Pick<VideoShot, 'episode'>): string => JSON.stringify(String(shot?.episode ?? '').trim());

export function episodeLabel(key: string): string {
  if (key === ALL_EPISODES) return '全部集数';
  let label: unknown;
  try {
    label = JSON.parse(key);
  } catch {
    // Refused below, like every key that is no text.
  }
  if (typeof label !== 'string') throw new Failure('集数范围无效，请重新选择');
  return label || '未设置集数';
}

export function episodeJobs<Job extends Pick<WorkflowVideoJob, 'index' | 'shot'>>(
  jobs: readonly Job[],
  key = ALL_EPISODES,
): Job[] {
  episodeLabel(key);
  const chosen = jobs.filter(job => key === ALL_EPISODES || episodeKey(job.shot) === key).sort((a, b) => a.index - b.index);
  if (key !== ALL_EPISODES && !chosen.length) throw new Failure('所选集数已不在当前队列，请重新选择范围');
  return chosen;
}

interface EpisodeGroup {
  key: string;
  label: string;
  indices: number[];
  complete: number;
  failed: number;
}

/** Returns the episodes in the order of their first shots. */
export function episodeGroups(jobs: readonly Pick<WorkflowVideoJob, 'index' | 'shot' | 'state' | 'saved'>[]): EpisodeGroup[] {
  const groups = new Map<string, EpisodeGroup>();
  for (const job of episodeJobs(jobs)) {
    const key = episodeKey(job.shot);
    const group = groups.get(key) ?? { key, label: episodeLabel(key), indices: [], complete: 0, failed: 0 };
    groups.set(key, group);
    group.indices.push(job.index);
    if (job.state === 'succeeded' && job.saved) group.complete++;
    if (job.state === 'failed') group.failed++;
  }
  return [...groups.values()];
}
