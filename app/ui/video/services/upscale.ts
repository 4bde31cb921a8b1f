// The cloud may upscale a finished video before anyone may use it. While a task has an upscaling job, only the result of that job
// may be played, saved or downloaded. So code that shows or fetches a video must ask `primary` first.
import { onPageEvent } from '../../../rules/events.ts';
import { Failure } from '../../../rules/failure.ts';
import { isObject, objectOf, own, stringOf } from '../../../rules/records.ts';
import type { Presentation } from '../../../rules/task-presentation.ts';
import type { DaveduProjectTasks } from '../../kit/contracts/video.ts';
import { inView } from '../../kit/page/visible.ts';
import { publish } from '../../kit/publish.ts';
import { request } from '../../kit/request.ts';
import { currentView } from '../current-view.ts';
import type { VideoTaskRecord, VideoUpscaleJob } from '../tasks/record.ts';
import { openUpscaleDialog, placeUpscaleButton } from './upscale-dialog.tsx';

type Task = Partial<
  Pick<VideoTaskRecord, 'parentTaskId' | 'projectId' | 'status' | 'mediaExpired' | 'localResult' | 'upscaleDelivery'>
>;

/** A job with the address of its result. "checking" means that it isn't known yet whether the finished task has a job. */
export type Delivery = Partial<VideoUpscaleJob> & { taskId: string; status: string; contentUrl?: string };

const PATH = '/api/user/video-upscales';
/**
 * A tick only checks whether a read is due. Reads start at least 15 seconds apart, or 60 seconds
 * after a failure, unless a refresh or reset brings them forward.
 */
const TICK_MS = 5_000;
const GAP_MS = 15_000;
const AFTER_FAILURE_MS = 60_000;
const LIMIT_MS = 20_000;
const IDS_PER_READ = 30;
const UNREADABLE = '暂时无法读取视频处理状态';

const LABELS: Record<string, string> = { succeeded: '生成完成', failed: '视频处理失败', uncertain: '结果核对中' };
/** The states in which a task may have an upscaled result. */
const FINISHED = new Set(['succeed', 'succeeded', 'success', 'completed']);

/**
 * Empty if there is no projects module. `primary` then answers null and `poll` sends no request.
 */
const account = (): string => window.DaveduProjects?.owner() ?? '';
const isStuck = ({ status }: Delivery): boolean => status === 'failed' || status === 'uncertain';
const isJob = (value: unknown): value is VideoUpscaleJob => isObject(value) && typeof value.status === 'string';
/**
 * Compares the serialized text, so the order of keys counts as well.
 */
const differs = (a: unknown, b: unknown): boolean => JSON.stringify(a) !== JSON.stringify(b);

/** True if the desktop program saved this file after the cloud had said that it is the final one. */
function isVerified({ localResult: saved, parentTaskId, projectId }: Task): boolean {
  const isFinal = saved?.deliveryVerified === true && saved.state === 'saved' && Boolean(saved.localVideoUrl);
  return isFinal && saved.taskId === parentTaskId && saved.projectId === projectId;
}

/**
 * Holds the jobs of one account, `owner`, in a map and on the tasks themselves. `poll` reads them
 * from the cloud and `record` writes both places; `primary` answers from there without a request.
 */
