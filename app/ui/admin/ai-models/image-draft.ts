// Turns the image service's settings into the texts of a form, and the edited form into the request that saves it.
import { Failure } from '../../../rules/failure.ts';
import { KEY_NEEDED_AGAIN } from '../../../rules/video-models.ts';

/** Pixels for each ratio, such as "1024x1024". */
type Sizes = Record<string, string>;
type TierKey = '1k' | '2k' | '4k';

interface ImageResolutionTier {
  enabled?: boolean;
  price?: number;
  model?: string;
  sizes?: Sizes;
}

export interface ImageGenerationSettings {
  revision?: unknown;
  provider?: string;
  endpoint?: string;
  apiKeyConfigured?: boolean;
  keyUnreadable?: boolean;
  model?: string;
  /** Price and sizes of the main tier. */
  price?: number;
  sizes?: Sizes;
  responseFormat?: string;
  qualityMode?: string;
  enabled?: boolean;
  /** True if the service is enabled and its settings are complete. */
  configured?: boolean;
  resolutionSettings?: Partial<Record<TierKey, ImageResolutionTier>>;
  /** The enabled tiers only. */
  resolutions?: Partial<Record<TierKey, ImageResolutionTier>>;
  resolutionPricingSupported?: boolean;
  updatedAt?: string;
}

const WIDE_4K = { '16:9': '3840x2160', '9:16': '2160x3840' };
const TIER_PRESETS: Record<TierKey, Sizes> = {
  '1k': {
    '1:1': '1024x1024',
    '3:2': '1536x1024',
    '2:3': '1024x1536',
    '16:9': '1792x1024',
    '9:16': '1024x1792',
    '4:3': '1536x1152',
    '3:4': '1152x1536',
  },
  '2k': {
    '1:1': '2048x2048',
    '3:2': '2016x1344',
    '2:3': '1344x2016',
    '16:9': '2048x1152',
    '9:16': '1152x2048',
    '4:3': '2048x1536',
    '3:4': '1536x2048',
  },
  '4k': { ...WIDE_4K, '1:1': '4096x4096', '3:2': '4096x2730', '2:3': '2730x4096', '4:3': '4096x3072', '3:4': '3072x4096' },
};

/** An older cloud sends no `resolutions`, only the price and sizes of its one tier. */
export const enabledTiersOf = ({ resolutions, price, sizes }: ImageGenerationSettings) =>
  resolutions ?? { '1k': { price, sizes } };

/**
 * Fills one tier's row of the form. An enabled tier without its own price shows the main price; a
 * disabled one shows an empty text, which later keeps it out of the request.
 */
function tierDraftOf(key: TierKey, settings: ImageGenerationSettings) {
  const published: ImageGenerationSettings['resolutions'] = enabledTiersOf(settings);
  // When the cloud sends `resolutionSettings`, a key absent from it means that the tier is off.
  // Otherwise only published tiers count, and being published means being enabled.
  const tier = settings.resolutionSettings
    ? settings.resolutionSettings[key]
    : published[key] && { ...published[key], model: '', enabled: true };
  const enabled = Boolean(tier?.enabled);
  // Stored sizes win. Without them, 1k takes the main sizes, 2k ticks all its presets and 4k ticks
  // only the wide ratios.
  const chosen: Sizes = tier?.sizes ?? { '1k': settings.sizes ?? {}, '2k': TIER_PRESETS['2k'], '4k': WIDE_4K }[key];
  // Stored sizes are laid over the presets: a ratio that isn't stored is offered unticked with its
  // preset pixels, and a stored ratio outside the presets isn't lost.
  return {
    key,
    enabled,
    price: String(tier?.price ?? (enabled ? (settings.price ?? '') : '')),
    model: tier?.model ?? '',
    sizes: Object.entries({ ...TIER_PRESETS[key], ...chosen }).map(([ratio, size]) => ({
      ratio,
      size,
      chosen: Object.hasOwn(chosen, ratio),
    })),
  };
}

/**
 * The key text starts empty, since the settings tell only whether a key is stored. Leaving it
 * empty means keeping that key.
 */
export const imageDraftOf = (settings: ImageGenerationSettings) => ({
  provider: settings.provider ?? 'openai',
  endpoint: settings.endpoint ?? '',
  apiKey: '',
  model: settings.model ?? '',
  responseFormat: settings.responseFormat ?? '',
  qualityMode: settings.qualityMode ?? 'omit',
  enabled: settings.enabled === true,
  tiers: (['1k', '2k', '4k'] as const).map(key => tierDraftOf(key, settings)),
});

type ImageDraft = ReturnType<typeof imageDraftOf>;
export type TierDraft = ImageDraft['tiers'][number];

function collectTier({ enabled, price, model, sizes }: TierDraft) {
  // Only ticked ratios are sent. Both "2048×2048" and "2048*2048" become "2048x2048".
  const chosen = sizes
    .filter(option => option.chosen)
    .map(({ ratio, size }) => [ratio, size.trim().replace(/[×*]/g, 'x')] as const);
  return { enabled, price: Number(price), model: model.trim(), sizes: Object.fromEntries(chosen) };
}

/** A tier that is off and has no price is left out. */
const selectedResolutions = (rows: readonly TierDraft[]) =>
  Object.fromEntries(rows.filter(row => row.enabled || row.price).map(row => [row.key, collectTier(row)]));

/** Throws a message for the operator if the draft can't be sent. */
export function imageBody({ tiers: rows, ...draft }: ImageDraft, saved: ImageGenerationSettings) {
  if (!saved.resolutionPricingSupported)
    throw new Failure('当前云端尚未支持分档定价，请发布服务端更新后重新加载，避免价格设置丢失。');
  const resolutionSettings = selectedResolutions(rows);
  const tiers = Object.values(resolutionSettings);
  // Rows keep the order 1k, 2k, 4k, so the main tier is the first enabled one in that order: with
  // 1k off and 2k on at 0.3, the main price is 0.3.
  const main = tiers.find(tier => tier.enabled);
  if (!main) throw new Failure('请至少启用一个清晰度');
  // This also covers a tier that is off but still has a price, because it is sent too.
  if (tiers.some(tier => !Object.keys(tier.sizes).length)) throw new Failure('每个清晰度至少选择一个画面比例');
  const endpoint = draft.endpoint.trim();
  // True only for the switch itself. If Cloudflare was already the saved provider, no clearing is
  // requested.
  const clearsKey = draft.provider === 'cloudflare' && saved.provider !== 'cloudflare';
  const apiKey = clearsKey ? '' : draft.apiKey.trim();
  const moved = draft.provider !== saved.provider || endpoint !== (saved.endpoint ?? '');
  // An empty key would keep the stored one, so a changed provider or address must come with a key;
  // otherwise the old key would be used for the new address.
  if (saved.apiKeyConfigured && !apiKey && !clearsKey && moved) throw new Failure(KEY_NEEDED_AGAIN);
  // The price and sizes of the main tier are repeated at the top level, next to the full set of
  // tiers. The revision goes back exactly as it was received.
  return {
    ...draft,
    revision: saved.revision,
    endpoint,
    apiKey,
    model: draft.model.trim(),
    price: main.price,
    sizes: main.sizes,
    resolutionSettings,
    ...(clearsKey ? { clearApiKey: true } : {}),
  };
}
