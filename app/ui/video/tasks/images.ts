// Names and identities of a task's reference images.
import { referenceTokens } from '../../../rules/references.ts';
import type { ReferenceImageItem, ReferenceMediaItem } from './record.ts';

/**
 * `index` counts from zero, so a blank name at index 0 becomes `image1`.
 */
export const normalizeImageName = (name: unknown, index: number): string => String(name ?? '').trim() || `image${index + 1}`;

/** Used to notice that the images of a card have changed. For the references of a request, use `referenceImageIdentity`. */
export function taskImageIdentity(image: ReferenceImageItem | null | undefined, index = 0): string {
  // The stored identifiers come before the addresses, so a new `url` or `preview` doesn't change
  // the identity of an image that has one of them.
  const values = image ? [image.storeUri, image.uri, image.assetId, image.name, image.url, image.preview] : [];
  return String(values.find(Boolean) ?? '').trim() || `index:${index}`;
}

export const hasPreviewImages = (images: readonly ReferenceImageItem[]): boolean =>
  images.some(image => [image.preview, image.url, image.src].some(value => value?.trim()));

/** Two images with the same identity are one reference. */
export function referenceImageIdentity(image: ReferenceImageItem | null | undefined, index: number): string {
  // The order decides which field identifies the image: a shared name joins two images only if
  // neither has an asset, a store address or a url. The kind becomes a prefix, so an asset id
  // never equals a name with the same text.
  const named: [kind: string, value: string | undefined][] = [
    ['asset', image?.assetId],
    ['store', image?.storeUri || image?.uri],
    ['url', image?.url || image?.preview || image?.src],
    ['name', image?.name || image?.originalName],
  ];
  // Values are trimmed before the choice, so an `assetId` of spaces gives way to the next field.
  const found = named.map(([kind, value]) => [kind, String(value ?? '').trim()]).find(([, value]) => value);
  // The position keeps images without any identifying field apart.
  return found ? found.join(':') : `index:${index}`;
}

/**
 * Keeps the first image of each identity, in the given order, and drops empty places.
 */
export function uniqueReferenceImages(images: readonly (ReferenceImageItem | null | undefined)[]): ReferenceImageItem[] {
  const seen = new Set<string>();
  return images.filter((image, index): image is ReferenceImageItem => {
    if (!image) return false;
    const identity = referenceImageIdentity(image, index);
    // `add` returns the set itself, which is truthy, so a new identity is recorded and its image
    // kept in one expression.
    return !seen.has(identity) && Boolean(seen.add(identity));
  });
}

export function taskReferenceTokens(
  prompt: string,
  images: readonly ReferenceImageItem[],
  media: readonly ReferenceMediaItem[],
): { name: string; item: ReferenceImageItem | ReferenceMediaItem | null; start: number; end: number }[] {
  return referenceTokens(prompt, images, media);
}
