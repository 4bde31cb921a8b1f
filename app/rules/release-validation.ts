/** Checks published releases, and finds those that are newer than what is installed. */
import { Failure } from './failure.ts';
import { isObject, type JsonObject, objectOf, requireText } from './records.ts';
import {
  type AppRelease,
  type AppUpdateDelta,
  type ClientReleaseFeed,
  compareVersions,
  isHash,
  isSignature,
  MAX_DELTAS,
  MAX_INSTALLER,
  MAX_MANIFEST,
  normalizeUpdateMode,
  type PromptsRelease,
  type ReleaseSignature,
  versionParts,
} from './releases.ts';
import { defaultConfig, STYLE_PRESETS, validatePromptConfig } from './workflow-core.ts';

/**
 * The order here is also the order of the templates in a validated release and in the catalog.
 */
export const PURPOSE_KEYS = ['character', 'scene', 'prop', 'storyboard', 'video'] as const;

/** The presets that a release publishes: all but the one that the user writes. */
export const PUBLISHED_STYLES = STYLE_PRESETS.filter(([id]) => id !== 'custom');

/**
 * Ties each kind to its release type. `ReleaseKind`, `AvailableUpdate` and the result of
 * `validateRelease` all derive from this map.
 */
export interface Releases {
  app: AppRelease;
  prompts: PromptsRelease;
}
export type ReleaseKind = keyof Releases;

export type PromptCatalog = Pick<PromptsRelease, 'styles' | 'templates'>;

/** A release that is newer than what is installed. */
export type AvailableUpdate = { [Kind in ReleaseKind]: { kind: Kind } & Releases[Kind] & { compatible: boolean } }[ReleaseKind];

/**
 * Limit for each single style or template. `validatePromptConfig` also limits them in combination,
 * so a text within this length can still be refused.
 */
const LONGEST_PROMPT = 4000;

/** Returns the trimmed text. `max` is its greatest length before trimming. */
const textPart = (value: unknown, max: number, label: string): string =>
  requireText(value, max, `${label}格式无效或内容过长`).trim();

/**
 * Both bounds are inclusive. Numeric strings, fractions and NaN fail because `isSafeInteger`
 * accepts none of them.
 */
const isWhole = (value: unknown, min: number, max = Number.MAX_SAFE_INTEGER): value is number =>
  Number.isSafeInteger(value) && (value as number) >= min && (value as number) <= max;

/**
 * Returns a new object built from the checked fields, in a fixed order, so unknown fields of the
 * input never reach the result. The first fault found throws a Failure.
 */
export function validateRelease<Kind extends ReleaseKind>(kind: Kind, value: unknown): Releases[Kind];
export function validateRelease(kind: unknown, value: unknown): AppRelease | PromptsRelease {
  if ((kind !== 'app' && kind !== 'prompts') || !isObject(value)) throw new Failure('更新类型无效');
  // Called only because it throws on a bad version, which makes the cast below sound. The version
  // isn't trimmed, so " 1.3.0" is refused.
  versionParts(value['version']);
  const version = value['version'] as string;
  const notes = textPart(value['notes'], 10_000, '更新说明');
  if (!notes) throw new Failure('请填写更新说明');
  return { version, notes, ...(kind === 'app' ? appPart(value) : promptsPart(value)) };
}

function appPart(value: JsonObject): Omit<AppRelease, 'version' | 'notes'> {
  const downloadUrl = downloadAddress(value['downloadUrl']);
  const size = textPart(value['size'] ?? '', 50, '安装包大小');
  const mode = normalizeUpdateMode(value);
  const { sha256, bytes, deltas } = value;
  if (sha256 !== undefined && !isHash(sha256)) throw new Failure('安装包 SHA-256 无效');
  if (bytes !== undefined && !isWhole(bytes, 1)) throw new Failure('安装包字节数无效');
  const fault = '客户端更新发布签名格式无效';
  // A signature covers hash and size, so without them it says nothing.
  if (value['signature'] !== undefined && (sha256 === undefined || bytes === undefined)) throw new Failure(fault);
  const signature = value['signature'] === undefined ? undefined : signaturePart(value['signature'], fault);
  if (deltas !== undefined && !(Array.isArray(deltas) && deltas.length <= MAX_DELTAS)) throw new Failure('差分更新说明数量无效');
  // Spreading `false` or `undefined` adds nothing, so an optional field that wasn't given is
  // absent from the result instead of present as undefined.
  return {
    ...{ downloadUrl, size, ...mode },
    ...(sha256 !== undefined && { sha256 }),
    ...(bytes !== undefined && { bytes }),
    ...(signature && { signature }),
    ...(deltas !== undefined && { deltas: deltas.map(deltaPart) }),
  };
}

/**
 * Refuses a fragment as well as a user name, a password or any scheme but HTTPS.
 */
function downloadAddress(value: unknown): string {
  const label = '下载地址';
  const address = textPart(value, 2048, label);
  if (!URL.canParse(address)) throw new Failure(`${label}格式无效或内容过长`);
  const url = new URL(address);
  if (url.protocol !== 'https:' || url.username || url.password || url.hash)
    throw new Failure('下载地址必须是无账号密码的 HTTPS 链接');
  return url.href;
}

