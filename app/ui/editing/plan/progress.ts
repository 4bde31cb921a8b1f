// Measures one run of clip analysis. The remaining time is estimated from finished tasks of the same kind. Until there is one,
// there is no estimate.
import { isObject } from '../../../rules/records.ts';
import { isFilled } from '../../../rules/text.ts';

const KINDS = ['speech', 'vision'] as const;
const RESULTS = ['complete', 'failed', 'cancelled'] as const;

export type ProgressKind = (typeof KINDS)[number];
type ProgressResult = (typeof RESULTS)[number];
type ProgressStatus = 'running' | 'incomplete' | ProgressResult;

export interface ProgressTask {
  id: string;
  kind: ProgressKind;
  /** The seconds of source that the task covers. */
  weight: number;
}

/**
 * `total`, `completed`, `failed`, `pending`, `active` and `cached` count tasks, while `percent`
 * goes by weight, so one long task can move it more than several short ones.
 */
interface ProgressSnapshot {
  total: number;
  completed: number;
  failed: number;
  percent: number;
  elapsedSeconds: number;
  remainingSeconds: number | null;
  status: ProgressStatus;
  pending: number;
  active: number;
  cached: number;
}

/** Each method that changes something returns whether it did, and may be called again. */
export interface ProgressMeter {
  start(id: string): boolean;
  complete(id: string, detail?: { cached?: boolean; sample?: boolean }): boolean;
  fail(id: string): boolean;
  finish(result?: ProgressResult): boolean;
  snapshot(): ProgressSnapshot;
}

/**
 * `startedAt` and `endedAt` are clock readings in milliseconds, unlike `weight`, which is in
 * seconds of source.
 */
interface Task extends ProgressTask {
  state: 'pending' | 'active' | 'completed' | 'failed';
  startedAt?: number;
  endedAt?: number;
  cached: boolean;
  sample: boolean;
}

interface Sample {
  from: number;
  to: number;
  weight: number;
}

const sum = (values: number[]) => values.reduce((total, value) => total + value, 0);
const isUnfinished = ({ state }: Task) => state === 'pending' || state === 'active';

function readTasks(given: readonly ProgressTask[]): Map<string, Task> {
  if (!Array.isArray(given)) throw new TypeError('Progress tasks must be an array');
  const tasks = new Map<string, Task>();
  let total = 0;
  for (const task of given as ProgressTask[]) {
    if (!isObject(task) || !isFilled(task.id) || tasks.has(task.id))
      throw new TypeError('Progress task IDs must be unique nonempty strings');
    const { id, kind, weight } = task;
    if (!KINDS.includes(kind)) throw new TypeError('Progress task kind must be speech or vision');
    if (!Number.isFinite(weight) || weight <= 0) throw new TypeError('Progress task weight must be positive source seconds');
    // Weights that are finite one by one can still add up to Infinity, which would make every
    // share of the work 0.
    total += weight;
    if (!Number.isFinite(total)) throw new TypeError('Total progress weight is too large');
    // The meter keeps its own copy, so a caller that later changes its task objects doesn't
    // disturb a running measurement.
    tasks.set(id, { id, kind, weight, state: 'pending', cached: false, sample: true });
  }
  return tasks;
}

/**
 * Only work that was really timed counts. A cached task, one completed without being started, or
 * one that took no measurable time would make the rate wrong.
 */
const samplesOf = (tasks: Task[]): Sample[] =>
  tasks.flatMap(({ state, cached, sample, startedAt: from, endedAt: to = 0, weight }) =>
    state === 'completed' && !cached && sample && from !== undefined && to > from ? [{ from, to, weight }] : [],
  );

/** The largest number of samples that ran at the same time. A sample that starts when another ends doesn't overlap it. */
function peakOverlap(samples: Sample[]): number {
  const events = samples.flatMap(({ from, to }) => [
    { at: from, step: 1 },
    { at: to, step: -1 },
  ]);
  let running = 0;
  let peak = 1;
  // At equal times the ends sort before the starts, so samples from 0 to 6 and from 6 to 12 give a
  // peak of 1, not 2.
  for (const { step } of events.sort((a, b) => a.at - b.at || a.step - b.step)) {
    running += step;
    peak = Math.max(peak, running);
  }
  return peak;
}

/** The milliseconds that the tasks of one kind still need, or null if none of them has been measured. */
function remainingMs(tasks: Task[], now: number): number | null {
  const unfinished = tasks.filter(isUnfinished);
  if (!unfinished.length) return 0;
  const samples = samplesOf(tasks);
  if (!samples.length) return null;
  const active = unfinished.filter(task => task.state === 'active');
  const ran = (task: Task) => now - (task.startedAt ?? now);
  // Total time over total weight lets long tasks count for more: 6000 ms for 30 s and 3000 ms for
  // 10 s give 225 ms per source second, not the 250 of a plain average.
  const measured = sum(samples.map(({ from, to }) => to - from)) / sum(samples.map(({ weight }) => weight));
  // A task that runs late raises the estimate while it is still running.
  const rate = Math.max(measured, ...active.map(task => ran(task) / task.weight));
  const needs = unfinished.map(task => {
    const expected = rate * task.weight;
    // An active task keeps at least 1 s and a fifth of its expected time, so the estimate can't
    // reach zero while it runs. With 6000 ms expected and 5500 ms gone, 1200 ms remain.
    return task.state === 'active' ? Math.max(1000, expected - ran(task), expected * 0.2) : expected;
  });
  // Tasks running now show how many go side by side. Between tasks, the overlap of the finished
  // ones stands in for that.
  const parallel = Math.min(unfinished.length, active.length || peakOverlap(samples));
  // Sharing the work out can't make it shorter than its longest task: needs of 10 s and 2 s on two
  // lanes take 10 s, not 6.
  return needs.reduce((longest, need) => Math.max(longest, need), sum(needs) / parallel);
}

