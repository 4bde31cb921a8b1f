import type { LibraryAsset } from './asset.ts';
import type { AssetInput, MediaLibrary, SavedAsset } from './media-library.ts';

export function save(
  _library: MediaLibrary,
  _owner: string,
  _input: AssetInput,
  _old?: LibraryAsset | null,
): Promise<SavedAsset> {
  throw new Error('not written yet');
}
