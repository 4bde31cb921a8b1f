// A project's series, storyboards, editing plans, video queues and drafts as one JSON document. Media files are not in it.
// No screen uses this module. Only tests and other unused modules import it.
import { recordKeys } from '../../../../rules/databases.ts';
import { Failure } from '../../../../rules/failure.ts';
import { isObject, type JsonObject, parseJson, objectOf } from '../../../../rules/records.ts';
import { productionScope, storedKeys } from '../../../../rules/stored-keys.ts';
import type { WorkflowVideoRun } from '../../../../rules/workflow/video-run.ts';
import { readVideoRun } from '../../workflow/video-run-store.ts';
import { captureLocalScriptDrafts, type LocalScriptDraftRecord } from './script-drafts.ts';

const FORMAT = 'davedu-project-backup';
const MAX_EPISODES = 100;
const MAX_JOBS = 200;
const MEDIA_NOTE =
  '包含本地剧本与提取进度、资产关联、生成参数、队列与已保存剪辑方案。云端素材按原账号及项目读取；手动导入的本地视频、配乐、音效与未保存成片请另行备份。';

interface Series {
  episodes: { id: string; name: string }[];
  active?: string;
}

/** The page that edits the project. */
export interface WorkflowProjectManager {
  owner: string;
  project: { id: string; name: string };
  /** Includes the changes that the user is making now. */
  data: Series;
  /** Fails when the session has ended or the project has changed. */
  guard(): void;
  beforeRestore?(): unknown;
}

/** A key of the key-value store with its text; null when it is absent. */
export interface BackupEntry {
  key: string;
  value: string | null;
}

export interface ProjectBackup {
  format: typeof FORMAT;
  version: 2;
  owner: string;
  projectId: string;
  projectName: string;
  createdAt: string;
  series: Series;
  entries: BackupEntry[];
  /**
   * One item for the whole project, under the empty id, and one for each episode; `run` is null
   * where no queue was stored.
   */
  runs: { episodeId: string; run: WorkflowVideoRun | null }[];
  localScriptDrafts?: LocalScriptDraftRecord[];
  media: { included: false; note: string };
}

/** Returns an empty id, which means the whole project, followed by the ids of the episodes. */
export const episodeIds = ({ episodes }: Series): string[] => ['', ...episodes.map(({ id }) => id)];
export const scopesOf = (project: string, series: Series): string[] => episodeIds(series).map(id => productionScope(project, id));

/**
 * Lists the keys that a backup must hold, no more and no fewer: eight of the project and three for
 * each scope. Two episodes make three scopes, so 8 + 3 * 3 = 17 keys. The series key has to stay
 * first, because `validateEntries` compares the entry of `keys[0]` with the series.
 */
export function backupKeys(owner: string, project: string, series: Series): string[] {
  const ofProject = [
    storedKeys.workflowSeries,
    storedKeys.workflowSeriesNovel,
    storedKeys.workflowCreative,
    storedKeys.workflowCreativeAssets,
    storedKeys.workflowForm,
    storedKeys.workflowConfig,
    storedKeys.workflowDraft,
    storedKeys.projectScriptAssets,
  ];
  const ofScope = [storedKeys.workflowStoryboard, storedKeys.workflowEditing, storedKeys.workflowEditDraft];
  return [
    ...ofProject.map(key => key(owner, project)),
    ...scopesOf(project, series).flatMap(scope => ofScope.map(key => key(owner, scope))),
  ];
}

/**
 * Absent keys are kept with null instead of being left out, since `validateEntries` expects an
 * entry for every key.
 */
export const readEntries = (keys: readonly string[]): BackupEntry[] =>
  keys.map(key => ({ key, value: localStorage.getItem(key) }));

const UNDER_WAY = new Set(['preparing', 'submitting', 'processing', 'saving']);
/**
 * A queue that is not in running mode still counts as running while one of its jobs is under way.
 */
export const isRunning = (run: WorkflowVideoRun | null): boolean =>
  run !== null && (run.mode === 'running' || run.jobs.some(({ state }) => UNDER_WAY.has(state)));

/**
 * Builds a new set on each call, which lets `validateDrafts` use it up by deleting from it.
 */
const draftKeys = (owner: string, project: string, series: Series) =>
  new Set(scopesOf(project, series).map(scope => recordKeys.scriptDraft(owner, project, scope)));

/**
 * Reads the parts one after another and fails if the stored entries changed meanwhile or a queue
 * is running, so that the parts fit together. The guard comes first, before anything is read.
 */
export async function captureProject(manager: WorkflowProjectManager): Promise<ProjectBackup> {
  manager.guard();
  const { owner } = manager;
  const { id: projectId, name: projectName } = manager.project;
  // The page may go on changing its data during the awaits below. The copy keeps the episode ids,
  // the keys and the saved series in agreement.
  const series = structuredClone(manager.data);
  const read = readEntries(backupKeys(owner, projectId, series));
  const runs = await Promise.all(
    episodeIds(series).map(async episodeId => ({
      episodeId,
      run: await readVideoRun(owner, productionScope(projectId, episodeId)),
    })),
  );
  const wanted = draftKeys(owner, projectId, series);
  const localScriptDrafts = (await captureLocalScriptDrafts(owner, projectId)).filter(({ key }) => wanted.has(key));
  // Compares the store with the first reading after all awaits are over. An edit made in between
  // would otherwise leave entries that are older than the runs and drafts beside them.
  if (read.some(({ key, value }) => localStorage.getItem(key) !== value))
    throw new Failure('备份期间项目发生变化，请暂停编辑后重试');
  if (runs.some(({ run }) => isRunning(run))) throw new Failure('请等待已提交任务完成并暂停队列后备份，确保队列与剪辑一致');
  const seriesKey = storedKeys.workflowSeries(owner, projectId);
  // The series entry is written from the copied series, not from the stored text, which may lack
  // the latest changes. This also gives both places the same JSON, as `validateEntries` requires.
  return {
    ...{ format: FORMAT, version: 2, owner, projectId, projectName, createdAt: new Date().toISOString(), series },
    entries: read.map(({ key, value }) => ({ key, value: key === seriesKey ? JSON.stringify(series) : value })),
    ...{ runs, localScriptDrafts, media: { included: false, note: MEDIA_NOTE } },
  };
}

