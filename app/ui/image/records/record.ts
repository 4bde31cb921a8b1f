// One record for every image that a job is to produce. Records are never changed in place: a change makes a new object, and so
// the store and the gallery see what has changed without comparing fields.
import type { AssetKind } from '../../../rules/asset-kinds.ts';
import { fileName, freeNameAmong, nameRules } from '../../../rules/file-names.ts';
import type { ImageReference, LocalSaveState } from '../../kit/contracts/image.ts';
import type { ImageBilling, ImageStyleRef } from '../../kit/image-job.ts';

export interface SourceAsset {
  kind: AssetKind;
  name: string;
  studioDocument?: string;
  studioKey?: string;
  styleRef?: ImageStyleRef;
}

interface ImageResultFields {
  /** The job's id, "-" and the index. */
  id: string;
  jobId: string;
  /** Missing in records of older versions, whose jobs can't be queried. */
  jobProtocol?: 1;
  index: number;
  owner: string;
  projectId: string;
  prompt: string;
  ratio: string;
  count: number;
  steps: number;
  resolution: string;
  referenceImage?: ImageReference;
  sourceAsset?: SourceAsset;
  createdAt: number;
  name: string;

  pending?: boolean;
  /** True if the cloud has acknowledged the job. */
  accepted?: boolean;
  progressStatus?: string;
  interrupted?: boolean;
  legacyInterrupted?: boolean;
  error?: string;
  /** The id of the failed record that this one replaces. */
  retryOf?: string;
  /** On a failed record: the job of its latest retry. */
  retryJobId?: string;

  /** The address of the job's image; after the local save, the address of the copy in the project's folder. */
  dataUrl?: string;
  /** The address of the job's image, kept when `dataUrl` changes. */
  remoteDataUrl?: string;
  mimeType?: string;
  width?: number;
  height?: number;
  billing?: ImageBilling;
  expiresAt?: number | string;

  /** True if the image is in the asset library. */
  saved?: boolean;
  assetId?: string;
  assetStorage?: string;
  /** True if the copy in the project's folder is confirmed. */
  localSaved?: boolean;
  localSaveState?: LocalSaveState;
  localSaveError?: string;
  /** The automatic save skips the record until this time. */
  localRetryAt?: number;
  localAutoSaveNeeded?: boolean;
}

export type ImageResultRecord = Readonly<ImageResultFields>;

export const isReady = (record: ImageResultRecord): boolean => !record.pending && !record.error && Boolean(record.dataUrl);
export const isMissing = (record: ImageResultRecord): boolean => record.localSaveState === 'missing';
export const isInline = (address: string | undefined): address is `data:image/${string}` =>
  address?.startsWith('data:image/') === true;

export const MISSING_FILE = '本地文件已移除，请恢复原文件或在作品中心重新导入';
export const EXPIRED_IMAGE = '图片已过期，请重新生成';

/** The `localRetryAt` of an image that the cloud no longer has: it is never tried again. */
export const NO_RETRY = 8.64e15;
export const isExpired = ({ localRetryAt, localSaved, saved }: ImageResultRecord): boolean =>
  localRetryAt === NO_RETRY && !localSaved && !saved;

/** Why there is no image to save any more; empty while there is one. */
export const lossReason = (record: ImageResultRecord): string =>
  isMissing(record) ? MISSING_FILE : isExpired(record) ? EXPIRED_IMAGE : '';

// ---- Names

export const safeFileStem = (text: string | undefined): string => fileName(text ?? '', 'image');

/** Like `safeFileStem`, but returns '' if no usable character is left. */
export const cleanImageName = (text: string): string => fileName(text, { ...nameRules.image, empty: '' });

export function imageBaseName(index: number, prompt: string | undefined, at = new Date()): string {
  const two = (...numbers: number[]) => numbers.map(number => String(number).padStart(2, '0')).join('');
  const time = `${at.getFullYear()}${two(at.getMonth() + 1, at.getDate())}-${two(at.getHours(), at.getMinutes(), at.getSeconds())}`;
  return `${safeFileStem(prompt)}_${time}_${index + 1}`;
}

export const nameOf = (record: ImageResultRecord): string => record.name || imageBaseName(record.index || 0, record.prompt);

export function makeUniqueName(base: string, used: Set<string>): string {
  const name = freeNameAmong(base, used, 'a_2');
  used.add(name);
  return name;
}

export const imageExtension = ({ mimeType }: ImageResultRecord): string =>
  mimeType === 'image/jpeg' ? '.jpg' : mimeType === 'image/webp' ? '.webp' : '.png';
