// The records of the public video API. The description file and the documentation's tables are both made from them.
import { BILLING_MODES, billingUnit } from '../../../rules/prices.ts';
import { API_LIMITS, IMAGE_DATA_URL, IMAGE_TYPES, MEDIA_TYPES } from '../../../rules/public-api.ts';

/**
 * The part of JSON Schema that the contract needs. Only the keywords named here are type-checked.
 */
export interface Schema {
  /**
   * A list means that a value may have any of these types; numberOrNull uses it to admit null.
   */
  type?: string | string[];
  description?: string;
  properties?: Record<string, Schema>;
  required?: string[];
  /**
   * Lets in enum, const, pattern, $ref and the rest. The price is that a misspelt keyword compiles
   * too.
   */
  [keyword: string]: unknown;
}

/**
 * Takes the type first and returns a maker for schemas of that type. For instance,
 * integer('等待秒数。', { minimum: 1 }) gives type integer with that description and minimum. The extra
 * keywords are spread last, so they win over the type and description. A description left out is
 * undefined and disappears when the schema is written as JSON.
 */
const typed =
  (type: Schema['type']) =>
  (description?: string, more: Schema = {}): Schema => ({ type, description, ...more });
export const text = typed('string');
export const integer = typed('integer');
const number = typed('number');
const flag = typed('boolean');
const numberOrNull = typed(['number', 'null']);
const time = (description?: string) => text(description, { format: 'date-time' });
/**
 * A field with a single possible value. For strings and booleans, typeof happens to give the very
 * names that JSON Schema uses, so fixed(false) becomes type boolean with const false.
 */
const fixed = (value: string | boolean): Schema => ({ type: typeof value, const: value });
const listOf = (items: Schema, description?: string): Schema => ({ type: 'array', description, items });
/**
 * The required fields are one string with spaces between the names, and they aren't compared with
 * properties, so a typing error there goes unnoticed. An empty string leaves the keyword out
 * altogether; splitting it would give a list with one empty name and so demand a field called "".
 * Keywords in more come last and can replace the others.
 */
const record = (required: string, properties: Record<string, Schema>, more: Schema = {}): Schema => ({
  type: 'object',
  ...(required && { required: required.split(' ') }),
  properties,
  ...more,
});
/**
 * Points to an entry of SCHEMAS by name. The address is valid only because OPENAPI places SCHEMAS
 * under components.schemas, and the name isn't checked, so renaming a record means searching for
 * its ref calls.
 */
export const ref = (name: string): Schema => ({ $ref: `#/components/schemas/${name}` });

/**
 * Outer bounds for any model. A request must also pick one of the durations that its model lists,
 * which a schema common to all models can't express.
 */
const SECONDS = { minimum: 1, maximum: API_LIMITS.longestDuration };
/**
 * Tests only the beginning and only in lower case; it can't tell whether the address is publicly
 * readable.
 */
const ADDRESS = { pattern: '^https?://' };
/**
 * Shared by both spellings of the field, so their values and default stay equal.
 */
const BILLING_MODE = { enum: BILLING_MODES, default: 'per_task' };

/**
 * Without a type annotation the record names stay known to the compiler, so a wrong
 * SCHEMAS.VideoTask in the chapters fails to compile. CreateVideoRequest requires only input,
 * because oneOf handles the three model names: exactly one branch must match, so a body with model
 * passes, one with model and modelId matches two and fails, and one with none fails too. The data
 * URL pattern comes from a regular expression whose source writes each slash as \/; a JSON Schema
 * pattern needs no such escape, so it is removed.
 */
