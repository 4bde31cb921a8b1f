// Replaces a project's stored records by the contents of a backup. The stores share no transaction, so a journal is written
// first, into the database of the video queues. The transaction that replaces the queues also marks the journal as committed. A
// restore that is interrupted before this point is undone later; after this point it is completed.
// The browser writes local storage to the disk late, but in order. So a restore writes its marker there last. If the marker is
// missing after a power cut, restored data may be missing too, and the journal still has it.
// No screen uses this module. Only tests and other unused modules import it.
import { recordKeys } from '../../../../rules/databases.ts';
import { Failure } from '../../../../rules/failure.ts';
import { objectOf, own } from '../../../../rules/records.ts';
import { lockNames, productionScope, storedKeys } from '../../../../rules/stored-keys.ts';
import type { WorkflowVideoJob, WorkflowVideoRun } from '../../../../rules/workflow/video-run.ts';
import { withLockIfFree } from '../../locks.ts';
import { type PackageMedia, packageRecord } from '../package-cache.ts';
import { commitRestoredRuns, readRestore, readVideoRun, writeRestore } from '../../workflow/video-run-store.ts';
import {
  type BackupEntry,
  demand,
  isRunning,
  type ProjectBackup,
  readEntries,
  scopesOf,
  validateBackup,
  type WorkflowProjectManager,
} from './backup.ts';
import { captureLocalScriptDrafts, type LocalScriptDraftRecord, restoreLocalScriptDrafts } from './script-drafts.ts';

interface RestoreJournal {
  before: BackupEntry[];
  after: BackupEntry[];
  marker: string;
  localScriptDrafts: LocalScriptDraftRecord[];
  previousLocalDrafts: LocalScriptDraftRecord[];
}

function blockedJob(job: WorkflowVideoJob): WorkflowVideoJob {
  if (job.state === 'succeeded') return job;
  // A video that may have been paid for is looked up, never sent again.
  const resumeState =
    job.taskId || job.request ? 'processing' : job.state === 'preparing' ? 'pending' : job.resumeState || job.state;
  return { ...job, state: 'blocked', error: '备份恢复后待人工核对，保留原任务编号与请求编号。', resumeState };
}

/** Returns the restored queue as a paused one, so that it doesn't start automatically. */
export function pausedRestore(run: WorkflowVideoRun, revision: number): WorkflowVideoRun {
  const message = '已从备份恢复，核对素材和原任务后再继续；不会自动提交生成。';
  return structuredClone({ ...run, revision: revision + 1, mode: 'paused', message, jobs: run.jobs.map(blockedJob) });
}

/** Removes pending changes and the automatic start of an edit, so that nothing old is sent or started after the restore. */
function withoutPendingWork({ key, value }: BackupEntry): BackupEntry {
  const isMirror = key.startsWith('rozudovu-workflow-v1:');
  if (value === null || !(isMirror || key.startsWith('workflow-editing-v1:'))) return { key, value };
  const stopped = isMirror ? { pending: null, synced: null } : { auto: false };
  return { key, value: JSON.stringify({ ...objectOf(JSON.parse(value)), ...stopped }) };
}

/** Writes shrinking entries first. Otherwise a store that is nearly full could refuse data that fits in the end. */
function writeEntries(entries: readonly BackupEntry[]): void {
  const changes = entries
    .map(entry => ({ ...entry, now: localStorage.getItem(entry.key) }))
    .filter(({ value, now }) => value !== now)
    .map(({ key, value, now }) => ({ key, value, growth: (value?.length ?? 0) - (now?.length ?? 0) }));
  for (const { key, value } of changes.sort((a, b) => a.growth - b.growth)) {
    if (value === null) localStorage.removeItem(key);
    else localStorage.setItem(key, value);
  }
}

/** Holds the lock of every scope's video queue while `work` runs. If a lock is taken, calls `busy` instead of waiting for it. */
function underLocks(owner: string, scopes: readonly string[], work: () => Promise<void>, busy: () => void): Promise<void> {
  const [scope, ...rest] = new Set(scopes);
  return scope === undefined
    ? work()
    : withLockIfFree(lockNames.workflowVideo(owner, scope), () => underLocks(owner, rest, work, busy), busy);
}

/** Returns a restore that must still be completed or undone. The journal of a complete restore also stays until the next one. */
async function unsettledRestore(key: string): Promise<{ journal: RestoreJournal; committed: boolean } | null> {
  const record = await readRestore(key);
  if (!record) return null;
  const journal = record.journal as RestoreJournal;
  return record.committed && localStorage.getItem(key) === journal.marker ? null : { journal, committed: record.committed };
}

/** Stores the new media before the documents that refer to them. The old media stay until the restore is completed or undone. */
async function replaceMedia(owner: string, project: string, media: PackageMedia): Promise<void> {
  const { metadata = {}, files = {} } = (await packageRecord(owner, project)) ?? {};
  await packageRecord(owner, project, { ...media, previous: { metadata, files } });
}

