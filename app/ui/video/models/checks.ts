import type { ReferenceImageItem, ReferenceMediaItem } from '../tasks/record.ts';

export function modelDurationsFor(_model: string): number[] {
  throw new Error('not written yet');
}
export function modelResolutionFor(_model: string): string {
  throw new Error('not written yet');
}
export function taskResolutionFor(_model: string, _value: unknown): string {
  throw new Error('not written yet');
}
export function modelUnitPriceFor(_model: string): number {
  throw new Error('not written yet');
}
export function modelRatiosFor(_model?: string): string[] {
  throw new Error('not written yet');
}
export function validateTaskModelCatalog(_model: string): void {
  throw new Error('not written yet');
}
export function validateTaskReferenceCapabilities(
  _model: string,
  _images: readonly ReferenceImageItem[],
  _media: readonly ReferenceMediaItem[],
): void {
  throw new Error('not written yet');
}
export function validateTaskMedia(
  _model: string,
  _images: readonly ReferenceImageItem[],
  _media: readonly ReferenceMediaItem[],
  _ratio: string,
): void {
  throw new Error('not written yet');
}
export function syncReferenceMediaControls(): void {
  throw new Error('not written yet');
}
export function applyModelResolution(_model?: string): string {
  throw new Error('not written yet');
}
