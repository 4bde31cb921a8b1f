/**
 * Works on the rows of the task journal, in one pass at a time. A pass saves finished videos. A separate worker of the pass asks
 * for the status of unfinished tasks, so that saving doesn't have to wait for the answers.
 */
import { own, objectOf } from '../../rules/records.ts';
import type { TaskJournal } from './journal.ts';
import type { LocalResults } from './local-results.ts';
import { lookupPath, readNetwork, upscalesPath } from './network.ts';
import { attachTask, type LocalResultRow, never, taskIdOf } from './rows.ts';
import { processRow } from './saving.ts';

const MAX_ROWS = 100;
const MAX_BINDINGS = 2;
const MAX_CHECKS = 30;
const LOOKUP_AGAIN_MS = 30_000;
const FAILED_CHECK_MS = 600_000;

const due = (time: number | undefined, now: number): boolean => (time ?? 0) <= now;

/** Starts a pass after the delay, or wakes the one that is running. The timer doesn't keep the program open. */
export function schedule(local: LocalResults, delayMs = 0): void {
  if (local.closed || local.pausedForUpdate) return;
  if (!delayMs && local.running) {
    local.running.wake();
    return;
  }
  clearTimeout(local.timer);
  local.timer = setTimeout(() => void drain(local).catch(() => {}), delayMs);
  local.timer.unref();
}

// What there is to do

const WORK_STATES = ['waiting', 'queued', 'error'];

const isDue = (row: LocalResultRow, now: number): boolean =>
  row.protocol === 2 && WORK_STATES.includes(row.state) && due(row.nextAt, now);

/** True for a finished video if an upscaled version of it may still come. */
const needsCheck = (row: LocalResultRow, now: number): boolean =>
  row.protocol === 2 &&
  row.completed === true &&
  !row.sourceOnly &&
  !['discarded', 'expired', 'generation_failed'].includes(row.state) &&
  !row.upscaleSourceTaskId &&
  (row.upscaleDone !== true || row.optionalUpscalePending === true) &&
  due(row.upscaleCheckAt, now);

const lacksNumber = (row: LocalResultRow): boolean =>
  row.protocol === 2 &&
  Boolean(row.taskNo) &&
  !row.upscaleSourceTaskId &&
  row.state === 'saved' &&
  !(row.workNo && Number.isInteger(row.workVersion) && Number(row.workVersion) >= 1);

export function hasDueLocalWork(data: TaskJournal, now: number): boolean {
  return (
    data.workNumberSchema !== 1 ||
    Object.values(data.bindings).some(binding => !binding.taskId && due(binding.nextAt, now)) ||
    Object.values(data.results).some(
      row => (row.protocol === 2 && row.state === 'saving') || isDue(row, now) || lacksNumber(row) || needsCheck(row, now),
    )
  );
}

// One pass

type Kind = 'save' | 'lookup';

class Pass {
  readonly controller = new AbortController();
  wakes = 0;
  finished = false;
  /** True if another pass has to follow immediately: this one reached its limit, or there was something new after its end. */
  more = false;
  private started = 0;
  private idle = 0;
  private background = 0;
  private workers = 0;
  private readonly taken = { save: new Set<string>(), lookup: new Set<string>() };
  private waiting: (() => void)[] = [];

  constructor(
    private readonly local: LocalResults,
    readonly owner: string,
  ) {
    this.controller.signal.addEventListener('abort', () => this.wakeUp(), { once: true });
  }

  get over(): boolean {
    const { local, owner } = this;
    const stopped = local.closed || local.pausedForUpdate || local.library.getOwner() !== owner;
    return this.finished || stopped || this.controller.signal.aborted;
  }

  /** Tells the pass that there is something new. If the pass has already ended, another one follows immediately. */
  readonly wake = (): void => {
    if (this.over) this.more = true;
    this.wakeUp();
  };

  /** Lets idle workers look for work again. */
  private wakeUp(): void {
    this.wakes++;
    const { waiting } = this;
    this.waiting = [];
    for (const go of waiting) go();
  }

  private finish(): void {
    this.finished = true;
    this.wakeUp();
  }

  async run(): Promise<void> {
    const { local, owner } = this;
    const { data } = await local.snapshot(owner);
    if (this.over) return;
    if (!hasDueLocalWork(data, Date.now())) {
      this.more = this.wakes > 0;
      return;
    }
    await local.mutate(owner, journal => {
      // Only one pass runs at a time. So a row that is marked as being saved is left over from an interrupted save.
      for (const row of Object.values(journal.results))
        if (row.protocol === 2 && row.state === 'saving') Object.assign(row, { state: 'queued', nextAt: 0 });
    });

    const background = [this.recoverBindings(data), this.checkDeliveries()];
    const kinds: Kind[] = [...Array<Kind>(local.library.transferPolicy.videoConcurrency).fill('save'), 'lookup'];
    this.background = background.length;
    this.workers = kinds.length;
    const settled = await Promise.allSettled([
      ...background.map(step =>
        step.finally(() => {
          this.background--;
          this.wakeUp();
        }),
      ),
      ...kinds.map(kind =>
        this.work(kind).catch(error => {
          this.finish();
          throw error;
        }),
      ),
    ]);
    const failed = settled.find(one => one.status === 'rejected');
    if (failed) throw failed.reason;
  }