/**
 * Checks the form only and copies the three known fields, so extra ones are dropped. `fault` lets
 * installer and delta report different messages.
 */
function signaturePart(signature: unknown, fault: string): ReleaseSignature {
  if (!isSignature(signature)) throw new Failure(fault);
  const { algorithm, issuedAt, value } = signature;
  return { algorithm, issuedAt, value };
}

function deltaPart(value: unknown): AppUpdateDelta {
  // A value that isn't an object is read as an empty one, and then fails the schema check below.
  const { schema, baseVersion, baseSha256, baseBytes, sha256, bytes, downloadBytes, signature } = objectOf(value);
  const sizesFit =
    isWhole(baseBytes, 1, MAX_INSTALLER) && isWhole(bytes, 1, MAX_MANIFEST) && isWhole(downloadBytes, 0, MAX_INSTALLER);
  if (schema !== 1 || !sizesFit || !isHash(baseSha256) || !isHash(sha256)) throw new Failure('差分更新说明格式无效');
  versionParts(baseVersion);
  return {
    ...{ schema, baseVersion: baseVersion as string, baseSha256, baseBytes, sha256, bytes, downloadBytes },
    signature: signaturePart(signature, '差分更新签名格式无效'),
  };
}

function promptsPart(value: JsonObject): Omit<PromptsRelease, 'version' | 'notes'> {
  // With `||`, an empty string or null also gets the default, not just a missing field.
  const minClientVersion = (value['minClientVersion'] || '1.2.0') as string;
  versionParts(minClientVersion);
  const given = Array.isArray(value['styles']) ? value['styles'].map(objectOf) : [];
  const ids = new Set(given.map(style => style['id']));
  // Equal length and distinct ids, together with the lookup below, mean that the list holds
  // exactly the published styles: a foreign id would have to displace one of them.
  if (given.length !== PUBLISHED_STYLES.length || ids.size !== given.length) throw new Failure('画风提示词不完整或有重复');
  // Goes through the presets rather than the input, so the result has their order however the
  // release was sorted.
  const styles = PUBLISHED_STYLES.map(([id]) => {
    const style = given.find(one => one['id'] === id);
    if (!style) throw new Failure(`缺少画风：${id}`);
    const prompt = textPart(style['prompt'], LONGEST_PROMPT, '画风提示词');
    if (!prompt) throw new Failure('画风提示词不能为空');
    return { id, prompt };
  });
  // If `templates` is missing, each key reads as undefined and `textPart` throws. Unlike a style
  // prompt, a template that is empty after trimming isn't refused at this step.
  const template = (key: string) => textPart(objectOf(value['templates'])[key], LONGEST_PROMPT, '用途模板');
  const templates = Object.fromEntries(PURPOSE_KEYS.map(key => [key, template(key)])) as PromptsRelease['templates'];
  // Each style is checked together with all templates, because the limit is on their combined
  // length and one long style is enough to exceed it. With empty `requirements`, only the
  // published texts count.
  for (const { id, prompt } of styles)
    validatePromptConfig({ style: id, requirements: '', prompts: { global: prompt, ...templates }, applyThrough: 0 });
  return { minClientVersion, styles, templates };
}

/** The releases of a feed that are newer than what is installed, the installer first. Only Windows gets installers. */
export function availableUpdates(
  feed: Pick<ClientReleaseFeed, 'app' | 'prompts'>,
  appVersion: string,
  promptVersion = '0.0.0',
  platform = 'win32',
): AvailableUpdate[] {
  const found: AvailableUpdate[] = [];
  if (platform === 'win32' && feed.app) {
    // Validation comes before the comparison, so a malformed release throws out of the whole
    // function even if it is no newer than the installed one.
    const release = validateRelease('app', feed.app);
    if (compareVersions(release.version, appVersion) > 0) found.push({ kind: 'app', ...release, compatible: true });
  }
  if (feed.prompts) {
    const release = validateRelease('prompts', feed.prompts);
    // An incompatible release is still listed, with the flag set to false: program 1.2.9 with a
    // minimum of 1.3.0 gives `compatible: false`.
    const compatible = compareVersions(appVersion, release.minClientVersion) >= 0;
    // Versions compare as numbers, so an installed "1.00.1" counts as equal to 1.0.1 and nothing
    // is reported.
    if (compareVersions(release.version, promptVersion) > 0) found.push({ kind: 'prompts', ...release, compatible });
  }
  return found;
}

/** The prompts that this program contains. The form for publishing new prompts starts with them. */
export function promptCatalog(): PromptCatalog {
  const { prompts } = defaultConfig();
  return {
    styles: PUBLISHED_STYLES.map(([id, , prompt]) => ({ id, prompt })),
    templates: Object.fromEntries(PURPOSE_KEYS.map(key => [key, prompts[key]])) as PromptsRelease['templates'],
  };
}
