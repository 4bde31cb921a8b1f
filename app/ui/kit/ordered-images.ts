// Images that were ordered for a project and are not in its folder yet. Each one is noted here before its order is sent, so that
// the workspace can save it to the folder later, even if the page that ordered it has closed.
import { databases } from '../../rules/databases.ts';
import { Failure } from '../../rules/failure.ts';
import { database } from './database.ts';
import { localMode } from './desktop.ts';
import type { ImageToCopy } from './image-copy.ts';

export interface OrderedImage extends ImageToCopy {
  orderedAt: number;
}

const store = database<{ images: OrderedImage }>(databases.orderedImages, { durable: true });

/** Notes images that are about to be ordered. Wait for this before you send the order. */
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

/** Notes the images, then lets `send` order them. Forgets them again if nothing was sent. */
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

/** Removes the notes of images that were saved, failed, deleted or never sent. If this fails, the workspace does it later. */
export async function forgetOrderedImages(images: readonly Pick<ImageToCopy, 'owner' | 'id'>[]): Promise<void> {
  const forget = images.map(({ owner, id }) => [owner, id]);
  await store.run(['images'], 'readwrite', tx => Promise.all(forget.map(key => tx.delete('images', key)))).catch(() => {});
}

export async function forgetImagesOfProject(owner: string, projectId: string): Promise<void> {
  const images = await orderedImages(owner).catch(() => []);
  await forgetOrderedImages(images.filter(image => image.projectId === projectId));
}
