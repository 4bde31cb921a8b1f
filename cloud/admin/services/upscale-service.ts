// The settings of the service that upscales finished videos, and the list of its models.
import { type Call, isJson, type Json, type Route, text } from '../../core/http.ts';
import type { Cloud } from '../../index.ts';
import { invalid } from '../common.ts';
import { changeAndUpdateModels, type VideoUpscaleSettings, upscaleOf } from './bindings.ts';
import { addressIn, askUpstream, keyFor, UPSCALE_MODELS } from './upstreams.ts';

/**
 * These body fields are handled alike: read as text of up to 300 characters and stored under the
 * same name. `read` spreads the stored fields, so a name added here is both saved and returned.
 */
const TEXT_FIELDS = [
  'apiModel',
  'resolution',
  'authHeader',
  'authPrefix',
  'createPath',
  'queryPath',
  'queryMethod',
  'queryIdField',
  'videoField',
  'modelField',
  'taskIdPath',
  'statusPath',
  'resultPath',
  'idempotencyHeader',
];

export const upscaleServiceRoutes = (cloud: Cloud): Route[] => {
  // Until the first save there is no record, and this default describes a service that is switched
  // off and has neither address nor key.
  const stored = (): VideoUpscaleSettings =>
    upscaleOf(cloud).get('service') ?? { enabled: false, endpoint: '', fields: { protocol: 'generic' } };
  const keyOf = (call: Call, endpoint: string) =>
    keyFor(endpoint, call.body.apiKey, { address: stored().endpoint, key: stored().key });

  function read(): Json {
    // The reply tells whether a key exists but not its digest or mask. The named values come after
    // `...fields`, so they win over a field of the same name.
    const { enabled, endpoint, key, fields } = stored();
    return { settings: { ...fields, enabled, endpoint, apiKeyConfigured: Boolean(key) } };
  }

  function save(call: Call): Json {
    const { body } = call;
    const enabled = body.enabled === true;
    // A service that is switched off may be saved without an address. Its key is then dropped as
    // well, because a stored key is tied to an address, and switching the service on later
    // requires typing it again.
    const endpoint = enabled || body.endpoint ? addressIn(body.endpoint) : '';
    const key = endpoint ? keyOf(call, endpoint) : undefined;
    const { successValues, failedValues, fixed } = body;
    if (!Array.isArray(successValues) || !Array.isArray(failedValues) || !isJson(fixed))
      throw invalid('成功状态和失败状态须为数组，固定参数须为对象');
    const protocol = body.protocol === 'nimbus' ? 'nimbus' : 'generic';
    const texts = Object.fromEntries(TEXT_FIELDS.map(name => [name, text(body[name], 300)]));
    // The checks from here on apply to an enabled service, so a half-filled form can be saved
    // while it is off. 'nimbus' needs a model and a resolution; 'generic' needs a submit path such
    // as "/jobs".
    if (enabled && !key) throw invalid('首次启用须填写 API Key', 'key_required');
    if (enabled && protocol === 'nimbus' && !(texts.apiModel && texts.resolution)) throw invalid('请选择模型和目标清晰度');
    if (enabled && protocol === 'generic' && !texts.createPath?.startsWith('/')) throw invalid('提交路径须以 / 开头');
    const fields = { ...texts, protocol, successValues, failedValues, fixed };
    changeAndUpdateModels(cloud, () => upscaleOf(cloud).set('service', { enabled, endpoint, key, fields }));
    return read();
  }

  function discover(call: Call): Json {
    const key = keyOf(call, addressIn(call.body.endpoint));
    // This has to be checked here, because `askUpstream` lets a missing key pass.
    if (!key) throw invalid('请填写 API Key', 'key_required');
    askUpstream(call, key);
    return { models: UPSCALE_MODELS, unsupported: 1 };
  }

  return [
    { method: 'GET', path: '/api/admin/video-upscale-settings', access: 'admin', answer: read },
    { method: 'PUT', path: '/api/admin/video-upscale-settings', access: 'admin', answer: save },
    { method: 'POST', path: '/api/admin/video-upscale-models', access: 'admin', answer: discover },
  ];
};
