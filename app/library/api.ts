import type { LibraryAsset } from './asset.ts';
import type { LibraryInfo, MediaLibrary } from './media-library.ts';

export function handle(_library: MediaLibrary, _request: Request): Promise<Response | null> {
  throw new Error('not written yet');
}
export function content(
  _library: MediaLibrary,
  _request: Request,
  _owner: string,
  _asset: LibraryAsset,
  _version: number,
): Promise<Response> {
  throw new Error('not written yet');
}
export function info(_library: MediaLibrary): Promise<LibraryInfo> {
  throw new Error('not written yet');
}
