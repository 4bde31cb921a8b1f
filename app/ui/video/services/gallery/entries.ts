// The models as the gallery shows them. All prices and abilities come from the page's model catalog.
import type { BillingMode } from '../../../../rules/prices.ts';
import { own } from '../../../../rules/records.ts';
import { authState } from '../../account/state.ts';
import { modelBillingModeFor, modelCapabilitiesFor } from '../../models/catalog.ts';
import { modelDurationsFor, modelRatiosFor, modelResolutionFor } from '../../models/checks.ts';
import { type ModelVariant, videoModels } from '../../models/state.ts';
import { listedModelIds } from '../../video-service/catalog.ts';
import { isAmount } from '../numbers.ts';

export type Ability = 'text' | 'image' | 'video' | 'audio';
export type GalleryOrder = 'default' | 'name' | 'price';

/**
 * The four abilities are fields named like the filter values, which lets `matchingEntries` look up
 * `entry[filter]` directly.
 */
export interface GalleryEntry extends Record<Ability, boolean> {
  id: string;
  name: string;
  variants: readonly ModelVariant[];
  /** The lowest price; null if no price is known. */
  price: number | null;
  billingMode: BillingMode;
  durations: number[];
  ratios: string[];
  resolution: string;
}

/**
 * `index` is the position in the list of models and is used only for the substitute name: the
 * third model without a name of its own becomes "视频模型 3".
 */
function entryOf(id: string, index: number): GalleryEntry {
  const name = own(videoModels.modelDisplayNames, id);
  const variants = own(videoModels.modelVariants, id) ?? [];
  // Unknown and negative prices are left out, while 0 stays as a real price. Variants at 12, 8 and
  // -1 give 8 as the lowest; the model's own price is used only if no variant price remains.
  const prices = variants.map(variant => variant.price).filter(price => isAmount(price) && price >= 0);
  const ownPrice = own(videoModels.modelPrices, id);
  // A maximum of 0 switches an ability off, and a missing maximum doesn't. Video and audio also
  // need their own flag.
  const can = modelCapabilitiesFor(id);
  return {
    id,
    // A raw id is never shown as a name.
    name: name && name !== id ? name : `视频模型 ${index + 1}`,
    variants,
    price: prices.length ? Math.min(...prices) : isAmount(ownPrice) ? ownPrice : null,
    billingMode: modelBillingModeFor(id),
    durations: modelDurationsFor(id),
    ratios: modelRatiosFor(id),
    resolution: modelResolutionFor(id),
    text: !can.requiresMedia,
    image: can.maxImages !== 0,
    video: can.video && can.maxVideos !== 0,
    audio: can.audio && can.maxAudios !== 0,
  };
}

export const galleryEntries = (): GalleryEntry[] => (authState.authenticated ? listedModelIds().map(entryOf) : []);

/**
 * Sorting is stable, so the comparison that returns 0 keeps the catalog's order. Models without a
 * price go last; `Number.MAX_VALUE` is used because two infinities would subtract to NaN.
 */
const ORDERS: Record<GalleryOrder, (a: GalleryEntry, b: GalleryEntry) => number> = {
  default: () => 0,
  name: (a, b) => a.name.localeCompare(b.name, 'zh-CN'),
  price: (a, b) => (a.price ?? Number.MAX_VALUE) - (b.price ?? Number.MAX_VALUE),
};

/**
 * `filter` makes a new array, so `sort` doesn't reorder the caller's list. An empty search text is
 * contained in every name and so matches all entries.
 */
export const matchingEntries = (
  entries: readonly GalleryEntry[],
  { search, filter, order }: { search: string; filter: Ability | 'all'; order: GalleryOrder },
): GalleryEntry[] =>
  entries
    .filter(entry => entry.name.toLowerCase().includes(search.trim().toLowerCase()) && (filter === 'all' || entry[filter]))
    .sort(ORDERS[order]);
