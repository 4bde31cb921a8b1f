// Merges the cloud's task history into the page's task list: videos come back if the stored list was lost, and the cloud's final
// states are taken over. A row belongs to a task only if the cloud's id or the idempotency key is the same, never because of
// prompt, number or time.
import { onPageEvent } from '../../../rules/events.ts';
import { objectOf, stringOf } from '../../../rules/records.ts';
import { statusWord, words } from '../../../rules/task-status.ts';
import { inView } from '../../kit/page/visible.ts';
import { request } from '../../kit/request.ts';
import { authState } from '../account/state.ts';
import { element } from '../elements.ts';
import { projectWorkspaceEnabled } from '../project.ts';
import { setStatus } from '../status-line.ts';
import { Store } from '../store.ts';
import { taskIsActive, taskIsCancelled } from './activity.ts';
import { persistTaskList, replacedTaskIds } from './entries.ts';
import { safeTaskKey, taskStorageKey } from './keys.ts';
import { isLocalTaskId, sortTasksByCreatedTime } from './order.ts';
import { dropDeletedTask, pollingTaskIds, pollTaskUntilDone } from './polling.ts';
import { historyPages, rowId, rowPending, rowVideoUrl } from './query.ts';
import {
  hasEnded,
  type LocalResult,
  makePlaceholderTask,
  type ReferenceImageItem,
  type ReferenceMediaItem,
  rulesFor,
  type StoredTaskEntry,
  type VideoTaskRecord,
} from './record.ts';
import { lookupSubmission, recoverPendingTaskSubmissions } from './recovery.ts';
import { attachSubmittedTaskIdentity, reconcileDuplicateTaskRecords } from './removal.ts';
import {
  readTasksOfOtherPages,
  loadStoredTaskIndex,
  raiseNextTaskNumber,
  restoreNextStoredTaskBatch,
  restoreTaskDetailsOnce,
} from './restore.ts';
import { taskList } from './state.ts';

/** A row of the cloud's task history. Its field names may be in camelCase or in snake_case. */
type HistoryRow = Record<string, unknown>;

const trimmed = (value: unknown): string => stringOf(value).trim();
const requestKey = (row: HistoryRow): string => trimmed(row.clientRequestKey);

// ---- Identities

type Known = VideoTaskRecord | StoredTaskEntry;

/** Finds tasks by the cloud's id or by the idempotency key, quickly enough for thousands of history rows. */
class Identities<T extends Known> {
  private readonly byId = new Map<string, T[]>();
  private readonly byKey = new Map<string, T[]>();

  constructor(tasks: readonly T[]) {
    for (const task of tasks) this.add(task);
  }

  add(task: T): void {
    const put = (map: Map<string, T[]>, name: string) => {
      const known = map.get(name);
      if (known) known.push(task);
      else map.set(name, [task]);
    };
    const id = trimmed(task.parentTaskId);
    if (id) put(this.byId, id);
    const key = trimmed(task.idempotencyKey);
    if (key && (!id || isLocalTaskId(id))) put(this.byKey, key);
  }

  find(taskId: string, row: HistoryRow): T[] {
    const unacknowledged = (this.byKey.get(requestKey(row)) ?? []).filter(
      task => !task.parentTaskId || isLocalTaskId(task.parentTaskId),
    );
    return [...(this.byId.get(taskId) ?? []), ...unacknowledged];
  }
}

interface Lookups {
  tasks: Identities<VideoTaskRecord>;
  entries: Identities<StoredTaskEntry>;
}
const lookups = (): Lookups => ({ tasks: new Identities(taskList.tasks), entries: new Identities(taskList.storedTaskEntries) });

/** Finds the list's task for a history row and gives it the cloud's id. If only a stored entry fits, it becomes a card. */
export function taskFromHistoryIdentity(taskId: string, row: HistoryRow, known: Lookups = lookups()): VideoTaskRecord | null {
  const matches = known.tasks.find(taskId, row).filter(task => taskList.tasks.includes(task));
  let task = matches.find(match => match.localId);
  if (!task) {
    const entry = known.entries
      .find(taskId, row)
      .find(stored => !taskIsCancelled(stored.parentTaskId) && (!matches.length || stored.localId));
    if (entry) {
      task = makePlaceholderTask(entry);
      taskList.set({ tasks: [...taskList.tasks, task] });
      // Otherwise the entry would be stored again under its old local id, next to the accepted task.
      Object.assign(entry, { parentTaskId: taskId, localOnly: false, status: '' } satisfies Partial<StoredTaskEntry>);
    } else task = matches[0];
  }
  if (!task) return null;
  if (task.parentTaskId !== taskId || task.localOnly || matches.length > 1) attachSubmittedTaskIdentity(task, taskId);
  return task;
}