export function createVideoUpscale(tasks: Pick<DaveduProjectTasks<Task>, 'scope' | 'render' | 'save'>) {
  const jobs = new Map<string, VideoUpscaleJob>();
  let owner = '';
  let nextPoll = 0;
  let busy = false;
  let renderPending = false;
  let dialog: { close(): void; readonly open: boolean } | null = null;

  // An open status dialog keeps the reads going while another view is on show.
  const isVisible = () => inView() && (currentView() === 'generate' || dialog?.open === true);

  function primary(task: Task): Delivery | null {
    const taskId = task.parentTaskId;
    const current = account();
    if (!taskId || !current) return null;
    const known = task.upscaleDelivery?.owner === current ? task.upscaleDelivery : undefined;
    // The first valid job wins: the one read on this page, then the one stored on the task for
    // this account, then the one saved with the local file. Comparing `owner` keeps out the map of
    // an account that was left but not yet reset.
    const job = [owner === current && jobs.get(taskId), known?.job, task.localResult?.upscale].find(isJob);
    if (job) {
      // Only a succeeded job gets an address. Task `t0` with attempt 2 gives
      // `/api/user/video-upscales/t0/content?attempt=2`, so a later attempt never shares the
      // address of an earlier one.
      const contentUrl = job.status === 'succeeded' ? `${PATH}/${encodeURIComponent(taskId)}/content?attempt=${job.attempt}` : '';
      return { ...job, taskId, contentUrl };
    }
    if (known?.inactive || isVerified(task)) return null;
    // A finished task is held back until the cloud has said whether it has a job. An unfinished
    // one has nothing to hold back yet.
    return FINISHED.has(task.status ?? '') ? { status: 'checking', taskId } : null;
  }

  function presentation(task: Task): Presentation | null {
    const delivery = primary(task);
    if (!delivery || delivery.status === 'succeeded') return null;
    // While the task itself still runs, a job that waits for its source adds nothing to show.
    if (delivery.status === 'waiting_source' && !FINISHED.has(task.status ?? '')) return null;
    const text = delivery.status === 'checking' ? '正在确认成片' : (own(LABELS, delivery.status) ?? '视频处理中');
    return isStuck(delivery)
      ? { text, badge: 'fail', hint: '成片暂未就绪，请查看处理状态或联系客服。' }
      : { text, badge: 'processing', hint: '视频正在处理，完成后可在此处预览和保存。' };
  }

  async function ask(path: string, json?: object) {
    const options = { owner, timeoutMs: LIMIT_MS, message: () => UNREADABLE, headers: { 'Content-Type': 'application/json' } };
    const reply = await request(path, json ? { ...options, method: 'POST', json } : options);
    // An answer without `ok: true` throws too, so callers have just one kind of failure to handle.
    if (reply.ok !== true) throw new Failure(UNREADABLE);
    return reply;
  }

  function showStatus(delivery: Delivery, { mediaExpired }: Task): void {
    dialog?.close();
    dialog = openUpscaleDialog({
      title: own(LABELS, delivery.status) ?? '视频处理',
      resumes: delivery.retryMode === 'resume',
      expired: mediaExpired === true,
      account,
      retry: () => ask(`${PATH}/${encodeURIComponent(delivery.taskId)}/retry`, { confirm: true }),
      retried: refresh,
    });
  }

  function decorate(task: Task, card: HTMLElement): void {
    const delivery = primary(task);
    // Null takes away a button that was placed while the job was still stuck.
    placeUpscaleButton(card, delivery && isStuck(delivery) ? () => showStatus(delivery, task) : null);
  }

  // Clears the map but not the records on the tasks, which `primary` checks by their owner. `busy`
  // stays as it is: a read in flight keeps its lock, and its results are dropped if the account
  // has changed.
  function reset(): void {
    owner = account();
    jobs.clear();
    nextPoll = 0;
    dialog?.close();
    tasks.render();
  }

  /** Records a task's job, or that the task has none. Returns true if this has changed anything. */
  function record(of: readonly Task[], id: string, job?: VideoUpscaleJob): boolean {
    let changed = differs(jobs.get(id), job);
    if (job) jobs.set(id, job);
    else jobs.delete(id);
    const delivery = job ? { owner, job } : { owner, inactive: true as const };
    for (const task of of) {
      // Equal records are left alone, so a poll that brings nothing new causes no save and no
      // drawing.
      if (!differs(task.upscaleDelivery, delivery)) continue;
      task.upscaleDelivery = delivery;
      changed = true;
    }
    return changed;
  }

  // Several tasks may share one cloud id. Tasks with the ids a, b, a give two groups, so each id
  // is asked for once and its answer reaches both tasks.
  function tasksById(): Map<string, Task[]> {
    const groups = new Map<string, Task[]>();
    for (const task of tasks.scope()) {
      if (task.parentTaskId) groups.set(task.parentTaskId, [...(groups.get(task.parentTaskId) ?? []), task]);
    }
    return groups;
  }

  function renderIfDue(): void {
    if (!renderPending || !isVisible()) return;
    renderPending = false;
    tasks.render();
  }

  async function poll(): Promise<void> {
    if (account() !== owner) reset();
    // Stands before the checks below, so changes that arrived out of view are drawn even when no
    // read is due.
    renderIfDue();
    if (!isVisible() || !owner || busy || Date.now() < nextPoll) return;
    const groups = tasksById();
    const ids = [...groups.keys()];
    if (!ids.length) return;
    const expected = owner;
    // The account can change during each request. `owner` shows a reset that has already run,
    // `account()` a change that no poll has noticed yet.
    const current = () => owner === expected && account() === expected;
    let changed = false;
    busy = true;
    // Counted from the start of the read. A failure replaces it with a minute from the moment of
    // failing: begun at 0:00 and failed at 0:20, the next read is due at 1:20, not 0:15.
    nextPoll = Date.now() + GAP_MS;
    try {
      // Each batch is recorded as it arrives. Once the page is out of view, no further batch is
      // asked for.
      for (let start = 0; start < ids.length && isVisible(); start += IDS_PER_READ) {
        const reply = await ask(`${PATH}?ids=${encodeURIComponent(ids.slice(start, start + IDS_PER_READ).join(','))}`);
        if (!current()) return;
        if (!Array.isArray(reply.jobs)) throw new Failure(UNREADABLE);
        const inactive = Array.isArray(reply.inactiveIds) ? reply.inactiveIds.map(stringOf) : [];
        for (const job of reply.jobs.filter(isJob)) {
          const id = stringOf(objectOf(job).taskId);
          // `record` must stand before `||`. The other way round, the first change would stop all
          // later jobs from being stored.
          changed = record(groups.get(id) ?? [], id, job) || changed;
        }
        // Runs after the jobs, so an id named in both lists ends without a job. An id named in
        // neither stays as it was.
        for (const id of inactive) changed = record(groups.get(id) ?? [], id) || changed;
      }
    } catch {
      if (current()) nextPoll = Date.now() + AFTER_FAILURE_MS;
    } finally {
      busy = false;
      // Also reached after a failure, so that the batches read before it are saved and drawn.
      if (changed && current()) {
        tasks.save();
        renderPending = true;
        renderIfDue();
      }
    }
  }

  function refresh(): Promise<void> {
    // A read in flight isn't repeated: `poll` then returns at once and the due time stays.
    if (!busy) nextPoll = 0;
    return poll();
  }

  return { decorate, poll, primary, presentation, refresh, reset };
}

export function installVideoUpscale(tasks: Parameters<typeof createVideoUpscale>[0]): void {
  const { reset, ...upscale } = createVideoUpscale(tasks);
  publish('DaveduVideoUpscale', upscale);
  const resume = () => void upscale.refresh();
  setInterval(() => void upscale.poll(), TICK_MS);
  onPageEvent(window, 'workspace:visibility', ({ active }) => active && resume());
  onPageEvent(window, 'davedu:project-change', reset);
  window.addEventListener('hashchange', resume);
  // This event also comes when the page is hidden. `poll` checks the visibility itself, so no read
  // follows then.
  document.addEventListener('visibilitychange', resume);
}
