// Stores the account's task list for the next start: for each task, what the user typed, and the cloud's id or the idempotency
// key, by which the program can find the task again. Results are read again from the cloud. The stored list also prevents paying
// twice: a request is sent only after its key is on the disk. If the page closes during the request, the task comes back as
// "reconciliation_required" and isn't sent again.
import { Failure } from '../../../rules/failure.ts';
import { isObject, type JsonObject, objectOf } from '../../../rules/records.ts';
import { uid } from '../ids.ts';
import { taskIsCancelled } from './activity.ts';
import { batchIdOf } from './batch-references.ts';
import { type Ordered, sortedEntries } from './entry-order.ts';
import { LOCAL_QUEUE_TASK_PREFIX, replacedTasksKey, taskRecordsStorageKey, taskStorageKey } from './keys.ts';
import { displayTaskNo } from './numbers.ts';
import { isLocalTaskId } from './order.ts';
import { isClaimed } from './ownership.ts';
import {
  rulesFor,
  type StoredTaskEntry,
  type SubmissionPhase,
  serializableTaskImages,
  serializableTaskMedia,
  type VideoTaskRecord,
} from './record.ts';
import { DaveduTaskRecordStore } from './record-store.ts';
import { type PersistenceFailure, taskList } from './state.ts';

export { compareStoredTaskEntries, sortTaskNoGroupsPreservingBlocks } from './entry-order.ts';

/** A `StoredTaskEntry` as it is written to the disk. */
type StoredTaskRow = ReturnType<typeof rowOf>;

const storageReady = (): boolean => {
  const key = taskStorageKey();
  return Boolean(key) && !taskList.taskStorageModuleUnavailable && taskList.taskStorageReadyKey === key;
};

// ---- The written form

const trimmed = (value: unknown): string => String(value ?? '').trim();
const listOf = <T>(value: readonly T[] | null | undefined): readonly T[] => (Array.isArray(value) ? value : []);

type SnakeCase<Name extends string> = Name extends `${infer First}${infer Rest}`
  ? `${First extends Lowercase<First> ? First : `_${Lowercase<First>}`}${SnakeCase<Rest>}`
  : '';
type WrittenName = SnakeCase<Exclude<keyof StoredTaskEntry, 'time'>> | 'request_time';

function rowOf(entry: StoredTaskEntry) {
  return {
    parent_task_id: trimmed(entry.parentTaskId),
    local_id: trimmed(entry.localId),
    idempotency_key: trimmed(entry.idempotencyKey),
    submission_phase: trimmed(entry.submissionPhase),
    local_only: Boolean(entry.localOnly),
    status: trimmed(entry.status),
    error: trimmed(entry.error),
    request_time: Number(entry.time) || Date.now(),
    task_no: trimmed(entry.taskNo),
    prompt: trimmed(entry.prompt),
    request_prompt: trimmed(entry.requestPrompt),
    fixed_prompt: String(entry.fixedPrompt ?? ''),
    style_ref: entry.styleRef || null,
    images: listOf(entry.images),
    automation_references: entry.automationReferences || null,
    project_id: trimmed(entry.projectId),
    version_group_id: trimmed(entry.versionGroupId),
    source_task_id: trimmed(entry.sourceTaskId),
    selected_version_id: trimmed(entry.selectedVersionId),
    media: listOf(entry.media),
    options: isObject(entry.options) ? entry.options : {},
    count: Number(entry.count) || 1,
    queue_seq: Number(entry.queueSeq) || 0,
    channel: 'derodo',
  } satisfies Record<WrittenName, unknown>;
}

export const INTERRUPTED_PREPARATION = '素材准备已中断，视频尚未提交；可重新生成';

type StoredState = Pick<StoredTaskEntry, 'localOnly' | 'status' | 'error'>;

/** Returns the state to store for a task, or null if the next start couldn't find the task again. */
function storedState(task: VideoTaskRecord): StoredState | null {
  const status = trimmed(task.status).toLowerCase();
  const acknowledged = Boolean(trimmed(task.parentTaskId));
  const localOnly = Boolean(task.localOnly) || (!acknowledged && rulesFor({ status }).isStoredWithoutId === true);
  if (!acknowledged && !localOnly) return null;
  // The cloud knows this task and will be asked for its state again, so the old error isn't stored.
  if (!localOnly && status !== 'reconciliation_required') return { localOnly, status, error: '' };
  if (status !== 'submitting') return { localOnly, status: status || 'failed', error: trimmed(task.error) };
  if (task.isBeingLookedUp) return { localOnly, status: 'queued', error: '' };
  return task.submissionPhase === 'preparing'
    ? { localOnly, status: 'submit_failed', error: INTERRUPTED_PREPARATION }
    : { localOnly, status: 'reconciliation_required', error: trimmed(task.error) };
}

