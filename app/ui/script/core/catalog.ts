// A project's characters, scenes and props are shared by all its episodes. The draft holds one catalog of asset versions. An
// episode refers to those that appear in it, and its property `assets` reads them from the catalog.
import { Failure } from '../../../rules/failure.ts';
import { EPISODE_ASSET_LIMIT } from '../../../rules/script/studio-assets.ts';
import { isObject } from '../../../rules/records.ts';
import { sameAsset } from '../../../rules/script/asset-identity.ts';
import { isFilled, isText } from '../../../rules/text.ts';
import { validateCharacterReference } from '../assets/images/character-reference.ts';
import type { AssetRef, NovelScriptDraft, StudioAsset, StudioEpisode } from './types.ts';

export const BASE_VERSION = '基础版';
/** The most assets that an episode, a shot or a model's answer may have. */
export { EPISODE_ASSET_LIMIT };
const CATALOG_LIMIT = 600000;

type CatalogDraft = Pick<NovelScriptDraft, 'episodes' | 'archives' | 'assetCatalogVersion' | 'projectAssets'>;

/** The draft from whose catalog an episode reads its `assets`. An episode that is moved into another draft is bound again. */
const boundTo = new WeakMap<StudioEpisode, CatalogDraft>();

export const assetIdentity = (asset: Pick<StudioAsset, 'id' | 'identityId'>): string => asset.identityId || asset.id;

const catalogById = (draft: CatalogDraft) => new Map(draft.projectAssets?.map(asset => [asset.id, asset]));

function contentOf({ identityId, versionName, evidence, ...content }: StudioAsset): string {
  const sortKeys = (_key: string, value: unknown) =>
    isObject(value) ? Object.fromEntries(Object.entries(value).sort(([a], [b]) => (a < b ? -1 : 1))) : value;
  return JSON.stringify(content, sortKeys);
}

const asAppearance = (asset: StudioAsset, ref: AssetRef | undefined): StudioAsset => ({
  ...asset,
  ...(ref?.manual && { manual: true }),
  evidence: ref?.evidence ?? asset.evidence ?? [],
});

/** Gives archived episodes their own copies of their assets, so that later changes to the catalog don't affect these episodes. */
function freezeArchives(draft: CatalogDraft): void {
  for (const episode of (draft.archives ?? []).flatMap(archive => archive.episodes ?? [])) {
    if (!episode.assetRefs) continue;
    const catalog = catalogById(draft);
    const copies = episode.assetRefs.map(ref => {
      const asset = catalog.get(ref.assetId);
      if (!asset) throw new Failure('历史章节引用的资产不存在');
      return structuredClone(asAppearance(asset, ref));
    });
    Object.defineProperty(episode, 'assets', { value: copies, writable: true, enumerable: true, configurable: true });
    delete episode.assetRefs;
  }
}

/** Moves an asset into the catalog. Older drafts kept whole asset records in each episode. */
function migrateAsset(catalog: StudioAsset[], asset: StudioAsset): AssetRef {
  if (!isObject(asset)) throw new Failure('章节资产无效');
  const known = catalog.find(entry => entry.id === asset.id);
  if (known && contentOf(known) !== contentOf(asset)) throw new Failure('旧资产编号冲突，请保留备份并核对');
  if (!known) {
    const twins = catalog.filter(entry => sameAsset(entry, asset));
    const identities = new Set(twins.map(assetIdentity));
    asset.identityId = identities.size === 1 ? assetIdentity(twins[0]!) : asset.id;
    asset.versionName = twins.length ? `历史版本 ${twins.length + 1}` : BASE_VERSION;
    catalog.push(asset);
  }
  return { assetId: asset.id, evidence: [...(asset.evidence ?? [])] };
}