function create(given: readonly ProgressTask[], options: { serialKinds?: boolean; now?: () => number } = {}): ProgressMeter {
  const byId = readTasks(given);
  const tasks = [...byId.values()];
  const { now: clock = () => performance.now(), serialKinds } = options;
  if (typeof clock !== 'function') throw new TypeError('Progress now must be a function');

  // Readings never go backwards, so a clock that jumps back can't produce a negative duration.
  let latest = Number.NEGATIVE_INFINITY;
  function now(): number {
    const reading = clock();
    if (!Number.isFinite(reading)) throw new TypeError('Progress clock must return finite milliseconds');
    latest = Math.max(latest, reading);
    return latest;
  }

  const createdAt = now();
  // An empty list is complete from the start, with its end time already set, so `finish` returns
  // false for it.
  let status: ProgressStatus = tasks.length ? 'running' : 'complete';
  let finishedAt = tasks.length ? undefined : createdAt;
  const inState = (state: Task['state']) => tasks.filter(task => task.state === state);

  // An unknown id throws because it is a caller's mistake, while a change that comes too late or
  // twice just returns false. `fields` runs after these checks, so a refused change doesn't read
  // the clock.
  function change(id: string, applies: (task: Task) => boolean, fields: () => Partial<Task>): boolean {
    const task = byId.get(id);
    if (!task) throw new TypeError(`Unknown progress task: ${id}`);
    if (status !== 'running' || !applies(task)) return false;
    Object.assign(task, fields());
    return true;
  }

  function estimate(at: number): number | null {
    const times: number[] = [];
    for (const kind of KINDS) {
      const ofKind = tasks.filter(task => task.kind === kind);
      const ms = remainingMs(ofKind, at);
      // One unmeasured kind makes the whole estimate unknown, since leaving it out would promise
      // too little time. A kind without tasks counts as 0.
      if (ms === null) return null;
      times.push(ms);
    }
    const total = serialKinds === true ? sum(times) : Math.max(...times);
    // Zero means that nothing is left to run although some task has failed, so there is no time to
    // give.
    return total > 0 ? Math.ceil(total / 1000) : null;
  }

  function finish(result: ProgressResult = 'complete'): boolean {
    if (!RESULTS.includes(result)) throw new TypeError('Progress finish status must be complete, failed or cancelled');
    if (status !== 'running') return false;
    finishedAt = now();
    status = result;
    // A claim of 'complete' is checked against the tasks and lowered to 'failed' or 'incomplete'
    // if some didn't complete. The other two results are kept as given.
    if (result === 'complete' && inState('completed').length < tasks.length)
      status = inState('failed').length ? 'failed' : 'incomplete';
    return true;
  }

  function snapshot(): ProgressSnapshot {
    // After the finish the time stands still, so later snapshots show the same elapsed seconds.
    const at = finishedAt ?? now();
    const completed = inState('completed');
    const isDone = completed.length === tasks.length;
    const isRunning = status === 'running';
    const active = inState('active').length;
    // With no tasks this is 0 / 0, but the percentage below then comes from `isDone` and not from
    // the share.
    const share = sum(completed.map(task => task.weight)) / sum(tasks.map(task => task.weight));
    const remaining = isRunning && !isDone ? estimate(at) : null;
    // Unfinished work stops at 99 percent, even if rounding brings the share to 1. Once the run is
    // over, tasks that were still active are counted as pending.
    return {
      total: tasks.length,
      completed: completed.length,
      failed: inState('failed').length,
      percent: isDone ? 100 : Math.min(99, Math.floor(share * 100)),
      elapsedSeconds: (at - createdAt) / 1000,
      remainingSeconds: isDone ? 0 : remaining,
      status,
      pending: inState('pending').length + (isRunning ? 0 : active),
      active: isRunning ? active : 0,
      cached: completed.filter(task => task.cached).length,
    };
  }

  const isPending = (task: Task) => task.state === 'pending';
  return Object.freeze<ProgressMeter>({
    start: id => change(id, isPending, () => ({ state: 'active', startedAt: now() })),
    // A task may complete without having started, as one served from a cache does. With `sample:
    // false` it counts as done but doesn't affect the rate.
    complete: (id, detail) =>
      change(id, isUnfinished, () => ({
        state: 'completed',
        endedAt: now(),
        cached: detail?.cached === true,
        sample: detail?.sample !== false,
      })),
    fail: id => change(id, isUnfinished, () => ({ state: 'failed', endedAt: now() })),
    finish,
    snapshot,
  });
}

export const RozudovuEditProgress = Object.freeze({ create });
