// Turns a provider into the texts of its form, and these into the request that saves it.
import { Failure } from '../../../../rules/failure.ts';
import { stringOf } from '../../../../rules/records.ts';
import { WANZHOU_BASE_URL } from '../../../../rules/upstream-addresses.ts';
import {
  DISCOVERY_PATHS,
  KEY_NEEDED_AGAIN,
  type ModelCallConfig,
  mergeCallConfigs,
  type ProviderOptions,
  type UpstreamProvider,
} from '../../../../rules/video-models.ts';
import { changesOrigin } from '../../../kit/design/secret-field.tsx';
import { jsonText, parseFormJson } from '../../forms/json.ts';
import { pathAtWanxiang, WANXIANG_CREATE_PATH } from '../../presets/recognisers.ts';
import { type CallDraft, callDraftOf, collectCallFields, collectProtocolControls, hasKeys } from '../call-draft.ts';
import { defaultsOf } from '../catalog.ts';

export type DiscoveryPath = (typeof DISCOVERY_PATHS)[number];

export interface ProviderDraft extends Record<DiscoveryPath, string> {
  /** Absent for a new provider. */
  stored?: UpstreamProvider;
  name: string;
  base_url: string;
  auth_type: string;
  api_key: string;
  models_path: string;
  wanzhouActivation: string;
  wanxiangActivation: string;
  enabled: string;
  auth_header: string;
  auth_prefix: string;
  extra_headers_json: string;
  model_discovery_config: string;
  call: CallDraft;
}

const ACTIVATION_REFUSALS = {
  wanzhouActivation: '请填写真实的晚舟卡密激活码',
  wanxiangActivation: '请填写真实的万相卡密激活码',
};

const pathsOf = (source: Partial<Record<DiscoveryPath, string>>) =>
  Object.fromEntries(DISCOVERY_PATHS.map(name => [name, source[name] ?? ''])) as Record<DiscoveryPath, string>;

export function providerDraftOf(stored?: UpstreamProvider): ProviderDraft {
  const options = stored?.providerOptions ?? {};
  return {
    ...pathsOf(options),
    stored,
    name: stored?.name ?? '',
    base_url: stored?.apiBaseUrl ?? '',
    auth_type: options.auth_type || 'bearer',
    api_key: '',
    models_path: options.models_path ?? '',
    wanzhouActivation: '',
    wanxiangActivation: '',
    enabled: stored?.enabled === false ? '0' : '1',
    auth_header: options.auth_header ?? 'Authorization',
    auth_prefix: options.auth_prefix ?? 'Bearer ',
    extra_headers_json: jsonText(options.extra_headers_json),
    model_discovery_config: jsonText(options.model_discovery_config),
    call: callDraftOf(options.default_model_config),
  };
}

export function emptySecrets(draft: ProviderDraft): void {
  Object.assign(draft, { api_key: '', wanzhouActivation: '', wanxiangActivation: '' });
}

export function followAuthType(draft: ProviderDraft): void {
  draft.auth_header = draft.auth_type === 'api_key' ? 'X-API-Key' : 'Authorization';
  draft.auth_prefix = draft.auth_type === 'bearer' ? 'Bearer ' : '';
}

/** The field for the activation code, if the provider at this address needs one. */
export function activationField(draft: ProviderDraft): keyof typeof ACTIVATION_REFUSALS | undefined {
  const address = draft.base_url.trim();
  if (address.replace(/\/$/, '') === WANZHOU_BASE_URL) return 'wanzhouActivation';
  return pathAtWanxiang(address, draft.call.create_path.trim()) === WANXIANG_CREATE_PATH ? 'wanxiangActivation' : undefined;
}

function collectProviderDefaultCallConfig(draft: CallDraft): ModelCallConfig {
  const fields = collectCallFields(draft);
  return collectProtocolControls(draft, hasKeys(fields) ? { ...fields, request_mode: draft.request_mode } : fields);
}

function withActivationCode(draft: ProviderDraft, config: ModelCallConfig): ModelCallConfig {
  const field = activationField(draft);
  if (!field) return config;
  const activationCode = draft[field].trim() || stringOf(config.request_config?.fixed?.activationCode).trim();
  const isPlaceholder = /替换|你的|激活码|\.\.\./.test(activationCode);
  if (isPlaceholder || (!activationCode && !draft.stored)) throw new Failure(ACTIVATION_REFUSALS[field]);
  return activationCode ? mergeCallConfigs(config, { request_config: { fixed: { activationCode } } }) : config;
}

/** Throws a message for the operator if the draft can't be sent. */
export function providerBody(draft: ProviderDraft) {
  const { stored, auth_type, auth_header, auth_prefix, models_path } = draft;
  const providerOptions: ProviderOptions = {
    auth_type,
    auth_header,
    auth_prefix,
    models_path,
    ...pathsOf(draft),
    extra_headers_json: parseFormJson(draft.extra_headers_json, 'Extra Headers'),
    model_discovery_config: parseFormJson(draft.model_discovery_config, '其他模型发现 JSON'),
  };
  const typed = collectProviderDefaultCallConfig(draft.call);
  // If the call fields are blank, keep the stored configuration.
  providerOptions.default_model_config = withActivationCode(draft, hasKeys(typed) ? typed : defaultsOf(stored));
  const apiBaseUrl = draft.base_url.trim();
  const usesStoredKey = stored?.apiKeyConfigured && !draft.api_key.trim() && auth_type !== 'none';
  if (usesStoredKey && changesOrigin(stored.apiBaseUrl, apiBaseUrl)) throw new Failure(KEY_NEEDED_AGAIN);
  return { name: draft.name.trim(), apiBaseUrl, apiKey: draft.api_key, enabled: draft.enabled === '1', providerOptions };
}
