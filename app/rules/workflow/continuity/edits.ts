// Checks a user's edit of a main asset, a look or a scene area, and puts a chosen version of a main asset into a shot.
// No screen uses this module. Only tests and other unused modules import it.
import { isAssetKind } from '../../asset-kinds.ts';
import { Failure } from '../../failure.ts';
import { own, setOwn, stringOf } from '../../records.ts';
import {
  type AssetIdentity,
  type AssetVersionBinding,
  assetOfKey,
  type CharacterLook,
  type ContinuityShot,
  characterKey,
  continuityKey,
  findPicture,
  identityName,
  identityNames,
  isSameAsset,
  keptSelections,
  type Picture,
  type SceneArea,
} from './records.ts';

export interface IdentityEdit {
  /**
   * Without an id the edit creates a new main asset. With one, the group of that id is left out of
   * the clash checks.
   */
  id?: string;
  kind: string;
  name: string;
  /** All aliases in one text, as the user typed them. */
  aliases?: string;
  /**
   * Pass on the ids of existing versions: a version without one gets a new id, and
   * `versionBinding` can no longer find it by the old one.
   */
  versions?: { id?: string; name: string; referenceId: string }[];
}

/**
 * Some messages below spell out 30, 100 and 120 as text, so change them together with these
 * limits.
 */
const LONGEST_NAME = 100;
const LONGEST_FIELD = 120;
const MAX_ALIASES = 30;

const trimmed = (value: unknown) => stringOf(value).trim();

function checkedName(value: unknown): string {
  const name = trimmed(value);
  if (!name || name.length > LONGEST_NAME) throw new Failure(`主名称和版本名称须为 1–${LONGEST_NAME} 字`);
  return name;
}

/**
 * Returns a new record and stores nothing. The first broken rule throws, so the user sees one
 * problem at a time.
 */
export function validateAssetIdentity(
  value: IdentityEdit,
  groups: readonly AssetIdentity[],
  library: readonly Picture[],
  projectId: string,
): AssetIdentity {
  const id = value.id || crypto.randomUUID();
  const { kind } = value;
  const name = checkedName(value.name);
  // Trimming comes before the set, so that `晚晚， 晚晚` gives one alias. Empty pieces, such as the one
  // after a final comma, are dropped before the aliases are counted.
  const aliases = [
    ...new Set(
      stringOf(value.aliases)
        .split(/[\n,，、;；]/)
        .map(trimmed),
    ),
  ].filter(Boolean);
  if (!isAssetKind(kind)) throw new Failure('请选择人物、场景或道具');
  if (aliases.length > MAX_ALIASES || aliases.some(alias => alias.length > LONGEST_NAME))
    throw new Failure('最多 30 个别名，每个不超过 100 字');
  // Leaves out the stored state of this same asset. Otherwise saving it again would clash with its
  // own names and pictures.
  const others = groups.filter(group => group.id !== id);
  const names = identityNames({ name, aliases });
  // Main names and aliases are compared together, so an alias can't repeat another asset's main
  // name either. Assets of different kinds may share a name.
  if (others.some(other => other.kind === kind && identityNames(other).some(taken => names.includes(taken))))
    throw new Failure('同类资产的主名称或别名已被其他资产使用，请选择已有主资产');
  if (!value.versions?.length) throw new Failure('请至少添加一个版本');

  const versions: AssetIdentity['versions'] = [];
  // The spread below copies only the top level. The clone keeps nested values from being shared
  // with the caller's edit.
  for (const given of structuredClone(value.versions)) {
    const version = { ...given, name: checkedName(given.name), id: given.id || crypto.randomUUID() };
    const hasSamePicture = ({ referenceId }: typeof version) => referenceId === version.referenceId;
    if (!findPicture(library, projectId, version.referenceId, kind)) throw new Failure('请选择本项目中分类相符的参考图');
    // Compares with the versions accepted so far, so the later one of a pair is refused. Names are
    // compared in their normalised form.
    if (versions.some(earlier => hasSamePicture(earlier) || identityName(earlier.name) === identityName(version.name)))
      throw new Failure('同一主资产的版本名称和参考图不能重复');
    // Applies across kinds. `applyVersionToShot` relies on it: it removes a group's pictures by
    // id, and would take a shared picture from the other asset too.
    if (others.some(other => other.versions.some(hasSamePicture)))
      throw new Failure('这张参考图已属于其他主资产，请选择对应主资产编辑');
    versions.push(version);
  }
  return { id, kind, name, aliases, versions };
}

