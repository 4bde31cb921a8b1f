// Small rules that every part of the video page relies on when it shows, numbers, orders and scopes tasks.
import { customerErrorMessage, publicNoticeText } from '../../../rules/notice.ts';
import { refreshCreditsOnce } from '../credits.ts';
import { $, authState, page, state } from '../state.ts';
import { taskStorageKey } from './entries.ts';
import { compareStoredTaskEntries, sortedEntries, sortTaskNoGroupsPreservingBlocks } from './entry-order.ts';
import type { ReferenceImageItem, VideoTaskRecord } from './record.ts';
import { DaveduTaskRecordStore } from './record-store.ts';

// ---- The status line and texts

function show(text: string, colour: string): void {
  const line = $('#statusLine');
  if (!line) return;
  line.textContent = text;
  line.style.color = colour;
}

export const setStatus = (text: unknown, error = false): void =>
  error ? show(customerErrorMessage(text), 'var(--fail)') : show(publicNoticeText(text), '');
export const setStatusSuccess = (text: unknown): void => show(publicNoticeText(text), 'var(--ok)');
export const toast = setStatus;

const ENTITIES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&#39;' };
export const escapeHtml = (value: unknown): string => String(value || '').replace(/[&<>"']/g, sign => ENTITIES[sign] ?? sign);

export const pad2 = (value: number): string => String(value).padStart(2, '0');

export function formatDateTime(value: unknown): string {
  if (!value) return '未设置';
  const time = new Date(value as string | number);
  if (Number.isNaN(time.getTime())) return String(value);
  const date = [time.getFullYear(), pad2(time.getMonth() + 1), pad2(time.getDate())].join('-');
  return `${date} ${[time.getHours(), time.getMinutes(), time.getSeconds()].map(pad2).join(':')}`;
}

// ---- Task numbers. A label may end in a copy index: 12(2) is the second copy of task 12.

type Numbered = { taskNoLabel?: unknown; taskNo?: unknown; requestIndex?: unknown };

export function taskNoLabel(task: Numbered | null | undefined): string {
  const labels = [task?.taskNoLabel, task?.taskNo, task?.requestIndex].map(value => String(value ?? ''));
  return labels.find(Boolean) ?? '';
}

const COPY = /\((\d+)\)$/;
export const taskNoBase = (label: string): string => label.trim().replace(COPY, '') || label.trim();
export const taskNoRerollIndex = (label: string): number => Math.max(1, Number(COPY.exec(label.trim())?.[1] ?? 1));
export const displayTaskNo = (task: Numbered | null | undefined, fallback: string | number = ''): string =>
  taskNoLabel(task) || String(fallback);

export const isDuplicateGeneratedTask = (task: VideoTaskRecord): boolean =>
  taskNoRerollIndex(displayTaskNo(task)) > 1 || Boolean(task.rerollFrom);

export const firstTaskIndexForBase = (base: string): number =>
  state.tasks.findIndex(task => taskNoBase(displayTaskNo(task)) === base);

/** An id that the page made for a task which the cloud hasn't numbered yet. */
export const isLocalTaskId = (value: unknown): boolean => /^local-/i.test(String(value ?? '').trim());

// ---- Order

const entryOf = (task: VideoTaskRecord) => ({ taskNo: displayTaskNo(task), time: task.time || 0 });

export const compareDisplayedTasks = (a: VideoTaskRecord, b: VideoTaskRecord): number =>
  compareStoredTaskEntries(entryOf(a), entryOf(b));

export function sortTasksByCreatedTime(): void {
  state.tasks = sortedEntries(state.tasks, entryOf);
}

export function sortTaskListByDuplicateLabels(): void {
  state.tasks = sortTaskNoGroupsPreservingBlocks(state.tasks, task => displayTaskNo(task));
}

// ---- Stored list and images

/** Empties the account's stored list. Whether that reached the disk, `flushTaskPersistence` tells. */
export function clearPersistedTaskList(): void {
  const key = taskStorageKey();
  if (key && state.taskStorageReadyKey === key) DaveduTaskRecordStore.remove(key);
  state.storedTaskEntries = [];
  state.storedTaskLoadedCount = 0;
}

export const normalizeImageName = (name: unknown, index: number): string => String(name ?? '').trim() || `image${index + 1}`;

/** Not the identity of a request's references (`referenceImageIdentity`): stored tasks were written with this order. */
export function taskImageIdentity(image: ReferenceImageItem | null | undefined, index = 0): string {
  const values = image ? [image.storeUri, image.uri, image.assetId, image.name, image.url, image.preview] : [];
  return String(values.find(Boolean) ?? '').trim() || `index:${index}`;
}

export const hasPreviewImages = (images: readonly ReferenceImageItem[]): boolean =>
  images.some(image => [image.preview, image.url, image.src].some(value => value?.trim()));

export const hasUploadingImages = (): boolean => state.images.some(image => image.status === 'uploading');

// ---- Projects

export type OwnedByProject = { projectId?: unknown; project_id?: unknown };

export const projectWorkspaceEnabled = (): boolean => window.DaveduProjects?.enabled === true;
export const currentGenerationProjectId = (): string =>
  projectWorkspaceEnabled() ? String(window.DaveduProjects?.id() ?? '') : '';
export const taskProjectId = (task: OwnedByProject | null | undefined): string =>
  String(task?.projectId || task?.project_id || '');

export function taskInCurrentProject(task: OwnedByProject | null | undefined): boolean {
  if (!projectWorkspaceEnabled()) return true;
  const current = currentGenerationProjectId();
  return Boolean(current) && taskProjectId(task) === current;
}

export const currentProjectTasks = (): VideoTaskRecord[] => state.tasks.filter(taskInCurrentProject);

// ---- Balance

export const hasUnlimitedCredits = (): boolean =>
  authState.authenticated && (authState.user?.unlimitedCredits === true || authState.user?.role === 'admin');

/** One read at a time; whoever asks meanwhile gets its answer. */
export function refreshCredits(): Promise<number | undefined> {
  page.creditsRequest ??= refreshCreditsOnce().finally(() => {
    page.creditsRequest = null;
  });
  return page.creditsRequest;
}
