// Deletes assets from the whole series, together with their versions.
import { remember } from '../../../kit/draft-change.ts';
import { projectAssets } from '../../core/catalog.ts';
import type { AssetReview, NovelScriptDraft, StudioAsset, StudioEpisode, StudioShot } from '../../core/types.ts';
import { assetBatches } from '../extraction/core.ts';
import { VERSION_CHOICE } from '../review/rules.ts';

export interface AssetDeletionPlan {
  assets: StudioAsset[];
  ids: Set<string>;
  /** The episodes in which any of the assets appear. */
  chapters: StudioEpisode[];
  /** The shots for which the user picked any of the assets. */
  shots: StudioShot[];
}

/** Versions can't stay without their base, so deleting a base also deletes its versions. */
export function assetDeletionPlan(draft: NovelScriptDraft, selected: Iterable<string>): AssetDeletionPlan {
  const catalog = projectAssets(draft);
  const wanted = new Set(selected);
  const ids = new Set(catalog.map(asset => asset.id).filter(id => wanted.has(id)));
  // The loop also visits ids that are added to the set while it runs.
  for (const id of ids)
    for (const asset of catalog) if (asset.identityId === id || asset.identityReferenceId === id) ids.add(asset.id);
  return {
    assets: catalog.filter(asset => ids.has(asset.id)),
    ids,
    chapters: draft.episodes.filter(episode => episode.assetRefs?.some(ref => ids.has(ref.assetId))),
    shots: draft.episodes.flatMap(episode => episode.shots ?? []).filter(shot => shot.assetIds?.some(id => ids.has(id))),
  };
}

function withoutChoicesOf(review: AssetReview, ids: Set<string>): AssetReview {
  const versionOf = (choice: string) => (choice.startsWith(VERSION_CHOICE) ? choice.slice(VERSION_CHOICE.length) : choice);
  const undecided = Object.entries(review.choices ?? {})
    .filter(([, choice]) => ids.has(versionOf(choice)))
    .map(([candidate]) => candidate);
  if (!undecided.length) return review;
  const next = structuredClone(review);
  for (const candidate of undecided) {
    delete next.choices?.[candidate];
    delete next.versionNames?.[candidate];
  }
  next.selectedIds = next.selectedIds.filter(candidate => !undecided.includes(candidate));
  return next;
}

/**
 * Shots keep the deleted ids that the user picked. Sending the shots to the video batch then asks for a new choice instead of
 * leaving out a picture.
 */
export function deleteProjectAssets(
  draft: NovelScriptDraft,
  selected: Iterable<string>,
): AssetDeletionPlan & { rollback(): void } {
  const plan = assetDeletionPlan(draft, selected);
  const undos = [remember(draft, 'projectAssets')];
  for (const episode of draft.episodes) {
    for (const batch of assetBatches(episode)) {
      if (!batch.assetReview) continue;
      undos.push(remember(batch, 'assetReview'));
      batch.assetReview = withoutChoicesOf(batch.assetReview, plan.ids);
    }
    undos.push(remember(episode, 'assetRefs'));
    episode.assetRefs = episode.assetRefs?.filter(ref => !plan.ids.has(ref.assetId));
  }
  draft.projectAssets = projectAssets(draft).filter(asset => !plan.ids.has(asset.id));
  return {
    ...plan,
    rollback() {
      for (const undo of undos) undo();
    },
  };
}
