// The results of an extraction don't enter the project automatically. Each candidate is compared with the catalog of the whole
// series. The user then decides whether it reuses an existing version, or becomes a new version or a new asset.
import { Failure } from '../../../../rules/failure.ts';
import { own } from '../../../../rules/records.ts';
import { assetNames, combineAssetFacts, sameAsset, united } from '../../../../rules/script/asset-identity.ts';
import { isolatedAssetPrompt } from '../../../../rules/script/asset-prompts.ts';
import { missingCharacterRole, type RoleCompletion } from '../../../../rules/script/character-role.ts';
import { mergedStudioAssets } from '../../core/batches.ts';
import { assetIdentity, assetLabel, BASE_VERSION, EPISODE_ASSET_LIMIT, newAssetVersion } from '../../core/catalog.ts';
import type { NovelScriptDraft, StudioAsset, StudioBatch, StudioEpisode } from '../../core/types.ts';
import { presetStyleText } from '../images/prompts.ts';

export const VERSION_CHOICE = 'version:';

const STATE_WORDS = '换装 换上 改穿 脱下 负伤 受伤 重伤 包扎 流血 血迹 破损 损坏 断裂 烧毁 痊愈 康复 修复 变老 少年时期'.split(
  ' ',
);

export interface ReviewRow {
  asset: StudioAsset;
  matches: StudioAsset[];
  /** True if the candidate's quotes describe new clothes or a new state that its only match doesn't mention. */
  stateChange: boolean;
  /** Empty: undecided. "new" or "identity": a new asset. An id: reuse that version. "version:" and an id: a new version of it. */
  choice: string;
  target?: StudioAsset;
  roleUpdate?: RoleCompletion;
  update: boolean;
  /** True if the episode already has this asset and nothing is left to save. */
  added: boolean;
}

interface ReviewedAssets {
  /** The episode's new list. */
  assets: StudioAsset[];
  count: number;
  /** For each version's id, the quotes to add to that version's entry in the episode. */
  evidence?: Map<string, string[]>;
  /** The version that each candidate became. */
  resolved?: Record<string, string>;
}

function showsNewState(candidate: StudioAsset, version: StudioAsset): boolean {
  const told = candidate.evidence.join('\n');
  const known = [version.description, version.prompt, ...version.evidence].join('\n');
  return STATE_WORDS.some(word => told.includes(word) && !known.includes(word));
}

function catalogRows(candidates: StudioAsset[], episode: StudioEpisode, batch: StudioBatch, catalog: StudioAsset[]): ReviewRow[] {
  const shown = new Set(episode.assets?.map(asset => asset.id));
  const named = catalog.map(version => ({ version, names: assetNames(version) }));
  return candidates.map(asset => {
    const names = new Set(assetNames(asset));
    // Only assets with a name in common can be the same; the full comparison is too slow for every pair.
    const matches = named
      .filter(entry => entry.names.some(name => names.has(name)) && sameAsset(entry.version, asset))
      .map(entry => entry.version);
    const only = matches.length === 1 ? matches[0] : undefined;
    const stateChange = !!only && showsNewState(asset, only);
    const proposed = matches.length === 0 ? 'new' : only && !stateChange ? only.id : '';
    const choice = own(batch.assetReview?.choices ?? {}, asset.id) ?? proposed;
    const target = matches.find(match => match.id === choice);
    const roleUpdate = target && missingCharacterRole(target, asset);
    const added = !!target && shown.has(target.id) && !roleUpdate;
    return { asset, matches, stateChange, choice, target, roleUpdate, update: !!roleUpdate, added };
  });
}

/** An extraction never replaces assets that the user made or edited, or that have a picture or a voice. */
const PROTECTED = ['manual', 'promptEdited', 'imageKey', 'libraryId', 'stagedImageKey', 'referenceImageKey', 'voiceId'] as const;

/** The rows for a draft without a catalog. Such a draft keeps its assets in the episodes. */
function episodeRows(candidates: StudioAsset[], episode: StudioEpisode, batch: StudioBatch): ReviewRow[] {
  const sameName = (a: StudioAsset, b: StudioAsset) => a.kind === b.kind && a.name.normalize('NFKC') === b.name.normalize('NFKC');
  const same = batch.designVersion === 1 ? sameAsset : sameName;
  return candidates.map(asset => {
    const matches = (episode.assets ?? []).filter(known => known.id === asset.id || same(known, asset));
    const ambiguous = matches.some(match => candidates.filter(candidate => sameAsset(match, candidate)).length > 1);
    const isProtected = matches.some(match => PROTECTED.some(field => match[field]));
    const differs =
      matches.length > 1 || matches.some(match => match.design?.prompt !== asset.design?.prompt || match.name !== asset.name);
    const update = !!asset.design && differs && !ambiguous && !isProtected;
    return { asset, matches, stateChange: false, choice: 'new', update, added: matches.length > 0 && !update };
  });
}

export function reviewAssetRows(
  episode: StudioEpisode,
  batch: StudioBatch,
  draft?: NovelScriptDraft,
  candidates: StudioAsset[] = mergedStudioAssets(batch),
): ReviewRow[] {
  const catalog = draft?.projectAssets;
  return catalog ? catalogRows(candidates, episode, batch, catalog) : episodeRows(candidates, episode, batch);
}

