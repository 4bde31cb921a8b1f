import { isFilled } from '../../../rules/text.ts';
import { bindSharedAssets } from './catalog.ts';
import { quotableText } from './draft-validation.ts';
import type { NovelScriptDraft, StudioEpisode } from './types.ts';

function stillQuoted(episode: StudioEpisode): (quote: string) => boolean {
  const text = quotableText(episode);
  return quote => isFilled(quote) && text.includes(quote);
}

/**
 * A deep copy of the draft that can be read back as a backup. After the user has edited a script, assets may still quote deleted
 * sentences, and the backup's reader refuses such quotes. The copy leaves them out, and marks an asset without quotes as added by
 * hand.
 */
export function backupCopy(draft: NovelScriptDraft): NovelScriptDraft {
  const copy = structuredClone(draft);
  const { episodes = [] } = copy;
  // Only drafts of older versions have asset records inside their episodes. Convert such a draft only if quotes are lost.
  const hasLostQuotes = (episode: StudioEpisode) => episode.assets?.some(asset => !asset.evidence.every(stillQuoted(episode)));
  if (episodes.some(hasLostQuotes)) bindSharedAssets(copy);
  for (const episode of episodes) {
    if (!episode.assetRefs?.length) continue;
    const isQuoted = stillQuoted(episode);
    for (const ref of episode.assetRefs) {
      ref.evidence = ref.evidence.filter(isQuoted);
      if (!ref.evidence.length) ref.manual = true;
    }
  }
  return copy;
}
