// The integrity check and the text export of an episode. Nothing here changes the draft.
import { Failure } from '../../../../rules/failure.ts';
import { studioPromptText } from '../../../../rules/prompt-display.ts';
import { studioShots, studioStale } from '../../core/batches.ts';
import { appearanceAssets, assetLabel } from '../../core/catalog.ts';
import { checkManualCoverage } from '../../core/manual/split.ts';
import { assertCompleteSegments } from '../../core/segments.ts';
import type { NovelScriptDraft, StudioEpisode } from '../../core/types.ts';

/** "检查完整性": throws if something is wrong, otherwise returns the text for a passed check. */
export function checkEpisode(draft: NovelScriptDraft, episode: StudioEpisode | undefined): string {
  // A missing episode and one without shots end in the same failure.
  const shots = episode?.shots ?? [];
  if (!episode || shots.length === 0) throw new Failure('请先生成分镜');
  const batch = episode.shotBatch;
  // Shots split by hand have their own coverage check. The others go through `studioShots` for its
  // failures only: the returned value is dropped, prompts aren't required, and the limit is set to
  // the episode's own number of shots.
  if (batch?.method === 'manual') checkManualCoverage(shots, episode.script);
  else
    studioShots({ shots }, episode.script, {
      promptPolicyVersion: batch?.promptPolicyVersion,
      requirePrompt: false,
      maxShots: shots.length,
    });
  assertCompleteSegments(shots);
  // Comes last, so a gap in the coverage is reported before outdated settings.
  if (studioStale(batch, episode, draft)) throw new Failure('剧本或制作设置已变化，请核对并重新拆分');
  // Missing descriptions don't fail the check, they are only counted: 12 shots with 9 prompts give
  // the numbers 12 and 9.
  return `本集 ${shots.length} 镜原文覆盖检查通过；${shots.filter(shot => shot.prompt).length} 镜已有描述。`;
}

export function shotsMarkdown(episode: StudioEpisode): string {
  // Numbers follow the position in the list, starting at 1. An episode without shots gives an
  // empty text.
  const sections = (episode.shots ?? []).map(
    (shot, index) =>
      `## ${index + 1}. ${shot.title}\n\n原文：\n${shot.text}\n\n视频描述：\n${studioPromptText(shot.prompt) || '尚未生成'}`,
  );
  return sections.join('\n\n');
}

export function assetsMarkdown(draft: NovelScriptDraft, episode: StudioEpisode): string {
  const sections = appearanceAssets(draft, episode).map(
    asset => `## ${assetLabel(asset)}\n${asset.description}\n\n${asset.prompt}\n\n原文依据：\n${asset.evidence.join('\n')}`,
  );
  return sections.join('\n\n');
}
