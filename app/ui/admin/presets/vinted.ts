// Vinted's catalog is public. It is read straight from the provider, without the console's sign-in and without any key.
// No screen uses this module. Only tests and other unused modules import it.
import { readBounded } from '../../../rules/bytes.ts';
import { Failure } from '../../../rules/failure.ts';
import { type JsonObject, objectOf, parseJson, stringOf } from '../../../rules/records.ts';
import { isFilled } from '../../../rules/text.ts';
import { type DiscoveredModel, mergeCallConfigs } from '../../../rules/video-models.ts';
import { isHttpsWithoutLogin, vintedRozudovuOptions } from './options.ts';
import { isVintedProvider, withoutEndSlashes } from './recognisers.ts';

const CATALOG_LIMIT = { ms: 20_000, bytes: 8 * 1024 * 1024 };
const POSSIBLE_SECONDS = Array.from({ length: 30 }, (_, index) => index + 1);

export function assertVintedCatalog(catalog: unknown): asserts catalog is { models: unknown[] } {
  const { models, status, revision, valid_until } = objectOf(catalog);
  if (!Array.isArray(models)) throw new Failure('Vinted 目录未返回 models 数组');
  if (status !== 'ready' || !isFilled(revision)) throw new Failure('Vinted 模型目录尚未就绪，请稍后刷新');
  // The comparison is negated on purpose: a missing or unreadable date gives NaN, for which `>` is
  // false, so it is refused as well. A plain `<=` would let it pass.
  if (!(Date.parse(String(valid_until)) > Date.now())) throw new Failure('Vinted 模型目录已过期，请重新拉取');
}

const propertyOf = (schema: unknown, name: string) => objectOf(objectOf(objectOf(schema).properties)[name]);
const textsOf = (value: unknown) => (Array.isArray(value) ? value.map(String) : []);

function durationsOf({ enum: listed, minimum, maximum, multipleOf }: JsonObject): number[] {
  // A list in the schema wins over a range and isn't cut to 30 seconds.
  if (Array.isArray(listed)) return listed;
  if (!Number.isInteger(minimum) || !Number.isInteger(maximum)) return [];
  // A missing or zero step counts as 1. A range from 5 to 15 with a step of 5 gives 5, 10 and 15.
  return POSSIBLE_SECONDS.filter(
    value => value >= Number(minimum) && value <= Number(maximum) && value % Number(multipleOf || 1) === 0,
  );
}

/**
 * Returns 0 if the entry has no input field for this kind, null if the field exists but states no
 * maximum, and otherwise the maximum.
 */
function limitOf(entry: JsonObject, kind: string): number | null {
  // The entry itself says which field holds a kind of media, so 'image' may lead to a field called
  // 'pictures' in the input schema.
  const field = stringOf(objectOf(entry['x-canvas-inputs'])[kind]);
  if (!field) return 0;
  const { maxItems } = propertyOf(entry.input_schema, field);
  if (maxItems === undefined) return null;
  // One malformed maximum fails the whole catalog, instead of passing for "no maximum".
  if (typeof maxItems !== 'number' || !Number.isSafeInteger(maxItems) || maxItems < 0)
    throw new Failure('Vinted 素材数量字段无效');
  return maxItems;
}

export function vintedRozudovuModels(catalog: unknown, baseUrl?: string): DiscoveredModel[] {
  assertVintedCatalog(catalog);
  const videos = catalog.models.map(objectOf).filter(entry => entry.kind === 'video' && entry.available === true);
  return videos.map(entry => {
    const id = stringOf(entry.id);
    const maxImages = limitOf(entry, 'image');
    // Frames as an input mode allow a first frame. A last frame also needs room for two images,
    // and an unstated maximum counts as 0 there, so it isn't offered.
    const takesFrames = textsOf(entry.input_modes).includes('frames');
    // Built from the same address as the catalog, so that the version is in either the address or
    // the call's paths, but not in both.
    const defaults = vintedRozudovuOptions(baseUrl).default_model_config;
    return {
      id,
      name: `Vinted · ${stringOf(entry.name) || id}`,
      durations: durationsOf(propertyOf(entry.parameter_schema, 'duration')),
      resolutions: textsOf(propertyOf(entry.parameter_schema, 'resolution').enum),
      ratios: textsOf(propertyOf(entry.parameter_schema, 'ratio').enum),
      max_images: maxImages,
      max_videos: limitOf(entry, 'video'),
      max_audios: limitOf(entry, 'audio'),
      supportsFirstFrame: takesFrames,
      supportsLastFrame: takesFrames && (maxImages ?? 0) >= 2,
      providerCallConfig: mergeCallConfigs(defaults, { request_config: { upstream_model: id } }),
    };
  });
}

async function catalogText(address: string): Promise<string> {
  // The time limit covers the reading of the body too, not just the connection. The signal is kept
  // in a variable because the catch block uses it to tell a timeout from a network error.
  const signal = AbortSignal.timeout(CATALOG_LIMIT.ms);
  try {
    // With redirect set to 'error', a redirected request is rejected, so the text can only come
    // from the address that the caller has checked.
    const reply = await fetch(address, {
      credentials: 'omit',
      redirect: 'error',
      cache: 'no-store',
      referrerPolicy: 'no-referrer',
      signal,
    });
    if (!reply.ok) throw new Failure(`读取 Vinted 模型目录失败（HTTP ${reply.status}）`);
    if (!reply.body) return '';
    return new TextDecoder().decode(await readBounded(reply.body, CATALOG_LIMIT.bytes, () => new Failure('Vinted 模型目录过大')));
  } catch (error) {
    // Failures thrown above, such as the one for a bad HTTP status, already have a text for the
    // user. Everything else gets one of the two messages below.
    if (error instanceof Failure) throw error;
    throw new Failure(signal.aborted ? '读取 Vinted 模型目录超时，请重试' : '无法连接 Vinted 模型目录，请检查网络后重试');
  }
}

export async function fetchVintedRozudovuCatalog(baseUrl: string): Promise<{ models: DiscoveredModel[]; publicCatalog: true }> {
  // Must come before `new URL`, which would throw its own error on text that can't be parsed.
  if (!isVintedProvider(baseUrl)) throw new Failure('Vinted 目录地址无效');
  if (!isHttpsWithoutLogin(new URL(baseUrl))) throw new Failure('Vinted 目录需要 HTTPS 地址');
  // The models path holds the version only if the address doesn't, so a bare host and one ending
  // in '/v1/' both lead to '/v1/catalog'.
  const text = await catalogText(withoutEndSlashes(baseUrl) + vintedRozudovuOptions(baseUrl).models_path);
  const models = vintedRozudovuModels(parseJson(text, 'Vinted 模型目录未返回有效 JSON'), baseUrl);
  // A valid catalog without an available video model is an error too, so callers don't have to
  // handle an empty list.
  if (!models.length) throw new Failure('Vinted 当前目录没有可用的视频模型，请稍后重试');
  return { models, publicCatalog: true };
}
