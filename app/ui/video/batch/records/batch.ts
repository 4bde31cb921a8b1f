// The stored records of batches: one for each account and project, and one control record for each batch.
import type { ChosenAsset, VoiceRoles } from '../../planning/binding-plan.ts';
import { BATCH_ID_PREFIX } from '../../tasks/batch-references.ts';
import type { StyleRef, TaskOptions, VideoTaskRecord } from '../../tasks/record.ts';
import type { MarkerPosition } from '../splitting/by-markers.ts';
import type { SplitShot } from '../splitting/document.ts';

export interface BatchShot extends SplitShot {
  id: string;
  /** The user's own choice of assets; without it they are matched automatically. */
  selection?: ChosenAsset[];
  styleRef?: StyleRef;
  /** The local id of the shot's video task. With it the shot counts as submitted, even if the task has failed. */
  taskId?: string;
  /** The shot's earlier tasks, oldest first. */
  history?: string[];
  preparationError?: string;
  /** What the shot had before the user's first change of its text or assets. */
  original?: ShotContent;
  /** The user's last edit of the waiting task. The task list is stored later: if the page closes before, only the shot has it. */
  taskEdit?: TaskEdit;
}

type ShotContent = Pick<BatchShot, 'text' | 'selection'>;
type TaskEdit = Pick<
  VideoTaskRecord,
  'localId' | 'prompt' | 'requestPrompt' | 'fixedPrompt' | 'images' | 'media' | 'automationReferences'
>;

export interface BatchSettings {
  model: string;
  resolution: string;
  ratio: string;
  /** Seconds. */
  duration: number;
  concurrency: number;
}

export interface BatchExecution {
  options: TaskOptions;
  fixedPrompt: string;
  /** The shots of the run in their order, each with its plan's fingerprint at the start. */
  items: { id: string; fingerprint: string }[];
  /** Why a shot could not be prepared in this run, by shot id. */
  errors: Record<string, string>;
  /** Milliseconds since 1970. If two pages have started a run, the later run counts in both. Missing in older records. */
  startedAt?: number;
}

export interface AiRequestRecord {
  requestId: string;
  result?: { content?: unknown };
  failed?: boolean;
}

export type SplitMode = 'manual' | 'ai';

export interface BatchRecord {
  id: string;
  owner: string;
  projectId: string;
  source: string;
  mode: SplitMode;
  startMarker: string;
  endMarker: string;
  markerRulesExplicit: boolean;
  markerPosition: MarkerPosition;
  /** The marker rules before the user began to change them, as text. Changing back to them makes the shots valid again. */
  rulesBefore?: string;
  /** Keyed by the digest of the request. */
  aiRequests: Record<string, AiRequestRecord>;
  /** True when the source or the marker rules have changed since the last split. The batch can't run then. */
  dirty: boolean;
  shots: BatchShot[];
  voiceRoles: VoiceRoles;
  settings: BatchSettings;
  fileLabel?: string;
  fallbackModel?: string;
  /** Empty means the failed task's resolution. If the backup model doesn't offer it, the model's first resolution is used. */
  fallbackResolution?: string;
  execution?: BatchExecution;
  runScope?: 'all' | 'range';
  /** Shot numbers, both included. */
  runFrom?: number;
  runTo?: number;
  studioTransferId?: string;
  /** The picture ratio of the script that the shots come from. */
  ratio?: string;
}

export interface FallbackAttempt {
  status: 'reserved' | 'queued' | 'error' | 'manual-retry';
  taskId?: string;
  error?: string;
  /** True if the user has deleted the card of the task whose local id is this entry's key. Missing in older records. */
  deleted?: boolean;
}

export interface BatchControl {
  running?: boolean;
  projectId?: string;
  concurrency?: number;
  fallbackModel?: string;
  fallbackResolution?: string;
  /** Gets a new value when another batch of the project starts. Other pages then stop sending this batch's regenerated tasks. */
  replacement?: string;
  /** Keyed by the task's local id. Entries are never removed: without its entry a failed task could get a second fallback. */
  fallbackAttempts?: Record<string, FallbackAttempt>;
}

