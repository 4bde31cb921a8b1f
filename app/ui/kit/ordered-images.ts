// Images that were ordered for a project and are not in its folder yet. Each is written down before its order leaves, so that the
// workspace can bring it home by itself, whatever its own page is doing then.
import { databases } from '../../rules/databases.ts';
import { Failure } from '../../rules/failure.ts';
import { database } from './database.ts';
import { localMode } from './desktop.ts';
import type { ImageToCopy } from './image-copy.ts';

export interface OrderedImage extends ImageToCopy {
  orderedAt: number;
}

const store = database<{ images: OrderedImage }>(databases.orderedImages, { durable: true });

/** The order may leave once this has ended. */
export async function noteOrderedImages(images: readonly ImageToCopy[]): Promise<void> {
  const orderedAt = Date.now();
  const owed = localMode() ? images.filter(({ projectId }) => projectId) : [];
  if (!owed.length) return;
  try {
    await store.run(['images'], 'readwrite', tx => Promise.all(owed.map(image => tx.put('images', { ...image, orderedAt }))));
  } catch (cause) {
    throw new Failure('图片记录未能写入本机，请检查磁盘空间', { cause });
  }
}

/** Writes the images down and lets `send` order them. What it didn't send is forgotten again. */
export async function orderImages(images: readonly ImageToCopy[], send: () => Promise<boolean>): Promise<boolean> {
  await noteOrderedImages(images);
  let isSent = false;
  try {
    isSent = await send();
  } finally {
    if (!isSent) void forgetOrderedImages(images);
  }
  return isSent;
}

export const orderedImages = (owner: string): Promise<OrderedImage[]> =>
  store.run(['images'], 'readonly', tx => tx.all('images', IDBKeyRange.bound([owner], [owner, []])));

/** Saved, failed, deleted or never sent. An image that can't be forgotten now is forgotten when it is looked for again. */
export async function forgetOrderedImages(images: readonly Pick<ImageToCopy, 'owner' | 'id'>[]): Promise<void> {
  const forget = images.map(({ owner, id }) => [owner, id]);
  await store.run(['images'], 'readwrite', tx => Promise.all(forget.map(key => tx.delete('images', key)))).catch(() => {});
}

export async function forgetImagesOfProject(owner: string, projectId: string): Promise<void> {
  const images = await orderedImages(owner).catch(() => []);
  await forgetOrderedImages(images.filter(image => image.projectId === projectId));
}
