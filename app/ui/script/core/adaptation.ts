// There are two ways to prepare an episode: a novel's text is adapted into a screenplay and reviewed, or the text goes directly
// to the storyboard. A function here that throws has changed nothing.
import { Failure } from '../../../rules/failure.ts';
import { TEMPLATE_LIMIT } from '../../../rules/prompt-files.ts';
import { isObject } from '../../../rules/records.ts';
import { DEFAULT_ADAPTATION, validateAdaptation } from '../../../rules/script/adaptation-result.ts';
import { isStyleRef } from '../../../rules/studio-styles.ts';
import { isFilled, isText } from '../../../rules/text.ts';
import { assetBatches } from '../assets/extraction/core.ts';
import { absentOrSkill, isOneOf } from '../../../rules/script/fields.ts';
import type { AdaptationInput, AdaptationTemplate, NovelScriptDraft, ProcessingMode, StudioEpisode, StyleRef } from './types.ts';

export { DEFAULT_ADAPTATION, validateAdaptation };

/** The longest novel text of one adaptation. */
export const ADAPTATION_SOURCE_LIMIT = 12000;
export const ADAPTATION_SECONDS: readonly number[] = [60, 120, 180, 300, 600];

type Episode = StudioEpisode | null | undefined;

export const directStoryboard = (episode: Episode): boolean => episode?.processingMode === 'direct';

export const needsAdaptation = (episode: Episode): boolean =>
  episode?.inputKind === 'novel' && !directStoryboard(episode) && !episode.adaptation?.applied;

/** Whether the episode's text, or a part that it will be split into, is too long for one adaptation. */
export const isTooLongToAdapt = (episode: Episode, text = episode?.script): boolean =>
  needsAdaptation(episode) && (text?.length ?? 0) > ADAPTATION_SOURCE_LIMIT;

export const needsScriptReview = (episode: Episode): boolean =>
  episode?.inputKind === 'novel' && Boolean(episode.adaptation?.applied) && episode.adaptation?.reviewConfirmed === false;

export const needsScriptPreparation = (episode: Episode): boolean => needsAdaptation(episode) || needsScriptReview(episode);

/** Whether the episode waits for a paid screenplay, or has one that isn't applied. One made from an older text doesn't count. */
export function awaitsAdaptation(episode: Episode): boolean {
  const { request, result, applied, source } = episode?.adaptation ?? {};
  return Boolean(request || (result && !applied && episode?.script === source));
}

/** Batches and shots depend on the episode's current text. */
const hasBatchesOrShots = (episode: StudioEpisode): boolean =>
  Boolean(episode.shotBatch || assetBatches(episode).length || episode.shots?.length);

/** Whether work would be lost if the episode were replaced by its parts. A failed adaptation without a result doesn't count. */
export function hasResults(episode: StudioEpisode): boolean {
  const { pending, adaptation, assets } = episode;
  return Boolean(pending || adaptation?.request || adaptation?.result || hasBatchesOrShots(episode) || assets?.length);
}

export const hasProduction = (episode: Episode): boolean =>
  Boolean(episode && (episode.episodeSplit || episode.adaptation || hasResults(episode)));

export function novelEpisodeStatus(episode: Episode): string {
  if (episode?.adaptation?.request) return '生成待查询';
  if (needsScriptReview(episode)) return '待审阅';
  if (episode?.adaptation?.applied) return '已确认';
  if (episode?.episodeConfirmed !== true) return '待分集';
  return directStoryboard(episode) ? '直接制作分镜' : '待改编';
}

export function setProcessingMode(episode: Episode, mode: ProcessingMode): void {
  if (!episode || !isOneOf(mode, ['adapt', 'direct'])) throw new Failure('请先填写本集原文，再选择处理方式');
  if (hasProduction(episode)) throw new Failure('本集已有制作记录，处理方式已固定；可新增一集使用其他方式');
  episode.processingMode = mode;
}

export function editEpisodeScript(episode: StudioEpisode, text: string): void {
  if (episode.script === text) return;
  episode.script = text;
  if (episode.adaptation?.applied) episode.adaptation.reviewConfirmed = false;
}

export function confirmAdaptationReview(episode: Episode): void {
  if (!episode?.adaptation?.applied || episode.adaptation.request || !isFilled(episode.script))
    throw new Failure('请先生成并审阅本集剧本');
  episode.adaptation.reviewConfirmed = true;
}

