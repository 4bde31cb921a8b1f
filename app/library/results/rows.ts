/**
 * The records of paid videos in an account's task journal. A `SubmissionBinding` names the project of a paid request, and is
 * written before the request is sent. A `LocalResultRow` holds the state of a task and of the saving of its video. Change both
 * records only through the journal's `mutate`.
 */
import { createHash } from 'node:crypto';
import { Failure } from '../../rules/failure.ts';
import { isObject, objectOf, own, setOwn, stringOf } from '../../rules/records.ts';
import type { SaveFailure } from '../../rules/save-failures.ts';
import { fieldOf, taskId, taskReply } from '../../rules/task-reply.ts';
import { isFailureWord, statusWord, words } from '../../rules/task-status.ts';
import { cut } from '../../rules/text.ts';
import { cleanTaskNo } from '../../rules/work-numbers.ts';
import type { KnownProject } from '../media-library.ts';
import { validId } from '../storage.ts';

/** A `nextAt` that never comes. */
export const never = Number.MAX_SAFE_INTEGER;

export interface SubmissionBinding {
  requestKey: string;
  projectId: string;
  projectName: string;
  taskNo: string;
  name: string;
  versionGroupId: string;
  sourceTaskId: string;
  createdAt: number;
  /** No lookup by key before this time. */
  nextAt?: number;
  /** Never changes after it has been set. */
  taskId?: string;
  workVersion?: number;
  workNo?: string;
}

type ResultState =
  | 'waiting'
  | 'queued'
  | 'saving'
  | 'saved'
  | 'error'
  | 'upscale_waiting'
  | 'discarded'
  | 'expired'
  | 'generation_failed'
  | 'source_only';

export interface UpscaleJob {
  status: string;
  attempt: number;
  resolution: string;
  error: string;
}

export type SaveReceipt =
  | { state: 'confirmed'; at: number; bytes: number; sha256: string }
  | { state: 'not_required'; at: number }
  | { state: 'pending'; attempts: number; nextAt: number; message: string };

export interface LocalResultRow {
  /** Also the asset id of the saved video. */
  id: string;
  taskId: string;
  projectId: string;
  projectName: string;
  name: string;
  kind: 'video';
  state: ResultState;
  /** 2 for rows that belong to a project. Older rows don't have it, and are shown as paused. */
  protocol?: number;
  attempts: number;
  nextAt?: number;
  createdAt: number;
  taskNo?: string;
  requestKey?: string;
  versionGroupId?: string;
  sourceTaskId?: string;
  /** The cloud reported the video as finished. */
  completed?: boolean;
  error?: string;
  saveFailure?: Omit<SaveFailure, 'message'>;
  unavailableReason?: string;
  assetId?: string;
  savedAt?: number;
  /** The task was given a number, and its video isn't saved under it yet. A video that is already saved keeps its name. */
  numberPending?: boolean;
  workVersion?: number;
  workNo?: string;
  upscale?: UpscaleJob;
  upscaleCheckAt?: number;
  /** True once it is certain which video is the final one: the original or an upscaled one. */
  upscaleDone?: boolean;
  /** The row of the upscaled video, when that is the final one. */
  primaryResultId?: string;
  upscaleSourceTaskId?: string;
  upscaleAttempt?: number;
  optionalUpscaleId?: string;
  optionalUpscaleStatuses?: Record<string, string>;
  optionalUpscalePending?: boolean;
  /** Older releases kept some videos only as sources for upscaling. */
  sourceOnly?: boolean;
  poolSaveReceipt?: SaveReceipt;
}

export interface ResultRecords {
  results: Record<string, LocalResultRow>;
  bindings: Record<string, SubmissionBinding>;
}

export const resultId = (taskId: string): string =>
  `auto-${createHash('sha256').update(`video:${taskId}`).digest('hex').slice(0, 32)}`;

export const rowOf = (data: ResultRecords, task: string): LocalResultRow | undefined => own(data.results, resultId(task));

/** Returns a task's id from the cloud's reply, for asking about this task later. Empty if the reply has none. */
export const taskIdOf = (reply: unknown): string => taskId(reply, 'tracking');

/** Reads the details of a video from its submission, or from what the user enters later. */
export function resultMetadata(body: unknown) {
  const fields = objectOf(body);
  const prompt = stringOf(fields['prompt']) || stringOf(objectOf(fields['input'])['prompt']);
  return {
    taskNo: cleanTaskNo(fields['taskNo']),
    name: cut(stringOf(fields['localResultName']) || stringOf(fields['name']) || cut(prompt.trim(), 30), 160),
    versionGroupId: stringOf(fields['versionGroupId']).slice(0, 180),
    sourceTaskId: stringOf(fields['sourceTaskId']).slice(0, 180),
  };
}

export const newBinding = (requestKey: string, project: KnownProject, body: unknown): SubmissionBinding => ({
  requestKey,
  projectId: project.id,
  projectName: project.name,
  ...resultMetadata(body),
  createdAt: Date.now(),
});

export function newRow(
  data: ResultRecords,
  task: string,
  fields: Pick<LocalResultRow, 'projectId' | 'projectName' | 'name'> & Partial<LocalResultRow>,
): LocalResultRow {
  const id = resultId(task);
  const row: LocalResultRow = {
    id,
    taskId: task,
    kind: 'video',
    state: 'waiting',
    protocol: 2,
    attempts: 0,
    nextAt: 0,
    createdAt: Date.now(),
    ...fields,
  };
  setOwn(data.results, id, row);
  return row;
}

/** Connects a submission to its task. Refuses a task of another project, and a submission that already has another task. */
export function attachTask(data: ResultRecords, binding: SubmissionBinding, task: string): LocalResultRow | undefined {
  if (!validId(task)) return undefined;
  const known = rowOf(data, task);
  if (known && known.projectId !== binding.projectId) throw new Failure('视频任务已属于另一个项目', { status: 409 });
  if (binding.taskId && binding.taskId !== task) throw new Failure('原提交的视频任务编号已变化', { status: 409 });
  binding.taskId = task;
  const { projectId, projectName } = binding;
  const row = known ?? newRow(data, task, { projectId, projectName, name: binding.name || `视频 ${task}` });
  row.taskNo ||= cleanTaskNo(binding.taskNo);
  row.requestKey ||= binding.requestKey;
  row.versionGroupId ||= binding.versionGroupId;
  row.sourceTaskId ||= binding.sourceTaskId;
  return row;
}

const SETTLED: readonly ResultState[] = ['saved', 'discarded', 'expired'];
const UNDER_WAY: readonly ResultState[] = ['queued', 'saving', 'error'];

/** Updates the row from what the cloud says about its task. */
export function applyStatus(row: LocalResultRow | undefined, reply: unknown): void {
  if (!row || SETTLED.includes(row.state)) return;
  const status = statusWord(fieldOf(reply, 'status', 'generation_status'));
  const { pending, reconcile } = taskReply(reply);
  if (words.success.has(status) && !pending && !reconcile) {
    row.completed = true;
    if (!UNDER_WAY.includes(row.state)) Object.assign(row, { state: 'queued', nextAt: 0 });
  } else if (isFailureWord(status) || /^(?:failed|failure|cancell?ed|rejected)/.test(status)) {
    const { error } = objectOf(reply);
    const said = isObject(error) ? error['message'] : error;
    Object.assign(row, { state: 'generation_failed', error: stringOf(said) || '视频生成失败' });
  }
}
