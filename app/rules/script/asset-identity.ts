// Decides when two assets from an extraction are the same character, scene or prop, and merges them.
import { Failure } from '../failure.ts';
import { isObject } from '../records.ts';
import { isFilled } from '../text.ts';
import { mergeExtractedCharacterRole, type RoleFields } from './character-role.ts';

export const VISUAL_KEYS = ['appearance', 'clothing', 'details'] as const;
export type AssetVisual = Partial<Record<(typeof VISUAL_KEYS)[number], string[]>>;

/** What the model proposes where the script says nothing. It is never evidence. */
export interface AssetDesign {
  prompt: string;
  notes: string;
}

export interface NamedAsset {
  kind: string;
  name: string;
  aliases?: readonly string[];
}

export interface AssetFacts extends RoleFields {
  id?: string;
  kind: string;
  name: string;
  aliases?: string[];
  description?: string;
  evidence?: string[];
  visual?: AssetVisual;
  design?: AssetDesign;
}

/** The entries of all lists in their order, each once. */
export const united = <T>(...lists: (readonly T[] | undefined)[]): T[] => [...new Set(lists.flatMap(list => list ?? []))];

export const generalName = (name: string): string => name.normalize('NFKC').replace(/\s/g, '').toLowerCase();

const sceneName = (name: string): string =>
  generalName(name)
    .replace(/门外长廊$/, '外长廊')
    .replace(/殿内大厅$/, '殿内');

/** The names under which an asset is recognised. */
export function assetNames(asset: NamedAsset): string[] {
  const names = [asset.name, ...(Array.isArray(asset.aliases) ? asset.aliases : [])];
  return united(names.map(asset.kind === 'scene' ? sceneName : generalName).filter(Boolean));
}

function sceneZone(name: string): 'outside' | 'inside' | undefined {
  if (/外长廊$|门外|殿外|室外/.test(name)) return 'outside';
  return /(?:内大厅|殿内)$|室内/.test(name) ? 'inside' : undefined;
}

export function sameAsset(a: NamedAsset, b: NamedAsset): boolean {
  if (a.kind !== b.kind) return false;
  const [namesOfA, namesOfB] = [assetNames(a), assetNames(b)];
  if (a.kind !== 'scene') return namesOfA.some(name => namesOfB.includes(name));
  const [zoneOfA, zoneOfB] = [sceneZone(a.name), sceneZone(b.name)];
  if (zoneOfA && zoneOfB && zoneOfA !== zoneOfB) return false;
  // Many rooms share their building's name as an alias, so a shared alias alone proves nothing.
  return namesOfA.includes(sceneName(b.name)) || namesOfB.includes(sceneName(a.name));
}

export const unitedAliases = (target: NamedAsset, source: NamedAsset): string[] =>
  united(target.aliases, [source.name], source.aliases).filter(name => name !== target.name);

export const unitedVisual = (target: AssetVisual | undefined, source: AssetVisual | undefined): Required<AssetVisual> => ({
  ...target,
  appearance: united(target?.appearance, source?.appearance),
  clothing: united(target?.clothing, source?.clothing),
  details: united(target?.details, source?.details),
});

/** Merges a second description of an asset into `target`, which is changed. */
export function combineAssetFacts<Asset extends AssetFacts>(target: Asset, source: AssetFacts): Asset {
  const facts: AssetFacts = target;
  mergeExtractedCharacterRole(facts, source);
  facts.aliases = unitedAliases(facts, source);
  facts.evidence = united(facts.evidence, source.evidence);
  if (source.visual) facts.visual = unitedVisual(facts.visual, source.visual);
  if (!facts.design && source.design) facts.design = structuredClone(source.design);
  return target;
}

/**
 * Makes one list from the assets of all parts of a script. Longer names are handled first, so that a short name that fits two
 * assets stays a separate asset.
 */
export function consolidateAssets<Asset extends AssetFacts>(assets: readonly Asset[]): Asset[] {
  const kept: { asset: Asset; position: number }[] = [];
  const inputs = assets.map((asset, position) => ({ asset, position }));
  for (const { asset, position } of inputs.sort((a, b) => b.asset.name.length - a.asset.name.length)) {
    const [match, another] = kept.filter(entry => sameAsset(entry.asset, asset));
    if (match && !another) {
      combineAssetFacts(match.asset, asset);
      match.position = Math.min(match.position, position);
    } else kept.push({ asset: structuredClone(asset), position });
  }
  return kept.sort((a, b) => a.position - b.position).map(entry => entry.asset);
}

/** Stock phrases of `assetPrompt`. A design that repeats them adds nothing. */
const PLACEHOLDERS = /未交代处由用户补充|以已知描述为准|未说明的细节只作概念设计/;

export function validateAssetDesign(design: unknown): asserts design is AssetDesign | undefined {
  if (design === undefined) return;
  const { prompt, notes } = isObject(design) ? design : { prompt: undefined, notes: undefined };
  if (!isFilled(prompt, 1800) || !isFilled(notes, 1200) || PLACEHOLDERS.test(prompt))
    throw new Failure('资产视觉设计不完整，请重新提取');
}
