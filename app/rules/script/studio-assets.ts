// Checks the assets of a script, and the profiles of its characters.
import { type AssetKind, isAssetKind } from '../asset-kinds.ts';
import { Failure } from '../failure.ts';
import { objectOf } from '../records.ts';
import { isFilled, isText } from '../text.ts';
import { type AssetFacts, united, validateAssetDesign } from './asset-identity.ts';
import { type RoleFields, validateCharacterRole } from './character-role.ts';
import { absentOrBoolean, absentOrOneOf, absentOrText } from './fields.ts';

export const EPISODE_ASSET_LIMIT = 300;
export const VOICE_SPEEDS: readonly number[] = [0.8, 1, 1.2, 1.5];

interface CharacterProfile extends Partial<RoleFields> {
  gender?: unknown;
  age?: unknown;
  voiceText?: unknown;
  voiceSpeed?: unknown;
}

interface GroundedAsset extends AssetFacts {
  id: string;
  kind: AssetKind;
}

/**
 * The role check comes first and covers assets of every kind, so a scene or prop with a non-empty
 * role is refused here. `voiceSpeed` must equal a listed value: 1.2 passes, 1.1 doesn't.
 */
export function validateCharacterProfile(asset: CharacterProfile): void {
  validateCharacterRole(asset);
  if (!absentOrOneOf(asset.gender, ['', 'male', 'female', 'other']) || !absentOrText(asset.age, 80))
    throw new Failure('人物性别或年龄无效');
  if (!absentOrText(asset.voiceText, 2000) || !absentOrOneOf(asset.voiceSpeed, VOICE_SPEEDS))
    throw new Failure('音色参考文本或语速无效');
}

/**
 * The guard asserts the whole `Asset` type but tests only the fields read here; the caller checks
 * design and profile afterwards. Quotes must occur in the source character for character, with no
 * tolerance for white space. `allowManual` only permits an empty list: a manual asset that has
 * quotes must still match them.
 */
function isGrounded<Asset>(value: unknown, source: string, allowManual: boolean): value is Asset {
  const { kind, name, description, evidence, manual } = objectOf(value);
  return (
    isAssetKind(kind) &&
    isFilled(name, 100) &&
    isText(description, 1400) &&
    absentOrBoolean(manual) &&
    Array.isArray(evidence) &&
    (evidence.length > 0 || (allowManual && manual === true)) &&
    evidence.every(quote => isFilled(quote) && source.includes(quote))
  );
}

/**
 * Returns copies with new ids. Each asset needs exact quotations from the source. With `allowManual`, assets that the user added
 * need none.
 */
export function validateStudioAssets<Asset extends GroundedAsset>(
  list: unknown,
  source: string,
  { allowManual = false } = {},
): Asset[] {
  if (!Array.isArray(list) || list.length > EPISODE_ASSET_LIMIT) throw new Failure('资产列表无效');
  // One bad asset rejects the whole list, while an empty list gives an empty result.
  return list.map(asset => {
    if (!isGrounded<Asset>(asset, source, allowManual)) throw new Failure('资产缺少有效原文依据，请核对结果');
    validateAssetDesign(asset.design);
    validateCharacterProfile(asset);
    // The spread comes first so that the new id and the emptied prompt replace whatever was given.
    // Without `allowManual`, a `manual: true` in the input is reset to false as well.
    return {
      ...asset,
      id: crypto.randomUUID(),
      prompt: '',
      evidence: united(asset.evidence),
      ...(!allowManual && { manual: false }),
    };
  });
}