function readView(draft: CatalogDraft, episode: StudioEpisode): StudioAsset[] {
  if (!episode.assetRefs?.length) return [];
  const catalog = catalogById(draft);
  return episode.assetRefs.map(ref => {
    const asset = catalog.get(ref.assetId);
    if (!asset) throw new Failure('章节引用的全剧资产不存在，请核对备份');
    return asset;
  });
}

/** An asset that is missing in the new list no longer appears in this episode, but stays in the catalog. */
function assignView(draft: CatalogDraft, episode: StudioEpisode, assets: StudioAsset[]): void {
  if (!Array.isArray(assets)) throw new Failure('章节资产无效');
  const catalog = (draft.projectAssets ??= []);
  const places = new Map(catalog.map((asset, index) => [asset.id, index]));
  const refs = new Map(episode.assetRefs?.map(ref => [ref.assetId, ref]));
  episode.assetRefs = assets.map(asset => {
    const place = places.get(asset.id);
    if (place !== undefined) {
      catalog[place] = asset;
      return refs.get(asset.id) ?? { assetId: asset.id, evidence: [], manual: true };
    }
    asset.identityId ||= asset.id;
    asset.versionName ||= BASE_VERSION;
    catalog.push(asset);
    return (
      refs.get(asset.id) ?? { assetId: asset.id, evidence: [...(asset.evidence ?? [])], ...(asset.manual && { manual: true }) }
    );
  });
}

function bindEpisode(draft: CatalogDraft, catalog: StudioAsset[], episode: StudioEpisode): void {
  // If the episode was bound before, `assets` is a getter and has no value here.
  const stored: StudioAsset[] | undefined = Object.getOwnPropertyDescriptor(episode, 'assets')?.value;
  if (stored !== undefined) {
    if (!Array.isArray(stored)) throw new Failure('章节资产无效');
    if (episode.assetRefs) throw new Failure('章节资产同时含有旧数据和出场关系，请核对备份');
    episode.assetRefs = stored.map(asset => migrateAsset(catalog, asset));
  }
  episode.assetRefs ??= [];
  // Not enumerable, so that a copy of the draft doesn't contain the asset records once more for each episode.
  Object.defineProperty(episode, 'assets', {
    enumerable: false,
    configurable: true,
    get: () => readView(draft, episode),
    set: assets => assignView(draft, episode, assets),
  });
  boundTo.set(episode, draft);
}

/** Creates the catalog if it is missing, and defines each episode's `assets`. A second call changes nothing. */
export function bindSharedAssets<Draft extends CatalogDraft | null | undefined>(draft: Draft): Draft {
  if (!draft) return draft;
  if ((draft.assetCatalogVersion ?? 1) !== 1) throw new Failure('不支持的全剧资产版本');
  const catalog = (draft.projectAssets ??= []);
  draft.assetCatalogVersion = 1;
  if (!Array.isArray(catalog)) throw new Failure('全剧资产库无效');
  freezeArchives(draft);
  for (const episode of draft.episodes ?? []) if (boundTo.get(episode) !== draft) bindEpisode(draft, catalog, episode);
  return draft;
}

export const projectAssets = (draft: CatalogDraft | null | undefined): StudioAsset[] =>
  bindSharedAssets(draft)?.projectAssets ?? [];

/** Copies of the episode's assets, each with this episode's quotes. */
export function appearanceAssets(draft: CatalogDraft, episode: StudioEpisode | null | undefined): StudioAsset[] {
  bindSharedAssets(draft);
  const refs = new Map(episode?.assetRefs?.map(ref => [ref.assetId, ref]));
  return (episode?.assets ?? []).map(asset => asAppearance(asset, refs.get(asset.id)));
}

/** Returns an undo for the catalog's list and the episode's appearances. It doesn't undo edits inside an asset's record. */
export function assetTransaction(draft: CatalogDraft, episode: StudioEpisode): () => void {
  const catalog = [...projectAssets(draft)];
  const refs = structuredClone(episode.assetRefs);
  return () => {
    draft.projectAssets = [...catalog];
    episode.assetRefs = structuredClone(refs);
  };
}

