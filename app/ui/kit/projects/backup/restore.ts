// A backup replaces what is stored of its project, in three stores that share no transaction. A journal is written first. The
// transaction of the video queues, which also writes a marker, is the point of no return: a restore that was cut before it is
// undone, one that was cut after it is finished.
import { recordKeys } from '../../../../rules/databases.ts';
import { Failure } from '../../../../rules/failure.ts';
import { objectOf, own } from '../../../../rules/records.ts';
import { lockNames, productionScope, storedKeys } from '../../../../rules/stored-keys.ts';
import type { WorkflowVideoJob, WorkflowVideoRun } from '../../../../rules/workflow/video-run.ts';
import { ifFree } from '../../locks.ts';
import { commitRestoredRuns, readVideoRun, restoreMarker } from '../../workflow/video-run-store.ts';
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
  // What may have been paid for is looked up, never sent again.
  const resumeState =
    job.taskId || job.request ? 'processing' : job.state === 'preparing' ? 'pending' : job.resumeState || job.state;
  return { ...job, state: 'blocked', error: '备份恢复后待人工核对，保留原任务编号与请求编号。', resumeState };
}

/** No restored queue starts by itself. */
export function pausedRestore(run: WorkflowVideoRun, revision: number): WorkflowVideoRun {
  const message = '已从备份恢复，核对素材和原任务后再继续；不会自动提交生成。';
  return structuredClone({ ...run, revision: revision + 1, mode: 'paused', message, jobs: run.jobs.map(blockedJob) });
}

/** No old change is sent to the cloud again, and no edit starts by itself. */
function atRest({ key, value }: BackupEntry): BackupEntry {
  const isMirror = key.startsWith('rozudovu-workflow-v1:');
  if (value === null || !(isMirror || key.startsWith('workflow-editing-v1:'))) return { key, value };
  const stopped = isMirror ? { pending: null, synced: null } : { auto: false };
  return { key, value: JSON.stringify({ ...objectOf(JSON.parse(value)), ...stopped }) };
}

/** What frees room comes first, so that a store that is nearly full doesn't refuse what would fit in the end. */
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

/** Holds the lock of every scope's video queue while `work` runs; never waits for one. */
function underLocks(owner: string, scopes: readonly string[], work: () => Promise<void>, busy: () => void): Promise<void> {
  const [scope, ...rest] = new Set(scopes);
  return scope === undefined
    ? work()
    : ifFree(lockNames.workflowVideo(owner, scope), () => underLocks(owner, rest, work, busy), busy);
}

const readJournal = (journalKey: string): RestoreJournal | null => JSON.parse(localStorage.getItem(journalKey) ?? 'null');

async function closeJournal(journalKey: string, { marker }: RestoreJournal): Promise<void> {
  localStorage.removeItem(journalKey);
  await restoreMarker(marker, true);
}

/** Only under the locks: a restore that still runs looks just like one that was cut. */
async function settleJournal(journalKey: string): Promise<void> {
  const journal = readJournal(journalKey);
  if (!journal) return;
  if ((await restoreMarker(journal.marker))?.committed) {
    await restoreLocalScriptDrafts(journal.localScriptDrafts, journal.previousLocalDrafts);
  } else {
    const written = new Map(journal.after.map(({ key, value }) => [key, value]));
    const isUntouched = ({ key, value }: BackupEntry) => [value, written.get(key)].includes(localStorage.getItem(key));
    demand(journal.before.every(isUntouched), '中断恢复期间项目被修改，请保留当前资料后联系支持');
    writeEntries(journal.before);
  }
  await closeJournal(journalKey, journal);
}

/** Finishes or undoes a restore that was cut. Does nothing while another window restores or runs the project. */
export async function recoverProjectRestore(owner: string, project: string): Promise<void> {
  const journalKey = storedKeys.restoreJournal(owner, project);
  const journal = readJournal(journalKey);
  if (!journal) return;
  const seriesKey = storedKeys.workflowSeries(owner, project);
  const scopes = [...journal.before, ...journal.after]
    .filter(({ key }) => key === seriesKey)
    .flatMap(({ value }) => scopesOf(project, { episodes: JSON.parse(value ?? 'null')?.episodes ?? [] }));
  await underLocks(
    owner,
    scopes,
    () => settleJournal(journalKey),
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

/** `committed` is called at the point of no return: after it the project stays restored, also when this fails. */
export async function restoreProject(value: unknown, manager: WorkflowProjectManager, committed = () => {}): Promise<void> {
  const { owner } = manager;
  const { id: project } = manager.project;
  const backup = validateBackup(value, owner, project);
  manager.guard();
  const scopes = [...scopesOf(project, manager.data), ...scopesOf(project, backup.series)];
  demand(navigator.locks, '当前环境不支持安全恢复，请使用开发客户端');
  const journalKey = storedKeys.restoreJournal(owner, project);

  async function restore(): Promise<void> {
    await settleJournal(journalKey);
    const { restored, expected } = await restoredRuns(backup, scopes);
    manager.guard();
    await manager.beforeRestore?.();
    const previousLocalDrafts = await captureLocalScriptDrafts(owner, project);
    const journal: RestoreJournal = {
      before: readEntries(backup.entries.map(({ key }) => key)),
      after: backup.entries.map(atRest),
      marker: `__restore__:${crypto.randomUUID()}`,
      localScriptDrafts: backup.localScriptDrafts ?? [],
      previousLocalDrafts,
    };
    localStorage.setItem(journalKey, JSON.stringify(journal));
    try {
      writeEntries(journal.after);
      await commitRestoredRuns(restored, expected, journal.marker);
      committed();
      await restoreLocalScriptDrafts(journal.localScriptDrafts, previousLocalDrafts);
    } catch (error) {
      // When this fails too the journal stays for a later recovery, and the first failure is the one to tell.
      await settleJournal(journalKey).catch(() => {});
      throw error;
    }
    await closeJournal(journalKey, journal);
  }

  await underLocks(owner, scopes, restore, () => {
    throw new Failure('项目正在其他窗口运行，请先暂停并等待任务完成');
  });
}
