// A project's art style is a preset of the cloud's catalog, named by id and version, or a style whose prompts the user wrote.
import { Failure } from './failure.ts';
import { isObject } from './records.ts';
import { isFilled, isText } from './text.ts';

/** What a style's prompts are for, in the order in which they are edited. */
export const STYLE_PURPOSES = {
  base: '纯风格',
  character: '人物',
  scene: '场景',
  prop: '道具',
  storyboard: '分镜',
  video: '视频',
  extraction: '旧版综合提取',
  extraction_character: '人物提取',
  extraction_scene: '场景提取',
  extraction_prop: '道具提取',
  adaptation: '网文转剧本',
} as const;

export type StylePurpose = keyof typeof STYLE_PURPOSES;
export type StylePrompts = Partial<Record<StylePurpose, string>>;

export interface StyleRef {
  id: string;
  version: number;
}

export type StyleChoice = ({ type: 'preset' } & StyleRef) | { type: 'custom'; name: string; prompts: StylePrompts };

/** One style of the public catalog. Its prompts stay in the cloud; pages get only their names. */
export interface StyleEntry extends StyleRef {
  name: string;
  description: string;
  preview: string;
  enabled: boolean;
  promptNames?: StylePrompts;
}

/**
 * Pages show this list until they have read the cloud's catalog. Drafts contain ids from this list, so never remove an id: such a
 * draft would be refused as invalid. The id "none" means that no preset is chosen.
 */
export const STYLE_CATALOG: readonly StyleEntry[] = (
  [
    ['none', '跟随剧本', '以剧本世界观为准'],
    ['real', '写实摄影', '自然光影 · 电影质感'],
    ['anime', '二次元动漫', '清晰线条 · 动画质感'],
    ['3d', '3D 渲染', '立体造型 · 细腻材质'],
    ['watercolor', '水彩插画', '柔和晕染 · 轻盈色彩'],
    ['cyber', '赛博朋克', '霓虹夜色 · 未来都市'],
    ['ink', '中国水墨', '水墨层次 · 山水留白'],
    ['pixel', '像素复古', '像素造型 · 复古色彩'],
    ['oil', '油画质感', '厚涂笔触 · 古典色彩'],
    ['flat', '扁平插画', '简洁形状 · 明快色块'],
    ['storybook', '绘本动画', '温暖手绘 · 童话气息'],
    ['american', '美漫风格', '硬朗轮廓 · 强烈明暗'],
    ['suspense', '暗黑奇幻', '幽暗氛围 · 神秘光影'],
    ['period', '古风动画', '古代建筑 · 中式服饰'],
    ['comic', '都市漫画', '现代都市 · 利落线条'],
  ] as const
).map(([id, name, description]) => ({ id, name, description, version: 1, enabled: true, preview: '' }));

export const isStyleRef = (value: unknown): value is StyleRef =>
  isObject(value) &&
  typeof value.id === 'string' &&
  /^[a-z0-9][a-z0-9-]{0,63}$/.test(value.id) &&
  Number.isSafeInteger(value.version) &&
  Number(value.version) >= 1;

export const stylePromptLimit = (purpose: string): number => (purpose.startsWith('extraction_') ? 10000 : 2000);

/** The choice in its stored form, or null when none was made. */
export function validateStyleChoice(value: unknown): StyleChoice | null {
  if (value === null || value === undefined) return null;
  if (!isObject(value)) throw new Failure('画风设置无效');
  if (value.type === 'preset') {
    if (!isStyleRef(value)) throw new Failure('公共画风版本无效');
    return { type: 'preset', id: value.id, version: value.version };
  }
  if (value.type !== 'custom' || !isFilled(value.name, 60) || !isObject(value.prompts)) throw new Failure('自定义画风无效');
  for (const [purpose, prompt] of Object.entries(value.prompts)) {
    if (!Object.hasOwn(STYLE_PURPOSES, purpose) || !isText(prompt, stylePromptLimit(purpose)))
      throw new Failure('自定义画风提示词无效');
  }
  if (!isFilled(value.prompts.base)) throw new Failure('请填写自定义画风的纯风格提示词');
  return { type: 'custom', name: value.name.trim(), prompts: { ...value.prompts } };
}

/** Checks a `styleRef` like the choice of a preset. */
export function validateStyleRef(ref: unknown): void {
  validateStyleChoice({ ...(isObject(ref) ? ref : {}), type: 'preset' });
}

type Styled = { studio?: { styleChoice?: StyleChoice | null } } | null | undefined;

/** Returns the id and version of the chosen preset, or null for a custom style and for no style. */
export function styleReference(draft: Styled): StyleRef | null {
  const choice = validateStyleChoice(draft?.studio?.styleChoice);
  return choice?.type === 'preset' && choice.id !== 'none' ? { id: choice.id, version: choice.version } : null;
}

/** Returns a custom style's base prompt and its prompt for one purpose. Empty for a preset: the cloud adds a preset's prompts. */
export function customStyleText(draft: Styled, purpose: StylePurpose): string {
  const choice = validateStyleChoice(draft?.studio?.styleChoice);
  return choice?.type === 'custom' ? [choice.prompts.base, choice.prompts[purpose]].filter(Boolean).join('\n') : '';
}
