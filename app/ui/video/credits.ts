/*
 * Declares the functions for credits, login status, ratios, durations and advanced options. Apart
 * from setAdvancedOptions, which does nothing, each of them throws as soon as it is called.
 * refreshCreditsOnce also throws directly instead of returning a rejected promise, so a catch
 * chained to its result wouldn't run.
 */
import type { TaskOptions } from './tasks/record.ts';

export function renderCredits(_value?: number | null): void {
  throw new Error('not written yet');
}
export function refreshCreditsOnce(): Promise<number | undefined> {
  throw new Error('not written yet');
}
export function renderLoginStatus(): void {
  throw new Error('not written yet');
}
export function syncGenerateButtonState(): void {
  throw new Error('not written yet');
}
export function bindVideoChannel(): void {
  throw new Error('not written yet');
}
export function renderRatios(): void {
  throw new Error('not written yet');
}
export function renderDurations(_model?: string, _preferredValue?: string): void {
  throw new Error('not written yet');
}
export function collectAdvancedOptions(_options?: { notify?: boolean }): TaskOptions {
  throw new Error('not written yet');
}
export function setAdvancedOptions(_options?: TaskOptions): void {}
export function availableProcessingSlots(): number {
  throw new Error('not written yet');
}