/** The template in use. */
export function adaptationSettings(draft: Pick<NovelScriptDraft, 'studio'> | null | undefined): { template: AdaptationTemplate } {
  const { adaptationTemplate, adaptationPrompt: prompt } = draft?.studio ?? {};
  if (adaptationTemplate) return { template: adaptationTemplate };
  return { template: prompt ? { source: 'file', name: '已保存的提示词', prompt } : { source: 'admin', name: '管理默认' } };
}

export function validateAdaptationTemplate(value: unknown): asserts value is AdaptationTemplate {
  if (!isObject(value) || !isOneOf(value.source, ['admin', 'file', 'library']) || !isFilled(value.name, 300))
    throw new Failure('请选择剧本转换提示词来源');
  if (value.source === 'admin' && value.prompt !== undefined) throw new Failure('管理默认模板不接收本地正文');
  if (value.source !== 'admin' && !isFilled(value.prompt, TEMPLATE_LIMIT)) throw new Failure('剧本转换提示词须为 1–200000 字');
  if (!absentOrSkill(value.skill)) throw new Failure('Skill 选择无效');
}

interface AdaptationOptions {
  template?: AdaptationTemplate;
  /** For an administrator's template: the style whose default template is used. */
  templateRef?: StyleRef | null;
  /** `instructions`, `prompt` and `seconds` are used only if there is no template. */
  instructions?: string;
  prompt?: string;
  seconds?: number;
}

function templateSource(
  template: AdaptationTemplate,
  ref: unknown,
): Pick<AdaptationInput, 'adaptationSource' | 'adaptationStyleRef'> {
  validateAdaptationTemplate(template);
  if (template.source !== 'admin') return { adaptationSource: 'custom' };
  if (!isStyleRef(ref)) throw new Failure('请重新读取管理默认提示词');
  return { adaptationSource: 'admin', adaptationStyleRef: { id: ref.id, version: ref.version } };
}

/** The body of the request that adapts one episode. */
export function adaptationInput(
  draft: NovelScriptDraft,
  episode: StudioEpisode,
  options: AdaptationOptions = {},
): AdaptationInput {
  const { instructions = '', prompt, seconds = 120, template, templateRef } = options;
  if (!needsAdaptation(episode) || episode.episodeConfirmed !== true) throw new Failure('请先将网文分集，再逐集转为剧本');
  if (episode.pending || episode.episodeSplit || hasBatchesOrShots(episode))
    throw new Failure('本集已有制作结果或待确认请求，请先核对');
  if (episode.script.length > ADAPTATION_SOURCE_LIMIT)
    throw new Failure('本集网文超过 12000 字，请先细分本集后转换；分集本身没有字数限制');
  const index = draft.episodes.indexOf(episode);
  if (index < 0) throw new Failure('本集不属于当前项目，请重新选择');
  if (!isText(instructions, 10000) || !ADAPTATION_SECONDS.includes(seconds)) throw new Failure('改编要求或时长无效');
  if (prompt !== undefined && !isFilled(prompt, TEMPLATE_LIMIT)) throw new Failure('剧本转换提示词无效');

  const previous = draft.episodes.slice(0, index).findLast(earlier => earlier.adaptation?.applied && !needsScriptReview(earlier));
  const story = {
    text: episode.script,
    episodeNumber: index + 1,
    episodeCount: draft.episodes.length,
    previousSummary: previous?.summary ?? '',
    storyBible: '',
    globalPlan: '',
  };
  if (!template) {
    const combined = [prompt ?? DEFAULT_ADAPTATION, instructions].filter(Boolean).join('\n');
    return { action: 'adapt', ...story, instructions: combined, targetSeconds: seconds };
  }
  const source = templateSource(template, templateRef);
  return {
    action: 'adapt',
    promptPolicyVersion: 1,
    adaptationConfigVersion: 1,
    ...source,
    ...story,
    instructions: template.prompt ?? '',
  };
}

/** Writes the stored result into its episode, which then waits for the user's review. */
export function applyAdaptation(episode: StudioEpisode): void {
  const { adaptation } = episode;
  if (!adaptation?.result || adaptation.request) throw new Failure('改编结果尚未确认');
  if (adaptation.applied) return;
  if (episode.script !== adaptation.source || hasBatchesOrShots(episode))
    throw new Failure('本集正文或制作结果已变化，改编结果已保留，请先核对');
  Object.assign(episode, validateAdaptation(adaptation.result), { episodeConfirmed: true, episodeRangeConfirmed: true });
  adaptation.applied = true;
  adaptation.reviewConfirmed = false;
}
