// What keeps consecutive shots consistent: main assets with versions, looks, scene areas, voices and effects, and a shot's
// choices among them.
// No screen uses this module. Only tests and other unused modules import it.
import { ASSET_KINDS, type AssetKind } from '../../asset-kinds.ts';
import { nameKey } from '../../references.ts';
import type { CharacterAudioRef, FrameRole } from '../video-run.ts';

export interface NamedAsset {
  kind: string;
  name: string;
  aliases?: string[];
}

export interface Picture extends NamedAsset {
  id: string;
  projectId?: string;
  dataUrl?: string;
  frameRole?: FrameRole;
}

export interface AssetIdentity {
  id: string;
  kind: AssetKind;
  name: string;
  aliases: string[];
  versions: { id: string; name: string; referenceId: string }[];
}

/** The version of a main asset that a shot uses. */
export interface AssetVersionBinding extends NamedAsset {
  groupId: string;
  versionId: string;
  versionName: string;
  referenceId: string;
  /** The pictures of all versions of the main asset. */
  groupReferenceIds: string[];
}

export interface CharacterLook {
  id: string;
  characterName: string;
  characterKey: string;
  name: string;
  form: string;
  wardrobe: string;
  referenceId: string;
}

export interface SceneArea {
  id: string;
  sceneName: string;
  sceneKey: string;
  name: string;
  referenceId: string;
}

export interface CharacterVoice extends CharacterAudioRef {
  characterName: string;
  characterKey: string;
  name: string;
  duration: number;
}

export interface EffectDefinition {
  id: string;
  name: string;
  referenceId?: string;
}

export interface ContinuityData {
  characterVoices?: CharacterVoice[];
  sceneAreas?: SceneArea[];
  characterLooks?: CharacterLook[];
  effects?: EffectDefinition[];
  bindingIdentities?: AssetIdentity[];
}

/** The id that was chosen for a character or scene, by its key. */
export type Selections = Record<string, string>;

export interface ContinuityShot {
  id: string;
  text?: string;
  prompt?: string;
  analysis?: { prompt?: string; assets?: NamedAsset[] };
  manualRefs?: string[];
  /** The references that the user chose. If this list exists, the program adds none of its own. */
  videoReferenceIds?: string[];
  /** By the id of the main asset. */
  assetVersions?: Record<string, AssetVersionBinding>;
  characterLooks?: Selections;
  sceneAreas?: Selections;
  characterVoices?: Selections;
  /** The entries of `characterVoices` that the user didn't choose. */
  autoCharacterVoices?: Selections;
  disabledAutoVoices?: string[];
  speakingCharacters?: NamedAsset[];
  /** The shot's text before names of absent assets were first removed from it. */
  bindingOriginalPrompt?: string;
  /** The names of the absent characters and scenes that were removed from the shot. */
  bindingCleanup?: string[];
  firstFrameId?: string;
  lastFrameId?: string;
  continuityFrom?: string;
  relayMode?: string;
  effects?: string[];
}

export const identityName = (value: unknown): string => nameKey(String(value ?? ''));

export const identityNames = ({ name, aliases = [] }: Omit<NamedAsset, 'kind'>): string[] =>
  [name, ...aliases].map(identityName).filter(Boolean);

export const continuityKey = (kind: string, name: unknown): string => `${kind}:${identityName(name)}`;
export const characterKey = (name: unknown): string => continuityKey('character', name);
export const keyOf = ({ kind, name }: NamedAsset): string => continuityKey(kind, name);

export function assetOfKey(key: string): NamedAsset {
  const [kind = '', ...name] = key.split(':');
  return { kind, name: name.join(':') };
}

/** Whether both are the same asset: the name of `asset` is the name or an alias of `known`. */
export const isSameAsset = (known: NamedAsset, asset: NamedAsset): boolean =>
  known.kind === asset.kind && identityNames(known).includes(identityName(asset.name));

export const isCharacterOrScene = ({ kind }: NamedAsset): boolean => kind === 'character' || kind === 'scene';

/** Returns the shot's prompt, even if it is empty. The other texts are used only if the shot has no prompt at all. */
export const sourceText = (shot: ContinuityShot): string => shot.prompt ?? shot.analysis?.prompt ?? shot.text ?? '';

/** The project's pictures that may show an asset of this kind, or of any kind if none is given. */
export function projectPictures(library: readonly Picture[], projectId: string | undefined, kind?: string): Picture[] {
  const kinds = [...(kind ? [kind] : ASSET_KINDS), 'reference', 'image'];
  return library.filter(asset => asset.projectId === projectId && kinds.includes(asset.kind));
}

export const findPicture = (
  library: readonly Picture[],
  projectId: string,
  id: string | undefined,
  kind?: string,
): Picture | undefined => projectPictures(library, projectId, kind).find(picture => picture.id === id);

export const keptSelections = (selections: Selections | undefined, keeps: (key: string, id: string) => boolean): Selections =>
  Object.fromEntries(Object.entries(selections ?? {}).filter(([key, id]) => keeps(key, id)));