/** Starts the review of a finished batch, and preselects as many candidates as the episode can take. */
export function initializeAssetReview(episode: StudioEpisode, batch = episode.assetBatch, draft?: NovelScriptDraft): void {
  if (!batch) return;
  const rows = reviewAssetRows(episode, batch, draft).filter(row => !row.added);
  const capacity = Math.max(0, EPISODE_ASSET_LIMIT - (episode.assets?.length ?? 0));
  const wanted = [...rows.filter(row => row.update), ...rows.filter(row => !row.update).slice(0, capacity)];
  const selected = new Set(wanted.slice(0, EPISODE_ASSET_LIMIT));
  batch.assetReview = { confirmed: false, selectedIds: rows.filter(row => selected.has(row)).map(row => row.asset.id) };
}

function reviewPrompt(draft: NovelScriptDraft, candidate: StudioAsset): string {
  const styled = !!draft.studio?.styleChoice;
  const style = candidate.design || styled ? '' : presetStyleText(draft, candidate.kind);
  return isolatedAssetPrompt(candidate, style, { includeFraming: !styled });
}

/** Whether the asset already has a version with the same label. An @ mention couldn't tell two such versions apart. */
export const hasLabel = (versions: readonly StudioAsset[], version: StudioAsset): boolean =>
  versions.some(known => assetIdentity(known) === assetIdentity(version) && assetLabel(known) === assetLabel(version));

/** `known` is the catalog with the versions that this save has made so far. */
function versionFor(row: ReviewRow, draft: NovelScriptDraft, batch: StudioBatch, known: StudioAsset[]): StudioAsset {
  const { asset, choice, matches } = row;
  if (!choice) throw new Failure(`请为「${asset.name}」选择已有版本或新建版本`);
  if (choice === 'new' || choice === 'identity') {
    if (choice === 'new' && matches.length) throw new Failure('请选择新版本所属的原资产；不同身份请选择新资产');
    // If this candidate was saved before, a version already has its id, and that version must keep its picture and voice.
    const id = known.some(version => version.id === asset.id) ? crypto.randomUUID() : asset.id;
    return { ...structuredClone(asset), id, prompt: reviewPrompt(draft, asset), identityId: id, versionName: BASE_VERSION };
  }
  if (choice.startsWith(VERSION_CHOICE)) {
    const base = matches.find(match => VERSION_CHOICE + match.id === choice);
    if (!base) throw new Failure('原资产已变化，请重新选择');
    const name = own(batch.assetReview?.versionNames ?? {}, asset.id) ?? '';
    const version = newAssetVersion(base, name, reviewPrompt(draft, asset));
    Object.assign(version, { description: asset.description, evidence: [...asset.evidence], manual: false });
    if (asset.design) version.design = { ...asset.design };
    if (hasLabel(known, version)) throw new Failure('该资产已有同名版本，请复用已有版本或填写新的版本名称');
    return version;
  }
  if (!row.target) throw new Failure('复用版本已变化，请重新选择');
  return row.roleUpdate ? { ...row.target, ...row.roleUpdate } : row.target;
}

function intoEpisode(rows: ReviewRow[], episode: StudioEpisode, draft: NovelScriptDraft): ReviewedAssets {
  let assets = [...(episode.assets ?? [])];
  for (const { asset, matches, update } of rows) {
    const next = { ...structuredClone(asset), prompt: reviewPrompt(draft, asset) };
    const [first] = matches;
    if (update && first) {
      for (const match of matches) combineAssetFacts(next, match);
      next.id = first.id;
      if (first.role) next.role = first.role;
      assets = assets.filter(known => !matches.includes(known));
    }
    assets.push(next);
  }
  if (assets.length > EPISODE_ASSET_LIMIT) throw new Failure('每集最多保存 300 项资产，请减少本次选择');
  return { assets, count: rows.length };
}

/** Works out what saving the selection would give. Changes nothing. */
export function prepareReviewedAssets(episode: StudioEpisode, draft: NovelScriptDraft, batch: StudioBatch): ReviewedAssets {
  const selected = new Set(batch.assetReview?.selectedIds);
  const rows = reviewAssetRows(episode, batch, draft).filter(row => selected.has(row.asset.id) && !row.added);
  if (!draft.projectAssets) return intoEpisode(rows, episode, draft);

  const known = [...draft.projectAssets];
  const assets = new Map(episode.assets?.map(asset => [asset.id, asset]));
  const evidence = new Map<string, string[]>();
  const resolved: Record<string, string> = {};
  for (const row of rows) {
    const version = versionFor(row, draft, batch, known);
    known.push(version);
    resolved[row.asset.id] = version.id;
    if (!assets.has(version.id) || row.update) assets.set(version.id, version);
    evidence.set(version.id, united(evidence.get(version.id), row.asset.evidence));
  }
  if (assets.size > EPISODE_ASSET_LIMIT) throw new Failure('每章最多关联 300 个资产版本');
  return { assets: [...assets.values()], count: rows.length, evidence, resolved };
}
