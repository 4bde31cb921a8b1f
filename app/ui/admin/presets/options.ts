// Ready-made options for the known providers. Every call returns a new record.
import { Failure } from '../../../rules/failure.ts';
import { CAIGOU_BASE_URL, LINGHUI_BASE_URL, VINTED_BASE_URL } from '../../../rules/upstream-addresses.ts';
import type { ModelCallConfig, ProviderOptions, RequestConfig } from '../../../rules/video-models.ts';
import { isPlainAddress, isVintedProvider, WANXIANG_CREATE_PATH, withoutEndSlashes } from './recognisers.ts';

/** The provider "toolbox" has only one model. This is its id in the catalog; the provider itself uses another id. */
export const TOOLBOX_MODEL_ID = 'toolbox-ziri-2.5-vy';

const BEARER = { auth_type: 'bearer', auth_header: 'Authorization', auth_prefix: 'Bearer ' };
const KEY_HEADER = { auth_type: 'api_key', auth_header: 'X-Api-Key', auth_prefix: '' };
const NAMED_LIMITS = { max_images_path: 'maxImages', max_videos_path: 'maxVideos', max_audios_path: 'maxAudios' };
const LABELLED_LIST = { array_path: 'models', id_path: 'id', name_path: 'label' };
/**
 * Holds no task_id_path, so a call that spreads it keeps the default 'id' unless it sets its own,
 * as Wanzhou's does.
 */
const TASK_REPLY = { status_path: 'task.status', video_url_path: 'task.url', error_path: 'task.error' };
/**
 * Passed to `call` as request settings, these replace the top-level field names, so duration,
 * ratio and resolution go inside a `parameters` object.
 */
const NESTED_PARAMETERS = {
  duration_field: 'parameters.duration',
  duration_type: 'number',
  aspect_ratio_field: 'parameters.ratio',
  resolution_field: 'parameters.resolution',
};

const mediaFields = (images_field: string, videos_field: string, audios_field: string) => ({
  images_field,
  videos_field,
  audios_field,
});

/**
 * Fills in the settings that most calls share. `config` and `request` are spread after the
 * defaults, so a provider's own values win, and the query path is the create path plus the id
 * unless `config` names another. The spread is shallow: a list such as processing_values is
 * replaced whole, so a provider that adds one value must repeat the rest. A request_config inside
 * `config` would be lost, because the one built here comes after it.
 */
const call = (create_path: string, config: ModelCallConfig, request: RequestConfig): ModelCallConfig => ({
  request_mode: 'json',
  create_method: 'POST',
  query_method: 'GET',
  create_path,
  query_path: `${create_path}/{id}`,
  task_id_path: 'id',
  status_path: 'status',
  success_values: ['succeeded'],
  failed_values: ['failed', 'cancelled'],
  ...config,
  request_config: {
    model_field: 'model',
    prompt_field: 'prompt',
    duration_field: 'duration',
    aspect_ratio_field: 'ratio',
    resolution_field: 'resolution',
    processing_values: ['queued', 'running'],
    omit_empty_arrays: true,
    ...request,
  },
});

/** The version to put before the provider's paths, or '' if the address already ends in one. */
function prefixFor(url: URL | null, versions: [string, ...string[]], refusal: string): string {
  // null means that the address couldn't be parsed or that the caller has ruled it out. It must
  // stay apart from the empty path of a bare host, which is accepted.
  const path = url && withoutEndSlashes(url.pathname);
  // The first version in the list is the default for a bare host; the others are only recognised.
  if (path === '') return versions[0];
  if (path === null || !versions.includes(path)) throw new Failure(refusal);
  // The address carries the version itself. Adding it again would give a path such as
  // /api/v1/api/v1/models.
  return '';
}

/**
 * The default address already ends in the version, so without an argument the paths come out
 * short, as '/models'. Tasks are queried under a path of their own, which is why the query path
 * that `call` derives is replaced.
 */
