// Shared by the operations on pictures.
import { Failure } from '../../../../rules/failure.ts';
import type { StudioImageScope } from '../../../kit/contracts/image.ts';
import type { StudioAsset } from '../../core/types.ts';
import { type AssetHost, catalogOf } from '../host.ts';
import type { ImageFrame } from './image-frame.ts';
import type { PictureLoss } from './library-check.ts';

export interface ImageOperation {
  host: AssetHost;
  /** The account, project and draft that the operation began in. */
  scope: StudioImageScope;
  /** Throws when the account, project or draft has changed. Call it after every wait. */
  guard(): void;
  frame: Pick<ImageFrame, 'composer' | 'results'>;
  /** Why the asset's picture can't be shown, if it has one and its file isn't there. */
  lossOf(asset: StudioAsset): PictureLoss | undefined;
  /** Writes into the status line of the picture dialog, if it is open. */
  tell(text: string): void;
}

export function requireInCatalog(host: AssetHost, assets: readonly StudioAsset[]): void {
  const catalog = new Set(catalogOf(host));
  if (!assets.every(asset => catalog.has(asset))) throw new Failure('资产已变化，请重新打开');
}
