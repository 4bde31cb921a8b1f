// Turns a shot's choices into the references of its video request. An invalid choice is listed as a problem, and never replaced
// by another picture.
// No screen uses this module. Only tests and other unused modules import it.
import { reconcileShotBindings, type ShotBindingPlan } from './bindings.ts';
import {
  assetOfKey,
  type CharacterLook,
  type CharacterVoice,
  type ContinuityData,
  type ContinuityShot,
  characterKey,
  type EffectDefinition,
  findPicture,
  identityNames,
  isSameAsset,
  keyOf,
  type NamedAsset,
  type Picture,
  projectPictures,
  type SceneArea,
} from './records.ts';

/** An asset of the storyboard with the picture that was found for it. */
export interface LinkedAsset extends NamedAsset {
  key: string;
  issue: string;
  candidates?: Picture[];
  chosen?: Picture;
  /** True if the user wants the asset described in words, without a picture. */
  textOnly?: boolean;
  look?: CharacterLook;
  lookSelected?: true;
  area?: SceneArea;
}

/**
 * `kind` is set for problems that come from an asset. Without it, `resolveAssetVersions` can't
 * match the problem to a binding and leaves it in the list.
 */
interface LinkProblem {
  key?: string;
  kind?: string;
  name: string;
  issue: string;
}

export interface ShotLinks {
  assets: LinkedAsset[];
  refs: Picture[];
  /**
   * A failed asset appears here as the same object as in `assets`. `resolveAreas` relies on this
   * to withdraw its problem.
   */
  missing: LinkProblem[];
  effects?: EffectDefinition[];
}

interface ResolvedShot extends ShotLinks {
  voices: CharacterVoice[];
  cleanedShot: ContinuityShot;
}

type Library = readonly Picture[];

const FRAMES = [
  ['firstFrameId', 'first_frame', '首帧'],
  ['lastFrameId', 'last_frame', '尾帧'],
] as const;

/** A picture keeps the place of its first occurrence and the fields of its last. */
const uniqueById = (pictures: Library): Picture[] => [...new Map(pictures.map(picture => [picture.id, picture])).values()];
const chosenOf = (assets: readonly LinkedAsset[]): Picture[] => assets.flatMap(asset => asset.chosen ?? []);
/**
 * Includes the pictures that were offered but not chosen, because a look, area or version
 * displaces those as well.
 */
const pictureIdsOf = (asset: LinkedAsset): string[] => [...chosenOf([asset]), ...(asset.candidates ?? [])].map(({ id }) => id);

export function resolveShotLooks(
  shot: ContinuityShot,
  resolved: readonly LinkedAsset[],
  library: Library,
  projectId: string,
  looks: readonly CharacterLook[] = [],
): ShotLinks {
  const assets = (shot.analysis?.assets ?? []).map((asset): LinkedAsset => {
    const key = keyOf(asset);
    const base = resolved.find(entry => entry.key === key) ?? { ...asset, key, issue: '未关联参考图' };
    const lookId = asset.kind === 'character' && shot.characterLooks?.[key];
    if (!lookId) return base;
    const look = looks.find(one => one.id === lookId && one.characterKey === key);
    const picture = look && findPicture(library, projectId, look.referenceId, 'character');
    const problem = look ? '造型参考图已失效，请重新选择' : '所选造型已失效，请重新选择';
    const chosen = picture && { ...picture, name: asset.name };
    // Overwrites `chosen` even with undefined: a look whose picture is gone must not fall back to
    // the character's ordinary picture. `textOnly` is cleared so that the failure reaches
    // `missing`.
    return { ...base, textOnly: false, chosen, look, lookSelected: true, issue: picture ? '' : problem };
  });
  // A look whose character isn't in the analysis gets an entry of its own without a picture, so
  // that the stale choice is listed as a problem. `isOrphan` recognises such entries later.
  for (const [key, lookId] of Object.entries(shot.characterLooks ?? {})) {
    if (assets.some(asset => asset.key === key)) continue;
    const name = looks.find(({ id }) => id === lookId)?.characterName || assetOfKey(key).name;
    assets.push({
      key,
      kind: 'character',
      name,
      lookSelected: true,
      issue: '所选造型的人物不在本镜关联中，请清除旧造型或重新关联',
    });
  }

  const withLook = new Set(assets.filter(asset => asset.lookSelected).map(({ key }) => key));
  // Ids that a selected look pushes out of the manual references. If a character has the ordinary
  // picture p1 and looks with p2 and p3, and p2 is selected, then the manual references p1, p3 and
  // p9 are reduced to p9. The selected p2 is in this set too, but returns through
  // `chosenOf(assets)`.
  const superseded = new Set([
    ...looks.filter(look => withLook.has(look.characterKey)).map(look => look.referenceId),
    ...resolved.filter(entry => withLook.has(entry.key)).flatMap(pictureIdsOf),
  ]);
  const manual = projectPictures(library, projectId).filter(({ id }) => shot.manualRefs?.includes(id) && !superseded.has(id));
  const missing = assets.filter(asset => !asset.chosen && !asset.textOnly);
  return { assets, refs: uniqueById([...chosenOf(assets), ...manual]), missing };
}

