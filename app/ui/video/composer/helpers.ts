// Small operations that the composer, the edit dialog and the batch runner share.
import { fromBase64 } from '../../../rules/bytes.ts';
import { type FileKind, kindOf } from '../../../rules/media-types.ts';
import { $, editor } from '../elements.ts';
import type { ReferenceImageItem, ReferenceMediaItem } from '../tasks/record.ts';
import { composer } from './content.ts';

// ---- Files

type Picked = (Pick<File, 'name' | 'type' | 'webkitRelativePath'> & { relativePath?: string }) | null | undefined;

/** A file out of a dropped folder may have its name in its path alone. */
const fileKind = (file: Picked): FileKind =>
  file ? kindOf({ name: file.name || file.relativePath || file.webkitRelativePath, type: file.type }) : '';

export const isImageFile = (file: Picked): boolean => fileKind(file) === 'image';
export const isTextFile = (file: Picked): boolean => fileKind(file) === 'text';
export function mediaTypeForFile(file: Picked): 'audio' | 'video' | '' {
  const kind = fileKind(file);
  return kind === 'audio' || kind === 'video' ? kind : '';
}
export const isReferenceMediaFile = (file: Picked): boolean => mediaTypeForFile(file) !== '';

/** Pasted data addresses may be broken into lines. */
export const base64ToBytesClient = (text: string): Uint8Array => fromBase64(text.replace(/\s+/g, ''));

// ---- Editors

export const editEditor = () => $('#editEditor');
export const editImageList = () => $('#editImageList');

/** Where the caret or the selection is, as long as it began inside `root`. */
export function captureEditorRange(root: Node): Range | null {
  const selection = getSelection();
  return selection?.rangeCount && root.contains(selection.anchorNode) ? selection.getRangeAt(0).cloneRange() : null;
}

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
  const whole = Math.max(0, Math.trunc(Number(seconds)) || 0);
  return `${Math.floor(whole / 60)}:${String(whole % 60).padStart(2, '0')}`;
}

export function findReferenceByName(
  name: string,
  images: readonly ReferenceImageItem[] = composer.images,
  media: readonly ReferenceMediaItem[] = composer.referenceMedia,
): ReferenceImageItem | ReferenceMediaItem | undefined {
  const wanted = name.trim();
  return [...images, ...media].find(item => item.name === wanted);
}