const IDENTITY_LOOKUPS = 4;
const IDENTITY_WAIT_MS = 60_000;

/** Asks the cloud for the task ids of submissions whose answer was lost. Their states come from the history's rows. */
export async function reconcileTaskHistoryIdentities(): Promise<void> {
  const current = sameAccountAndList();
  const now = Date.now();
  const waiting = taskList.tasks
    .filter(task => !task.parentTaskId && task.idempotencyKey && rulesFor(task).isAskedByKey)
    .filter(task => Math.abs(now - (task.identityLookupAt ?? Number.NEGATIVE_INFINITY)) >= IDENTITY_WAIT_MS)
    .slice(0, IDENTITY_LOOKUPS);
  const attached = await Promise.all(
    waiting.map(async task => {
      task.identityLookupAt = now;
      const answer = await lookupSubmission(task.idempotencyKey).catch(() => null);
      if (!current() || !taskIsActive(task)) return false;
      // The user has deleted the card in another page. If this page kept it, the card would come back at the next start.
      if (answer?.state === 'deleted' && hasEnded(task)) dropDeletedTask(task);
      if (answer?.state !== 'found' || !answer.taskId) return false;
      attachSubmittedTaskIdentity(task, answer.taskId);
      return true;
    }),
  );
  if (attached.some(Boolean) && current()) persistTaskList();
}

/** Returns a function that tells whether the account and the list are still the same as at this call. */
function sameAccountAndList(): () => boolean {
  const generation = taskList.taskClearGeneration;
  const owner = authState.user?.username;
  return () => taskList.taskClearGeneration === generation && authState.user?.username === owner;
}

// ---- References of a row

const IMAGE_TYPES = new Set(['reference_image', 'first_frame', 'last_frame']);
const MEDIA_TYPES: Record<string, ['audio' | 'video', string]> = {
  reference_voice: ['audio', '音频'],
  reference_video: ['video', '视频'],
};

