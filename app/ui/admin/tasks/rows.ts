// A task in the cloud's list, and the texts for its state, source and time.
import { customerErrorMessage } from '../../../rules/notice.ts';
import { own } from '../../../rules/records.ts';
import { describe } from '../../../rules/task-presentation.ts';
import { timeOf } from '../../kit/times.ts';

/** The upscaling of a result before its delivery. Only the console itself sets the status "loading" and `readError`. */
export interface AdminUpscaleJob {
  taskId?: string;
  status: string;
  enabled?: boolean;
  attempt?: number;
  resolution?: string;
  upstreamId?: string;
  updatedAt?: string;
  error?: string;
  contentUrl?: string;
  readError?: boolean;
}

export interface AdminTaskRow {
  taskId?: string;
  id?: string;
  /** "image", "upscale"; anything else is a video. */
  kind?: string;
  generationKind?: string;
  recordKind?: 'submission_receipt' | 'submission_pending';
  preparationStage?: string;
  submissionPending?: boolean;
  submissionIssue?: string;
  status?: string;
  upscaleStatus?: string;
  username?: string;
  loginName?: string;
  source?: string;
  modelId?: string;
  modelName?: string;
  resolution?: string;
  ratio?: string;
  duration?: number | string;
  prompt?: string;
  amount?: number;
  chargeStatus?: string;
  createdAt?: string;
  created_at?: string;
  completedAt?: string;
  completed_at?: string;
  expiresAt?: string;
  expires_at?: string;
  error?: unknown;
  /** Empty if the provider hasn't given one. Absent if the cloud doesn't report it. */
  upstreamTaskId?: string;
  upstreamIdType?: string;
  queueTaskId?: string;
  queueTaskNumber?: number;
  videoUrl?: string;
  video_url?: string;
  contentUrl?: string;
  coverUrl?: string;
  count?: number;
  succeeded?: number;
  failed?: number;
  images?: { index: number; url?: string }[];
  upscale?: AdminUpscaleJob;
}

const STATUS_WORDS = {
  succeeded: 'success succeed succeeded completed complete done',
  failed: 'failed failure error',
  pending: 'queued queue pending waiting wait',
  processing: 'processing process running in_progress inprogress generating',
  cancelled: 'canceled cancelled cancel aborted',
};
const STATUS_OF_WORD = new Map(
  Object.entries(STATUS_WORDS).flatMap(([status, words]) => words.split(' ').map(word => [word, status])),
);
const taskStatusNames: Record<string, string> = {
  pending: '排队中',
  processing: '生成中',
  succeeded: '成功',
  failed: '失败',
  cancelled: '已取消',
  unknown: '未知',
};
const UPSCALE_STATUS_NAMES: Record<string, string> = {
  queued: '视频超分排队中',
  submitting: '视频超分提交中',
  processing: '视频超分中',
  succeeded: '视频超分完成',
  failed: '视频超分失败',
  uncertain: '视频超分待核对',
};
const PREPARATION_NAMES: Record<string, string> = { uploading: '素材准备中', preparing: '排队准备中' };
const SOURCE_NAMES: Record<string, string> = {
  '': '—',
  api: 'API',
  web: '网页',
  desktop: '桌面客户端（EXE）',
  unknown: '来源未记录',
};

export const taskSelectionId = (row: AdminTaskRow): string => row.taskId || row.id || '';
export const createdAtOf = (row: AdminTaskRow) => row.createdAt || row.created_at;
export const completedAtOf = (row: AdminTaskRow) => row.completedAt || row.completed_at;
export const expiresAtOf = (row: AdminTaskRow) => row.expiresAt || row.expires_at;
export const modelNameOf = (row: AdminTaskRow): string => row.modelName || row.modelId || '模型未记录';
export const taskErrorText = (value: unknown): string => customerErrorMessage(value);
export const taskSourceName = (value = ''): string => own(SOURCE_NAMES, value.trim().toLowerCase()) ?? value.trim();