function resolveAreas(
  shot: ContinuityShot,
  links: ShotLinks,
  library: Library,
  projectId: string,
  areas: readonly SceneArea[],
): void {
  const suppressed: string[] = [];
  for (const [key, areaId] of Object.entries(shot.sceneAreas ?? {})) {
    const asset = links.assets.find(one => one.key === key && one.kind === 'scene');
    const ofScene = areas.filter(one => one.sceneKey === key);
    const area = ofScene.find(({ id }) => id === areaId);
    const picture = area && findPicture(library, projectId, area.referenceId, 'scene');
    if (!asset || !picture) {
      const issue = asset ? '场景区域或参考图已失效' : '所选区域的场景不在本镜关联中';
      links.missing.push({ key, name: area?.sceneName || assetOfKey(key).name, issue });
      continue;
    }
    // Must run before `chosen` is replaced below, or the scene's former picture would stay in the
    // references. The pictures of the scene's other areas go too.
    suppressed.push(...pictureIdsOf(asset), ...ofScene.map(one => one.referenceId));
    Object.assign(asset, { chosen: { ...picture, name: asset.name }, area, issue: '', textOnly: false });
    // Compares objects, not keys. This works because `resolveContinuity` clones `assets` and
    // `missing` in one call, and `structuredClone` keeps shared objects shared within a call.
    links.missing = links.missing.filter(problem => problem !== asset);
  }
  const kept = links.refs.filter(({ id }) => !suppressed.includes(id));
  // The selected area's picture was suppressed with the others and is put back here. With scene
  // picture s1 and areas a1 and a2, choosing a2 removes all three and adds a2 again.
  links.refs = uniqueById([...kept, ...chosenOf(links.assets.filter(asset => asset.area))]);
}

function resolveVoices(
  { shot, speakers, warnings }: ShotBindingPlan,
  links: ResolvedShot,
  voices: readonly CharacterVoice[],
): void {
  for (const [key, voiceId] of Object.entries(shot.characterVoices ?? {})) {
    const speaker = speakers.find(one => one.key === key);
    // A voice may be stored under an alias: for a speaker 李雷 with the alias 小李, a voice of 小李 is
    // accepted as well.
    const keys = [key, ...(speaker ? identityNames(speaker).map(characterKey) : [])];
    const voice = voices.find(one => one.id === voiceId && keys.includes(one.characterKey));
    // Being a speaker is enough. Otherwise the character must be in the analysis, since an entry
    // left by an old look doesn't prove that the character is in the shot.
    const isInShot =
      speaker || links.assets.some(asset => asset.key === key && asset.kind === 'character' && !isOrphan(shot, asset));
    if (voice && isInShot) links.voices.push({ ...structuredClone(voice), characterName: speaker?.name ?? voice.characterName });
    else
      links.missing.push({
        key,
        name: voice?.characterName || assetOfKey(key).name,
        issue: '人物音频已失效或人物不在本镜关联中',
      });
  }
  for (const { key, name, issue, ambiguous } of warnings) if (ambiguous) links.missing.push({ key, name, issue });
}

/** Whether the entry is only there for a look whose character has left the shot. */
const isOrphan = (shot: ContinuityShot, { key }: LinkedAsset) => !shot.analysis?.assets?.some(asset => keyOf(asset) === key);