export const batchReplacementMessage = '重新上传会新建一个批次。已提交和排队任务保留原状态，不会取消、重提或自动继续。是否继续？';

const newBatchId = () => BATCH_ID_PREFIX + crypto.randomUUID();

export const freshBatch = (owner: string, projectId: string, settings: BatchSettings): BatchRecord => ({
  id: newBatchId(),
  owner,
  projectId,
  source: '',
  mode: 'manual',
  startMarker: '',
  endMarker: '',
  markerRulesExplicit: true,
  markerPosition: 'line',
  aiRequests: {},
  dirty: false,
  shots: [],
  voiceRoles: {},
  settings,
});

/** A new batch without content that keeps the rules, voices, settings and backup model of the previous batch. */
export function emptyBatchDraft(previous: BatchRecord): BatchRecord {
  const { execution: _execution, studioTransferId: _transfer, ratio: _ratio, runFrom: _from, runTo: _to, ...kept } = previous;
  return { ...kept, id: newBatchId(), source: '', fileLabel: '', shots: [], aiRequests: {}, dirty: false, runScope: 'all' };
}

/** Adds to a stored record what older versions left out. */
export function completeBatch(stored: Partial<BatchRecord>, fresh: BatchRecord): BatchRecord {
  const present = Object.entries(stored).filter(([, value]) => value !== null);
  const batch: BatchRecord = { ...fresh, ...Object.fromEntries(present), markerRulesExplicit: true };
  // Older versions had filled in these two markers as an example. The user hasn't chosen them.
  if (!stored.markerRulesExplicit && batch.startMarker === '分段' && batch.endMarker === '结束')
    batch.startMarker = batch.endMarker = '';
  // Older versions also offered markers for a storyboard. Its shots are complete, and splitting its text would destroy them.
  if (batch.studioTransferId) batch.dirty = false;
  if (batch.mode !== 'ai') batch.mode = 'manual';
  return batch;
}

export const newShots = (shots: readonly SplitShot[]): BatchShot[] =>
  shots.map(({ title, text }) => ({ id: crypto.randomUUID(), title, text }));

/** Gives a shot what the user has written or chosen for it. */
export function editShot(shot: BatchShot, change: Partial<ShotContent>): void {
  const { text, selection } = shot;
  shot.original ??= { text, selection };
  Object.assign(shot, change);
}

const contentKey = ({ text, selection }: ShotContent) => JSON.stringify([text, selection]);

/** The numbers of the shots that differ from what was imported or split, because the user has changed them. */
export const editedShots = ({ shots }: BatchRecord): number[] =>
  shots.flatMap((shot, index) => (shot.original && contentKey(shot) !== contentKey(shot.original) ? [index + 1] : []));

export const hasTasks = (batch: BatchRecord): boolean => batch.shots.some(shot => shot.taskId);
export const hasContent = (batch: BatchRecord): boolean => Boolean(batch.source.trim() || batch.shots.length);

export const taskIdsOf = (shot: BatchShot): string[] => [...(shot.history ?? []), ...(shot.taskId ? [shot.taskId] : [])];

/**
 * Returns the id that the batch gets when another document or split replaces its shots. If an old shot had a task, the id is new:
 * the user may still regenerate that shot's video, and under the old id the video would count for one of the new shots.
 */
export const idForNewShots = ({ id, shots }: BatchRecord): string =>
  shots.some(shot => taskIdsOf(shot).length) ? newBatchId() : id;

/** Gives a shot its next task, or none. The previous task goes into the shot's history. */
export function replaceShotTask(shot: BatchShot, taskId: string | undefined): void {
  if (shot.taskId) shot.history = taskIdsOf(shot);
  if (taskId) shot.taskId = taskId;
  else delete shot.taskId;
  delete shot.preparationError;
}
