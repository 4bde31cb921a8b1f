// The texts that describe one character, scene or prop to an image model.
import { ASSET_KIND_LABELS } from '../asset-kinds.ts';
import { own } from '../records.ts';
import { type AssetFacts, united, VISUAL_KEYS } from './asset-identity.ts';

export const LABELS = ASSET_KIND_LABELS;
export const VISUAL_LABELS = { appearance: '长相与体态', clothing: '服装与配饰', details: '其他视觉特征' } as const;

/** The longest prompt that an image job takes. */
export const MAX_PROMPT = 2048;

export const PROP_IMAGE_SUBJECT =
  '道具资产图：仅展示当前道具本体及其组成部分，完整呈现外形、材质与结构，简洁背景。不要画持有者、人物、手部、人体或穿戴模特；服装使用无人穿戴的独立陈列。人物使用与站位仅为剧情依据，不作为画面内容；道具自身的雕像、人形外观或图案按原设定保留。';

const FRAMINGS = {
  character: '人物设定参考图，全身，完整展示形象，简洁背景',
  scene: '环境场景参考图，空间结构清晰，展示建筑、陈设与环境，不添加人物',
  prop: '道具设定参考图，完整展示物体，材质和结构清晰，简洁背景',
};
/**
 * `PLACEHOLDERS` in asset-identity.ts looks for a phrase of this text and for two from the lines
 * about unknown features in `assetPrompt`. Change them together, or `validateAssetDesign` no
 * longer notices designs that merely repeat them.
 */
const CLOSING =
  '保留剧本明确的视觉特征；未说明的细节只作概念设计，不视为剧本事实。若描述包含换装或前后状态，选定同一状态，不将多个时期的外形混合。';

/** Finds sentences about people who use a prop. They are left out, because an image model would draw the people. */
const ACTIONS =
  /人物站位|站在|站于|站到|坐在|跪在|走向|走进|转身|朝向|面向|递给|递出|端着|端起|捧着|捧起|抱着|怀抱|手持|手握|手拿|双手|左手|右手|身穿|穿着|披着/;

type DescribedAsset = Pick<AssetFacts, 'kind' | 'name' | 'description' | 'visual' | 'design'>;
interface PromptOptions {
  includeFraming?: boolean;
}

/**
 * A blank prefix is dropped together with its line break, so the body then starts on the first
 * line.
 */
export const completePrompt = (body: string, prefix = ''): string => [prefix.trim(), body.trim()].filter(Boolean).join('\n');

export function assetPrompt(asset: DescribedAsset, style = '', { includeFraming = true }: PromptOptions = {}): string {
  // A design replaces the whole text: no framing, facts or closing are added, only the style.
  if (asset.design?.prompt) return completePrompt(asset.design.prompt, style);
  const entries = (key: keyof typeof VISUAL_LABELS) => asset.visual?.[key] ?? [];
  const facts = VISUAL_KEYS.filter(key => entries(key).length).map(key => `${VISUAL_LABELS[key]}：${entries(key).join('；')}`);
  // Only characters get a line for missing looks or clothing. Missing `details` are never
  // mentioned.
  const unknown = asset.kind === 'character' ? (['appearance', 'clothing'] as const).filter(key => !entries(key).length) : [];
  const framing = includeFraming ? own(FRAMINGS, asset.kind) : undefined;
  // The description is only a fallback: a single visual entry under any key is enough to leave it
  // out.
  const lines = [
    ...(framing ? [`${framing}。`] : []),
    `资产：${asset.name}。`,
    ...(facts.length ? facts : [`剧本视觉描述：${asset.description ?? ''}`]),
    ...unknown.map(key => `${VISUAL_LABELS[key]}：以已知描述为准，未交代处由用户补充或采用中性概念设计。`),
    includeFraming ? `${CLOSING}单一画面，无水印、无文字标注。` : CLOSING,
  ];
  return completePrompt(lines.join('\n'), style);
}

/** Like `assetPrompt`, but leaves out the people who use a prop. */
export function isolatedAssetPrompt(asset: DescribedAsset, style = '', options: PromptOptions = {}): string {
  // A design's prompt passes unfiltered, even for a prop.
  if (asset.design?.prompt || asset.kind !== 'prop') return assetPrompt(asset, style, options);
  // Commas don't split, so one matching word removes its whole sentence. From
  // '铜制长剑，剑柄缠红绳。侠客手持长剑站在门口' the first sentence stays and the second goes, because of '手持'.
  const sentences = [...(asset.visual?.details ?? []), asset.description ?? '']
    .flatMap(text => text.split(/[。；;\r\n]/))
    .map(sentence => sentence.trim())
    .filter(sentence => sentence && !ACTIONS.test(sentence));
  // `united` drops a sentence that stands in both the details and the description. If nothing is
  // left, the model is told to design from the name.
  const shape = united(sentences).join('；') || '剧本未提供独立的道具外形细节；依名称作中性概念设计，不将设计补充当作剧本事实。';
  const lines = [
    `资产：${asset.name}。`,
    `道具外形与材质：${shape}`,
    PROP_IMAGE_SUBJECT,
    '保留明确的道具特征，选择同一状态，不将前后状态混合。',
  ];
  return completePrompt(lines.join('\n'), style);
}