export function normalizeTaskStatus(value: unknown): string {
  const word = String(value ?? '')
    .trim()
    .toLowerCase()
    .replace(/[\s-]+/g, '_');
  return STATUS_OF_WORD.get(word) ?? (word || 'unknown');
}

export const statusName = (status?: string): string => own(taskStatusNames, normalizeTaskStatus(status)) ?? String(status);
export const isActive = (row: AdminTaskRow): boolean => ['pending', 'processing'].includes(normalizeTaskStatus(row.status));
export const hasSucceeded = (row: AdminTaskRow): boolean => normalizeTaskStatus(row.status) === 'succeeded';
/** A real task, not the record of a submission that failed or isn't confirmed yet. */
export const isAccepted = (row: AdminTaskRow): boolean =>
  row.recordKind !== 'submission_receipt' && row.recordKind !== 'submission_pending';
export const isVideo = (row: AdminTaskRow): boolean => row.kind !== 'image' && row.kind !== 'upscale';

export const upstreamIdLabel = (row: AdminTaskRow): string =>
  row.upstreamIdType === 'client_request_id' ? '请求编号' : '任务编号';
export const missingUpstreamText = (row: AdminTaskRow): string => ('upstreamTaskId' in row ? '未取得' : '云端尚未提供');

export function taskSubmissionPending(row: AdminTaskRow): boolean {
  const withoutId = 'upstreamTaskId' in row && !row.upstreamTaskId?.trim();
  return row.kind !== 'image' && isActive(row) && (row.submissionPending === true || withoutId);
}

const rawError = ({ error }: AdminTaskRow) => (typeof error === 'string' ? error : JSON.stringify(error ?? ''));

export function taskDisplayStatus(row: AdminTaskRow): string {
  if (row.kind === 'upscale') return own(UPSCALE_STATUS_NAMES, row.upscaleStatus ?? '') ?? '状态待核对';
  if (taskSubmissionPending(row))
    return row.submissionIssue === 'rate_limited' || /HTTP\s*429\b/i.test(rawError(row)) ? '上游限流 · 待确认' : '受理待确认';
  if (row.kind !== 'image' && isActive(row)) return describe(row).text || '处理中';
  return statusName(row.status);
}

export function badgeText(row: AdminTaskRow): string {
  if (row.recordKind === 'submission_receipt') return '提交失败';
  if (row.recordKind === 'submission_pending') return own(PREPARATION_NAMES, row.preparationStage ?? '') ?? '提交确认中';
  if (row.upscale?.enabled && hasSucceeded(row)) return row.upscale.status === 'succeeded' ? '成片已完成' : '原视频已生成';
  if (normalizeTaskStatus(row.status) === 'failed' && rawError(row).startsWith('管理员手动终止：')) return '已终止';
  if (row.kind === 'image' && row.failed && hasSucceeded(row)) return '部分成功';
  return taskDisplayStatus(row);
}

export function taskElapsed(row: AdminTaskRow, now = Date.now()): string {
  const ms = (isActive(row) ? now : timeOf(completedAtOf(row))) - timeOf(createdAtOf(row));
  if (!(ms >= 0)) return '未记录';
  const seconds = Math.floor(ms / 1000);
  const [hours, minutes] = [Math.floor(seconds / 3600), Math.floor((seconds % 3600) / 60)];
  const padded = (value: number) => String(value).padStart(2, '0');
  if (hours) return `${hours}时${padded(minutes)}分${padded(seconds % 60)}秒`;
  return minutes ? `${minutes}分${padded(seconds % 60)}秒` : `${seconds}秒`;
}

export function taskApiBase({ kind }: { kind?: string }): string {
  if (kind === 'upscale') return '/api/admin/optional-upscales';
  return kind === 'image' ? '/api/admin/image-tasks' : '/api/admin/tasks';
}