export const SCHEMAS = {
  Resolution: record('value label price', {
    value: text('作为 parameters.resolution 原样发送的值。'),
    label: text('显示名称。'),
    price: number(`API 单价：${BILLING_MODES.map(mode => `${mode} 为每${billingUnit(mode).word}`).join('，')}。`),
  }),
  Model: record('id name billingMode billing_mode resolutions durations', {
    id: text('平台模型标识，作为 model 发送。'),
    object: fixed('video.model'),
    name: text('显示名称。'),
    billingMode: text('计费方式；缺省按 per_task。', BILLING_MODE),
    billing_mode: text('与 billingMode 相同，两者总是同时返回。', BILLING_MODE),
    resolutions: listOf(ref('Resolution'), '可选分辨率及其 API 单价。'),
    durations: listOf(integer(undefined, SECONDS), '允许的成片时长（秒）。'),
    supports_reference_audio: flag('是否接受参考音频。'),
    supports_reference_video: flag('是否接受参考视频。'),
  }),
  ModelList: record('object data', { object: fixed('list'), data: listOf(ref('Model')) }),
  Balance: record('object username unlimited credits', {
    object: fixed('balance'),
    username: text('Key 所属的账号。'),
    unlimited: flag('管理员账号为 true。'),
    credits: numberOrNull('账户余额。'),
  }),
  Media: record('type url', {
    type: text('reference_image、reference_voice 或 reference_video。', { enum: MEDIA_TYPES }),
    url: text('可公开读取的 HTTP(S) 地址；不接受本地路径、文件对象或 Base64。', ADDRESS),
    name: text('素材名称（音频为角色名），保存前 160 个字符；音频未填写时显示为“音频1”“音频2”。'),
    originalName: text('name 的旧名称，name 为空时使用。'),
  }),
  CreateVideoRequest: record(
    'input',
    {
      model: text('平台模型标识。model、model_id、modelId 必须且只能填写一个。'),
      model_id: text('model 的旧名称。'),
      modelId: text('model 的旧名称。'),
      input: record('prompt', {
        prompt: text(`提示词，1 至 ${API_LIMITS.promptLength} 个字符。`, { minLength: 1, maxLength: API_LIMITS.promptLength }),
        media: listOf(ref('Media'), '参考素材；没有时省略或传空数组。'),
      }),
      parameters: record('', {
        resolution: text('模型 resolutions 中的 value；省略时使用第一档。'),
        ratio: text('画面比例，默认 16:9；可用比例由模型决定。', { default: '16:9' }),
        duration: integer('模型 durations 中的一个值；省略时使用最大时长。', SECONDS),
      }),
      localReferenceProcessing: {
        type: 'object',
        description: '仅供已自行完成挡眼处理的调用方使用，mode 须与模型当前的处理方式一致。',
      },
    },
    { oneOf: ['model', 'model_id', 'modelId'].map(name => ({ required: [name] })) },
  ),
  VideoTask: record('id object model status resolution ratio duration amount created_at', {
    id: text('本站任务编号，查询和下载时原样使用。'),
    object: fixed('video.task'),
    model: text('模型当前的公开标识，可能与请求中的写法不同。'),
    status: text('processing、succeeded 或 failed，只有这三种。', { enum: ['processing', 'succeeded', 'failed'] }),
    prompt: text(),
    resolution: text(),
    ratio: text(),
    duration: typed(['integer', 'null'])('校验后的时长（秒），是按秒计费的依据。'),
    video_url: text('成片的公开地址，与 url 相同。'),
    url: text('成片的公开地址；未成功或没有结果时为空字符串。'),
    error: text('失败原因，仅失败任务有内容。'),
    code: text('video_result_pending、provider_rate_limited 或 submission_unconfirmed；都不是重新创建的理由。'),
    message: text('排队、核对或准备结果的进度说明，不表示失败。'),
    result_pending: flag('为 true 时已生成完毕，文件仍在准备，status 保持 processing。'),
    retryable: flag(),
    retry_after: integer('建议在下次查询前等待的秒数。'),
    reconciliation_required: flag('为 true 时提交结果仍在核对：继续查询此任务，不要重新创建。'),
    local_task_id: text('请求追踪编号，出现时与 id 含义相同。'),
    local_task_id_type: fixed('request_tracking_id'),
    amount: number('任务记录的总金额，保留六位小数。'),
    created_at: time(),
    updated_at: time(),
    completed_at: text(),
    expires_at: time('结果的到期时间，为兼容保留。'),
    result_expires_at: time('结果的到期时间，以此为准：首次确认成功后 24 小时。'),
    download_url: text('带 download=1 的公开地址，仅在成功且有结果时返回。'),
    content_url_expires_at: time('公开地址的到期时间，与结果相同。'),
    processing_stage: text('preparing 表示请求已登记，素材和参数仍在准备，尚未被生成服务受理。'),
    video_submitted: flag('在提交前失败的任务为 false。'),
  }),
  VideoTaskList: record('object data has_more next_cursor', {
    object: fixed('list'),
    data: listOf(ref('VideoTask')),
    has_more: flag(),
    next_cursor: text('没有下一页时为空字符串。'),
  }),
  Error: record('ok error', {
    ok: fixed(false),
    error: {
      description: '字符串，或含 code 与 message 的对象；客户端须兼容两种形式。',
      oneOf: [text(), record('code message', { code: text(), message: text() })],
    },
    detail: { type: 'object' },
    upstreamStatus: number(),
    video_submitted: flag('仅在确知未提交时为 false；没有此字段不能说明任何情况。'),
    pre_submit_validation: flag('为 true 表示在提交前被拒绝。'),
    retryable: flag('为 false 时停止自动重试；结果不明时，true 也不允许更换幂等键。'),
    retry_after: integer('配合 Retry-After 响应头使用的秒数。', { minimum: 0 }),
    param: text('有问题的字段，例如 input.media[2].url。'),
    reference_index: integer('有问题的参考图，从 1 开始计数。', { minimum: 1 }),
    local_task_id: text('409 响应中的请求追踪编号，不代表任务已受理。'),
  }),
  ImageUploadMultipart: record('file', {
    file: text('一个图片文件。', { format: 'binary' }),
    originalName: text('仅用于显示，不决定图片格式。'),
  }),
  ImageUploadJson: record('dataUrl', {
    dataUrl: text('完整的 data URL，只用于上传，不能作为 input.media[].url。', {
      pattern: IMAGE_DATA_URL.source.replaceAll('\\/', '/'),
    }),
    originalName: text('仅用于显示，不决定图片格式。'),
  }),
  ImageUpload: record('id object url filename mime_type size', {
    id: text('图片编号，不是任务编号。', { pattern: '^img_' }),
    object: fixed('image.upload'),
    url: text('图片的公开地址，填入 input.media[].url。', ADDRESS),
    filename: text('清理后的文件名。', { maxLength: 120 }),
    mime_type: text('按图片内容识别的类型。', { enum: IMAGE_TYPES }),
    size: integer('图片本身的字节数。', { minimum: 1, maximum: API_LIMITS.uploadBytes }),
  }),
};
