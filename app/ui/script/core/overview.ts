/*
 * Reduces a draft to eight totals: episodes and shots come from the draft's own lists, assets and
 * images from the result of projectAssets.
 */
import { isFilled } from '../../../rules/text.ts';
import { projectAssets } from './catalog.ts';
import type { AssetKind, NovelScriptDraft } from './types.ts';

type StudioOverview = Record<
  'episodes' | 'shots' | 'described' | 'characters' | 'scenes' | 'props' | 'images' | 'assets',
  number
>;

/** Counts the project's episodes, shots, assets and images. */
export function studioOverview(draft: NovelScriptDraft | null | undefined): StudioOverview {
  // A missing draft, or an episode without shots, counts as empty instead of failing.
  const episodes = draft?.episodes ?? [];
  const shots = episodes.flatMap(episode => episode.shots ?? []);
  const assets = projectAssets(draft);
  const count = (kind: AssetKind) => assets.filter(asset => asset.kind === kind).length;
  // `images` counts assets, not pictures: one with both a `libraryId` and a `stagedImageKey` adds
  // 1.
  return {
    episodes: episodes.length,
    shots: shots.length,
    described: shots.filter(shot => isFilled(shot.prompt)).length,
    characters: count('character'),
    scenes: count('scene'),
    props: count('prop'),
    images: assets.filter(asset => asset.libraryId || asset.stagedImageKey).length,
    assets: assets.length,
  };
}
