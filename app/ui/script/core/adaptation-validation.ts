// Checks the adaptation data of a stored draft.
import { Failure } from '../../../rules/failure.ts';
import { TEMPLATE_LIMIT } from '../../../rules/prompt-files.ts';
import { validateAdaptationRequest } from '../../../rules/script/requests.ts';
import { isFilled } from '../../../rules/text.ts';
import { ADAPTATION_SECONDS, ADAPTATION_SOURCE_LIMIT, validateAdaptation, validateAdaptationTemplate } from './adaptation.ts';
import { absentOr, absentOrBoolean, absentOrOneOf } from '../../../rules/script/fields.ts';
import type { EpisodeAdaptation, NovelScriptDraft, StudioEpisode } from './types.ts';

/**
 * Names just the fields that are read here, so a caller can pass less than a whole draft.
 */
type Adapting = Pick<NovelScriptDraft, 'studio' | 'inputKind'> & {
  episodes: readonly Pick<StudioEpisode, 'inputKind' | 'processingMode' | 'adaptation'>[];
};

/**
 * Throws at the first broken rule. A null record fails the source test with a Failure, because
 * record?.source is tried before record.applied.
 */
function validateRecord(record: EpisodeAdaptation, isNovel: boolean, projectId: string): void {
  if (!isNovel || !isFilled(record?.source, ADAPTATION_SOURCE_LIMIT) || !absentOrBoolean(record.applied))
    throw new Failure('网文改编原文无效');
  if (record.result !== undefined) validateAdaptation(record.result);
  if (!absentOrOneOf(record.recoveryState, ['stopped', 'error'])) throw new Failure('改编恢复状态无效');
  // An applied record needs its result and no open request; a failedRequest may remain.
  if (record.applied && (!record.result || record.request)) throw new Failure('网文改编结果状态无效');
  // Before the result is applied the list of allowed values is empty, so even false is refused.
  if (!absentOrOneOf(record.reviewConfirmed, record.applied ? [true, false] : [])) throw new Failure('剧本审阅状态无效');
  for (const request of [record.request, record.failedRequest])
    if (request) validateAdaptationRequest(request, projectId, record.source);
}

/**
 * Checks the episodes' modes first, then the templates, the source kinds and the single records,
 * and stops at the first failure.
 */
export function validateAdaptationState(draft: Adapting, projectId: string): void {
  const { episodes } = draft;
  // The default replaces only undefined; a stored null stays null and fails the array check below.
  const { adaptationTemplate, adaptationFiles = [], adaptationPrompt, adaptationSeconds } = draft.studio ?? {};
  // An episode with an adaptation can't be "direct"; its mode is "adapt" or absent.
  if (
    !episodes.every(({ processingMode, adaptation }) =>
      absentOrOneOf(processingMode, adaptation ? ['adapt'] : ['adapt', 'direct']),
    )
  )
    throw new Failure('本集处理方式与改编记录不一致');
  if (adaptationTemplate !== undefined) validateAdaptationTemplate(adaptationTemplate);
  if (!Array.isArray(adaptationFiles)) throw new Failure('剧本转换提示词无效');
  for (const file of adaptationFiles) validateAdaptationTemplate(file);
  if (
    !absentOr(adaptationPrompt, prompt => isFilled(prompt, TEMPLATE_LIMIT)) ||
    !absentOrOneOf(adaptationSeconds, ADAPTATION_SECONDS)
  )
    throw new Failure('旧剧本转换提示词或时长无效');
  if (![draft, ...episodes].every(({ inputKind }) => absentOrOneOf(inputKind, ['novel', 'script'])))
    throw new Failure('剧本来源类型无效');
  // A null adaptation isn't skipped, so validateRecord refuses it. The episode's own inputKind
  // decides, not the draft's.
  for (const { adaptation, inputKind } of episodes)
    if (adaptation !== undefined) validateRecord(adaptation, inputKind === 'novel', projectId);
}
