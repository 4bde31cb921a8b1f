/**
 * The record of one asset: what it is, where each version's file is, and how pages see it. New content becomes a new version. The
 * asset's own fields describe its current version.
 */
import type { LibraryKind } from '../rules/asset-kinds.ts';
import { Failure } from '../rules/failure.ts';
import { sniff } from '../rules/media-types.ts';
import type { StoredPackage, WholePackage } from './skill-files.ts';
import type { LibraryCatalog, StoredAsset } from './storage.ts';

export const CATEGORIES = ['图片', '音频', '视频', '剧本'] as const;
export type MediaCategory = '图片' | '音频' | '视频';

export const categoryOf = (kind: string): MediaCategory => (kind === 'video' ? '视频' : kind === 'audio' ? '音频' : '图片');

export interface AssetVersion extends StoredAsset {
  id: string;
  name: string;
  kind: LibraryKind;
  prompt: string;
  projectId: string;
  projectName: string;
  version: number;
  /** The path of the version's file. Empty for a prompt without a file. */
  relative: string;
  size: number;
  mimeType: string;
  contentHash: string;
  cloudOriginal: boolean;
  originalName: string;
  favorite: boolean;
  sourceImageId: string;
  sourceImageOwner: string;
  taskId: string;
  createdAt: string;
  updatedAt: string;
  skillPackage?: StoredPackage;
  skillNote?: string;
  skillNoteVersion?: number;
  skillNoteUpdatedAt?: string;
  reviewState?: 'pending' | 'kept';
  inLibrary?: boolean;
}

export interface LibraryAsset extends AssetVersion {
  /** Oldest first; the last one is the current version. */
  versions: AssetVersion[];
}

export type Catalog = LibraryCatalog<LibraryAsset>;

/** An asset as pages get it, without the path of its file. */
export interface PageAsset extends Omit<AssetVersion, 'relative' | 'skillPackage'> {
  skillPackage?: WholePackage;
  localSaved: true;
  cloudSaved: false;
  dataUrl: string;
  thumbnailUrl?: string;
}

/** False for a generated result that the user hasn't kept yet, and for an asset that the user took out of the library. */
export const inLibrary = (asset: Pick<AssetVersion, 'inLibrary' | 'reviewState'>): boolean =>
  asset.inLibrary !== false && asset.reviewState !== 'pending';

/** Leaves out the files of a Skill, which have to be read from the disk: `pageAsset` adds them. */
export function dto(asset: AssetVersion & { versions?: unknown }): PageAsset {
  const dataUrl =
    asset.kind === 'prompt' ? '' : `/api/library/assets/${encodeURIComponent(asset.id)}/content?version=${asset.version}`;
  // JSON leaves out undefined fields. Removing them here would take ten times as long, and there are thousands of assets.
  const kept = { versions: undefined, relative: undefined, skillPackage: undefined };
  const page = { ...asset, ...kept, localSaved: true, cloudSaved: false, dataUrl } as PageAsset;
  if (asset.mimeType?.startsWith('image/')) page.thumbnailUrl = `${dataUrl}&thumbnail=1`;
  return page;
}

const pageTexts = new WeakMap<object, Buffer>();

/** `dto` as JSON, cached because pages list assets often. A changed asset is a new object, so it gets a new text. */
export function pageText(asset: Readonly<AssetVersion>): Buffer {
  const text = pageTexts.get(asset) ?? Buffer.from(JSON.stringify(dto(asset)));
  pageTexts.set(asset, text);
  return text;
}

/** Tells a file's type from its first 64 bytes. The type that the sender names isn't trusted. */
export function format(head: Uint8Array): { mimeType: string; ext: string } {
  const found = sniff(head);
  if (!found) throw new Failure('返回内容不是支持的图片、音频或视频，未确认保存', { status: 422 });
  return { mimeType: found.type, ext: found.extension };
}

/** Skills and templates are prompts whose text may be long and which may have files. */
export const isSkillText = (kind: unknown, id: unknown): boolean =>
  kind === 'prompt' && typeof id === 'string' && /^(?:skill|template)-/.test(id);

export const pairKey = (first: string, second: string): string => JSON.stringify([first, second]);
