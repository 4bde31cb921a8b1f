/**
 * Records what the cloud reports about upscaled videos. An upscaled video that is part of the order is saved instead of the
 * original. An optional upscale, which the customer orders later, is saved in addition to the original.
 */
import { objectOf, setOwn, stringOf } from '../../rules/records.ts';
import { cut } from '../../rules/text.ts';
import { cleanTaskNo } from '../../rules/work-numbers.ts';
import { validId } from '../storage.ts';
import type { TaskJournal } from './journal.ts';
import type { LocalResults } from './local-results.ts';
import { type LocalResultRow, newRow, resultId, rowOf } from './rows.ts';
import { schedule } from './scheduler.ts';

/**
 * A video whose job was just reported is due again after 15 seconds, one that was merely asked
 * about after 60.
 */
const JOB_CHECK_MS = 15_000;
const LIST_CHECK_MS = 60_000;

/**
 * The id becomes part of a new row's task id, so other shapes are ignored.
 */
const OPTIONAL_UPSCALE_ID = /^up-[0-9a-f-]{36}$/;
const PENDING_OPTIONAL = ['queued', 'submitting', 'processing', 'uncertain'];

/**
 * Gives 0 for a missing, fractional or negative attempt and for text such as "2". Callers treat 0
 * as a reason to skip the job.
 */
const attemptOf = (job: unknown): number => {
  const { attempt } = objectOf(job);
  return Number.isInteger(attempt) && Number(attempt) >= 1 ? Number(attempt) : 0;
};

/** The row of a video that may be upscaled: it belongs to a project, and isn't itself an upscaled video. */
function sourceRow(data: TaskJournal, taskId: unknown): LocalResultRow | undefined {
  const row = validId(taskId) ? rowOf(data, taskId) : undefined;
  return row?.protocol === 2 && !row.upscaleSourceTaskId ? row : undefined;
}

/** Adds a row for the upscaled video, which is ready to be fetched. */
function addUpscaled(
  data: TaskJournal,
  parent: LocalResultRow,
  task: string,
  attempt: number,
  fields: { name: string; optionalUpscaleId?: string },
): void {
  // The cloud can report the same finished job repeatedly. The row from the first report is left
  // as it is, with whatever state it has reached.
  if (!validId(task) || rowOf(data, task)) return;
  const { projectId, projectName, taskId } = parent;
  newRow(data, task, {
    projectId,
    projectName,
    state: 'queued',
    completed: true,
    upscaleSourceTaskId: taskId,
    upscaleAttempt: attempt,
    ...fields,
  });
}

/**
 * Handles `asked` before `jobs`, so a job in the same answer has the last word: it replaces the
 * longer check time, and sets `upscaleDone` back to false while it hasn't succeeded.
 */
export async function observeUpscales(
  local: LocalResults,
  owner: string,
  jobs: readonly unknown[],
  asked: readonly string[] = [],
  inactive: readonly unknown[] = [],
): Promise<void> {
  local.library.assertOwner(owner);
  await local.mutate(owner, data => {
    for (const id of asked) {
      const row = rowOf(data, id);
      if (!row) continue;
      row.upscaleCheckAt = Date.now() + LIST_CHECK_MS;
      if (!inactive.includes(id)) continue;
      row.upscaleDone = true;
      if (!row.upscale || row.upscale.status === 'succeeded') continue;
      // The job has ended without a video, so the original is the final one.
      delete row.upscale;
      // Only a row that was waiting for the upscale is queued again, with a time of 0 so that it
      // needn't wait. Rows in other states keep theirs.
      if (row.state === 'upscale_waiting') Object.assign(row, { state: 'queued', nextAt: 0 });
    }
    for (const job of jobs) {
      const { taskId, status, resolution } = objectOf(job);
      const attempt = attemptOf(job);
      const parent = sourceRow(data, taskId);
      if (!parent || !attempt) continue;
      const word = stringOf(status);
      const error = ['failed', 'uncertain'].includes(word) ? '视频处理未完成，请查看任务状态或联系客服。' : '';
      parent.upscale = { status: word, attempt, resolution: stringOf(resolution), error };
      parent.upscaleCheckAt = Date.now() + JOB_CHECK_MS;
      if (word !== 'succeeded') {
        parent.upscaleDone = false;
        continue;
      }
      // Attempt 2 of task `abc` gives `abc-upscale-2`. A repeated report leads to the same row,
      // and a new attempt to a new one.
      const upscaled = `${parent.taskId}-upscale-${attempt}`;
      if (!validId(upscaled)) continue;
      parent.upscaleDone = true;
      addUpscaled(data, parent, upscaled, attempt, { name: cleanTaskNo(parent.taskNo) || parent.name || '视频' });
      // From here on, the upscaled video takes the place of the original as the main result.
      // Optional upscales leave this field alone.
      parent.primaryResultId = resultId(upscaled);
    }
  });
  schedule(local);
}

export async function observeOptionalUpscales(
  local: LocalResults,
  owner: string,
  jobs: readonly unknown[],
  asked: readonly string[] = [],
): Promise<void> {
  local.library.assertOwner(owner);
  const known = jobs.map(objectOf).filter(({ id }) => typeof id === 'string' && OPTIONAL_UPSCALE_ID.test(id));
  const sources = new Set([...asked, ...known.map(job => stringOf(job['sourceTaskId']))]);
  if (sources.size)
    await local.mutate(owner, data => {
      for (const id of sources) {
        const parent = sourceRow(data, id);
        if (!parent) continue;
        const mine = known.filter(job => stringOf(job['sourceTaskId']) === id);
        // Starts from the statuses already known, so a job that is absent from this answer keeps
        // its last one and still counts as pending below.
        const statuses = { ...parent.optionalUpscaleStatuses };
        for (const job of mine) setOwn(statuses, stringOf(job['id']), stringOf(job['status']));
        if (mine.length) parent.optionalUpscaleStatuses = statuses;
        const pending = Object.values(statuses).some(status => PENDING_OPTIONAL.includes(status));
        // Writes false only over an earlier true. A video that never had a pending optional
        // upscale doesn't get the field.
        if (pending || parent.optionalUpscalePending) parent.optionalUpscalePending = pending;
        if (pending) parent.upscaleCheckAt = Date.now() + JOB_CHECK_MS;

        // Prefers the task number, then the name without its extension: `clip.mp4` becomes `clip`,
        // and the new video `超分clip`. The text is cut before the prefix is added.
        const source = cut(cleanTaskNo(parent.taskNo) || parent.name.replace(/\.(?:mp4|mov|webm)$/i, '') || '视频', 48);
        for (const job of mine) {
          const attempt = attemptOf(job);
          const optionalUpscaleId = stringOf(job['id']);
          if (job['status'] === 'succeeded' && attempt)
            addUpscaled(data, parent, `${optionalUpscaleId}-upscale-${attempt}`, attempt, {
              name: `超分${source}`,
              optionalUpscaleId,
            });
        }
      }
    });
  // Runs after the change is complete, and also when there was nothing to change.
  schedule(local);
}
