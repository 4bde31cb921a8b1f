// The fields that describe a version's picture, and checks of the picture's state.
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

/** Whether there is anything to delete: a picture, a job or a picture to restore. */
export const hasImage = (asset: StudioAsset): boolean =>
  !!(asset.stagedImageKey || asset.libraryId || asset.libraryUrl || asset.imageKey || asset.previousImage);

/** Whether there is a picture to look at. */
export const isComplete = (asset: StudioAsset, result: StudioImageResult | undefined): boolean =>
  !!(asset.stagedImageKey || asset.libraryId) || isFinished(result);

/** Whether a job was recorded and its result isn't known yet. */
export const isUnsettled = (asset: StudioAsset, result: StudioImageResult | undefined): boolean =>
  !!asset.imageKey && (!result || result.pending);

/** Whether the job has ended with an error and the asset has no other picture. */
export const hasFailed = (asset: StudioAsset, result: StudioImageResult | undefined): boolean =>
  !asset.stagedImageKey && !asset.libraryId && !!result?.error && !result.pending && !result.dataUrl && !result.saved;

/** Returns the sentence to add to the message about a change, or '' if the change has withdrawn no approvals. */
export const reviewNotice = (count: number): string =>
  count ? `基础角色图已变化，${count} 项关联版本需重新核对人物一致性。` : '';
