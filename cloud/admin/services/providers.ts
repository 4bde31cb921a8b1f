// The upstream video providers, and the lists of their models.
import type { ModelCallConfig, ProviderOptions, UpstreamProvider } from '../../../app/rules/video-models.ts';
import { type Call, isJson, type Json, Refusal, type Route, text } from '../../core/http.ts';
import type { Cloud } from '../../index.ts';
import { invalid, iso } from '../common.ts';
import { changeAndUpdateModels, type KeyPeriod, type Provider, providersOf } from './bindings.ts';
import { addressIn, askUpstream, CHANNELS, type KeptKey, keyFor, keyIn, sameOrigin, upstreamModels } from './upstreams.ts';

/**
 * There is at most one open period, because `saveProvider` ends the open ones before it adds
 * another. The result is undefined for a provider without a key.
 */
export const currentKey = (provider: Provider | undefined): KeyPeriod | undefined =>
  provider?.periods.find(period => period.endedAt === undefined);

export function providerIn(cloud: Cloud, call: Call): Provider {
  const provider = providersOf(cloud).get(call.params.id ?? '');
  if (!provider) throw new Refusal(404, '渠道不存在或已删除', { code: 'provider_not_found' });
  return provider;
}

/**
 * The options go out as they are stored, so an activation code must have been taken out of them
 * before saving.
 */
const providerView = (provider: Provider): UpstreamProvider => ({
  id: provider.id,
  name: provider.name,
  apiBaseUrl: provider.apiBaseUrl,
  apiKeyConfigured: Boolean(currentKey(provider)),
  enabled: provider.enabled,
  providerOptions: provider.providerOptions,
  lastSyncedAt: provider.lastSyncedAt ? iso(provider.lastSyncedAt) : null,
  updatedAt: iso(provider.updatedAt),
});

/**
 * `key` is the key that the provider shall have from now on, and undefined ends the current one.
 * Callers pass the stored `periods` unchanged, since the comparison with the current key depends
 * on them.
 */
export function saveProvider(cloud: Cloud, provider: Provider, key: KeptKey | undefined): UpstreamProvider {
  // The time of a change is also its revision, so two changes must not have the same time.
  const now = Math.max(Math.floor(cloud.clock.now()), provider.updatedAt + 1);
  let { periods } = provider;
  // With an equal digest the periods stay as they are, so a new name or option doesn't split the
  // usage of a key. Two missing keys count as equal too.
  if (key?.digest !== currentKey(provider)?.digest) {
    // `map` makes a new array, so the `push` below doesn't change the stored one. Periods that
    // have already ended keep their end.
    periods = periods.map(period => ({ ...period, endedAt: period.endedAt ?? now }));
    if (key) periods.push({ ...key, startedAt: now });
  }
  const next = { ...provider, periods, updatedAt: now };
  return providerView(changeAndUpdateModels(cloud, () => providersOf(cloud).set(String(provider.id), next)));
}

/** Takes the secret activation code out of a configuration, because operators can read configurations. */
export function takeActivationCode(config: ModelCallConfig | undefined): KeptKey | undefined {
  const fixed = config?.request_config?.fixed;
  if (!isJson(fixed)) return undefined;
  const code = keyIn(fixed.activationCode);
  // This changes the object that the caller passed in; `save` relies on that to store the options
  // without the code.
  delete fixed.activationCode;
  return code;
}