export function caigouProviderOptions(baseUrl = CAIGOU_BASE_URL): ProviderOptions {
  const url = URL.parse(baseUrl);
  // Another protocol, a login, a query or a fragment is handled like an address that can't be
  // parsed, so all of them end in the same refusal.
  const safe = url?.protocol === 'https:' && isPlainAddress(url) ? url : null;
  const prefix = prefixFor(safe, ['/api/v1'], `请填写此渠道的 API 地址：${CAIGOU_BASE_URL}`);
  return {
    ...BEARER,
    extra_headers_json: {},
    models_path: `${prefix}/models`,
    array_path: 'data.models',
    id_path: 'id',
    name_path: 'displayName',
    ratios_path: 'capabilityConfig.video.ratios',
    model_discovery_config: { resolutions_path: 'capabilityConfig.video.resolutions' },
    default_model_config: call(
      `${prefix}/videos`,
      {
        query_path: `${prefix}/tasks/{id}`,
        task_id_path: 'data.id',
        status_path: 'data.status',
        video_url_path: 'data.outputs.0.url',
        error_path: 'msg',
      },
      {
        ...mediaFields('images', 'video_refs', 'audio_refs'),
        idempotency_header: 'Idempotency-Key',
        processing_values: ['queued', 'running', 'needs_reconciliation'],
      },
    ),
  };
}

export function linghuiProviderOptions(baseUrl = LINGHUI_BASE_URL): ProviderOptions {
  const refusal = `灵绘地址请填写 ${LINGHUI_BASE_URL} 或 ${LINGHUI_BASE_URL}/api/v3`;
  // A bare host gets '/api/v3'. An address ending in '/api/v3' or '/v3' keeps its version, and one
  // ending in '/api' is refused.
  const prefix = prefixFor(URL.parse(baseUrl), ['/api/v3', '/v3'], refusal);
  return {
    ...BEARER,
    models_path: `${prefix}/models`,
    model_discovery_config: {
      durations_path: 'durations',
      ratios_path: 'ratios',
      resolutions_path: 'resolutions',
      max_images_path: 'materials.image',
      max_videos_path: 'materials.video',
      max_audios_path: 'materials.audio',
    },
    default_model_config: call(
      `${prefix}/contents/generations/tasks`,
      { video_url_path: 'content.video_url', error_path: 'error.message' },
      mediaFields('images', 'videos', 'audios'),
    ),
  };
}

/**
 * Needs no address, since its paths are fixed. The model is fixed too: upstream_model is set here
 * instead of being laid over the defaults for each model found. The lists of values replace those
 * in `call`, so they repeat 'succeeded', 'failed' and the others that still apply.
 */
export const toolboxProviderOptions = (): ProviderOptions => ({
  ...BEARER,
  models_path: '',
  default_model_config: call(
    '/v1/task/submit',
    {
      query_path: '/v1/task/{id}',
      task_id_path: 'result.task_id',
      video_url_path: 'result.content.0.video_url.url',
      error_path: 'error.message',
      success_values: ['success', 'succeeded', 'completed'],
      failed_values: ['failed', 'expired', 'cancelled', 'canceled'],
    },
    {
      ...NESTED_PARAMETERS,
      upstream_model: 'Ziri-2.5-vy',
      prompt_field: 'content.0.text',
      processing_values: ['pending', 'queued', 'running', 'processing'],
      fixed: { parameters: { generate_audio: true } },
    },
  ),
});

/**
 * Says nothing about a query or fragment; vintedRozudovuOptions tests those separately with
 * isPlainAddress.
 */
export const isHttpsWithoutLogin = (url: URL): boolean => url.protocol === 'https:' && !url.username && !url.password;

/**
 * For a bare host the catalog is read at '/v1/catalog', a video is created at '/v1/videos', and
 * its state is read at '/v1/videos/{id}', the path that `call` derives.
 */
