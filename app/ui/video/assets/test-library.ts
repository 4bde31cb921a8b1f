// A library client for tests. The test decides what the library contains and which calls fail.
import { vi } from 'vitest';
import type { LibraryAsset, LocalProject, RozudovuLibrary } from '../../kit/contracts/projects.ts';
import { authState } from '../account/state.ts';
import { composer } from '../composer/state.ts';
import { assetLibrary, type PageAsset } from './state.ts';

/**
 * Handles through which a test steers the fake client. `stored` is what `list` returns and
 * `pending` is the same map that the client exposes, so a test can fill or inspect either one
 * directly. The client looks up `beforeSave` and `removeMany` at each call, so replacing them
 * after setup takes effect.
 */
export interface TestLibrary {
  stored: Map<string, LibraryAsset>;
  pending: Map<string, LibraryAsset>;
  /** Throws where the test wants a save to fail. */
  beforeSave: (asset: Partial<LibraryAsset>) => void | Promise<void>;
  removeMany: (ids: string[]) => Promise<{ deleted: string[] }>;
}

/**
 * Read at each call, so a test can switch projects after setup by assigning `current`. With null,
 * the project id becomes an empty string.
 */
export const project: { current: Pick<LocalProject, 'id'> | null } = { current: { id: 'p1' } };

export const asset = (id: string, more: Partial<PageAsset> = {}): PageAsset => ({
  id,
  name: id,
  kind: 'image',
  mediaType: 'image',
  projectId: 'p1',
  localSaved: true,
  version: 1,
  dataUrl: `/api/library/assets/${id}/content?version=1`,
  ...more,
});

/** Signs someone in, opens project p1 and gives them an empty library. */
export function testLibrary(): TestLibrary {
  const library: TestLibrary = {
    stored: new Map(),
    pending: new Map(),
    beforeSave: () => undefined,
    async removeMany(ids) {
      for (const id of ids) library.stored.delete(id);
      return { deleted: ids };
    },
  };
  const client: Partial<RozudovuLibrary> = {
    setOwner: () => undefined,
    isLocal: () => true,
    list: async () => [...library.stored.values()],
    restorePending: async () => undefined,
    pending: library.pending,
    discardPending: async id => void library.pending.delete(id),
    batch: action => action(),
    removeMany: ids => library.removeMany(ids),
    async save(asset) {
      // Runs before anything is changed, so a throw here rejects the save and leaves both the
      // asset and `stored` as they were.
      await library.beforeSave(asset);
      const id = String(asset.id);
      const address = `/api/library/assets/${id}/content?version=1`;
      Object.assign(asset, { localSaved: true, version: 1, dataUrl: address });
      // The stored record is a shallow copy without the page's `pendingUpload` mark, so fields
      // that the page sets on its own object later don't appear in the library.
      const { pendingUpload: _page, ...record } = asset as LibraryAsset;
      library.stored.set(id, record as LibraryAsset);
      return { ...(asset as LibraryAsset) };
    },
  };
  const projects = {
    enabled: true,
    id: () => project.current?.id ?? '',
    owner: () => 'lin',
    current: () => project.current,
    requireCurrent: () => project.current,
  };
  Object.assign(window, { rozudovuLibrary: client, DaveduProjects: projects });
  project.current = { id: 'p1' };
  Object.assign(authState, { authenticated: true, user: { username: 'lin', role: 'user' } });
  // A busy flag left over from an earlier test would make `loadAssets` return without reading.
  assetLibrary.set({ assets: [], selectedAssetIds: new Set(), assetMutationBusy: false });
  composer.set({ images: [], referenceMedia: [], batchComposerDraft: null });
  vi.stubGlobal('URL', Object.assign(URL, { createObjectURL: () => 'blob:test', revokeObjectURL: () => undefined }));
  return library;
}