/** `images` and `media` are the task's own objects. `rowOfTask` leaves out their fields that aren't stored. */
function entryOfTask(task: VideoTaskRecord, stored: StoredState): StoredTaskEntry {
  return {
    parentTaskId: task.parentTaskId || LOCAL_QUEUE_TASK_PREFIX + (task.localId || uid()),
    localId: task.localId,
    idempotencyKey: task.idempotencyKey,
    submissionPhase: task.submissionPhase ?? '',
    ...stored,
    time: task.time,
    taskNo: displayTaskNo(task),
    prompt: trimmed(task.prompt) || task.requestPrompt,
    requestPrompt: task.requestPrompt,
    fixedPrompt: task.fixedPrompt ?? '',
    styleRef: task.styleRef ?? null,
    images: task.images,
    automationReferences: task.automationReferences,
    projectId: task.projectId,
    versionGroupId: task.versionGroupId || task.localId || task.parentTaskId || '',
    sourceTaskId: task.sourceTaskId,
    selectedVersionId: task.selectedVersionId ?? '',
    media: task.media,
    options: task.options,
    count: task.count,
    queueSeq: task.queueSeq,
    channel: 'derodo',
  };
}

const rowOfTask = (entry: StoredTaskEntry) =>
  rowOf({ ...entry, images: serializableTaskImages(entry.images), media: serializableTaskMedia(entry.media) });

export function taskStorageEntry(task: VideoTaskRecord | null | undefined): StoredTaskRow | null {
  const stored = task && !taskIsCancelled(task) ? storedState(task) : null;
  return task && stored ? rowOfTask(entryOfTask(task, stored)) : null;
}

// ---- Reading

/** Reads an item with names in snake_case or camelCase. Fields that older versions left out come from its request record. */
function entryFrom(item: JsonObject, record: JsonObject = {}): StoredTaskEntry {
  const read = <T>(...names: string[]): T => names.map(name => item[name]).find(value => value) as T;
  const filled = <T>(recordName: string, ...names: string[]): T => (read(...names) || record[recordName]) as T;
  const list = <T>(name: string): T[] => [item[name], record[name]].find(Array.isArray) ?? [];
  const parentTaskId = trimmed(read('parent_task_id', 'parentTaskId'));
  const localOnly = Boolean(read('local_only', 'localOnly')) || isLocalTaskId(parentTaskId);
  const status = trimmed(read('status'));
  return {
    parentTaskId,
    localId: trimmed(read('local_id', 'localId')),
    idempotencyKey: trimmed(read('idempotency_key', 'idempotencyKey')),
    submissionPhase: trimmed(read('submission_phase', 'submissionPhase')) as SubmissionPhase,
    localOnly,
    status: localOnly && status.toLowerCase() === 'submitting' ? 'reconciliation_required' : status,
    error: trimmed(read('error')),
    time: Number(read('request_time', 'time')) || Date.now(),
    taskNo: trimmed(read('task_no', 'taskNo', 'no')),
    prompt: trimmed(filled('prompt', 'prompt')),
    requestPrompt: trimmed(filled('requestPrompt', 'request_prompt', 'requestPrompt')),
    fixedPrompt: String(filled('fixedPrompt', 'fixed_prompt', 'fixedPrompt') || ''),
    styleRef: filled<StoredTaskEntry['styleRef']>('styleRef', 'style_ref', 'styleRef') || null,
    images: list('images'),
    automationReferences: read<StoredTaskEntry['automationReferences']>('automation_references', 'automationReferences') || null,
    projectId: trimmed(read('project_id', 'projectId')),
    versionGroupId: trimmed(read('version_group_id', 'versionGroupId')),
    sourceTaskId: trimmed(read('source_task_id', 'sourceTaskId')),
    selectedVersionId: trimmed(read('selected_version_id', 'selectedVersionId')),
    media: list('media'),
    options: isObject(item.options) ? item.options : objectOf(record.options),
    count: Number(filled('count', 'count')) || 1,
    queueSeq: Number(read('queue_seq', 'queueSeq')) || 0,
    channel: 'derodo',
  };
}

