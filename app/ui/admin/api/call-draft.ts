// Converts a call configuration to the texts of a form and back, for the provider form and the model form.
import type { ModelCallConfig, RequestConfig } from '../../../rules/video-models.ts';
import { jsonText, parseFormJson } from '../forms/json.ts';

/**
 * PathField is derived from this list, and both conversions loop over it, so a path added here
 * reaches the draft and the collected configuration together.
 */
const PATHS = [
  'content_path',
  'create_path',
  'query_path',
  'task_id_path',
  'status_path',
  'video_url_path',
  'error_path',
] as const;
const STATUS_LISTS = ['success_values', 'failed_values'] as const;
/** Members of `request_config` that have a control of their own. */
const PROTOCOL_CONTROLS = ['upstream_model', 'query_task_id_field', 'processing_values', 'result_url_grace_seconds'] as const;

export type PathField = (typeof PATHS)[number];
export type JsonField = (typeof STATUS_LISTS)[number] | 'request_config';
type ProtocolTexts = Record<(typeof PROTOCOL_CONTROLS)[number], string>;

export interface CallDraft extends Record<PathField | JsonField, string>, ProtocolTexts {
  request_mode: string;
  create_method: string;
  query_method: string;
  /** The texts that the protocol controls had at first. A control that wasn't changed doesn't override `request_config`. */
  filled: ProtocolTexts;
}

export const hasKeys = (value: object): boolean => Object.keys(value).length > 0;

/**
 * A member with its own control appears twice in the draft: inside the `request_config` text and
 * as a separate text. `filled` records how the separate texts started, which lets
 * collectProtocolControls decide later which of the two counts.
 */
export function callDraftOf(config: ModelCallConfig = {}): CallDraft {
  const request = config.request_config ?? {};
  const filled = {
    upstream_model: String(request.upstream_model ?? ''),
    query_task_id_field: String(request.query_task_id_field ?? ''),
    processing_values: jsonText(request.processing_values),
    result_url_grace_seconds: String(request.result_url_grace_seconds ?? ''),
  };
  return {
    ...(Object.fromEntries(PATHS.map(name => [name, config[name] ?? ''])) as Record<PathField, string>),
    request_mode: config.request_mode || 'json',
    create_method: config.create_method || 'POST',
    query_method: config.query_method || 'GET',
    success_values: jsonText(config.success_values),
    failed_values: jsonText(config.failed_values),
    request_config: jsonText(request),
    ...filled,
    filled,
  };
}

/** The paths and the JSON fields that are not blank. */
export function collectCallFields(draft: CallDraft): ModelCallConfig {
  const config: ModelCallConfig = {};
  // A blank field is left out rather than stored as an empty string, so an untouched form yields
  // `{}`.
  for (const name of PATHS) if (draft[name].trim()) config[name] = draft[name].trim();
  for (const name of STATUS_LISTS) if (draft[name].trim()) config[name] = parseFormJson(draft[name], name, true);
  if (draft.request_config.trim()) config.request_config = parseFormJson(draft.request_config, 'request_config');
  return config;
}

/**
 * Lays the protocol controls over the configuration from collectCallFields. Say the control began
 * as "a": left alone, whatever the JSON text says stays; changed to "b", it replaces the JSON's
 * value; emptied, it removes the member.
 */
export function collectProtocolControls(draft: CallDraft, { request_config, ...rest }: ModelCallConfig): ModelCallConfig {
  // Copied because the loop sets and deletes members, which must not reach the caller's object.
  const request: RequestConfig = { ...request_config };
  for (const name of PROTOCOL_CONTROLS) {
    const text = draft[name].trim();
    if (text === draft.filled[name]) continue;
    if (!text) delete request[name];
    else if (name === 'processing_values') request[name] = parseFormJson(text, name, true);
    else if (name === 'result_url_grace_seconds') request[name] = Number(text);
    else request[name] = text;
  }
  // A `request_config` whose last member was removed is dropped entirely, so it can't make an
  // otherwise empty configuration look filled.
  const config = hasKeys(request) ? { ...rest, request_config: request } : rest;
  const { create_method, query_method } = draft;
  // POST and GET are what callDraftOf fills in for missing methods. With nothing else configured
  // they are not written, so `{}` comes back as `{}`; with one path set, or with PUT chosen, both
  // methods are written.
  return hasKeys(config) || create_method !== 'POST' || query_method !== 'GET'
    ? { ...config, create_method, query_method }
    : config;
}
