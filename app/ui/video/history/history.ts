// The account's videos as the cloud lists them: how a row is found and told in words.
import { type HistoryTask, userVideoHistoryState } from '../state.ts';

export const USER_VIDEO_HISTORY_LIMIT = 24;
/** Unfinished rows whose state one refresh asks for, and how many of them at a time. */
export const USER_VIDEO_HISTORY_MAX_REFRESH = 8;
export const USER_VIDEO_HISTORY_REFRESH_CONCURRENCY = 3;

export const historyTaskById = (id: unknown): HistoryTask | null =>
  userVideoHistoryState.tasks.find(row => String(row.taskId) === String(id)) ?? null;

const LONGEST_PROMPT = 160;

export function historyTaskPrompt(row: Pick<HistoryTask, 'prompt'>): string {
  const prompt = String(row.prompt ?? '')
    .replace(/\s+/g, ' ')
    .trim();
  if (!prompt) return '未记录提示词';
  return prompt.length > LONGEST_PROMPT ? `${prompt.slice(0, LONGEST_PROMPT)}…` : prompt;
}

export function historySourceLabel(source: unknown): string {
  const text = String(source ?? '').trim();
  if (/api|external/i.test(text)) return 'API 接口';
  return !text || /web|front|site|browser|网页|前台/i.test(text) ? '网页前台' : text;
}

export function historyTaskExpired(row: Pick<HistoryTask, 'expiresAt'>): boolean {
  const end = new Date(row.expiresAt || Number.NaN).getTime();
  return end > 0 && end <= Date.now();
}