/** Throws if the list can't be read. If it counted as empty instead, the next write would overwrite it. */
export function readStoredTaskEntries(text?: string): StoredTaskEntry[] {
  const key = taskStorageKey();
  if (!key) return [];
  const content: unknown = JSON.parse((text ?? DaveduTaskRecordStore.get(key)) || '[]');
  const items: unknown = Array.isArray(content) ? content : objectOf(content).tasks;
  const rows = (Array.isArray(items) ? items : []).map(item => {
    const id = objectOf(item).parent_task_id || objectOf(item).parentTaskId;
    if (typeof id === 'string' && id.trim()) return item as JsonObject;
    throw Object.assign(new Error('任务记录结构异常，原记录已保留'), { name: 'InvalidTaskRecordError' });
  });
  const found: unknown = JSON.parse(DaveduTaskRecordStore.get(taskRecordsStorageKey()) || '[]');
  const records = new Map(
    (Array.isArray(found) ? found : []).map(record => [trimmed(objectOf(record).parentTaskId), objectOf(record)]),
  );
  const replaced = replacedTaskIds();
  const entries = rows.map(row => entryFrom(row, records.get(trimmed(row.parent_task_id || row.parentTaskId))));
  return sortedEntries(
    entries.filter(entry => !replaced.has(entry.parentTaskId)),
    entry => entry,
  );
}

// ---- Writing. Each change of a task writes the whole list, which may contain thousands of tasks. So each task's text is cached.

interface Chunk extends Ordered {
  id: string;
  json: string;
  /** A queued shot that this page has read, but doesn't work on. A newer state stored by another page is kept. */
  isUnclaimed?: boolean;
}

const chunkOf = (row: StoredTaskRow): Chunk => ({
  id: row.parent_task_id,
  task_no: row.task_no,
  request_time: row.request_time,
  json: JSON.stringify(row),
});

const made = new WeakMap<object, { from: readonly unknown[]; chunk: Chunk }>();

/** Returns the cached text of `source`. Makes a new one if a value in `from` has changed. */
function keptChunk(source: object, from: readonly unknown[], make: () => StoredTaskRow): Chunk {
  const kept = made.get(source);
  if (kept?.from.every((value, index) => Object.is(value, from[index]))) return kept.chunk;
  const chunk = chunkOf(make());
  made.set(source, { from, chunk });
  return chunk;
}

function taskChunk(task: VideoTaskRecord): Chunk | null {
  const stored = taskIsCancelled(task) ? null : storedState(task);
  if (!stored) return null;
  const entry = entryOfTask(task, stored);
  // Until the cloud has the task, its pictures and options may change. `from` doesn't show changes inside them, so don't cache.
  if (stored.localOnly || !task.parentTaskId) return chunkOf(rowOfTask(entry));
  const { images, media, options } = entry;
  const from = [...Object.values(entry), images?.length, media?.length, options?.resolution];
  return keptChunk(task, from, () => rowOfTask(entry));
}

const entryChunk = (entry: StoredTaskEntry): Chunk => keptChunk(entry, Object.values(entry), () => rowOf(entry));

/** The last text that this page has written, and its pieces. */
let written: { text: string; chunks: readonly Chunk[] } | null = null;

const sameAsWritten = (chunks: readonly Chunk[]): boolean =>
  written?.chunks.length === chunks.length && chunks.every((chunk, index) => chunk.json === written?.chunks[index]?.json);

const FAILURE_CLASSES: Record<string, PersistenceFailure> = { QuotaExceededError: 'quota', SecurityError: 'access' };
const classOf = (error: unknown): PersistenceFailure => FAILURE_CLASSES[(error as Error | null)?.name ?? ''] ?? 'unknown';

function refuse(reason: PersistenceFailure): false {
  taskList.set({ taskPersistenceFailure: reason });
  return false;
}

/** Writes the list. Of pieces with the same id, only the first is kept. */
function writeChunks(candidates: readonly (Chunk | null)[]): boolean {
  taskList.set({ taskPersistenceFailure: '' });
  const key = taskStorageKey();
  if (!key) return refuse('account');
  if (!storageReady()) return refuse('unavailable');
  const seen = new Set<string>();
  const distinct = candidates.filter(
    (chunk): chunk is Chunk => Boolean(chunk?.id) && !seen.has(chunk!.id) && Boolean(seen.add(chunk!.id)),
  );
  const chunks = sortedEntries(distinct, chunk => chunk);
  try {
    if (sameAsWritten(chunks) && DaveduTaskRecordStore.get(key) === written?.text) {
      // Set the same text again: the store writes it only if the last write failed.
      DaveduTaskRecordStore.set(key, written.text);
      return true;
    }
    // Append the pieces instead of joining them: the browser then copies the long text only if it is really written.
    let text = '[';
    for (const { json } of chunks) text += text === '[' ? json : `,${json}`;
    text += ']';
    const unclaimed = chunks.filter(chunk => chunk.isUnclaimed).map(({ json }) => json);
    DaveduTaskRecordStore.set(key, text, { made: true, unclaimed });
    written = { text, chunks };
  } catch (error) {
    return refuse(classOf(error));
  }
  return true;
}

