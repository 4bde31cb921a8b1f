// The stored video queues. Several windows may have the same queue open, so a save fails if another window has saved since this
// one read the queue. No screen uses this module. Only tests and other unused modules import it.
import { databases, recordKeys } from '../../../rules/databases.ts';
import { Failure } from '../../../rules/failure.ts';
import { own } from '../../../rules/records.ts';
import { productionScope, storedKeys } from '../../../rules/stored-keys.ts';
import type { WorkflowVideoRun } from '../../../rules/workflow/video-run.ts';
import { abortedAs, database } from '../database.ts';
import { stored } from '../stored.ts';

/** What a restore needs to be completed or undone. Stored beside the runs, so that one transaction can write both. */
interface RestoreRecord {
  key: string;
  committed: boolean;
  journal: unknown;
}

const db = database<{ runs: WorkflowVideoRun | RestoreRecord }>(databases.workflowVideo, { keepOpen: true, durable: true });

export async function readVideoRun(owner: string, scope: string): Promise<WorkflowVideoRun | null> {
  const record = await db.run(['runs'], 'readonly', tx => tx.get('runs', recordKeys.workflowVideo(owner, scope)));
  return record && !('committed' in record) ? record : null;
}

/** Returns the new revision. The caller's run gets it only after the save, so that a failed save can be tried again. */
export async function saveVideoRun(run: WorkflowVideoRun): Promise<number> {
  const write = db.run(['runs'], 'readwrite', async tx => {
    const record = await tx.get('runs', run.key);
    const revision = record && 'revision' in record ? record.revision : 0;
    if (revision !== (run.revision ?? 0)) throw new Failure('另一窗口更新了此项目队列，请重新打开项目');
    await tx.put('runs', { ...run, revision: revision + 1 });
    return revision + 1;
  });
  run.revision = await write.catch(abortedAs('队列保存失败，已停止提交'));
  return run.revision;
}

/** Writes all runs and marks the restore as committed, or changes nothing. `expected` holds the records that the caller read. */
export async function commitRestoredRuns(
  runs: readonly WorkflowVideoRun[],
  expected: Readonly<Record<string, unknown>>,
  restoreKey: string,
): Promise<void> {
  const textOf = (record: unknown) => JSON.stringify(record ?? null);
  const write = db.run(['runs'], 'readwrite', async tx => {
    for (const run of runs) {
      if (textOf(await tx.get('runs', run.key)) !== textOf(own(expected, run.key)))
        throw new Failure('队列已被另一窗口更新，请重新核对备份');
      await tx.put('runs', run);
    }
    const record = await tx.get('runs', restoreKey);
    if (!record || !('journal' in record)) throw new Failure('恢复队列失败');
    await tx.put('runs', { ...record, committed: true });
  });
  await write.catch(abortedAs('恢复队列失败'));
}

export async function readRestore(key: string): Promise<Omit<RestoreRecord, 'key'> | null> {
  const record = await db.run(['runs'], 'readonly', tx => tx.get('runs', key));
  return record && 'journal' in record ? record : null;
}

/** Replaces the record of an earlier restore. If `journal` is null, the record is removed. */
export async function writeRestore(key: string, journal: unknown, committed = false): Promise<void> {
  await db.run(['runs'], 'readwrite', async tx => {
    if (journal === null) await tx.delete('runs', key);
    else await tx.put('runs', { key, committed, journal });
  });
}

/** Notes which queues have running work. This is only a hint for finding them: the stored run decides. */
export function rememberActiveVideoRun({ owner, projectId, episodeId = '', mode, jobs }: WorkflowVideoRun): void {
  const entry = stored(storedKeys.workflowVideoActive(owner, productionScope(projectId, episodeId)));
  const isActive = mode === 'running' || jobs.some(job => ['submitting', 'processing', 'saving'].includes(job.state));
  if (isActive) entry.set(JSON.stringify({ projectId, episodeId }));
  else entry.remove();
}
