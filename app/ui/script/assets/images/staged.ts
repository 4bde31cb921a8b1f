// The pictures and reference pictures that the user has uploaded for assets. They are never deleted, because a restore point of
// the draft may still need them.
import { databases } from '../../../../rules/databases.ts';
import { Failure } from '../../../../rules/failure.ts';
import type { StudioImageScope } from '../../../kit/contracts/image.ts';
import { database } from '../../../kit/database.ts';
import { keyPartsMatch, REFERENCE_TYPES } from './character-reference.ts';

const MAX_UPLOAD = 8 * 1024 * 1024;
const store = database<{ images: Blob }>(databases.studioImages, { durable: true });

export const readStaged = (key: string): Promise<Blob | undefined> =>
  store.run(['images'], 'readonly', tx => tx.get('images', key));

export async function writeStaged(key: string, file: File): Promise<void> {
  // Store a copy of the bytes. A stored reference to the user's file would break when that file is moved or changed.
  const copy = new File([await file.arrayBuffer()], file.name, { type: file.type });
  try {
    await store.run(['images'], 'readwrite', tx => tx.put('images', copy, key));
  } catch (error) {
    throw new Failure('图片保存中断', { cause: error });
  }
}

export function belongsTo(key: string, scope: StudioImageScope, assetId: string): boolean {
  try {
    return keyPartsMatch(JSON.parse(key), scope, assetId);
  } catch {
    return false;
  }
}

export async function checkDecodable(image: Blob): Promise<void> {
  try {
    (await createImageBitmap(image)).close();
  } catch (error) {
    throw new Failure('图片无法读取，文件可能已损坏，请重新选择', { cause: error });
  }
}

export async function checkUpload(file: File): Promise<void> {
  if (!file.size || file.size > MAX_UPLOAD || !REFERENCE_TYPES.includes(file.type))
    throw new Failure('请选择不超过 8 MB 的 PNG、JPG 或 WebP 图片');
  await checkDecodable(file);
}
