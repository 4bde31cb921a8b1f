// The few things that the gallery does to its elements between two drawings: focus, scrolling, a preview's second chance.
import type { PreviewContainer } from '../../kit/media/gallery-media.tsx';

export const IDS = {
  saveAll: 'saveAllImagesBtn',
  summary: 'imageGallerySummary',
  toolbar: 'imageSelectionToolbar',
  selectAll: 'selectAllImages',
  selectionCount: 'imageSelectionCount',
  downloadSelected: 'downloadSelectedImagesBtn',
  saveSelected: 'saveSelectedImagesBtn',
  deleteSelected: 'deleteSelectedImagesBtn',
  expiryNotice: 'imageExpiryNotice',
  grid: 'imageResults',
  generate: 'generateImageBtn',
} as const;

const cardWhere = (attribute: string, value: string) =>
  document.querySelector<HTMLElement>(`#${IDS.grid} > [${attribute}="${CSS.escape(value)}"]`);

export function showImageJob(jobId: string, { focus = true } = {}): void {
  const card = cardWhere('data-job-id', jobId);
  card?.scrollIntoView({ block: 'nearest' });
  if (focus) card?.focus({ preventScroll: true });
}

export function reloadFailedPreview(id: string): void {
  void cardWhere('data-image-id', id)?.querySelector<PreviewContainer>('.result-artwork[data-state="error"]')?.loadThumbnail?.();
}

/** A button loses the focus while it is disabled. The returned function gives it back, or to the next best control. */
export function rememberFocus(): () => void {
  const before = document.activeElement;
  const others = before?.hasAttribute('data-action') ? [IDS.deleteSelected, IDS.generate] : [];
  return () => {
    // The user has moved on meanwhile.
    if (document.activeElement?.matches('textarea, select, input:not([type="checkbox"])')) return;
    const next = [before, ...others.map(id => document.getElementById(id))].find(
      one => one?.isConnected && !one.matches(':disabled'),
    );
    if (next instanceof HTMLElement) next.focus({ preventScroll: true });
  };
}