export function taskReferencesFromHistory(row: HistoryRow): {
  images: ReferenceImageItem[];
  media: ReferenceMediaItem[];
  recorded: boolean;
} {
  const images: ReferenceImageItem[] = [];
  const media: ReferenceMediaItem[] = [];
  const references = Array.isArray(row.references) ? row.references.map(objectOf) : [];
  references.forEach((reference, index) => {
    const url = trimmed(reference.url);
    if (!/^https?:\/\//i.test(url)) return;
    const storedName = trimmed(reference.name) || trimmed(reference.originalName);
    const kind = statusWord(reference.type);
    const clip = Object.hasOwn(MEDIA_TYPES, kind) ? MEDIA_TYPES[kind] : undefined;
    if (IMAGE_TYPES.has(kind)) {
      const name = storedName || `图${images.length + 1}`;
      images.push({ id: `history-image-${index}`, name, originalName: storedName || name, url, preview: url, status: 'ok' });
    } else if (clip) {
      const [type, label] = clip;
      const name = storedName || label + (media.filter(item => item.type === type).length + 1);
      media.push({ id: `history-media-${index}`, type, name, originalName: storedName || name, url, status: 'ok' });
    }
  });
  const flags = [row.referencesRecorded, row.references_recorded];
  return { images, media, recorded: !flags.includes(false) && (flags.includes(true) || Array.isArray(row.references)) };
}

// ---- Rows into tasks

type Change = Partial<VideoTaskRecord>;

interface Row {
  id: string;
  row: HistoryRow;
  /** What this computer knows of the video: its project and its saved file. */
  local: LocalResult | undefined;
  projectId: string;
  status: 'succeed' | 'failed' | 'processing';
  videoUrl: string;
}

function readRow(row: HistoryRow, local: LocalResult | undefined): Row {
  const word = statusWord(row.status ?? row.state);
  const videoUrl = rowVideoUrl(row);
  const finished = words.syncSuccess.has(word) && videoUrl;
  return {
    id: rowId(row),
    row,
    local,
    projectId: trimmed(row.projectId ?? row.project_id) || trimmed(local?.projectId),
    status: finished ? 'succeed' : words.rowFailed.has(word) ? 'failed' : 'processing',
    videoUrl,
  };
}

const saysSuccess = (row: HistoryRow): boolean => words.syncSuccess.has(statusWord(row.status ?? row.state));
const coverOf = (row: HistoryRow): string => stringOf(row.coverUrl ?? row.cover_url);
/** Tasks that have ended are no longer queried, so only the history shows a refund. */
const billingOf = ({ billing, chargeStatus }: HistoryRow): Record<string, unknown> | null =>
  billing ? objectOf(billing) : chargeStatus ? { status: chargeStatus } : null;
const localResultOf = (local: LocalResult | undefined): LocalResult | null => (local?.state ? local : null);

function stateFromRow(task: VideoTaskRecord, { row, status, videoUrl }: Row): Change {
  if (status === 'succeed') return { status, success: true, videoUrl, error: '', restorePending: false };
  if (status === 'failed') {
    const error = stringOf(row.error) || task.error || '视频生成失败';
    return { status, success: false, error, restorePending: false };
  }
  // An archived video is finished, only its address is gone. If it counted as unfinished, it would be queried forever.
  if (task.historyArchived && saysSuccess(row)) return {};
  const resultPending = rowPending(row) || saysSuccess(row);
  return { status, success: true, videoUrl: '', error: '', resultPending, restorePending: false };
}

/** The cloud's state wins; the user's own prompt, references and number stay. */
function mergeRow(task: VideoTaskRecord, entry: Row): boolean {
  const { row, local, projectId } = entry;
  const { images, media, recorded } = taskReferencesFromHistory(row);
  const change: Change = { ...stateFromRow(task, entry) };
  if (!task.localResult && localResultOf(local)) change.localResult = local;
  if (projectId) change.projectId = projectId;
  const group = trimmed(row.versionGroupId ?? row.version_group_id);
  if (group) change.versionGroupId = group;
  if (recorded) {
    change.referencesRecorded = true;
    if (!task.images?.length && images.length) change.images = images;
    if (!task.media?.length && media.length) change.media = media;
  } else if (!task.images?.length && !task.media?.length) change.referencesRecorded = false;
  const modelName = stringOf(row.modelName ?? row.model_name) || task.options?.modelName;
  if (modelName !== task.options?.modelName) change.options = { ...task.options, modelName };
  const billing = billingOf(row);
  if (billing && billing.status !== task.billing?.status) change.billing = billing;
  if (!task.coverUrl && coverOf(row)) change.coverUrl = coverOf(row);
  change.processingStage = stringOf(row.processing_stage);
  change.message = stringOf(row.message ?? row.error);
  return taskList.update(task, change);
}

function taskFromRow({ id, row, local, projectId, status, videoUrl }: Row): VideoTaskRecord {
  const { images, media, recorded } = taskReferencesFromHistory(row);
  const number = stringOf(row.taskNo ?? row.task_no);
  const prompt = stringOf(row.prompt);
  const duration = Number(row.duration);
  return {
    localId: '',
    idempotencyKey: requestKey(row),
    id,
    parentTaskId: id,
    taskNo: number,
    taskNoLabel: number,
    time: Date.parse(stringOf(row.createdAt ?? row.created_at)) || Date.now(),
    queueSeq: 0,
    clearGeneration: taskList.taskClearGeneration,
    channel: 'derodo',
    count: 1,
    projectId,
    versionGroupId: trimmed(row.versionGroupId ?? row.version_group_id) || id,
    sourceTaskId: trimmed(row.sourceTaskId ?? row.source_task_id),
    prompt,
    fixedPrompt: '',
    requestPrompt: prompt,
    images,
    media,
    referencesRecorded: recorded,
    automationReferences: null,
    options: {
      model: stringOf(row.model ?? row.modelId ?? row.model_id),
      modelName: stringOf(row.modelName ?? row.model_name),
      resolution: stringOf(row.resolution),
      video_aspect_ratio: stringOf(row.ratio),
      ...(duration > 0 ? { duration_ms: duration * 1000 } : {}),
    },
    status,
    success: status !== 'failed',
    error: status === 'failed' ? stringOf(row.error) : '',
    resultPending: status === 'processing' && (rowPending(row) || saysSuccess(row)),
    processingStage: stringOf(row.processing_stage),
    message: stringOf(row.message ?? row.error),
    restorePending: false,
    localOnly: false,
    localResult: localResultOf(local),
    videoUrl: status === 'succeed' ? videoUrl : '',
    coverUrl: coverOf(row),
    billing: billingOf(row),
  };
}

// ---- What this computer has saved

interface LocalBindings {
  byTask: Map<string, LocalResult>;
  byKey: Map<string, LocalResult>;
}

async function localBindings(owner: string): Promise<LocalBindings> {
  const byTask = new Map<string, LocalResult>();
  const byKey = new Map<string, LocalResult>();
  try {
    const path = '/api/desktop-local/project-results';
    const reply = await request<{ owner?: string; bindings?: LocalResult[]; results?: LocalResult[] }>(path, {
      owner,
      timeoutMs: 15_000,
    });
    if (reply.owner !== owner) return { byTask, byKey };
    for (const binding of reply.bindings ?? []) {
      if (binding.taskId) byTask.set(binding.taskId, binding);
      if (binding.requestKey) byKey.set(binding.requestKey, binding);
    }
    for (const result of reply.results ?? []) {
      if (result.taskId) byTask.set(result.taskId, { ...byTask.get(result.taskId), ...result });
    }
  } catch {
    // The history can be shown without the saved files.
  }
  return { byTask, byKey };
}

// ---- One sync

class HistorySync extends Store {
  /** The `taskClearGeneration` at the start of the running sync; null while none is running. */
  readonly serverHistoryRestoreGeneration: number | null = null;
  readonly serverHistorySyncAt: number = Number.NEGATIVE_INFINITY;
}
export const historySync = new HistorySync();

/** The ids and keys of the rows whose tasks this page doesn't know. */
function unknownNames(rows: readonly HistoryRow[]): Set<string> {
  const known = new Set([...taskList.tasks, ...taskList.storedTaskEntries].map(({ parentTaskId }) => parentTaskId));
  const names = rows.flatMap(row => (known.has(rowId(row)) ? [] : [rowId(row), requestKey(row)]));
  return new Set(names.filter(Boolean));
}

/** Merges one page of the history. New tasks are inserted after `anchor`, the last task of the previous page. */
function mergePage(rows: readonly HistoryRow[], bindings: LocalBindings, anchor: VideoTaskRecord | null): VideoTaskRecord | null {
  const known = lookups();
  const replaced = replacedTaskIds();
  const before = taskList.tasks;
  const added: VideoTaskRecord[] = [];
  let changed = false;
  let last = anchor;
  for (const row of rows) {
    const id = rowId(row);
    const key = requestKey(row);
    if (!id || replaced.has(id) || taskIsCancelled({ parentTaskId: id, idempotencyKey: key })) continue;
    const entry = readRow(row, bindings.byTask.get(id) ?? bindings.byKey.get(key));
    let task = taskFromHistoryIdentity(id, row, known);
    if (task) changed = mergeRow(task, entry) || changed;
    else {
      task = taskFromRow(entry);
      added.push(task);
      known.tasks.add(task);
    }
    last = task;
  }
  if (added.length) {
    const place = anchor ? taskList.tasks.indexOf(anchor) + 1 : 0;
    taskList.set({ tasks: taskList.tasks.toSpliced(place, 0, ...added) });
    raiseNextTaskNumber();
  }
  if (taskList.tasks !== before) sortTasksByCreatedTime();
  if (changed || taskList.tasks !== before) {
    persistTaskList();
  }
  return last;
}

/** Starts polling for every running task that isn't polled yet. */
function followRunningTasks(): void {
  for (const task of taskList.tasks) {
    if (task.status === 'processing' && task.parentTaskId && !pollingTaskIds.has(safeTaskKey(task))) void pollTaskUntilDone(task);
  }
}

function syncButton(text: string, disabled: boolean): void {
  const button = element('refreshTaskHistoryBtn');
  if (!button) return;
  button.textContent = text;
  button.disabled = disabled;
}

export async function restoreServerTaskHistory(options: { silent?: boolean } = {}): Promise<void> {
  const ready = () => Boolean(taskStorageKey()) && !taskList.taskClearInFlight;
  if (!ready()) return;
  if (taskList.taskStorageReadyKey !== taskStorageKey()) {
    if (!(await loadStoredTaskIndex()) || !ready()) return;
    restoreNextStoredTaskBatch().catch(() => undefined);
  }
  reconcileDuplicateTaskRecords();
  const generation = taskList.taskClearGeneration;
  if (historySync.serverHistoryRestoreGeneration === generation) return;
  const sameAccount = sameAccountAndList();
  const current = () => sameAccount() && !taskList.taskClearInFlight;
  historySync.set({ serverHistoryRestoreGeneration: generation, serverHistorySyncAt: Date.now() });
  // The periodic sync doesn't change the button, because a button that changes every few seconds would distract.
  if (!options.silent) syncButton('同步中…', true);
  try {
    const bindings = projectWorkspaceEnabled()
      ? await localBindings(authState.user?.username ?? '')
      : { byTask: new Map(), byKey: new Map() };
    if (!current()) return;
    await reconcileTaskHistoryIdentities();
    if (!current()) return;
    let anchor: VideoTaskRecord | null = null;
    for await (const rows of historyPages()) {
      if (!current() || !rows.length) return;
      // First read what other pages have stored about these tasks. A card made from the row alone would lose its batch, and its
      // shot could be generated and paid for again.
      const unknown = unknownNames(rows);
      if (unknown.size) await readTasksOfOtherPages(unknown);
      if (!current()) return;
      anchor = mergePage(rows, bindings, anchor);
      followRunningTasks();
    }
  } catch {
    if (!options.silent && current()) setStatus('部分历史任务暂未加载，已加载记录保留；请稍后刷新重试', true);
  } finally {
    if (historySync.serverHistoryRestoreGeneration === generation) {
      historySync.set({ serverHistoryRestoreGeneration: null });
      if (!options.silent) syncButton('同步记录', false);
    }
  }
}

/** A little less than `LOOK_MS`. Otherwise, if one sync started late, the next one would be skipped as too early. */
const SYNC_EVERY_MS = 14_000;
const LIST_VIEWS = new Set(['', 'home', 'generate']);

/** Called often, by timers and whenever the page comes back into view. */
export function syncVisibleTaskHistory(): void {
  if (!taskStorageKey() || !inView() || taskList.taskClearInFlight) return;
  recoverPendingTaskSubmissions();
  // A frame without a size is hidden.
  if (!window.innerWidth || !window.innerHeight || !LIST_VIEWS.has(document.body.dataset.studioView ?? '')) return;
  // The absolute value, because the clock may have been set back.
  if (Math.abs(Date.now() - historySync.serverHistorySyncAt) < SYNC_EVERY_MS) return;
  void restoreServerTaskHistory({ silent: true });
}

const WORKERS = 3;

/** "同步记录": reads the account's history, then queries unfinished tasks that aren't polled. */
export async function syncStoredTaskOutcomes(): Promise<void> {
  const button = element('refreshTaskHistoryBtn');
  if (!authState.authenticated || taskList.taskClearInFlight || button?.disabled) return;
  const generation = taskList.taskClearGeneration;
  const current = () => taskList.taskClearGeneration === generation && !taskList.taskClearInFlight;
  await restoreServerTaskHistory();
  if (!current()) return;
  const label = (text: string, disabled: boolean) => button && Object.assign(button, { textContent: text, disabled });
  label('核对旧任务…', true);
  try {
    const waiting = taskList.tasks.filter(task => task.parentTaskId && rulesFor(task).isAskedById);
    const work = async () => {
      for (let task = waiting.shift(); task && current(); task = waiting.shift()) {
        if (!pollingTaskIds.has(safeTaskKey(task))) await restoreTaskDetailsOnce(task);
      }
    };
    await Promise.all(Array.from({ length: Math.min(WORKERS, waiting.length) }, work));
  } finally {
    if (taskList.taskClearGeneration === generation) label('同步记录', false);
  }
}

const LOOK_MS = 15_000;

export function followServerTaskHistory(): void {
  for (const name of ['focus', 'online', 'hashchange']) window.addEventListener(name, syncVisibleTaskHistory);
  document.addEventListener('visibilitychange', syncVisibleTaskHistory);
  onPageEvent(window, 'workspace:visibility', ({ active }) => active && syncVisibleTaskHistory());
  setInterval(syncVisibleTaskHistory, LOOK_MS);
}
