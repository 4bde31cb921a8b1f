import type { ModelCapabilities, ModelCatalogRow } from '../state.ts';

export function loadDerodoModels(
  _options: { silent?: boolean; waitForAll?: boolean; checkOnly?: boolean } = {},
): Promise<ModelCatalogRow[]> {
  throw new Error('not written yet');
}
export function renderDerodoModels(_models: readonly ModelCatalogRow[], _options: { refreshTasks?: boolean } = {}): void {
  throw new Error('not written yet');
}
export function modelCatalogScope(): string {
  throw new Error('not written yet');
}
export function selectedDerodoModel(): string {
  throw new Error('not written yet');
}
export function modelDisplayName(_modelId: unknown, _fallback?: unknown): string {
  throw new Error('not written yet');
}
export function normalizeModelResolution(_value: unknown): string {
  throw new Error('not written yet');
}
export function modelBillingModeFor(_model: string): 'per_task' | 'per_second' {
  throw new Error('not written yet');
}
export function modelDurationSecondsFor(_model: string): number {
  throw new Error('not written yet');
}
export function modelPriceFor(_model: string, _seconds?: number): number {
  throw new Error('not written yet');
}
export function generationPriceFor(_model: string, _count?: number): number {
  throw new Error('not written yet');
}
export function modelCapabilitiesFor(_model: string): ModelCapabilities {
  throw new Error('not written yet');
}
export function referenceImageLimitForModel(_model: string): number | null {
  throw new Error('not written yet');
}
