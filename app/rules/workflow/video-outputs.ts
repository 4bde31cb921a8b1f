// The saved videos of a shot, and which of them is used for editing and by later shots.
import { own } from '../records.ts';
import type { SavedVideo, VideoOutputVersion, WorkflowVideoJob, WorkflowVideoRun } from './video-run.ts';

type SavedVersion = VideoOutputVersion & { saved: SavedVideo };

/** A finished job with the video that later steps use. */
type VideoOutputJob = WorkflowVideoJob & SavedVersion;

/** Prefers the shot's id: a job that is queued again gets a new id, and would lose its versions. */
export const videoHistoryKey = (job: WorkflowVideoJob): string => job.shot?.id || job.historyKey || job.id;

export const videoVersionId = (saved: Partial<SavedVideo> | null | undefined): string =>
  saved?.id ? `${saved.id}:${saved.version || 1}` : '';

export function videoVersions(run: WorkflowVideoRun, job: WorkflowVideoJob): VideoOutputVersion[] {
  const history = own(run.videoHistory ?? {}, videoHistoryKey(job));
  return Array.isArray(history) ? history : [];
}

const isSaved = (version: VideoOutputVersion): version is SavedVersion => Boolean(version.saved?.dataUrl);

/** The version that the user chose, else the job's own result, else its last version. */
export function selectedVideoVersion(run: WorkflowVideoRun, job: WorkflowVideoJob | null | undefined): SavedVersion | null {
  if (!job) return null;
  const versions = videoVersions(run, job).filter(isSaved);
  const chosen = versions.find(({ id }) => id === job.selectedVideoVersionId);
  if (chosen) return chosen;
  const { saved, prompt, stylePrefix, refs, shot, request, taskId, result } = job;
  if (!saved?.dataUrl) return versions.at(-1) ?? null;
  const id = videoVersionId(saved);
  const settings = request?.settings ?? { ...run.settings, ...job.nextSettings };
  const ownResult = { id, saved, prompt, stylePrefix, refs, shot, request, taskId, result, settings };
  return versions.find(version => version.id === id) ?? ownResult;
}

/** Returns a copy of the job with the selected video. The job itself isn't changed. */
export function videoOutputJob(run: WorkflowVideoRun, job: WorkflowVideoJob | null | undefined): VideoOutputJob | null {
  const version = selectedVideoVersion(run, job);
  if (!job || !version) return null;
  return { ...job, ...version, request: version.request ?? null, id: job.id, index: job.index, state: 'succeeded' };
}

/** Returns the reason why the user can't choose another version now, or an empty text if they can. */
export function videoSelectionIssue(run: WorkflowVideoRun, job: WorkflowVideoJob): string {
  const underWay = ['preparing', 'submitting', 'processing', 'saving'].includes(job.state);
  const undecided = job.state === 'blocked' && (job.request || job.taskId);
  return run.mode === 'running' || underWay || undecided ? '请先暂停队列，并等待本镜在途任务完成' : '';
}

/** `error`: the user has to change something. `waiting`: the earlier shot's video is still to come. */
interface RelayAnswer {
  ready: boolean;
  source?: VideoOutputJob;
  error?: string;
  waiting?: string;
}

export function relayDependency(run: WorkflowVideoRun, job: WorkflowVideoJob): RelayAnswer {
  const from = job.shot?.continuityFrom;
  if (!from) return { ready: true };
  const earlier = run.jobs.find(({ shot }) => shot?.id === from);
  if (!earlier || earlier.index >= job.index)
    return { ready: false, error: '接力来源已失效或镜头顺序已变化，请重新整理接力设置' };
  const source = videoOutputJob(run, earlier);
  if (source) return { ready: true, source };
  const { state, index } = earlier;
  if (state === 'failed' || state === 'blocked') return { ready: false, error: `前一镜尚未成功归档，请先修复第 ${index} 镜` };
  if (Array.isArray(run.scope) && !run.scope.includes(index))
    return { ready: false, error: `第 ${index} 镜尚未归档且不在生成范围内，请先生成来源镜头或扩大范围` };
  return { ready: false, waiting: `等待第 ${index} 镜归档后接力` };
}
