// What the asset panels use of the studio.
import { Failure } from '../../../rules/failure.ts';
import { projectAssets } from '../core/catalog.ts';
import type { NovelScriptDraft, StudioAsset } from '../core/types.ts';
import type { StudioContext } from '../studio/contract.ts';

/** Panels that only touch pictures, voices and the catalog wait for `blocked`; those that set up a request wait for `locked`. */
export type AssetHost = Pick<
  StudioContext,
  | 'projectId'
  | 'owner'
  | 'draft'
  | 'episode'
  | 'view'
  | 'guard'
  | 'locked'
  | 'blocked'
  | 'hasWork'
  | 'busy'
  | 'edit'
  | 'type'
  | 'save'
  | 'flush'
  | 'render'
  | 'message'
  | 'attempt'
  | 'observeOptions'
>;

export function openDraft(host: Pick<AssetHost, 'draft'>): NovelScriptDraft {
  const draft = host.draft();
  if (!draft) throw new Failure('账号、项目或剧本已变化');
  return draft;
}

/** Every version of the whole series. */
export const catalogOf = (host: Pick<AssetHost, 'draft'>): StudioAsset[] => projectAssets(host.draft());

/** The assets of the whole series or of the selected episode, whichever is shown; of all kinds. */
export const assetsInView = (host: AssetHost): StudioAsset[] =>
  host.view.assetScope === 'all' ? catalogOf(host) : (host.episode()?.assets ?? []);
