// The video page's asset library: connects the panel to the page's own store.
import { addAssetsFromFiles } from './import.ts';
import { createReferenceLibraryCore } from './panel.tsx';
import { deleteSelectedAssets } from './removal.ts';
import { assetLibrary } from './state.ts';
import { assetDbPut, loadAssets, runAssetMutation } from './store.ts';

export const { bindAssetLibraryUi, renderAssetLibrary, placeLibrary } = createReferenceLibraryCore({
  mutate: runAssetMutation,
  save: assetDbPut,
  upload: addAssetsFromFiles,
  remove: deleteSelectedAssets,
  load: loadAssets,
});
assetLibrary.onChange(renderAssetLibrary);
