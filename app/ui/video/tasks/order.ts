import type { ReferenceImageItem, StoredTaskEntry, VideoTaskRecord } from './record.ts';

type Numbered = { taskNoLabel?: unknown; taskNo?: unknown; requestIndex?: unknown };
export type OwnedByProject = { projectId?: string; project_id?: string };

export function setStatus(_text: unknown, _error = false): void {
  throw new Error('not written yet');
}
export function setStatusSuccess(_text: unknown): void {
  throw new Error('not written yet');
}
export const toast = setStatus;
export function escapeHtml(_value: unknown): string {
  throw new Error('not written yet');
}
export function pad2(_value: number): string {
  throw new Error('not written yet');
}
export function formatDateTime(_value: unknown): string {
  throw new Error('not written yet');
}
export function taskNoLabel(_task: Numbered | null | undefined): string {
  throw new Error('not written yet');
}
export function taskNoBase(_label: string): string {
  throw new Error('not written yet');
}
export function taskNoRerollIndex(_label: string): number {
  throw new Error('not written yet');
}
export function displayTaskNo(_task: Numbered | null | undefined, _fallback: string | number = ''): string {
  throw new Error('not written yet');
}
export function isDuplicateGeneratedTask(_task: VideoTaskRecord): boolean {
  throw new Error('not written yet');
}
export function firstTaskIndexForBase(_base: string): number {
  throw new Error('not written yet');
}
export function isLocalTaskId(_value: unknown): boolean {
  throw new Error('not written yet');
}
export function compareDisplayedTasks(_a: VideoTaskRecord, _b: VideoTaskRecord): number {
  throw new Error('not written yet');
}
export function sortTasksByCreatedTime(): void {
  throw new Error('not written yet');
}
export function sortTaskListByDuplicateLabels(): void {
  throw new Error('not written yet');
}
export function clearPersistedTaskList(): void {
  throw new Error('not written yet');
}
export function normalizeImageName(_name: unknown, _index: number): string {
  throw new Error('not written yet');
}
export function taskImageIdentity(_image: ReferenceImageItem | null | undefined, _index = 0): string {
  throw new Error('not written yet');
}
export function hasPreviewImages(_images: readonly ReferenceImageItem[]): boolean {
  throw new Error('not written yet');
}
export function hasUploadingImages(): boolean {
  throw new Error('not written yet');
}
export function projectWorkspaceEnabled(): boolean {
  throw new Error('not written yet');
}
export function currentGenerationProjectId(): string {
  throw new Error('not written yet');
}
export function taskProjectId(_task: VideoTaskRecord | StoredTaskEntry | OwnedByProject | null | undefined): string {
  throw new Error('not written yet');
}
export function taskInCurrentProject(_task: VideoTaskRecord | StoredTaskEntry | OwnedByProject | null | undefined): boolean {
  throw new Error('not written yet');
}
export function currentProjectTasks(): VideoTaskRecord[] {
  throw new Error('not written yet');
}
export function hasUnlimitedCredits(): boolean {
  throw new Error('not written yet');
}
export function refreshCredits(): Promise<number | undefined> {
  throw new Error('not written yet');
}