// ---- Checks, because anybody may have written the file of a backup

export function demand(holds: unknown, message: string): asserts holds {
  if (!holds) throw new Failure(message);
}

/** The items of a list whose length is in range. */
export function itemsOf(list: unknown, message: string, most: number, least = 0): JsonObject[] {
  // Both limits are inclusive. Passing the same number as `most` and `least` demands an exact
  // length.
  demand(Array.isArray(list) && list.length >= least && list.length <= most, message);
  return list.map(objectOf);
}

/**
 * Checks the ids before any keys are built from them. The result leaves out `active`, as it serves
 * only to derive keys and scopes.
 */
function validateSeries(value: unknown, project: string): Series {
  const { episodes, active } = objectOf(value);
  const ids = new Set<unknown>();
  const checked = itemsOf(episodes, '分集目录无效', MAX_EPISODES).map(({ id, name }) => {
    if (typeof id === 'string') productionScope(project, id);
    // An empty id is refused because it already stands for the whole project in `episodeIds`.
    demand(typeof id === 'string' && id && !ids.has(id) && typeof name === 'string', '分集编号重复或无效');
    ids.add(id);
    return { id, name };
  });
  demand(!active || ids.has(active), '当前分集不在备份目录中');
  return { episodes: checked };
}

/**
 * Drafts are optional for each scope, so a shorter list passes. The limit is 101: one for each of
 * 100 episodes and one for the whole project.
 */
function validateDrafts(drafts: unknown, unused: Set<unknown>): void {
  for (const { key, value } of itemsOf(drafts, '本地资产草稿备份无效', MAX_EPISODES + 1)) {
    const isDraft = isObject(value) && value.version === 1 && typeof value.text === 'string' && Array.isArray(value.assets);
    // `delete` returns false for a key that is foreign to the project and also for one that was
    // already used, so a single test covers both.
    demand(unused.delete(key) && isDraft, '本地资产草稿归属或内容无效');
  }
}

/**
 * Equal length, no repeated key and only expected keys together mean that each expected key occurs
 * exactly once, in whatever order. With 17 keys, 16 entries fail, and so do 17 entries with one
 * key twice.
 */
function validateEntries(backup: JsonObject, keys: readonly unknown[]): void {
  const incomplete = '备份项目资料不完整';
  const entries = itemsOf(backup.entries, incomplete, keys.length, keys.length);
  demand(new Set(entries.map(({ key }) => key)).size === keys.length, incomplete);
  const documents = new Map<unknown, unknown>();
  for (const { key, value } of entries) {
    const foreign = '备份包含其他项目或无效数据';
    demand(keys.includes(key) && (value === null || typeof value === 'string'), foreign);
    // An absent value is parsed as the text `null`, so it passes as a document that is null.
    documents.set(key, parseJson(value ?? 'null', foreign));
  }
  // Comparing the texts also compares the order of fields. That works because `captureProject`
  // writes the entry and the series from the same object.
  demand(JSON.stringify(documents.get(keys[0])) === JSON.stringify(backup.series), '分集目录与备份内容不一致');
}

function validateRuns(runs: unknown, owner: string, project: string, series: Series): void {
  // The size is read before the loop starts to delete ids. It therefore demands one item for every
  // id, and the deletion refuses repeated or unknown ones.
  const unused = new Set(episodeIds(series));
  for (const { episodeId, run } of itemsOf(runs, '视频队列备份不完整', unused.size, unused.size)) {
    demand(typeof episodeId === 'string' && unused.delete(episodeId), '队列分集重复或无效');
    if (!run) continue;
    const found = objectOf(run);
    const key = recordKeys.workflowVideo(owner, productionScope(project, episodeId));
    // A run of the whole project may have no episode id; it is then compared as the empty id.
    const belongs = found.owner === owner && found.projectId === project && (found.episodeId || '') === episodeId;
    demand(belongs && found.key === key, '视频队列归属无效');
    itemsOf(found.jobs, '视频队列归属无效', MAX_JOBS);
  }
}

/**
 * Checks format and ownership first, then the series, because the expected keys of drafts, entries
 * and runs all follow from its episodes. Returns the same object that was passed in, not a copy,
 * so `active` is still in its series.
 */
export function validateBackup(value: unknown, owner: string, project: string): ProjectBackup {
  const backup = objectOf(value);
  demand(backup.format === FORMAT && backup.version === 2, '请选择版本 2 的项目备份');
  demand(backup.owner === owner && backup.projectId === project, '请登录备份所属账号，并打开同一个项目后恢复');
  const series = validateSeries(backup.series, project);
  if (backup.localScriptDrafts !== undefined) validateDrafts(backup.localScriptDrafts, draftKeys(owner, project, series));
  validateEntries(backup, backupKeys(owner, project, series));
  validateRuns(backup.runs, owner, project, series);
  return value as ProjectBackup;
}
