// Reads the list of API models, and writes a description and an example request for one of them.
import { Failure } from '../../rules/failure.ts';
import { billingModeOf, billingUnit, moneyText } from '../../rules/prices.ts';
import { PLACEHOLDER_ORIGIN } from '../../rules/public-api.ts';
import { objectOf, stringOf } from '../../rules/records.ts';

export type CatalogEntry = ReturnType<typeof entryOf>;

const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);
/**
 * Keeps a missing limit (null) apart from a limit of 0, since Number('') and Number(null) would
 * both give 0.
 */
const numberOrNull = (value: unknown) => (value === undefined || value === null || value === '' ? null : Number(value));
/**
 * Only an explicit 0 or false switches a model off. A row without the field stays on.
 */
const isOff = (value: unknown) => value === 0 || value === false;

/**
 * Brings rows with snake_case or camelCase names into one form. Unusable tiers and durations are
 * left out, so the rest of the model can still be offered.
 */
function entryOf(row: Record<string, unknown>) {
  const tiers = listOf(row.resolutions)
    .map(objectOf)
    .map(tier => {
      const value = stringOf(tier.value ?? tier.resolution);
      // A null apiPrice falls back to price, so null with 0.18 gives 0.18. With neither, the price
      // becomes NaN and the filter below drops the tier, whereas a price of 0 is kept.
      return { value, label: stringOf(tier.label) || value, price: numberOrNull(tier.apiPrice ?? tier.price) ?? Number.NaN };
    });
  return {
    id: stringOf(row.id),
    name: stringOf(row.name || row.id),
    billingMode: billingModeOf(row.billingMode || row.billing_mode),
    resolutions: tiers.filter(({ value, price }) => value && Number.isFinite(price) && price >= 0),
    durations: listOf(row.durations)
      .map(Number)
      .filter(seconds => Number.isFinite(seconds) && seconds > 0),
    ratios: listOf(row.allowed_ratios ?? row.allowedRatios ?? ['16:9', '9:16', '1:1']).map(stringOf),
    maxImages: numberOrNull(row.max_images ?? row.maxImages),
    maxVideos: numberOrNull(row.max_videos ?? row.maxVideos),
    maxAudios: numberOrNull(row.max_audios ?? row.maxAudios),
    requiresMedia: Boolean(row.requires_media ?? row.requiresMedia),
    supportsAudio: Boolean(row.supports_reference_audio ?? row.supportsAudio),
    supportsVideo: Boolean(row.supports_reference_video ?? row.supportsVideo),
  };
}

/**
 * A missing archived field becomes NaN, which counts as not archived, as '0' does.
 */
export const catalogModels = (rows: unknown): CatalogEntry[] =>
  listOf(rows)
    .map(objectOf)
    .filter(row => row.id && !isOff(row.modelEnabled) && !isOff(row.apiEnabled) && !Number(row.archived))
    .map(entryOf);

/**
 * A null limit means that none is configured, so only 0 rules a type out. Images come first; video
 * also needs supportsVideo.
 */
function requiredMedia(model: CatalogEntry) {
  if (model.maxImages !== 0) return { type: 'reference_image', url: `${PLACEHOLDER_ORIGIN}/replace-with-uploaded-image.png` };
  if (model.supportsVideo && model.maxVideos !== 0)
    return { type: 'reference_video', url: `${PLACEHOLDER_ORIGIN}/replace-with-uploaded-video.mp4` };
  throw new Failure('该模型需要参考素材，但未配置可用素材类型');
}

/**
 * The duration may be text from a picker: '15' is compared and sent as the number 15.
 */
export function examplePayload(model: CatalogEntry | undefined, resolution: string, duration: number | string, ratio: string) {
  const listed = model?.resolutions.some(({ value }) => value === resolution) && model.durations.includes(Number(duration));
  if (!model || !listed || !model.ratios.includes(ratio)) throw new Failure('请选择模型支持的完整参数');
  return {
    model: model.id,
    input: { prompt: '请填写你的画面描述', ...(model.requiresMedia && { media: [requiredMedia(model)] }) },
    parameters: { resolution, duration: Number(duration), ratio },
  };
}

/**
 * Closes the single quotes, adds the quote mark inside double quotes and opens them again, as a
 * shell has no escape within single quotes.
 */
const shellWord = (text: string) => `'${text.replaceAll("'", `'"'"'`)}'`;

/**
 * Both keys stay shell variables, so the copied text contains neither, and :? makes the shell stop
 * when one is unset.
 */
export const curlExample = (origin: string, payload: object): string =>
  [
    '# Bash：先设置 API_KEY；每笔新任务使用新的 IDEMPOTENCY_KEY，恢复时保持不变。',
    '# 运行下面的创建请求会按所选模型计费。',
    `curl --fail-with-body ${shellWord(`${origin}/v1/videos`)} \\`,
    `  -H "Authorization: Bearer \${API_KEY:?请设置 API_KEY}" \\`,
    "  -H 'Content-Type: application/json' \\",
    `  -H "Idempotency-Key: \${IDEMPOTENCY_KEY:?请设置并保存本次任务编号}" \\`,
    `  --data-binary ${shellWord(JSON.stringify(payload, null, 2))}`,
  ].join('\n');

/**
 * The estimate is the unit price times the billed quantity. An unlisted resolution would show a
 * price of 0, so check the choice with examplePayload first.
 */
export function modelFacts(model: CatalogEntry, resolution: string, duration: number): string {
  const price = model.resolutions.find(({ value }) => value === resolution)?.price ?? 0;
  const { word, quantity } = billingUnit(model.billingMode);
  const limit = (max: number | null, unit: string) => (max === null ? '未配置数量上限' : `最多 ${max} ${unit}`);
  const videos = model.supportsVideo ? limit(model.maxVideos, '段') : '不支持';
  const audios = model.supportsAudio ? limit(model.maxAudios, '段') : '不支持';
  return [
    `调用名称：${model.id}；API 单价 ${price} 余额/${word}，`,
    `当前参数预计 ${moneyText(price * quantity(duration))} 余额（管理员实际免扣）。`,
    `图片${limit(model.maxImages, '张')}；参考视频${videos}；参考音频${audios}。`,
    model.requiresMedia ? '该模型需要参考素材，须将示例素材地址替换为真实上传地址。' : '',
  ].join('');
}