async function settleMedia(owner: string, project: string, isCommitted: boolean): Promise<void> {
  const { previous, metadata, files } = (await packageRecord(owner, project)) ?? {};
  if (previous && metadata && files) await packageRecord(owner, project, isCommitted ? { metadata, files } : previous);
}

/** The steps that remain after the queues were committed. */
async function finish(owner: string, project: string, journal: RestoreJournal): Promise<void> {
  await restoreLocalScriptDrafts(journal.localScriptDrafts, journal.previousLocalDrafts);
  await settleMedia(owner, project, true);
  const restoreKey = storedKeys.restoreJournal(owner, project);
  // The drafts are safely on the disk, so remove them from the journal. If the marker is lost, the journal is applied again, and
  // would overwrite what the user has changed in the drafts since.
  await writeRestore(restoreKey, { ...journal, localScriptDrafts: [] }, true);
  localStorage.setItem(restoreKey, journal.marker);
}

/** Call this only under the locks: a restore that is still running looks the same as an interrupted one. */
async function settleRestore(owner: string, project: string): Promise<void> {
  const restoreKey = storedKeys.restoreJournal(owner, project);
  const { journal, committed } = (await unsettledRestore(restoreKey)) ?? {};
  if (!journal) return;
  if (committed) {
    writeEntries(journal.after);
    return finish(owner, project, journal);
  }
  const written = new Map(journal.after.map(({ key, value }) => [key, value]));
  const isUntouched = ({ key, value }: BackupEntry) => [value, written.get(key)].includes(localStorage.getItem(key));
  demand(journal.before.every(isUntouched), '中断恢复期间项目被修改，请保留当前资料后联系支持');
  writeEntries(journal.before);
  await settleMedia(owner, project, false);
  await writeRestore(restoreKey, null);
}

/** Completes or undoes an interrupted restore. Does nothing while another window restores or runs the project. */
export async function recoverProjectRestore(owner: string, project: string): Promise<void> {
  const { journal } = (await unsettledRestore(storedKeys.restoreJournal(owner, project))) ?? {};
  if (!journal) return;
  const seriesKey = storedKeys.workflowSeries(owner, project);
  const scopes = [...journal.before, ...journal.after]
    .filter(({ key }) => key === seriesKey)
    .flatMap(({ value }) => scopesOf(project, { episodes: JSON.parse(value ?? 'null')?.episodes ?? [] }));
  await underLocks(
    owner,
    scopes,
    () => settleRestore(owner, project),
    () => {},
  );
}

async function restoredRuns({ owner, projectId, runs }: ProjectBackup, scopes: readonly string[]) {
  const expected: Record<string, WorkflowVideoRun | null> = {};
  for (const scope of scopes) expected[recordKeys.workflowVideo(owner, scope)] = await readVideoRun(owner, scope);
  demand(!Object.values(expected).some(isRunning), '当前项目仍有运行中任务，请完成后恢复');
  const restored = runs.flatMap(({ episodeId, run }) => {
    const current = own(expected, recordKeys.workflowVideo(owner, productionScope(projectId, episodeId)));
    demand(run || !current, '当前队列不在备份中，请先导出当前项目，不能静默删除新队列');
    return run ? [pausedRestore(run, current?.revision ?? 0)] : [];
  });
  return { restored, expected };
}

/** `media` replaces the media of the package that was restored before. */
export async function restoreProject(value: unknown, manager: WorkflowProjectManager, media?: PackageMedia): Promise<void> {
  const { owner } = manager;
  const { id: project } = manager.project;
  const backup = validateBackup(value, owner, project);
  manager.guard();
  const scopes = [...scopesOf(project, manager.data), ...scopesOf(project, backup.series)];
  demand(navigator.locks, '当前环境不支持安全恢复，请使用开发客户端');

  async function restore(): Promise<void> {
    await settleRestore(owner, project);
    const { restored, expected } = await restoredRuns(backup, scopes);
    manager.guard();
    await manager.beforeRestore?.();
    const previousLocalDrafts = await captureLocalScriptDrafts(owner, project);
    const journal: RestoreJournal = {
      before: readEntries(backup.entries.map(({ key }) => key)),
      after: backup.entries.map(withoutPendingWork),
      marker: crypto.randomUUID(),
      localScriptDrafts: backup.localScriptDrafts ?? [],
      previousLocalDrafts,
    };
    const restoreKey = storedKeys.restoreJournal(owner, project);
    await writeRestore(restoreKey, journal);
    try {
      if (media) await replaceMedia(owner, project, media);
      writeEntries(journal.after);
      await commitRestoredRuns(restored, expected, restoreKey);
      await finish(owner, project, journal);
    } catch (error) {
      // If this fails too, the journal stays for a later recovery. The first failure is the one to report.
      await settleRestore(owner, project).catch(() => {});
      throw error;
    }
  }

  await underLocks(owner, scopes, restore, () => {
    throw new Failure('项目正在其他窗口运行，请先暂停并等待任务完成');
  });
}
