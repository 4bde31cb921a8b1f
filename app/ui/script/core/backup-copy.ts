import { isFilled } from '../../../rules/text.ts';
import { bindSharedAssets } from './catalog.ts';
import { quotableText } from './draft-validation.ts';
import type { NovelScriptDraft, StudioEpisode } from './types.ts';

function stillQuoted(episode: StudioEpisode): (quote: string) => boolean {
  const text = quotableText(episode);
  return quote => isFilled(quote) && text.includes(quote);
}

/**
 * A deep copy of the draft that its own backup reader accepts. After a script was edited and its assets extracted again, an
 * appearance still quotes sentences that are gone, and the reader refuses such quotes. The copy leaves them out, and counts
 * an appearance without quotes as made by hand.
 */
export function backupCopy(draft: NovelScriptDraft): NovelScriptDraft {
  const copy = structuredClone(draft);
  const { episodes = [] } = copy;
  // Only a draft from before the catalog has asset records inside its episodes. It is migrated only where it must be mended.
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