  private async work(kind: Kind): Promise<void> {
    while (!this.over) {
      const { wakes } = this;
      const { data } = await this.local.snapshot(this.owner);
      const row = this.next(kind, data);
      if (row) {
        if (this.started === MAX_ROWS) {
          this.more = true;
          return this.finish();
        }
        this.started++;
        this.taken[kind].add(row.id);
        try {
          await processRow(this.local, this.owner, row.id, this.controller.signal, { lookupOnly: kind === 'lookup' });
        } finally {
          this.taken[kind].delete(row.id);
          this.wakeUp();
        }
      } else if (wakes === this.wakes) {
        this.idle++;
        if (this.idle === this.workers && !this.background) return this.finish();
        if (!this.over) await new Promise<void>(go => this.waiting.push(go));
        this.idle--;
      }
    }
  }

  /** Returns the row to work on next: new videos first, then those that failed before. Each group begins with the latest task. */
  private next(kind: Kind, data: TaskJournal): LocalResultRow | undefined {
    const now = Date.now();
    const rank = (row: LocalResultRow) => (row.state === 'queued' ? 0 : 2) + (row.attempts ? 1 : 0);
    const before = (a: LocalResultRow, b: LocalResultRow) => rank(a) - rank(b) || b.createdAt - a.createdAt;
    let first: LocalResultRow | undefined;
    for (const row of Object.values(data.results)) {
      const mine = (row.completed === true) === (kind === 'save') && !this.taken[kind].has(row.id);
      if (mine && isDue(row, now) && (!first || before(row, first) < 0)) first = row;
    }
    return first;
  }

  /** Asks the cloud whether submissions whose reply was lost have become tasks. */
  private async recoverBindings({ bindings }: TaskJournal): Promise<void> {
    const { local, owner } = this;
    const { signal } = this.controller;
    const lost = Object.entries(bindings)
      .filter(([, binding]) => !binding.taskId && due(binding.nextAt, Date.now()))
      .sort(([, a], [, b]) => b.createdAt - a.createdAt)
      .slice(0, MAX_BINDINGS);
    for (const [key] of lost) {
      try {
        const answer = await readNetwork(local, owner, lookupPath(key), signal);
        await local.mutate(owner, data => {
          const binding = own(data.bindings, key);
          if (!binding) return;
          attachTask(data, binding, taskIdOf(answer));
          const gone = ['not_submitted', 'deleted', 'expired'].includes(String(objectOf(answer)['state']));
          binding.nextAt = gone ? never : Date.now() + LOOKUP_AGAIN_MS;
        });
      } catch {
        if (signal.aborted || local.library.getOwner() !== owner) return;
        await local.mutate(owner, data => {
          const binding = own(data.bindings, key);
          if (binding) binding.nextAt = Date.now() + LOOKUP_AGAIN_MS;
        });
      }
    }
  }

  private async checkDeliveries(): Promise<void> {
    const { local, owner } = this;
    const { signal } = this.controller;
    const now = Date.now();
    const rows = Object.values((await local.snapshot(owner)).data.results)
      .filter(row => needsCheck(row, now))
      .sort((a, b) => b.createdAt - a.createdAt)
      .slice(0, MAX_CHECKS);
    if (!rows.length) return;
    const asked = rows.map(row => row.taskId);
    try {
      const answer = objectOf(await readNetwork(local, owner, upscalesPath(asked), signal));
      const { ok, jobs, inactiveIds, optionalJobs } = answer;
      if (ok !== true || !Array.isArray(jobs)) return;
      await local.observeUpscales(owner, jobs, asked, Array.isArray(inactiveIds) ? inactiveIds : []);
      await local.observeOptionalUpscales(owner, Array.isArray(optionalJobs) ? optionalJobs : [], asked);
    } catch {
      if (signal.aborted || local.library.getOwner() !== owner) return;
      await local.mutate(owner, data => {
        for (const { id } of rows) {
          const row = own(data.results, id);
          if (row) row.upscaleCheckAt = Date.now() + FAILED_CHECK_MS;
        }
      });
    }
  }
}

/** Runs a pass, or joins the one that runs. */
export function drain(local: LocalResults): Promise<void> {
  const owner = local.library.getOwner();
  if (local.closed || local.pausedForUpdate || !owner) return Promise.resolve();
  void local.acknowledge().catch(() => {});
  if (local.running) {
    local.running.wake();
    return local.running.promise;
  }
  const pass = new Pass(local, owner);
  const promise = pass.run().finally(() => {
    pass.finished = true;
    local.running = undefined;
    schedule(local, pass.more ? 0 : local.library.transferPolicy.pollMs);
  });
  local.running = { owner, promise, wake: pass.wake, cancel: () => pass.controller.abort() };
  return promise;
}