export function vintedRozudovuOptions(baseUrl = VINTED_BASE_URL): ProviderOptions {
  // The host is tested first because `new URL` throws on text that can't be parsed. Such text has
  // no host, so it fails the first test and gets this message instead.
  if (!isVintedProvider(baseUrl) || !isHttpsWithoutLogin(new URL(baseUrl))) throw new Failure('Vinted 需要本站 HTTPS 地址');
  const url = new URL(baseUrl);
  const refusal = `Vinted 地址请填写 ${VINTED_BASE_URL} 或 ${VINTED_BASE_URL}/v1`;
  // Passing null for an address with a query or fragment makes prefixFor throw the message that
  // names the accepted forms.
  const prefix = prefixFor(isPlainAddress(url) ? url : null, ['/v1'], refusal);
  return {
    ...BEARER,
    extra_headers_json: { 'User-Agent': 'vinted-video-client/1.0' },
    models_path: `${prefix}/catalog`,
    array_path: 'models',
    id_path: 'id',
    name_path: 'name',
    ratios_path: 'parameter_schema.properties.ratio.enum',
    max_images_path: 'input_schema.properties.images.maxItems',
    max_videos_path: 'input_schema.properties.videos.maxItems',
    max_audios_path: 'input_schema.properties.audios.maxItems',
    model_discovery_config: { resolutions_path: 'parameter_schema.properties.resolution.enum' },
    default_model_config: call(
      `${prefix}/videos`,
      { video_url_path: 'download_url', error_path: 'error', failed_values: ['failed'] },
      {
        ...NESTED_PARAMETERS,
        model_field: 'model_id',
        prompt_field: 'input.prompt',
        idempotency_header: 'Idempotency-Key',
        signed_url_path: `${prefix}/videos/{id}/signed_url`,
        signed_url_field: 'url',
      },
    ),
  };
}

/** For Chaosheng and Wanxiang, which take reference media inside the request. */
const EMBEDDED_MEDIA = {
  ...mediaFields('imagesBase64', 'videosBase64', 'audiosBase64'),
  model_field: 'modelId',
  duration_type: 'number',
  result_url_grace_seconds: 300,
};

/**
 * The fixed channel is more than a request value: isChaoshengVideoCall looks for it as well as the
 * path. If it is changed here alone, calls made from these options are no longer recognised.
 */
export const chaoshengProviderOptions = (activationCode = ''): ProviderOptions => ({
  ...KEY_HEADER,
  ...LABELLED_LIST,
  ...NAMED_LIMITS,
  models_path: '/api/v1/open/models?channel=chaosheng',
  default_model_config: call('/api/v1/open/videos', TASK_REPLY, {
    ...EMBEDDED_MEDIA,
    fixed: { channel: 'chaosheng', activationCode },
  }),
});

/**
 * The create path is the same constant that isWanxiangVideoCall compares with, so the two can't
 * drift apart. The list of processing values replaces the default one, which leaves only
 * 'running'.
 */
export const wanxiangProviderOptions = (activationCode = ''): ProviderOptions => ({
  ...KEY_HEADER,
  ...LABELLED_LIST,
  ...NAMED_LIMITS,
  extra_headers_json: {},
  models_path: '/api/v1/wanxiang/models',
  durations_path: 'durations',
  ratios_path: 'ratios',
  model_discovery_config: { resolutions_path: 'resolutions' },
  default_model_config: call(WANXIANG_CREATE_PATH, TASK_REPLY, {
    ...EMBEDDED_MEDIA,
    processing_values: ['running'],
    fixed: { activationCode },
  }),
});

/**
 * Unlike the two above, this one doesn't spread EMBEDDED_MEDIA, so it sets the model field and the
 * grace time itself. The id of a new task is read from inside `task`, and only 'failed' counts as
 * a failure, because the list replaces the default that also holds 'cancelled'.
 */
export const wanzhouProviderOptions = (activationCode = ''): ProviderOptions => ({
  ...KEY_HEADER,
  extra_headers_json: {},
  models_path: '/api/v1/wanzhou/models',
  default_model_config: call(
    '/api/v1/wanzhou/videos',
    { ...TASK_REPLY, task_id_path: 'task.id', failed_values: ['failed'] },
    {
      ...mediaFields('imageUrls', 'videoUrls', 'audioUrls'),
      model_field: 'modelId',
      result_url_grace_seconds: 300,
      fixed: { activationCode, enableSound: 'on' },
    },
  ),
});
