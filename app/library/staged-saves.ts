import type { LibraryAsset } from './asset.ts';
import type { AssetInput, MediaLibrary, ResultInput, SavedAsset, TransferProgress } from './media-library.ts';

export function saveAsset(
  _library: MediaLibrary,
  _owner: string,
  _input: AssetInput,
  _old: LibraryAsset | null | undefined,
  _request: Request,
  _options?: { migration?: boolean },
): Promise<SavedAsset> {
  throw new Error('not written yet');
}
export function saveResult(
  _library: MediaLibrary,
  _owner: string,
  _input: ResultInput,
  _request: Request,
  _options?: { onProgress?: (progress: TransferProgress) => void },
): Promise<SavedAsset> {
  throw new Error('not written yet');
}
export function saveImage(_library: MediaLibrary, _owner: string, _input: AssetInput, _request: Request): Promise<SavedAsset> {
  throw new Error('not written yet');
}
