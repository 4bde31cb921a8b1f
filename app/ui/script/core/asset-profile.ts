// What the user adds to a character (gender, age, voice), and to the image prompts of each asset kind (a prefix and a suffix).
import { isAssetKind } from '../../../rules/asset-kinds.ts';
import { Failure } from '../../../rules/failure.ts';
import { isObject } from '../../../rules/records.ts';
import { ROLE_LABELS } from '../../../rules/script/character-role.ts';
import { isFilled, isText } from '../../../rules/text.ts';
import { absentOr } from '../../../rules/script/fields.ts';
import type { ImageBatchSettings, StudioAsset } from './types.ts';

export { VOICE_SPEEDS, validateCharacterProfile } from '../../../rules/script/studio-assets.ts';

const IMAGE_AFFIX_LIMIT = 1200;
const GENDER_WORDS = { male: '男性', female: '女性', other: '其他性别设定' };

export function validateImageBatchSettings(value: unknown): asserts value is ImageBatchSettings | undefined {
  const isAffixes = (entry: unknown) =>
    isObject(entry) &&
    Object.keys(entry).length === 2 &&
    isText(entry.prefix, IMAGE_AFFIX_LIMIT) &&
    isText(entry.suffix, IMAGE_AFFIX_LIMIT);
  const isSettings = (all: unknown) =>
    isObject(all) && Object.keys(all).every(isAssetKind) && Object.values(all).every(isAffixes);
  if (!absentOr(value, isSettings)) throw new Failure('分类生图配置无效');
}

/** One line of a character's image prompt. */
export function characterProfileText({ kind, gender, age, role }: Pick<StudioAsset, 'kind' | 'gender' | 'age' | 'role'>): string {
  if (kind !== 'character') return '';
  return [gender && GENDER_WORDS[gender], age && `年龄设定：${age}`, role && ROLE_LABELS[role]].filter(Boolean).join('；');
}

/** What the video model is told about the characters' reference voices. */
export function voiceDirection(assets: readonly StudioAsset[]): string {
  return assets
    .filter(asset => asset.kind === 'character' && asset.voiceId)
    .flatMap(({ name, voiceText, voiceSpeed = 1 }) => {
      const speed = voiceSpeed === 1 ? '' : `目标语速 ${voiceSpeed} 倍；`;
      const words = isFilled(voiceText) ? `参考音频对应文本（仅用于理解音色，不能新增为本镜台词）：${voiceText}` : '';
      return speed || words ? [`角色「${name}」音色参考：${speed}${words}`] : [];
    })
    .join('\n');
}
