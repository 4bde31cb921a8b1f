// One row of the cloud's model list, read in any of the spellings that model lists use.
import { type BillingMode, billingModeOf } from '../../../rules/prices.ts';
import { isObject, type JsonObject, objectOf, stringOf } from '../../../rules/records.ts';
import type { ModelCapabilities, ModelCatalogRow, ModelVariant } from './state.ts';

export interface ListedModel {
  id: string;
  name: string;
  /** Distinguishes models with the same name. */
  apiName: string;
  variants: ModelVariant[];
  durations: number[];
  price: number;
  billingMode: BillingMode;
  capabilities: ModelCapabilities;
}

/**
 * 0 and `false` count as present, so a stated limit of 0 or a stated "no" isn't skipped in favour
 * of another spelling.
 */
const present = (value: unknown) => value !== undefined && value !== null && value !== '';
/**
 * The order of `fields` is the order of preference. Gives `undefined` when none is present, so
 * that callers can chain further places with `??`.
 */
const first = (record: JsonObject, ...fields: string[]): unknown => fields.map(field => record[field]).find(present);
const trimmed = (value: unknown) => stringOf(value).trim();
const numberOf = (value: unknown) => (typeof value === 'number' || typeof value === 'string' ? Number(value) : Number.NaN);
const priceOf = (value: unknown) => numberOf(value) || 1;
/**
 * `null` means that no limit is stated, while 0 stays a real limit. `syncReferenceMediaControls`
 * treats the two differently.
 */
const limitOf = (value: unknown) => (present(value) ? (value as number) : null);

/** The value as a list; a text is cut at `separators`, any other single value counts as a list of one. */
const listOf = (value: unknown, separators?: RegExp): unknown[] => {
  if (Array.isArray(value)) return value;
  if (!present(value)) return [];
  return separators && typeof value === 'string' ? value.split(separators).filter(Boolean) : [value];
};

/**
 * Adds the "p" to bare digits: "1080" becomes "1080p", while "4K" stays as it is. Text with spaces
 * or other characters, or longer than 32, gives an empty string, and `variantsOf` drops such
 * entries.
 */
export function normalizeModelResolution(value: unknown): string {
  const text = trimmed(value);
  if (/^\d{3,5}$/.test(text)) return `${text}p`;
  return /^[A-Za-z0-9][A-Za-z0-9_.:-]{0,31}$/.test(text) ? text : '';
}

/**
 * Never rejects a row: a missing id comes back empty, and `renderDerodoModels` filters such models
 * out. Fields of the row itself go before those in its `capabilities`.
 */
export function readModel(row: ModelCatalogRow): ListedModel {
  const capabilities = objectOf(row.capabilities);
  const id = trimmed(first(row, 'id', 'model', 'name'));
  const types = first(row, 'media_types', 'supported_media_types', 'input_media_types', 'flow_types', 'input_keys');
  const mediaTypes = listOf(types ?? first(capabilities, 'media_types', 'input_media_types'), /[\s,|]+/).map(type =>
    stringOf(type).toLowerCase(),
  );
  // An explicit statement beats the media types: `supports_audio: false` gives false even if the
  // types include "audio". Only true or 1, also as text, count as yes.
  const takes = (fields: string[], words: RegExp) => {
    const stated = first(row, ...fields) ?? first(capabilities, ...fields);
    return present(stated) ? /^(?:true|1)$/i.test(String(stated)) : mediaTypes.some(type => words.test(type));
  };
  return {
    id,
    name: trimmed(first(row, 'name', 'display_name')) || id,
    apiName: trimmed(row.apiName),
    variants: variantsOf(row),
    durations: durationsOf(row, capabilities),
    price: priceOf(first(row, 'price', 'cost')),
    billingMode: billingModeOf(first(row, 'billingMode', 'billing_mode')),
    capabilities: {
      source: stringOf(row.capabilitiesSource),
      catalogStatus: stringOf(first(row, 'catalogStatus', 'catalog_status')),
      catalogError: stringOf(row.catalogError),
      catalogRetryable: row.catalogRetryable as boolean | undefined,
      image: row.supportsImages as boolean | undefined,
      referenceLimitPolicy: objectOf(row.referenceLimitPolicy),
      audio: takes(['supports_audio', 'supportsAudio'], /audio|voice/),
      video: takes(['supports_video', 'supportsVideo'], /video/),
      supportsFirstFrame: row.supportsFirstFrame === true,
      supportsLastFrame: row.supportsLastFrame === true,
      allowedRatios: first(row, 'allowedRatios', 'allowed_ratios'),
      maxImages: limitOf(first(row, 'maxImages', 'max_images')),
      maxVideos: limitOf(first(row, 'maxVideos', 'max_videos')),
      maxAudios: limitOf(first(row, 'maxAudios', 'max_audios')),
      requiresMedia: Boolean(first(row, 'requiresMedia', 'requires_media')),
    },
  };
}

/**
 * A list of resolutions goes before a single one. With a row price of 3, the list ["720", {name:
 * "1080p", price: 5}] gives 720p at 3 and 1080p at 5.
 */
function variantsOf(row: ModelCatalogRow): ModelVariant[] {
  const several = first(row, 'resolutions', 'supported_resolutions', 'output_resolutions');
  const places = [row.metadata, row.capabilities, row.parameters].map(objectOf);
  const one =
    first(row, 'resolution', 'default_resolution', 'output_resolution', 'video_resolution', 'max_resolution') ??
    places.map(place => first(place, 'resolution', 'default_resolution')).find(present);
  const rowPrice = first(row, 'price', 'cost');
  return listOf(several ?? one)
    .map(entry => {
      // A bare value is wrapped as an object, so that both forms are read by the same lines.
      const fields = isObject(entry) ? entry : { resolution: entry };
      return {
        resolution: normalizeModelResolution(first(fields, 'resolution', 'upstreamResolution', 'name', 'id')),
        label: trimmed(first(fields, 'label', 'displayResolution', 'display_label')),
        price: priceOf(first(fields, 'price', 'cost') ?? rowPrice),
      };
    })
    .filter(variant => variant.resolution);
}

/**
 * Reads seconds from a list, a text or objects: "5, 10|10" gives [5, 10]. An entry such as "5s" or
 * 4.5 is dropped. The order is kept, and it matters, because the last duration serves as the
 * default.
 */
function durationsOf(row: ModelCatalogRow, capabilities: JsonObject): number[] {
  const stated =
    first(row, 'durations', 'supported_durations', 'duration_options') ?? first(capabilities, 'durations', 'supported_durations');
  const seconds = listOf(stated, /[\s,，|/]+/).map(entry =>
    numberOf(isObject(entry) ? first(entry, 'seconds', 'duration', 'value') : entry),
  );
  return [...new Set(seconds)].filter(value => Number.isSafeInteger(value) && value >= 1);
}
