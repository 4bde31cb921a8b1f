// What the gallery changes directly in the document: focus, scrolling, and loading a failed preview again.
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

/** A button loses the focus when it is disabled. The returned function moves the focus back, or to the next usable control. */
export function rememberFocus(): () => void {
  const before = document.activeElement;
  const others = before?.hasAttribute('data-action') ? [IDS.deleteSelected, IDS.generate] : [];
  return () => {
    // Don't take the focus if the user is already typing or choosing something elsewhere.
    if (document.activeElement?.matches('textarea, select, input:not([type="checkbox"])')) return;
    const next = [before, ...others.map(id => document.getElementById(id))].find(
      one => one?.isConnected && !one.matches(':disabled'),
    );
    if (next instanceof HTMLElement) next.focus({ preventScroll: true });
  };
}
