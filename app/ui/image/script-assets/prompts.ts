// The prompt for one image of a character, scene or prop: style, composition, the asset's own facts, and a closing rule.
import { ASSET_KINDS, type AssetKind } from '../../../rules/asset-kinds.ts';
import { objectOf } from '../../../rules/records.ts';
import type { AssetVisual } from '../../../rules/script/asset-identity.ts';
import { completePrompt } from '../../../rules/script/asset-prompts.ts';

export const CATEGORY_PROMPT_LIMIT = 1000;

/** An empty text stands for the kind's default composition. */
export type CategoryPrompts = Record<AssetKind, string>;

export interface PromptedAsset {
  kind: AssetKind;
  name: string;
  description?: string;
  visual?: AssetVisual;
  prompt?: string;
  promptEdited?: boolean;
}

const RULES: CategoryPrompts = {
  character:
    '只展示当前命名角色的资产形象，不加入其他角色，不还原对话、逃跑、倒地或打斗场面。人物的脸、体态、发型和服装保持同一套设计；非人形、透明或雾状角色保留其本体特征，不强行补成普通人。',
  scene:
    '只展示当前地点的无人环境空镜。建筑、门窗、陈设和光线关系清楚，不加入剧情人物或表演动作；开关门、损坏前后等变化只选一个明确时刻，不能同时呈现。',
  prop: '只展示当前命名道具本身，主体完整、轮廓清楚，突出材质和结构。持有者、使用动作及周围剧情仅用于理解物体，不画持有者、手部、人物或剧情场景；不把关联道具拼成整场戏。',
};
const COMPOSITIONS: CategoryPrompts = {
  character:
    '同一人物的正面、侧面、背面全身三视图，按此顺序在一张图内横向并排，三个视图等高、比例一致、头脚完整，保持同一脸型、发型、服装、配饰和形态。自然站姿，简洁背景，不添加其他人物或文字标注。',
  scene: '场景空镜，一幅连贯的空间画面，清楚展示环境纵深与主要出入口。',
  prop: '独立道具展示图，干净背景，物体完整置于画面内。',
};
const ONE_STATE =
  '只取参考资料中的主体视觉特征；动作、对白、镜头、声音和时间过程不作为构图内容。前后状态采用一个统一可见状态，不同时画出现形与消失、完整与破损；未说明的细节采用与题材协调的概念设计。';
const CLOSING = '以顶部的画风和分类构图要求决定展示方式。未要求时不添加分镜、拼贴或文字标注；多视图仅展示同一资产同一状态。';

export function categoryPrompts(value?: unknown): CategoryPrompts {
  const given = objectOf(value);
  const prompts = { character: '', scene: '', prop: '' };
  for (const kind of ASSET_KINDS) if (typeof given[kind] === 'string') prompts[kind] = given[kind];
  return prompts;
}

/** Joins the facts. Facts that differ only in spaces and small punctuation count as one, and the first wording is used. */
function factsOf(texts: readonly unknown[] = []): string {
  const facts = new Map<string, string>();
  for (const piece of texts.flatMap(text => String(text).split(/[；;。\r\n]+/))) {
    const key = piece.replace(/[\s，,、：:]/g, '');
    if (key && !facts.has(key)) facts.set(key, piece.trim());
  }
  return [...facts.values()].join('；');
}

/** The text that the user may edit. */
export function assetPromptBody({ kind, name, description, visual, prompt = '', promptEdited }: PromptedAsset): string {
  if (promptEdited) return prompt;
  const appearance = factsOf(visual?.appearance);
  const clothing = factsOf(visual?.clothing);
  const reference = factsOf(visual?.details) || factsOf([description || name]);
  const lines = [
    `画面主体：${name}。`,
    RULES[kind],
    appearance && `明确外形：${appearance}。`,
    clothing && `明确服饰：${clothing}。`,
    `剧本参考资料（仅用于辨认主体及提取外观，不是要逐句画出的画面）：${reference}。`,
    ONE_STATE,
  ];
  return lines.filter(Boolean).join('\n');
}

/** Returns the whole prompt for an asset's image. An edited text also replaces the default composition and the closing rule. */
export function imageAssetPrompt(asset: PromptedAsset, style = '', prompts: Partial<CategoryPrompts> = {}): string {
  const category = prompts[asset.kind]?.trim() ?? '';
  const body = assetPromptBody(asset);
  if (asset.promptEdited) return completePrompt(completePrompt(body, category), style);
  return completePrompt([category || COMPOSITIONS[asset.kind], body, CLOSING].join('\n'), style);
}