/** Creates another version of the same asset. It has no image yet. */
export function newAssetVersion(base: StudioAsset, label: string, prompt?: string): StudioAsset {
  const versionName = label.trim();
  if (!isFilled(versionName, 80)) throw new Failure('请填写 1–80 字的版本名称，例如雨夜受伤或红衣');
  const inherited = ['role', 'roleReason', 'roleEdited', 'gender', 'age', 'voiceId', 'voiceName', 'voiceText', 'voiceSpeed'];
  return {
    id: crypto.randomUUID(),
    identityId: assetIdentity(base),
    ...(base.kind === 'character' && { identityReferenceId: base.identityReferenceId || assetIdentity(base) }),
    versionName,
    kind: base.kind,
    name: base.name,
    ...Object.fromEntries(Object.entries(base).filter(([field]) => inherited.includes(field))),
    aliases: [...(base.aliases ?? [])],
    description: base.description || '',
    prompt: prompt ?? base.prompt,
    evidence: [],
    manual: true,
    promptEdited: true,
  };
}

/** Returns 林雪 for the base version, and 林雪红衣版 for the version 红衣. */
export function assetLabel({ name, versionName }: Pick<StudioAsset, 'name' | 'versionName'>): string {
  const version = versionName?.trim();
  if (!version || version === BASE_VERSION) return name;
  const suffix = /版$|^历史版本\s*\d+$/.test(version) ? version : `${version}版`;
  return suffix.startsWith(name) ? suffix : name + suffix;
}

export function assertSingleVersions(assets: readonly StudioAsset[]): void {
  const seen = new Set<string>();
  for (const asset of assets) {
    if (seen.has(assetIdentity(asset)))
      throw new Failure(`同一镜头关联了「${asset.name}」的多个版本，请在分镜编辑中明确选择一个版本`);
    seen.add(assetIdentity(asset));
  }
}

const isKey = (value: unknown): boolean => isText(value, 100) && value !== '';

function validateAppearances(refs: AssetRef[] | undefined, catalogIds: ReadonlySet<string>): void {
  if (!Array.isArray(refs) || refs.length > EPISODE_ASSET_LIMIT || new Set(refs.map(ref => ref?.assetId)).size < refs.length)
    throw new Failure('章节出场关系无效');
  const valid = (ref: AssetRef) =>
    catalogIds.has(ref?.assetId) &&
    (ref.manual === undefined || typeof ref.manual === 'boolean') &&
    Array.isArray(ref.evidence) &&
    ref.evidence.every(quote => isText(quote));
  if (!refs.every(valid)) throw new Failure('章节引用的资产或原文依据无效');
}

export function validateSharedAssets(draft: CatalogDraft): void {
  const { assetCatalogVersion, projectAssets: catalog, episodes = [] } = draft;
  if (assetCatalogVersion === undefined && catalog === undefined) {
    if (episodes.some(episode => episode.assetRefs !== undefined)) throw new Failure('出场关系缺少全剧资产库');
    return;
  }
  if (assetCatalogVersion !== 1 || !Array.isArray(catalog) || catalog.length > CATALOG_LIMIT) throw new Failure('全剧资产库无效');
  const ids = new Set<string>();
  for (const asset of catalog) {
    if (!isKey(asset?.id) || ids.has(asset.id) || !isKey(asset.identityId) || !isFilled(asset.versionName, 80))
      throw new Failure('全剧资产编号或版本无效');
    ids.add(asset.id);
  }
  for (const asset of catalog) validateCharacterReference(draft, asset);
  const kinds = new Map(catalog.map(asset => [asset.identityId, asset.kind]));
  if (catalog.some(asset => kinds.get(asset.identityId) !== asset.kind)) throw new Failure('资产版本类型不一致');
  for (const episode of episodes) validateAppearances(episode.assetRefs, ids);
}
