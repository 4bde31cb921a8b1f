// What a picked or dropped file is.
import { fromBase64 } from '../../../rules/bytes.ts';
import { type FileKind, kindOf } from '../../../rules/media-types.ts';

type Picked = (Pick<File, 'name' | 'type' | 'webkitRelativePath'> & { relativePath?: string }) | null | undefined;

/** A file from a dropped folder may have its name only in its path. */
const fileKind = (file: Picked): FileKind =>
  file ? kindOf({ name: file.name || file.relativePath || file.webkitRelativePath, type: file.type }) : '';

export const isImageFile = (file: Picked): boolean => fileKind(file) === 'image';
export const isTextFile = (file: Picked): boolean => fileKind(file) === 'text';
export function mediaTypeForFile(file: Picked): 'audio' | 'video' | '' {
  const kind = fileKind(file);
  return kind === 'audio' || kind === 'video' ? kind : '';
}
export const isReferenceMediaFile = (file: Picked): boolean => mediaTypeForFile(file) !== '';

/** The base64 text of a `data:` address may have line breaks in it. */
export const base64ToBytesClient = (text: string): Uint8Array => fromBase64(text.replace(/\s+/g, ''));
