import type { Catalog } from './asset.ts';
import type { MediaLibrary } from './media-library.ts';
import type { CatalogProject } from './storage.ts';

export interface FolderOptions {
  /** An absolute folder that the user chose to hold the new project's folder. */
  parent?: string;
  writeMarker?: (file: string, marker: CatalogProject & { owner: string }) => Promise<void>;
}

export function createFolders(
  _library: MediaLibrary,
  _owner: string,
  _catalog: Catalog,
  _projectId: string,
  _name: string,
  _options: FolderOptions = {},
): Promise<CatalogProject> {
  throw new Error('not written yet');
}