export const providerRoutes = (cloud: Cloud): Route[] => {
  const providers = providersOf(cloud);
  /** Ids are never reused, because tasks and open forms may still refer to them. */
  const removed = cloud.state.table<{ id: number }>('removed-providers');

  function save(body: Json, before: Provider): Json {
    // The limit of 81 is one more than allowed, so that the next line can tell a name that is too
    // long from one of exactly 80.
    const name = text(body.name ?? before.name, 81);
    if (!name || name.length > 80) throw invalid('渠道名称须为 1 至 80 个字符');
    const apiBaseUrl = addressIn(body.apiBaseUrl ?? before.apiBaseUrl);
    const providerOptions: ProviderOptions = isJson(body.providerOptions) ? body.providerOptions : before.providerOptions;
    const stays = sameOrigin(before.apiBaseUrl, apiBaseUrl);
    const keyless = providerOptions.auth_type === 'none';
    // A provider with `auth_type` 'none' that moves to another origin leaves its old key behind:
    // nothing is passed as stored, and without a typed key `saveProvider` ends the period. If it
    // stays at its origin, it keeps the key.
    const stored = keyless && !stays ? undefined : { address: before.apiBaseUrl, key: currentKey(before) };
    const key = keyFor(apiBaseUrl, body.apiKey, stored);
    if (!key && !keyless) throw invalid('请填写 API Key', 'key_required');
    // `providerOptions` is already in this object when `takeActivationCode` deletes the code from
    // it, which works because both are the same object. Options saved earlier hold no code any
    // more, so the code in `before` is used while the origin stays.
    const provider: Provider = {
      ...before,
      name,
      apiBaseUrl,
      providerOptions,
      enabled: Boolean(body.enabled ?? before.enabled),
      // Every credential belongs to the origin that it was entered for.
      activationCode: takeActivationCode(providerOptions.default_model_config) ?? (stays ? before.activationCode : undefined),
      standby: stays ? before.standby : [],
    };
    return { api: saveProvider(cloud, provider, key) };
  }

  function create(call: Call): Json {
    // With providers 1 and 3 and a removed 4, the next id is 5. The 0 makes the first id 1 when
    // both tables are empty.
    const id = Math.max(0, ...[...providers.values(), ...removed.values()].map(provider => provider.id)) + 1;
    // The empty name and address are there to fail the checks in `save` if the request leaves them
    // out.
    const empty = { name: '', apiBaseUrl: '', providerOptions: {}, periods: [], standby: [], rotatingModels: [], updatedAt: 0 };
    return save(call.body, { ...empty, id, enabled: true });
  }

  function remove(call: Call): Json {
    const { id } = providerIn(cloud, call);
    // Both tables change in one step, so the id can't become free in between. The models of this
    // provider then get an empty `apiConfigId` and are disabled.
    changeAndUpdateModels(cloud, () => {
      providers.delete(String(id));
      removed.set(String(id), { id });
    });
    return {};
  }

  /** A provider has channels if the path of its model list has a `channel` parameter. */
  function discover(call: Call): Json {
    const provider = providerIn(cloud, call);
    const path = provider.providerOptions.models_path;
    if (!path) throw invalid('请先编辑此渠道，填写 Models Path');
    askUpstream(call, currentKey(provider));
    // For `/v1/models?channel=standard` this is `standard`. Without the parameter it is null, and
    // a channel in the request is then ignored.
    const named = new URLSearchParams(path.split('?')[1]).get('channel');
    const channel = named === null ? undefined : (call.query.get('channel') ?? named);
    // A channel that isn't in `CHANNELS` can only be asked for by itself.
    const channels = CHANNELS.some(one => one.id === named) ? CHANNELS : [{ id: named, name: named }];
    if (channel !== undefined && !channels.some(one => one.id === channel)) throw invalid('所选通道未开放');
    const lastSyncedAt = cloud.clock.now();
    // Comes after `askUpstream`, so a failed request leaves the old time. `updatedAt` is not sent,
    // because a sync doesn't make open forms outdated.
    providers.patch(String(provider.id), { lastSyncedAt });
    return {
      models: upstreamModels(provider.name, channel),
      ...(channel ? { channel, channels } : {}),
      lastSyncedAt: iso(lastSyncedAt),
    };
  }

  const path = '/api/admin/apis';
  return [
    { method: 'GET', path, access: 'admin', answer: () => ({ apis: [...providers.values()].map(providerView) }) },
    { method: 'POST', path, access: 'admin', answer: create },
    { method: 'PUT', path: `${path}/{id}`, access: 'admin', answer: call => save(call.body, providerIn(cloud, call)) },
    { method: 'DELETE', path: `${path}/{id}`, access: 'admin', answer: remove },
    { method: 'GET', path: `${path}/{id}/models`, access: 'admin', answer: discover },
  ];
};
