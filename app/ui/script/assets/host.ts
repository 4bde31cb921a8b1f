// The parts of the studio that the asset panels use.
import { Failure } from '../../../rules/failure.ts';
import { projectAssets } from '../core/catalog.ts';
import type { NovelScriptDraft, StudioAsset } from '../core/types.ts';
import type { StudioContext } from '../studio/contract.ts';

/**
 * Panels use `blocked` if they only change pictures, voices or the catalog. Panels that prepare a request use `locked`, which is
 * also true while certain tasks run.
 */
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

export function requireDraft(host: Pick<AssetHost, 'draft'>): NovelScriptDraft {
  const draft = host.draft();
  if (!draft) throw new Failure('账号、项目或剧本已变化');
  return draft;
}

/** All asset versions of the whole series. */
export const catalogOf = (host: Pick<AssetHost, 'draft'>): StudioAsset[] => projectAssets(host.draft());

/** The assets of all kinds, from the whole series or from the selected episode, depending on the view. */
export const assetsInView = (host: AssetHost): StudioAsset[] =>
  host.view.assetScope === 'all' ? catalogOf(host) : (host.episode()?.assets ?? []);
