// Small functions for prompt editors and their references.
import { editor, element } from '../elements.ts';
import type { ReferenceImageItem, ReferenceMediaItem } from '../tasks/record.ts';
import { composer } from './state.ts';

// ---- Editors

export const editEditor = () => element('editEditor');
export const editImageList = () => element('editImageList');

/** Returns the caret or the selection, or null if it didn't begin inside `root`. */
export function captureEditorRange(root: Node): Range | null {
  // The range is cloned because the selection's own range would move with the caret.
  const selection = getSelection();
  return selection?.rangeCount && root.contains(selection.anchorNode) ? selection.getRangeAt(0).cloneRange() : null;
}

/**
 * Text goes in as text nodes, so markup in it stays literal. An empty line adds only its break:
 * "a\n\nb" becomes "a", two breaks and "b".
 */
export function appendPlainTextWithBreaksTo(root: ParentNode, text: string): void {
  for (const [index, line] of text.split('\n').entries()) {
    if (index) root.append(document.createElement('br'));
    if (line) root.append(line);
  }
}

export function appendPlainTextWithBreaks(text: string): void {
  const root = editor();
  if (root) appendPlainTextWithBreaksTo(root, text);
}

// ---- References

export function referenceAudioTime(seconds: unknown): string {
  // What isn't a number becomes 0, and so does a negative value. 75.9 is cut to 75 and gives
  // "1:15"; 3600 gives "60:00", as there is no hours part.
  const whole = Math.max(0, Math.trunc(Number(seconds)) || 0);
  return `${Math.floor(whole / 60)}:${String(whole % 60).padStart(2, '0')}`;
}

/**
 * Only `name` is trimmed, and the match is exact. If a picture and a media item share a name, the
 * picture wins.
 */
export function findReferenceByName(
  name: string,
  images: readonly ReferenceImageItem[] = composer.images,
  media: readonly ReferenceMediaItem[] = composer.referenceMedia,
): ReferenceImageItem | ReferenceMediaItem | undefined {
  const wanted = name.trim();
  return [...images, ...media].find(item => item.name === wanted);
}