export const writeStoredTaskEntries = (entries: readonly (StoredTaskRow | StoredTaskEntry | null)[]): boolean =>
  writeChunks(entries.map(entry => entry && chunkOf(rowOf(entryFrom(entry as unknown as JsonObject)))));

/** Stores the task list. Entries without a card are kept as they are. A card replaces its stored copy. */
export function persistTaskList(): boolean {
  if (!storageReady()) return refuse(taskStorageKey() || taskList.taskStorageModuleUnavailable ? 'unavailable' : 'account');
  const replaced = replacedTaskIds();
  const waiting = taskList.storedTaskEntries
    .slice(taskList.storedTaskLoadedCount)
    .filter(entry => !taskIsCancelled(entry) && !replaced.has(entry.parentTaskId));
  const marked =
    <T extends VideoTaskRecord | StoredTaskEntry>(chunkFor: (task: T) => Chunk | null) =>
    (task: T) => {
      const chunk = chunkFor(task);
      const isUnclaimed = task.status === 'queued' && batchIdOf(task) !== '' && !isClaimed(task);
      return chunk && isUnclaimed ? { ...chunk, isUnclaimed } : chunk;
    };
  return writeChunks([...taskList.tasks.map(marked(taskChunk)), ...waiting.map(marked(entryChunk))]);
}

/**
 * Stores the id of a task that the cloud has just accepted, before anything else happens to the task. Never throws, because an
 * accepted task must not look refused. If this fails, the task can still be found by its key, which is already stored.
 */
export function persistSubmittedTaskId(task: VideoTaskRecord): void {
  if (!task.parentTaskId || taskIsCancelled(task) || !storedState(task)) return;
  try {
    const key = taskStorageKey();
    if (!key) return;
    const row = rowOfTask({ ...entryOfTask(task, { localOnly: false, status: '', error: '' }), submissionPhase: '' });
    const current = written?.text === DaveduTaskRecordStore.get(key) ? written.chunks : readStoredTaskEntries().map(entryChunk);
    const replaced = replacedTaskIds();
    const queued = LOCAL_QUEUE_TASK_PREFIX + task.localId;
    writeChunks([chunkOf(row), ...current.filter(chunk => chunk.id !== queued && !replaced.has(chunk.id))]);
  } catch (error) {
    refuse(classOf(error));
  }
}

/** Resolves when the list and the replaced ids are on the disk. */
export async function flushTaskPersistence(key: string = taskStorageKey()): Promise<true> {
  if (!key || taskList.taskStorageReadyKey !== key) {
    refuse(key ? 'unavailable' : 'account');
    throw new Failure(taskPersistenceFailureMessage());
  }
  try {
    await Promise.all([DaveduTaskRecordStore.flush(key), DaveduTaskRecordStore.flush(replacedTasksKey())]);
    return true;
  } catch (error) {
    if (taskStorageKey() === key) refuse(classOf(error));
    throw error;
  }
}

const REASONS: Partial<Record<PersistenceFailure, string>> = {
  quota: '本地存储空间或额度不足，请保留当前窗口并联系管理员处理',
  access: '客户端无法访问本地存储，请保留当前窗口并联系管理员处理',
  account: '登录状态不可用，请确认当前账号',
  unavailable: '任务记录尚未读取完成，请点击同步记录重试，原记录保留',
};
export const taskPersistenceFailureMessage = (): string =>
  `本机任务记录保存失败：${REASONS[taskList.taskPersistenceFailure ?? ''] ?? '原因尚未确认，请保留当前窗口并联系管理员排查'}；视频尚未提交`;

// ---- Tasks replaced by a regeneration: they stay in the cloud's billing and history, but don't come back as cards

let replacedIds: { text: string; ids: Set<string> } = { text: '', ids: new Set() };

export function replacedTaskIds(): Set<string> {
  if (!storageReady()) return new Set();
  const text = DaveduTaskRecordStore.get(replacedTasksKey());
  if (replacedIds.text !== text) {
    const list: unknown = JSON.parse(text || '[]');
    replacedIds = { text, ids: new Set((Array.isArray(list) ? list : []).map(String)) };
  }
  return replacedIds.ids;
}

export function rememberReplacedTask(task: VideoTaskRecord): void {
  if (!storageReady()) return;
  const ids = new Set(replacedTaskIds());
  if (task.parentTaskId) ids.add(task.parentTaskId);
  if (task.localId) ids.add(LOCAL_QUEUE_TASK_PREFIX + task.localId);
  DaveduTaskRecordStore.set(replacedTasksKey(), JSON.stringify([...ids]));
}
