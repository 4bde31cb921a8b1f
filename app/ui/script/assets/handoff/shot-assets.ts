// Finds the characters, scenes and props of a shot by the names in its text. A wrong picture spoils a paid video, so the user has
// to choose if two names partly overlap or a name fits several versions.
import { Failure } from '../../../../rules/failure.ts';
import { delimiterClass, nameKey } from '../../../../rules/references.ts';
import { united } from '../../../../rules/script/asset-identity.ts';
import { assetIdentity, assetLabel } from '../../core/catalog.ts';
import {
  applyStudioShotReferences,
  referenceExecutionText,
  referenceMentionAllowed,
  studioShotReferences,
} from '../../core/shot-references.ts';
import type { StudioAsset } from '../../core/types.ts';

/** `stored` is the asset's image in the library. The image's name also counts as a name of the asset. */
type ShotAsset = StudioAsset & { stored?: { name: string } };

const MENTION = new RegExp(`@\\{[^}\\r\\n]+\\}|@[^${delimiterClass}]+`, 'g');

const namesOf = (asset: ShotAsset): string[] =>
  united([asset.name, assetLabel(asset), asset.stored?.name ?? '', ...(asset.aliases ?? [])].map(nameKey)).filter(Boolean);

interface Occurrence<Asset> {
  asset: Asset;
  start: number;
  end: number;
  /** False in a quotation, a negation, a memory or an @ mention: there the name doesn't ask for the asset. */
  eligible: boolean;
}

/** Whether a Latin name or a number is only a part of a longer word. */
function insideWord(text: string, start: number, end: number): boolean {
  const joins = (inner = '', outer = '') => /[a-z0-9]/.test(inner) && /\w/.test(outer);
  return joins(text[start], text[start - 1]) || joins(text[end - 1], text[end]);
}

function occurrences<Asset extends ShotAsset>(assets: readonly Asset[], source: string): Occurrence<Asset>[] {
  const text = source.normalize('NFKC').toLowerCase();
  const visible = referenceExecutionText(text).replace(MENTION, mention => ' '.repeat(mention.length));
  const found: Occurrence<Asset>[] = [];
  for (const asset of assets)
    for (const name of namesOf(asset))
      for (let start = text.indexOf(name); start >= 0; start = text.indexOf(name, start + 1)) {
        const end = start + name.length;
        if (insideWord(text, start, end)) continue;
        found.push({
          asset,
          start,
          end,
          eligible: visible.startsWith(name, start) && referenceMentionAllowed(visible, start, end),
        });
      }
  return found.sort((a, b) => a.start - b.start || b.end - a.end);
}

/** Finds the assets that the text names. Ignores a name inside a longer name, and throws if two names overlap only partly. */
function nameMatches<Asset extends ShotAsset>(
  assets: readonly Asset[],
  text: string,
): { matched: Set<Asset>; anyFound: boolean } {
  const found = occurrences(assets, text);
  const matched = new Set<Asset>();
  let furthest: Occurrence<Asset> | undefined;
  for (const next of found) {
    if (furthest && next.end <= furthest.end) {
      if (next.eligible && next.start === furthest.start && next.end === furthest.end) matched.add(next.asset);
      continue;
    }
    if (furthest?.eligible && next.eligible && next.start < furthest.end && next.asset !== furthest.asset) {
      const labels = `${assetLabel(furthest.asset)} / ${assetLabel(next.asset)}`;
      throw new Failure(`「${labels}」名称交叉重叠，无法确定引用，请手动选择本镜资产`);
    }
    if (next.eligible) matched.add(next.asset);
    furthest = next;
  }
  return { matched, anyFound: found.length > 0 };
}

/** `text` is the shot's text for the video model, `source` the shot's slice of the script. */
export function matchStudioShotAssets<Asset extends ShotAsset>(assets: readonly Asset[], text: string, source: string): Asset[] {
  const selected = new Set<Asset>();
  for (const kind of united(assets.map(asset => asset.kind))) {
    const ofKind = assets.filter(asset => asset.kind === kind);
    const { matched, anyFound } = nameMatches(ofKind, kind === 'scene' ? `${text}\n${source}` : text);
    const quoted = (asset: Asset) => asset.evidence.some(quote => quote.trim() && source.includes(quote));
    for (const asset of kind === 'scene' && !anyFound ? ofKind.filter(quoted) : matched) selected.add(asset);
  }
  const named = assets.filter(asset => selected.has(asset));
  return applyStudioShotReferences(named, studioShotReferences(assets, text));
}

/** If a shot has scene headings, its scenes are taken from them. A place that is only mentioned in the text isn't added. */
export function matchStudioShotAssetsWithContext<Asset extends ShotAsset>(
  assets: readonly Asset[],
  text: string,
  source: string,
  headings: readonly string[] = [],
): Asset[] {
  const direct = matchStudioShotAssets(assets, text, source);
  if (!headings.length) return direct;
  const mentions = studioShotReferences(assets, text);
  const mentionsOf = (scenes: Asset[]) =>
    mentions.filter(({ asset }) => scenes.some(scene => assetIdentity(scene) === assetIdentity(asset)));
  const scenes = assets.filter(asset => asset.kind === 'scene');

  const inherited = headings.flatMap(heading => {
    const named = matchStudioShotAssets(scenes, heading, '');
    const candidates = applyStudioShotReferences(named, mentionsOf(named));
    if (new Set(candidates.map(assetIdentity)).size < candidates.length)
      throw new Failure('所属场景有多个版本，请在分镜编辑中手动选择本镜场景版本');
    return candidates.length === 1 ? candidates : [];
  });
  const ofScenes = mentionsOf(inherited);
  const kept = mentions.filter(mention => mention.asset.kind !== 'scene' || ofScenes.includes(mention));
  const others = direct.filter(asset => asset.kind !== 'scene');
  return applyStudioShotReferences(united(others, inherited), kept);
}