/**
 * Makes a copy for the shot, so later changes to the group don't reach it. `groupReferenceIds`
 * lists the pictures of all versions, so that a later choice can clear any of them.
 */
export function versionBinding(group: AssetIdentity, versionId: string): AssetVersionBinding {
  const version = group.versions.find(({ id }) => id === versionId);
  if (!version) throw new Failure('版本已不存在，请重新选择');
  return {
    groupId: group.id,
    kind: group.kind,
    name: group.name,
    aliases: [...group.aliases],
    versionId,
    versionName: version.name,
    referenceId: version.referenceId,
    groupReferenceIds: group.versions.map(({ referenceId }) => referenceId),
  };
}

/** Uses this version in the shot, and removes the shot's other versions, looks and areas of the same asset. */
export function applyVersionToShot(shot: ContinuityShot, group: AssetIdentity, versionId: string): void {
  // Comes first because it throws for an unknown version, before the shot is touched.
  const binding = versionBinding(group, versionId);
  shot.assetVersions ??= {};
  // Read the old binding before `setOwn` replaces it. It may list pictures that have since left
  // the group: if the shot was bound when the group had `lin` and `red`, and the group now has
  // only `lin`, `red` is still removed from the manual references.
  const replaced = [...binding.groupReferenceIds, ...(own(shot.assetVersions, group.id)?.groupReferenceIds ?? [])];
  shot.manualRefs = (shot.manualRefs ?? []).filter(id => !replaced.includes(id));
  setOwn(shot.assetVersions, group.id, binding);
  const isOther = (key: string) => !isSameAsset(group, assetOfKey(key));
  // `&&=` leaves a missing field missing instead of creating an empty one.
  shot.characterLooks &&= keptSelections(shot.characterLooks, isOther);
  shot.sceneAreas &&= keptSelections(shot.sceneAreas, isOther);
}

export function validateCharacterLook(
  value: Partial<CharacterLook>,
  looks: readonly CharacterLook[],
  library: readonly Picture[],
  projectId: string,
): CharacterLook {
  // Copies named fields only, so extra ones are dropped. The key is derived from the character's
  // name, and a key in `value` is ignored.
  const look = {
    id: stringOf(value.id),
    characterName: trimmed(value.characterName),
    characterKey: characterKey(value.characterName),
    name: trimmed(value.name),
    form: trimmed(value.form),
    wardrobe: trimmed(value.wardrobe),
    referenceId: stringOf(value.referenceId),
  };
  // Unlike a main asset, a look must bring its own id.
  if (!look.id || !look.characterName || !look.name) throw new Failure('请选择人物并填写造型名称');
  if ([look.characterName, look.name, look.form, look.wardrobe].some(text => text.length > LONGEST_FIELD))
    throw new Failure('每项最多 120 字');
  if (!findPicture(library, projectId, look.referenceId, 'character')) throw new Failure('请选择本项目的人物或通用参考图');
  const others = looks.filter(other => other.id !== look.id);
  if (others.some(other => other.characterKey === look.characterKey && other.name === look.name))
    throw new Failure('此人物已有同名造型，请修改原造型或换一个名称');
  // Looks of one character may share a picture, but two characters may not.
  if (others.some(other => other.characterKey !== look.characterKey && other.referenceId === look.referenceId))
    throw new Failure('这张参考图已属于另一人物的造型');
  return look;
}

export function validateSceneArea(
  value: Partial<SceneArea>,
  areas: readonly SceneArea[],
  library: readonly Picture[],
  projectId: string,
): SceneArea {
  // As with looks, the key comes from the name, so the two can't disagree.
  const area = {
    id: stringOf(value.id),
    sceneName: trimmed(value.sceneName),
    sceneKey: continuityKey('scene', value.sceneName),
    name: trimmed(value.name),
    referenceId: stringOf(value.referenceId),
  };
  if (!area.id || [area.sceneName, area.name].some(text => !text || text.length > LONGEST_FIELD))
    throw new Failure('请选择场景并填写 1–120 字的区域名称');
  if (!findPicture(library, projectId, area.referenceId, 'scene')) throw new Failure('请选择本项目的场景参考图');
  // The same area name is allowed in different scenes.
  if (areas.some(other => other.id !== area.id && other.sceneKey === area.sceneKey && other.name === area.name))
    throw new Failure('此场景已有同名区域');
  return area;
}
