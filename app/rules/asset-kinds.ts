/** The kinds of things that a story's pictures show. Lists use this order. */
export const ASSET_KINDS = ['character', 'scene', 'prop'] as const;

export type AssetKind = (typeof ASSET_KINDS)[number];

export const ASSET_KIND_LABELS: Readonly<Record<AssetKind, string>> = { character: '人物', scene: '场景', prop: '道具' };

export const isAssetKind = (value: unknown): value is AssetKind => (ASSET_KINDS as readonly unknown[]).includes(value);

/** The kinds of pictures in the media library: of a character, scene or prop, or of something else. */
const PICTURE_KINDS = [...ASSET_KINDS, 'reference', 'image'] as const;
const LIBRARY_KINDS = [...PICTURE_KINDS, 'audio', 'video', 'prompt'] as const;

export type LibraryKind = (typeof LIBRARY_KINDS)[number];

export const isPictureKind = (value: unknown): boolean => (PICTURE_KINDS as readonly unknown[]).includes(value);

export const isLibraryKind = (value: unknown): value is LibraryKind => (LIBRARY_KINDS as readonly unknown[]).includes(value);
