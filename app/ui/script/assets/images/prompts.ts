// Writes the prompt of an asset's image job. The prompt is part of the job's key: after a change to these texts, a repeated
// request starts a new job instead of finding the earlier one.
import { Failure } from '../../../../rules/failure.ts';
import { assetPrompt, isolatedAssetPrompt, PROP_IMAGE_SUBJECT } from '../../../../rules/script/asset-prompts.ts';
import { customStyleText } from '../../../../rules/studio-styles.ts';
import { characterProfileText } from '../../core/asset-profile.ts';
import { STYLES } from '../../core/settings.ts';
import type { AssetKind, NovelScriptDraft, StudioAsset } from '../../core/types.ts';
import { extractionLabel } from '../extraction/core.ts';
import { characterReferenceInstruction } from './character-reference.ts';

type PromptSettings = Pick<NovelScriptDraft, 'studio' | 'imageBatchSettings'>;

const THREE_VIEWS = '同一人物正面、侧面、背面全身三视图，横向并排，造型和比例一致。';
const PRIORITY =
  '创作优先级：单项手工描述和所选画风模板决定画面内容、构图、视图数量及文字版式；以下默认参考图建议仅补充未指定的部分，冲突时采用用户提示词。';
const NAME_RULE =
  '以上描述中的其他人名仅用于关系或外观对比，不是当前资产名。若版式需要名称标注，只能逐字使用此名称；不得另起名字、翻译、音译、扩写或替换称呼。若版式不要求文字则不要添加文字。';

const styleText = (description: string, kind: AssetKind) =>
  kind === 'character' ? `${description}\n${THREE_VIEWS}` : description;

/** Returns the preset that the draft's `style` selects, or the first preset if it selects none. */
export const olderPreset = (draft: PromptSettings) => STYLES.find(([id]) => id === draft.studio?.style) ?? STYLES[0]!;

/** The preset's style text, for a draft without a `styleChoice`. */
export const presetStyleText = (draft: PromptSettings, kind: AssetKind): string => styleText(olderPreset(draft)[2], kind);

/** Whether the prompt is still one that the program wrote from the asset's facts. */
function isUntouchedTemplate(asset: StudioAsset, body: string): boolean {
  if (asset.promptEdited || asset.manual) return false;
  const styles = ['', ...STYLES.map(([, , description]) => styleText(description, asset.kind))];
  return styles.some(style => body === assetPrompt(asset, style)) || body === assetPrompt(asset, '', { includeFraming: false });
}

/** The asset's own part of the prompt, as its dialog shows it. */
export function studioAssetImageBody(draft: PromptSettings, asset: StudioAsset): string {
  const styled = !!draft.studio?.styleChoice;
  const isProp = asset.kind === 'prop';
  let body = asset.prompt.trim();
  if ((styled || isProp) && isUntouchedTemplate(asset, body)) body = isolatedAssetPrompt(asset, '', { includeFraming: !styled });
  if (isProp && !asset.design && !body.includes(PROP_IMAGE_SUBJECT))
    return [body, PROP_IMAGE_SUBJECT].filter(Boolean).join('\n\n');
  return body;
}

export function studioImagePrompt(draft: PromptSettings, asset: StudioAsset): string {
  const { kind, design } = asset;
  const name = asset.name.trim();
  if (!name) throw new Failure('资产名称不能为空，请先补全名称');
  const identity = `当前${extractionLabel(kind)}名称（唯一身份）：${JSON.stringify(name)}。`;
  const affixes = draft.imageBatchSettings?.[kind];
  const parts = [
    identity,
    characterReferenceInstruction(asset),
    PRIORITY,
    design && !draft.studio?.styleChoice && presetStyleText(draft, kind),
    affixes?.prefix,
    characterProfileText(asset),
    studioAssetImageBody(draft, asset),
    affixes?.suffix,
    design && kind === 'prop' && PROP_IMAGE_SUBJECT,
    design && kind === 'scene' && '场景参考图，仅展示环境，不添加人物。',
    customStyleText(draft, kind),
    identity + NAME_RULE,
  ];
  return parts.filter(Boolean).join('\n\n');
}
