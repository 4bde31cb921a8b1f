// Estimates the cost of a queue, records failed attempts, and queues failed shots again. Nothing is submitted here.
// No screen uses this module. Only tests and other unused modules import it.
import { Failure } from '../failure.ts';
import { money } from '../prices.ts';
import {
  effectiveVideoSettings,
  type VideoRunSettings,
  type VideoServiceModel,
  type WorkflowVideoJob,
  type WorkflowVideoRun,
} from './video-run.ts';
import { attemptPrice, validateVideoSettings } from './video-settings.ts';

const UNSTARTED = {
  state: 'pending',
  resumeState: '',
  taskId: '',
  images: null,
  media: null,
  relay: null,
  request: null,
  result: null,
  saved: null,
  error: '',
  failures: 0,
  attempt: 0,
  nextAt: 0,
  progress: 0,
} satisfies Partial<WorkflowVideoJob>;

/** `base`: one attempt for each job. `max`: with every retry. `unknown`: true if a job has no price and is in neither sum. */
export function videoCostEstimate(
  run: WorkflowVideoRun,
  jobs: readonly WorkflowVideoJob[],
  models: readonly VideoServiceModel[],
): { base: number; max: number; unknown: boolean } {
  let base = 0;
  let max = 0;
  let unknown = false;
  for (const job of jobs) {
    const settings = effectiveVideoSettings(run, job);
    const amount = attemptPrice(settings, models);
    unknown ||= amount === null;
    base += amount ?? 0;
    max += (amount ?? 0) * (1 + (settings.retries ?? 0));
  }
  return { base: money(base), max: money(max), unknown };
}

export function rememberFailedAttempt(
  run: WorkflowVideoRun,
  job: WorkflowVideoJob,
  message = job.error,
  time = Date.now(),
): void {
  const key = job.request?.key || `${job.id}:${job.attempt ?? 0}`;
  const taskId = job.taskId ?? '';
  job.attemptHistory ??= [];
  if (job.attemptHistory.some(record => record.key === key || (taskId && record.taskId === taskId))) return;
  job.attemptHistory.push({
    key,
    time,
    error: message || '生成失败',
    taskId,
    settings: structuredClone(effectiveVideoSettings(run, job)),
    prompt: job.prompt,
    request: structuredClone(job.request ?? null),
  });
}

/** Checks everything before it changes anything. The user then starts the queue again. */
export function requeueFailedWithSettings(
  run: WorkflowVideoRun,
  ids: readonly string[],
  settings: VideoRunSettings,
  models: readonly VideoServiceModel[],
  { uuid = () => crypto.randomUUID(), now = Date.now() }: { uuid?: () => string; now?: number } = {},
): WorkflowVideoJob[] {
  if (run.mode === 'running') throw new Failure('请先暂停队列，再为失败镜头换模型');
  if (!ids.length || new Set(ids).size < ids.length) throw new Failure('请选择失败镜头');
  const jobs = ids.map(id => {
    const job = run.jobs.find(one => one.id === id);
    if (job?.state === 'failed') return job;
    throw new Failure('镜头状态已变化；只能为已确认失败的镜头换模型，结果不明或仍在途的任务须先确认原请求');
  });
  for (const job of jobs) validateVideoSettings(settings, models, job);

  const { model, duration, ratio, resolution, retries } = settings;
  for (const job of jobs) {
    rememberFailedAttempt(run, job, job.error, now);
    Object.assign(job, UNSTARTED, { id: uuid(), nextSettings: { model, duration, ratio, resolution, retries } });
  }
  run.mode = 'ready';
  run.scope = null;
  run.message = `已为 ${jobs.length} 个失败镜头设置独立参数并重新排队；核对后点击“生成所选”才提交计费。`;
  return jobs;
}
