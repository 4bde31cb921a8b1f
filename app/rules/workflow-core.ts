import { Failure } from './failure.ts';
import { isObject, type JsonObject } from './records.ts';

/** A project's prompt configuration: its art style, extra requirements for every prompt, and one template for each purpose. */

/** The last preset is for the user's own text. A prompt update can bring new texts for the others. */
export const STYLE_PRESETS: readonly (readonly [id: string, label: string, prompt: string])[] = [
  ['film', '写实电影', '写实电影，真实材质，自然光影，克制的电影色彩'],
  ['anime', '二次元', '二次元动画，干净线稿，赛璐璐上色'],
  [
    '3d',
    '3D渲染',
    '3D渲染，精细建模呈现可信体积，基于物理的真实材质，细腻的表面纹理，全局光照配合自然的接触阴影，光线层次清晰分明，画面统一为高质量的CG。',
  ],
  ['ink', '水墨', '中国水墨，宣纸肌理，墨色层次，适度留白'],
  ['chinese', '国风插画', '国风插画，东方造型语言，细腻笔触'],
  ['cyberpunk', '赛博朋克', '赛博朋克，霓虹光色，未来城市质感'],
  ['oil', '油画', '油画，丰富笔触，厚涂质感，色彩层次'],
  ['pixel', '像素', '像素艺术，清晰像素轮廓，有限色板'],
  ['line', '漫画线描', '漫画线描，黑白线条，轮廓清晰，疏密有致'],
  ['custom', '自定义', ''],
];

export const TEMPLATE_LABELS = {
  global: '全局风格',
  character: '角色',
  scene: '场景',
  prop: '道具',
  storyboard: '分镜图',
  video: '视频',
} as const;

type PromptPurpose = keyof typeof TEMPLATE_LABELS;

export interface PromptConfig {
  style: string;
  requirements: string;
  prompts: Record<PromptPurpose, string>;
  /** Assets whose style is older than this revision get the current style, unless they already have a job. */
  applyThrough: number;
}

export interface StyleSnapshot {
  revision: number;
  prefix: string;
}

const purposes = Object.keys(TEMPLATE_LABELS) as PromptPurpose[];
const LONGEST_PART = 4000;
/** Greatest length of the part before an asset's own description. The whole prompt must still fit into an image request. */
const LONGEST_PREFIX = 1800;

export const defaultConfig = (): PromptConfig => ({
  style: 'film',
  requirements: '',
  prompts: {
    global: STYLE_PRESETS[0]![2],
    character: '全身角色设定图，完整展示外形与服装，纯色背景。',
    scene: '环境概念图，清晰展示空间与建筑，不添加人物。',
    prop: '道具参考图，展示结构与材质，纯色背景。',
    storyboard: '保持人物与场景连续性，构图、站位与动作清晰。',
    video: '保持人物、服装与空间连续，动作自然，遵循当前镜头的内容。',
  },
  applyThrough: 0,
});

export const composePrompt = (
  config: Pick<PromptConfig, 'prompts'> & { requirements?: string },
  purpose: PromptPurpose,
  content: string,
): string =>
  [config.prompts.global, config.prompts[purpose], config.requirements, content]
    .map(part => (typeof part === 'string' ? part.trim() : ''))
    .filter(Boolean)
    .join('\n\n');

/** Returns a clean copy of a configuration, or refuses it. `revision` is the one that the change was based on. */
export function validatePromptConfig(value: unknown, revision = 0): PromptConfig {
  const refuse = (message: string) => new Failure(message, { status: 400 });
  if (!isObject(value) || !STYLE_PRESETS.some(([id]) => id === value['style'])) throw refuse('请选择有效画风');
  const storedPrompts: JsonObject = isObject(value['prompts']) ? value['prompts'] : {};
  const part = (purpose: PromptPurpose): [PromptPurpose, string] => {
    const text = Object.hasOwn(storedPrompts, purpose) ? storedPrompts[purpose] : undefined;
    if (typeof text !== 'string' || text.length > LONGEST_PART) throw refuse('提示词必须是最多 4000 字符的文本');
    return [purpose, text];
  };
  const prompts = Object.fromEntries(purposes.map(part)) as PromptConfig['prompts'];
  const requirements = value['requirements'] ?? '';
  if (typeof requirements !== 'string' || requirements.length > LONGEST_PART) throw refuse('额外要求最多 4000 字符');
  for (const purpose of ['character', 'scene', 'prop'] as const)
    if (composePrompt({ prompts, requirements }, purpose, '').length > LONGEST_PREFIX)
      throw refuse(`全局风格、${TEMPLATE_LABELS[purpose]}模板与额外要求合计不能超过 1800 字符，请缩短后重新保存`);
  const applyThrough = value['applyThrough'];
  if (!Number.isInteger(applyThrough) || (applyThrough as number) < 0 || (applyThrough as number) > revision + 1)
    throw refuse('画风应用范围无效');
  return { style: value['style'] as string, requirements, prompts, applyThrough: applyThrough as number };
}

interface DraftAsset {
  kind: PromptPurpose;
  name: string;
  description?: string;
  visual?: { appearance?: string[]; clothing?: string[]; details?: string[] };
  /** A generation that is already paid for, so its prompt must not change. */
  job?: unknown;
  workflowStyle?: StyleSnapshot;
  fullPromptOverride?: string;
  promptSignature?: string;
}

export function assetFactText(asset: Pick<DraftAsset, 'name' | 'description' | 'visual'>): string {
  const { appearance, clothing, details } = asset.visual ?? {};
  const seen = (
    [
      ['外形', appearance],
      ['服装与配饰', clothing],
      ['细节', details],
    ] as const
  ).flatMap(([label, items]) => (items?.length ? [`${label}：${items.join('；')}`] : []));
  return [`名称：${asset.name}`, ...(asset.description ? [`剧本描述：${asset.description}`] : []), ...seen].join('\n');
}

export const captureStyle = (config: PromptConfig, revision: number, kind: PromptPurpose): StyleSnapshot => ({
  revision,
  prefix: composePrompt(config, kind, ''),
});

/** Gives the draft's assets the project's current style where it applies to them. Returns true if any asset changed. */
export function applyProjectStyle(draft: { assets: DraftAsset[] }, config: PromptConfig, revision: number): boolean {
  let changed = false;
  for (const asset of draft.assets) {
    const old = asset.workflowStyle;
    if (old && (asset.job || old.revision >= config.applyThrough)) continue;
    asset.workflowStyle = captureStyle(config, revision, asset.kind);
    if (!asset.job) {
      delete asset.fullPromptOverride;
      asset.promptSignature = '';
    }
    changed = true;
  }
  return changed;
}
