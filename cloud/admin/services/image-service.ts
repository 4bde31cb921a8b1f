// The settings of the image service, and its self-test.
import { readFile } from 'node:fs/promises';
import { objectOf } from '../../../app/rules/records.ts';
import { type Call, type Json, type Route, text } from '../../core/http.ts';
import { enabledTiers, type ImageTier, pixelsOf, TIER_LABELS } from '../../image/settings.ts';
import type { Cloud } from '../../index.ts';
import { invalid, iso } from '../common.ts';
import { addressIn, askUpstream, keyFor, requireRevision } from './upstreams.ts';

/**
 * The limit holds for the longer side of a size: 8192x1024 is accepted, 8193x1024 is refused.
 */
const LARGEST_SIDE = 8192;

/**
 * Only the four fields named in the result are kept, so anything else in the request is dropped. A
 * bad value throws, and because `save` reaches `keepSettings` later, the stored settings then stay
 * as they were.
 */
function tierIn(value: unknown): ImageTier {
  const { enabled, price, model, ...tier } = objectOf(value);
  if (typeof price !== 'number' || price < 0 || price > 1_000_000) throw invalid('每张价格须为 0 到 1000000');
  const sizes = Object.entries(objectOf(tier.sizes)).map(([ratio, size]) => [ratio, text(size, 20)] as const);
  // Each side needs two or more digits without a leading zero, so 9x16 fails. The pattern is
  // tested first, so `pixelsOf` gets only well-formed sizes.
  const fits = (size: string) => /^[1-9]\d+x[1-9]\d+$/.test(size) && Math.max(...pixelsOf(size)) <= LARGEST_SIDE;
  // `every` is true for an empty list, hence the separate length check. `test` relies on it when
  // it takes the first size of a tier.
  if (!sizes.length || !sizes.every(([ratio, size]) => /^\d+:\d+$/.test(ratio) && fits(size)))
    throw invalid(`尺寸须写成 1024x1024 的形式，每边最多 ${LARGEST_SIDE} 像素`);
  return { enabled: enabled === true, price, model: text(model, 200), sizes: Object.fromEntries(sizes) };
}

export const imageServiceRoutes = (cloud: Cloud): Route[] => {
  const { images, media, clock } = cloud;

  function read(): Json {
    // The key is split off here so that the reply tells only whether there is one.
    const { key, updatedAt, ...settings } = images.settings();
    const tiers = enabledTiers(images.settings());
    // The `!` holds because `save` refuses settings without an enabled tier.
    const { price, sizes } = tiers[0]![1];
    return {
      settings: {
        ...settings,
        price,
        sizes,
        resolutions: Object.fromEntries(tiers),
        configured: settings.enabled,
        apiKeyConfigured: Boolean(key),
        keyUnreadable: false,
        resolutionPricingSupported: true,
        updatedAt: iso(updatedAt),
      },
    };
  }

  function save(call: Call): Json {
    const { body } = call;
    const before = images.settings();
    requireRevision(call, before.revision);
    const enabled = body.enabled === true;
    const external = body.provider !== 'cloudflare';
    // An external service may be saved without an endpoint as long as it is disabled.
    const endpoint = external && (enabled || body.endpoint) ? addressIn(body.endpoint) : text(body.endpoint, 2048);
    // The old key travels with the address it was entered for, so `keyFor` can refuse to carry it
    // to another origin. With `clearApiKey`, only a newly typed key can remain.
    const stored = body.clearApiKey ? undefined : { address: before.endpoint, key: before.key };
    const key = external ? keyFor(endpoint, body.apiKey, stored) : undefined;
    const model = text(body.model, 200);
    if (enabled && (!model || (external && !key))) throw invalid('启用生图须填写模型名称和 API Key');
    const sent = objectOf(body.resolutionSettings);
    // A tier that the request leaves out is removed, not taken over from `before`.
    const tiers = Object.keys(TIER_LABELS).flatMap(name => (sent[name] ? [[name, tierIn(sent[name])] as const] : []));
    if (!tiers.some(([, tier]) => tier.enabled)) throw invalid('请至少启用一个清晰度');
    // `updatedAt` grows even if the clock stands still, because `test` uses it as its revision:
    // after 5000, a save at 5000 stores 5001.
    images.keepSettings({
      revision: before.revision + 1,
      provider: external ? 'openai' : 'cloudflare',
      endpoint,
      key,
      model,
      responseFormat: text(body.responseFormat, 20),
      qualityMode: text(body.qualityMode, 20) || 'omit',
      enabled,
      resolutionSettings: Object.fromEntries(tiers),
      updatedAt: Math.max(clock.now(), before.updatedAt + 1),
    });
    return read();
  }

  async function test(call: Call): Promise<Json> {
    const settings = images.settings();
    requireRevision(call, iso(settings.updatedAt), 'updatedAt');
    const tier = enabledTiers(settings).find(([name]) => name === call.body.resolution)?.[1];
    if (call.body.confirmCost !== true || !settings.enabled || !tier) throw invalid('请先启用生图和所选清晰度，并确认费用');
    askUpstream(call, settings.key);
    const startedAt = clock.now();
    // Only the first size of the tier is tried.
    const [width, height] = pixelsOf(Object.values(tier.sizes)[0]!);
    const file = await media.picture({ seed: 'self-test', prompt: '竹林', width, height, type: 'jpeg' });
    const preview = `data:image/jpeg;base64,${await readFile((await media.preview(file)).path, 'base64')}`;
    const elapsedMs = clock.now() - startedAt;
    return {
      code: 'verified',
      elapsedMs,
      billingNotice: '模拟服务未产生费用',
      result: { preview, width, height, model: tier.model || settings.model, byteLength: file.size, elapsedMs },
    };
  }

  return [
    { method: 'GET', path: '/api/admin/image-settings', access: 'admin', answer: read },
    { method: 'PUT', path: '/api/admin/image-settings', access: 'admin', answer: save },
    { method: 'POST', path: '/api/admin/image-settings/test', access: 'admin', answer: test },
  ];
};
