// Plans which of the project's assets a batch shot uses. A batch may run while nobody watches it, so issues don't stop it: they
// are worded as reminders. The fingerprint shows whether the prompt or the assets have changed.
import { own, stringOf } from '../../../rules/records.ts';
import { nameKey } from '../../../rules/references.ts';
import type { ReferenceKind } from '../../kit/contracts/video.ts';
import {
  type AssetIndex,
  type Binding,
  type BindingPlan,
  bindingTriples,
  bindPrompt,
  type ChosenAsset,
  claimsType,
  indexAssets,
  type PlanAsset,
  type VoiceRoles,
} from './binding-plan.ts';

export interface PlannedShot {
  text: string;
  selection?: readonly ChosenAsset[];
}

export interface ShotPlan<A extends PlanAsset = PlanAsset> extends BindingPlan<A> {
  hardIssues: string[];
  ready: true;
}

export const batchMediaType = (asset: Partial<PlanAsset>): ReferenceKind =>
  claimsType(asset, 'video') ? 'video' : claimsType(asset, 'audio') ? 'audio' : 'image';

/** Whether the asset's file is there and saved. */
export const hasSavedMedia = (asset: PlanAsset): boolean => !asset.mediaMissing && !asset.pendingUpload && !asset.uploading;

/** The character of each voice: what the user has entered, even if that is empty, or else what the asset's own fields say. */
export function inferredVoiceRoles(assets: readonly PlanAsset[], overrides: VoiceRoles = {}): VoiceRoles {
  const roleOf = (voice: PlanAsset) =>
    stringOf(voice.characterName) ||
    stringOf(voice.voiceRole) ||
    stringOf(voice.name)
      .replace(/[\s·_-]*(?:音色|声音|配音|声线)$/, '')
      .trim();
  const voices = assets.filter(asset => batchMediaType(asset) === 'audio');
  return Object.fromEntries(voices.map(voice => [voice.id, own(overrides, voice.id) ?? roleOf(voice)]));
}

/** Whether two fingerprints ask for the same video. Reminders don't count: they may change with every picture in the library. */
export function asksForSameVideo(one: string, other: string): boolean {
  const order = (fingerprint: string) => {
    const { source, bindings, media } = JSON.parse(fingerprint);
    return JSON.stringify([source, bindings, media]);
  };
  return one === other || order(one) === order(other);
}

const TOKEN_TYPES: Record<string, ReferenceKind> = { 图: 'image', 图片: 'image', 音频: 'audio', 视频: 'video' };

/**
 * Returns a reminder for each reference such as "@图2" that can't be resolved. "@图2" means the second picture of the request.
 * The order of the pictures is fixed only if the user has chosen the assets.
 */
function unresolvedTokens(shot: PlannedShot, bindings: readonly Binding[]): string[] {
  return [...shot.text.matchAll(/@(图片|图|音频|视频)(\d+)/g)]
    .filter(([, word = '', place]) => {
      const ofType = bindings.filter(({ type }) => type === TOKEN_TYPES[word]);
      return !shot.selection || !ofType[Number(place) - 1];
    })
    .map(([token]) => `${token}：未找到对应编号素材，将保留原提示词，可在详情中调整素材`);
}

const asReminder = (issue: string) =>
  issue
    .replace(/，请核对.*/s, '')
    .replace('，请确认', '，建议查看')
    .replace('，请手动选择', '，可在详情中选择')
    .replace('，请重新选择', '，本次不引用该素材');

function planShot<A extends PlanAsset>(shot: PlannedShot, library: AssetIndex<A>): ShotPlan<A> {
  const plan = bindPrompt(shot.text, library, { selection: shot.selection });
  const missing = [...new Set([...plan.issues, ...unresolvedTokens(shot, plan.bindings)])];
  const changed = (shot.selection ?? [])
    .filter(({ assetId, name }) => {
      const asset = library.byId.get(assetId);
      return !asset || nameKey(asset.name) !== nameKey(name) || !hasSavedMedia(asset);
    })
    .map(({ name }) => `${name}：素材已变更或不可用，请重新选择`);
  const issues = [...new Set([...missing, ...changed])].map(asReminder);
  const fingerprint = JSON.stringify({
    source: shot.text,
    bindings: bindingTriples(plan.bindings),
    media: plan.assets.map(asset => [asset.id, asset.version || 0, asset.dataUrl || asset.url || '']),
    issues,
    hardIssues: changed,
  });
  return { ...plan, issues, missing, hardIssues: [], fingerprint, ready: true };
}

/** Returns a function that plans shots. The library is indexed only once for all of them. */
export function shotPlanner<A extends PlanAsset>(
  assets: readonly A[],
  voiceRoles: VoiceRoles,
): (shot: PlannedShot) => ShotPlan<A> {
  const library = indexAssets(assets, inferredVoiceRoles(assets, voiceRoles));
  return shot => planShot(shot, library);
}

export const planBatchShot = <A extends PlanAsset>(
  shot: PlannedShot,
  assets: readonly A[],
  voiceRoles: VoiceRoles = {},
): ShotPlan<A> => shotPlanner(assets, voiceRoles)(shot);

/** Each binding as the request will name it: "林川=@图1". */
export function bindingTags(bindings: readonly Binding[]): { assetId: string; text: string }[] {
  const counts = { image: 0, video: 0 };
  return bindings.map(({ assetId, name, type }) => {
    const tag = type === 'audio' ? name : `${type === 'image' ? '图' : '视频'}${++counts[type]}`;
    return { assetId, text: `${name}=@${tag}` };
  });
}

export const batchBindingPreview = (plan: Pick<ShotPlan, 'bindings'>): string =>
  bindingTags(plan.bindings)
    .map(({ text }) => text)
    .join('，');
