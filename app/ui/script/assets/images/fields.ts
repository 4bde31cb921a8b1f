// The fields that together are a version's picture. They are moved, kept and cleared only as a whole.
import type { StudioImageResult } from '../../../kit/contracts/image.ts';
import type { AssetImage, StudioAsset } from '../../core/types.ts';
import { isFinished } from './character-reference.ts';

export const IMAGE_FIELDS = [
  'stagedImageKey',
  'libraryId',
  'libraryName',
  'libraryUrl',
  'imageKey',
  'imagePrompt',
  'identityApprovedImage',
  'identityGenerationReference',
] as const satisfies (keyof AssetImage)[];

export const imageFields = (asset: AssetImage): AssetImage =>
  Object.fromEntries(IMAGE_FIELDS.filter(field => asset[field] !== undefined).map(field => [field, asset[field]]));

export function setImageFields(asset: AssetImage, image: AssetImage): void {
  for (const field of IMAGE_FIELDS) delete asset[field];
  Object.assign(asset, imageFields(image));
}

/** Whether there is anything to delete, a job or a restorable picture too. */
export const hasImage = (asset: StudioAsset): boolean =>
  !!(asset.stagedImageKey || asset.libraryId || asset.libraryUrl || asset.imageKey || asset.previousImage);

/** Whether there is a picture to look at. */
export const isComplete = (asset: StudioAsset, result: StudioImageResult | undefined): boolean =>
  !!(asset.stagedImageKey || asset.libraryId) || isFinished(result);

/** A job was recorded and has not been seen to end. */
export const isUnsettled = (asset: StudioAsset, result: StudioImageResult | undefined): boolean =>
  !!asset.imageKey && (!result || result.pending);

/** The job has failed for good, and nothing else stands in for its picture. */
export const hasFailed = (asset: StudioAsset, result: StudioImageResult | undefined): boolean =>
  !asset.stagedImageKey && !asset.libraryId && !!result?.error && !result.pending && !result.dataUrl && !result.saved;

/** Ends the message of a change that may have withdrawn approvals. */
export const reviewNotice = (count: number): string =>
  count ? `基础角色图已变化，${count} 项关联版本需重新核对人物一致性。` : '';