function resolveFrames(shot: ContinuityShot, links: ShotLinks, library: Library, projectId: string): void {
  for (const [field, frameRole, word] of FRAMES) {
    if (!shot[field]) continue;
    const picture = findPicture(library, projectId, shot[field]);
    // A picture that is already a reference stays where it is and gains the frame role instead of
    // appearing twice.
    if (picture) links.refs = uniqueById([...links.refs, { ...picture, frameRole }]);
    else links.missing.push({ name: `${word}图片`, issue: `原生${word}图片已失效` });
  }
}

/** If the shot names a version of an asset, the picture of that version replaces the asset's other pictures. */
export function resolveAssetVersions<Links extends ShotLinks>(
  shot: ContinuityShot,
  links: Links,
  library: Library,
  projectId: string,
): Links {
  for (const binding of Object.values(shot.assetVersions ?? {})) {
    const { kind, name } = binding;
    const isSame = (entry: LinkProblem) => isSameAsset(binding, { kind: entry.kind ?? '', name: entry.name });
    // Collected before the matching assets are removed, because their pictures are read from them.
    // The version's own picture may be among these ids; it is added again below.
    const suppressed = [...binding.groupReferenceIds, ...links.assets.filter(isSame).flatMap(pictureIdsOf)];
    links.refs = links.refs.filter(({ id }) => !suppressed.includes(id));
    links.assets = links.assets.filter(asset => !isSame(asset));
    // The version settles the asset, so earlier problems with it, such as an invalid look, no
    // longer apply.
    links.missing = links.missing.filter(problem => !isSame(problem));
    const chosen = findPicture(library, projectId, binding.referenceId, kind);
    const entry = { kind, name, key: keyOf(binding), chosen, issue: chosen ? '' : '所选版本参考图已失效，请重新选择' };
    links.assets.push(entry);
    if (chosen) links.refs.push({ ...chosen, name });
    else links.missing.push(entry);
  }
  links.refs = uniqueById(links.refs);
  return links;
}

export function resolveEffects<Links extends ShotLinks>(
  shot: ContinuityShot,
  links: Links,
  library: Library,
  projectId: string,
  definitions: readonly EffectDefinition[] = [],
): Links {
  for (const effectId of shot.effects ?? []) {
    const effect = definitions.find(({ id }) => id === effectId);
    const picture = findPicture(library, projectId, effect?.referenceId, 'prop');
    // An effect may have no picture at all; it fails if it is undefined or names a picture that
    // can't be found.
    if (!effect || (effect.referenceId && !picture)) {
      links.missing.push({ name: effect?.name ?? '特效', issue: '特效定义或参考图已失效' });
      continue;
    }
    links.effects = [...(links.effects ?? []), structuredClone(effect)];
    if (picture && !links.refs.some(({ id }) => id === picture.id)) links.refs.push({ ...picture, name: effect.name });
  }
  return links;
}

export function resolveContinuity(
  given: ContinuityShot,
  resolved: readonly LinkedAsset[],
  library: Library,
  projectId: string,
  looks: readonly CharacterLook[] = [],
  data: ContinuityData = {},
): ResolvedShot {
  // From here on the reconciled shot is used, not `given`; it is also returned as `cleanedShot`.
  const plan = reconcileShotBindings(given, data, library, projectId);
  const { shot } = plan;
  // A copy: the resolved assets are shared by every shot of the storyboard.
  const links = {
    ...structuredClone(resolveShotLooks(shot, resolved, library, projectId, looks)),
    voices: [],
    cleanedShot: shot,
  };
  const voices = (data.characterVoices ?? []).filter(voice => voice.projectId === projectId);
  // The order matters. Areas need the asset entries that the looks produced, and voices must check
  // `links.assets` before versions replace entries there. Versions come after areas, so that a
  // version's picture also displaces an area's. Effects come last, so that no version removes
  // their pictures.
  resolveAreas(shot, links, library, projectId, data.sceneAreas ?? []);
  resolveVoices(plan, links, voices);
  resolveFrames(shot, links, library, projectId);
  resolveAssetVersions(shot, links, library, projectId);
  return resolveEffects(shot, links, library, projectId, data.effects);
}
