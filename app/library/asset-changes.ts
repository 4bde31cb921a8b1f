import type { LibraryAsset, PageAsset } from './asset.ts';
import type { LibraryInfo, MediaLibrary } from './media-library.ts';
import type { ProjectUse } from './project-references.ts';

export interface TrashWarnings {
  ok: true;
  warnings: { id: string; name: string; projects: ProjectUse[] }[];
}
export interface TrashOutcome {
  ok: true;
  deleted: string[];
  failed: { id: string; error: string; code?: string; projects?: ProjectUse[] }[];
  recycled: true;
}

export function references(_library: MediaLibrary, _owner: string, _ids: string[]): Promise<Map<string, ProjectUse[]>> {
  throw new Error('not written yet');
}
export function assertUnused(_projects: ProjectUse[]): void {
  throw new Error('not written yet');
}
export function removeAssets(
  _library: MediaLibrary,
  _owner: string,
  _ids: unknown,
): Promise<{ ok: true; deleted: string[]; filesKept: true }> {
  throw new Error('not written yet');
}
export function managedFile(
  _library: MediaLibrary,
  _owner: string,
  _asset: LibraryAsset,
  _relative: string,
  _options?: { optional?: boolean },
): Promise<string | null> {
  throw new Error('not written yet');
}
export function revealAsset(_library: MediaLibrary, _owner: string, _id: unknown): Promise<{ ok: true }> {
  throw new Error('not written yet');
}
export function renameAsset(
  _library: MediaLibrary,
  _owner: string,
  _id: unknown,
  _name: unknown,
  _options?: { taskNumberFilename?: boolean },
): Promise<{ ok: true; asset: PageAsset }> {
  throw new Error('not written yet');
}
export function trashAssets(
  _library: MediaLibrary,
  _owner: string,
  _ids: unknown,
  _options?: { checkOnly?: boolean; confirmReferenced?: boolean },
): Promise<TrashWarnings | TrashOutcome> {
  throw new Error('not written yet');
}
export function relocate(_library: MediaLibrary, _parent: string): Promise<LibraryInfo> {
  throw new Error('not written yet');
}
