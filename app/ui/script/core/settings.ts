// The studio's settings with their defaults, the copy that each batch keeps, and the texts that are built from the settings.
import { Failure } from '../../../rules/failure.ts';
import { studioPromptText } from '../../../rules/prompt-display.ts';
import { isObject, own } from '../../../rules/records.ts';
import { customStyleText, styleReference } from '../../../rules/studio-styles.ts';
import { isText } from '../../../rules/text.ts';
import { extractionTemplate } from '../assets/extraction/core.ts';
import type {
  AssetKind,
  BatchKind,
  ExtractionSelection,
  ManualRules,
  NovelScriptDraft,
  StudioEpisode,
  StudioSettings,
  StudioShot,
  StudioStageSnapshot,
} from './types.ts';

/** The style presets of older drafts. They are used while the draft has no `styleChoice`. */
export const STYLES: readonly (readonly [id: string, label: string, description: string])[] = [
  ['none', '跟随剧本', '不预设画风，以剧本世界观为准'],
  ['ink', '国风水墨', '水墨层次、留白、山水意境，人物轮廓与动作清晰'],
  ['anime', '二维动漫', '二维手绘动画，清晰线稿、赛璐璐分层着色，人物比例统一'],
  ['period', '古风动画', '中式古代建筑与服饰，细腻二维动画，统一时代与纹样'],
  ['3d', '三维国漫', '三维动画，统一角色比例，细腻材质与有层次的电影照明'],
  ['real', '电影写实', '真实人体比例与材质，克制色彩，自然光影与电影质感'],
  ['comic', '都市漫画', '现代都市漫画，利落线条、明确明暗与干净色块'],
  ['suspense', '悬疑氛围', '克制低饱和色彩，明暗层次与局部光源，保留可读性'],
];

export const RATIOS: readonly string[] = ['9:16', '16:9', '1:1', '4:3', '3:4'];

export const DEFAULT_SHOT_RULES =
  '按剧情动作、对白与场景变化划分镜头。保留所有剧情与完整对白，不新增事件。视频描述写清景别、构图、人物位置、运镜、动作、表演、对白与声音；长对白保留完整，不强凑时长。';

type Settled = Partial<Pick<NovelScriptDraft, 'studio' | 'episodes'>> | null | undefined;

const withoutAbsent = <T extends object>(record: T): T =>
  Object.fromEntries(Object.entries(record).filter(([, value]) => value !== undefined)) as T;

export function manualSettings(draft: Settled): ManualRules {
  const stored = draft?.studio;
  const splitByHand = () => draft?.episodes?.some(episode => episode.shotBatch?.method === 'manual');
  return {
    pattern: stored?.manualPattern ?? (splitByHand() ? 'numbered' : 'auto'),
    prefix: stored?.manualPrefix ?? '镜头',
    suffix: stored?.manualSuffix ?? '：',
  };
}

/** The complete settings. The extraction options of `kind` (or of the kind chosen last) replace the general ones. */
export function studioSettings(draft: Settled, kind?: AssetKind): StudioSettings {
  const stored = draft?.studio ?? {};
  const manual = manualSettings(draft);
  const options = stored.extractionOptions?.[kind || stored.extractionKind || 'character'];
  const splitByModel = () => draft?.episodes?.some(({ shotBatch }) => shotBatch && shotBatch.method !== 'manual');
  return withoutAbsent<StudioSettings>({
    style: stored.style || 'none',
    styleChoice: stored.styleChoice,
    ownStyle: stored.ownStyle,
    ratio: stored.ratio || '9:16',
    scope: options?.scope || stored.scope || 'all',
    extractionKind: stored.extractionKind || undefined,
    extractionOptions: stored.extractionOptions || undefined,
    extractionTemplates: stored.extractionTemplates || undefined,
    ownTemplates: stored.ownTemplates,
    extractionSource: options?.extractionSource || stored.extractionSource || 'script',
    // Each kind has its own selection. The copy at the top level can't be used: it belongs to the kind that was saved last.
    extractionShotIds: options?.extractionShotIds,
    extractionInstructions: stored.extractionInstructions || '',
    extractionConfigVersion: stored.extractionConfigVersion,
    extractionStyleRef: stored.extractionConfigVersion === 1 ? styleReference(draft) : stored.extractionStyleRef,
    adaptationTemplate: stored.adaptationTemplate || undefined,
    adaptationFiles: stored.adaptationFiles,
    adaptationPrompt: stored.adaptationPrompt,
    adaptationSeconds: stored.adaptationSeconds,
    assetSkill: stored.assetSkill,
    shotSkill: stored.shotSkill,
    rules: stored.rules ?? DEFAULT_SHOT_RULES,
    assetInstructions: stored.assetInstructions ?? '',
    episodeManualRule: stored.episodeManualRule ?? 'auto',
    episodeManualPrefix: stored.episodeManualPrefix ?? '第',
    episodeManualSuffix: stored.episodeManualSuffix ?? '集',
    splitMethod: stored.splitMethod ?? (splitByModel() ? 'ai' : 'manual'),
    manualPattern: manual.pattern,
    manualPrefix: manual.prefix,
    manualSuffix: manual.suffix,
  });
}

/** The ids chosen for one episode; undefined when no choice was made, which means all its shots. */
export const chosenShotIds = (settings: StudioStageSnapshot, episodeId: string): string[] | undefined =>
  own(settings.extractionShotIds ?? {}, episodeId);

/** Snapshots are compared as JSON texts, so the order of their fields must stay. */
export function stageSettings(kind: BatchKind, settings: StudioStageSnapshot, episodeId: string): StudioStageSnapshot {
  const { style, styleChoice, ratio, rules, scope, extractionKind } = settings;
  if (kind === 'shots') return structuredClone({ style, ...(styleChoice && { styleChoice }), ratio, rules });

  const extractionSource = settings.extractionSource || 'script';
  const extractionStyleRef = settings.extractionStyleRef ?? null;
  if (extractionKind) {
    const chosen = chosenShotIds(settings, episodeId);
    return structuredClone({
      ...(chosen && { extractionShotIds: { [episodeId]: chosen } }),
      scope,
      extractionConfigVersion: 1,
      extractionKind,
      extractionTemplate: extractionTemplate(settings, extractionKind),
      extractionSource,
      // New snapshots get no instructions. A stored snapshot, recognised by its `extractionTemplate`, keeps the ones it has.
      extractionInstructions: (settings.extractionTemplate && settings.extractionInstructions) || '',
      extractionStyleRef,
    });
  }
  if (settings.extractionConfigVersion !== 1) return { scope };
  const stylePrompt = styleChoice?.type === 'custom' ? styleChoice.prompts.extraction : '';
  const extractionInstructions = [stylePrompt, settings.extractionInstructions].filter(Boolean).join('\n');
  return structuredClone({ scope, extractionConfigVersion: 1, extractionSource, extractionInstructions, extractionStyleRef });
}

/** The instructions of split and describe requests. */
export function studioInstructions(draft: Settled): string {
  const { style, styleChoice, rules, ratio } = studioSettings(draft);
  const styleText = styleChoice ? customStyleText(draft, 'storyboard') : (STYLES.find(([id]) => id === style) ?? STYLES[0]!)[2];
  return [
    '【所选分镜提示词，创作以此为主】',
    rules,
    '【画风与画幅参考，仅补充提示词未指定的部分】',
    styleText,
    `画幅：${ratio}。`,
  ]
    .filter(Boolean)
    .join('\n');
}

/** The shots that an extraction reads, each with its place among all shots of the episode. */
export function selectedExtractionShots(
  episode: Pick<StudioEpisode, 'id' | 'shots'>,
  settings: StudioStageSnapshot,
): { shot: StudioShot; index: number }[] {
  const ids = chosenShotIds(settings, episode.id);
  const chosen = ids && new Set(ids);
  return (episode.shots ?? []).map((shot, index) => ({ shot, index })).filter(({ shot }) => !chosen || chosen.has(shot.id));
}

/** The text that an extraction reads. */
export function studioAssetSource(
  episode: Pick<StudioEpisode, 'id' | 'script' | 'shots'>,
  settings: StudioStageSnapshot,
): string {
  if (settings.extractionSource !== 'shots') return episode.script;
  return selectedExtractionShots(episode, settings)
    .map(({ shot, index }) => {
      const source = `第 ${index + 1} 镜 · ${shot.title}\n原文：\n${shot.text}`;
      const description = studioPromptText(shot.prompt);
      return description.trim() ? `${source}\n分镜描述：\n${description}` : source;
    })
    .join('\n\n');
}

/** A list of at most `max` different ids. */
export const isIdList = (value: unknown, max = Infinity): value is string[] =>
  Array.isArray(value) && value.length <= max && value.every(id => isText(id, 100)) && new Set(value).size === value.length;

export function validateExtractionSelection(map: unknown): asserts map is ExtractionSelection | undefined {
  if (map === undefined) return;
  const valid =
    isObject(map) &&
    Object.entries(map).every(([id, shots]) => id !== '' && isText(id, 100) && isIdList(shots, 10000) && !shots.includes(''));
  if (!valid) throw new Failure('分镜选择记录无效');
}
