// The operations of the public video API. The build writes `OPENAPI` as /openapi.json.
import { API_KEY_PREFIX, BRAND } from '../../../rules/brand.ts';
import { API_LIMITS, EXPOSED_HEADERS, IDEMPOTENCY_KEY, PLACEHOLDER_ORIGIN, UPLOAD_ERRORS } from '../../../rules/public-api.ts';
import { integer, ref, SCHEMAS, type Schema, text } from './schemas.ts';

const SAMPLE_UUID = '0b0e7c52-6a0d-4f0b-9d53-3f1c2a7e8b44';
/**
 * The address is cut short at the ellipsis, so it shows the form of the field and can't be sent as
 * it is. The upload chapter and the description file print the same object.
 */
export const UPLOAD_REQUEST = { dataUrl: 'data:image/png;base64,iVBORw0KGgo…', originalName: 'reference.png' };
/**
 * Answers UPLOAD_REQUEST: the same file name, and the PNG type of its data URL. One UUID serves
 * for the id and the address.
 */
export const UPLOAD_REPLY = {
  id: `img_${SAMPLE_UUID}`,
  object: 'image.upload',
  url: `${PLACEHOLDER_ORIGIN}/api/uploaded-image/uploads/${SAMPLE_UUID}.png`,
  filename: 'reference.png',
  mime_type: 'image/png',
  size: 482_133,
};

/**
 * OpenAPI wants each header wrapped in an object with a schema key; this adds the wrapper so that
 * callers can list bare schemas by header name.
 */
const headersOf = (schemas: Record<string, Schema>) =>
  Object.fromEntries(Object.entries(schemas).map(([name, schema]) => [name, { schema }]));
/**
 * Headers and example may be left out. They are then undefined, and JSON leaves such properties
 * out of the written description.
 */
const reply = (description: string, schema: Schema, headers?: Record<string, Schema>, example?: object) => ({
  description,
  headers: headers && headersOf(headers),
  content: { 'application/json': { schema, example } },
});
const failure = (description: string, headers?: Record<string, Schema>, example?: object) =>
  reply(description, ref('Error'), headers, example);

/**
 * For waits whose length varies. PENDING_RETRY is for the one case with a fixed wait, a finished
 * video whose file is still being prepared.
 */
const RETRY = { 'Retry-After': integer('等待秒数。', { minimum: 1 }) };
const PENDING_RETRY = { 'Retry-After': integer('等待秒数。', { const: API_LIMITS.pendingRetrySeconds }) };
const MADE_KEY = { 'Idempotency-Key': text('请求未带幂等键时，由服务生成的键。') };

/**
 * Each name becomes a key under components.responses, and failures() refers to it by that name.
 * Statuses must differ, because failures() looks entries up by status and a second one would
 * replace the first. The about texts also fill the error table in the documentation.
 */
export const FAILURES = {
  BadRequest: { status: 400, about: '模型、分辨率、比例、时长、提示词或素材地址有误。修正后再提交。' },
  Unauthorized: { status: 401, about: 'Key 缺失、无效、已停用或已删除。请在 API 管理中核对。' },
  InsufficientCredits: { status: 402, about: '余额不足，或 Key 的额度不足（api_key_quota_exceeded）。未提交、未扣费。' },
  Forbidden: { status: 403, about: '此 Key 无权进行该操作，或任务属于其他账号。' },
  NotFound: { status: 404, about: '路径错误，任务不存在、已过期或属于其他账号。' },
  Conflict: { status: 409, about: '幂等键冲突、请求仍在处理，或成片尚未就绪。按错误码处理，不要更换幂等键。' },
  RateLimited: { status: 429, about: '请求过于频繁。等待 Retry-After 后使用原键和原请求体重试。' },
  BadGateway: { status: 502, about: '生成服务或视频源未正常响应。查询和下载可稍后重试。' },
  ServiceUnavailable: { status: 503, about: '服务暂时不可用。结果不明的创建须保留原请求、幂等键和追踪编号。' },
};
/**
 * Kept apart from FAILURES because only creation describes these two. For the same reason
 * failures(410) would find nothing, and the POST operation writes them out with failure().
 */
export const CREATION_FAILURES = {
  410: '此幂等键对应的任务已过期（idempotency_task_expired）或已删除（task_deleted）。停止，不要因此换键重建。',
  422: '参考素材未通过提交前检查，未提交。按 param 和 reference_index 修正素材，不要原样重试。',
};
/**
 * Shared by content() and the download chapter's table. The type of refused() admits only 404, 409
 * and 502, the replies that carry the common error record.
 */
export const CONTENT_REPLIES = {
  200: '完整视频。',
  206: '请求的字节范围，带 Content-Range。',
  404: '任务不存在、未成功、没有结果、已删除或已过期。',
  409: 'video_result_pending：文件仍在准备，20 秒后重试；不要把这段 JSON 当作视频保存。',
  416: '字节范围无效或超出视频长度。',
  502: '视频源未正常响应，可稍后重试。',
};

/**
 * Turns statuses into references to the shared responses: failures(401, 429) gives 401 pointing to
 * Unauthorized and 429 pointing to RateLimited. A status that FAILURES doesn't have is dropped
 * without an error.
 */
const failures = (...statuses: number[]) =>
  Object.fromEntries(
    Object.entries(FAILURES)
      .filter(([, { status }]) => statuses.includes(status))
      .map(([name, { status }]) => [status, { $ref: `#/components/responses/${name}` }]),
  );

const TASK_ID = { $ref: '#/components/parameters/TaskId' };
/**
 * Sets no required flag, which makes a parameter optional. OpenAPI demands the flag for path
 * parameters, so OPENAPI adds it to TaskId itself.
 */
const parameter = (place: string, name: string, schema: Schema) => ({ in: place, name, schema });

/**
 * Describes GET and HEAD on the same address, so that their headers and statuses can't drift
 * apart. A HEAD response has no body, so withBody set to false removes the video as well as the
 * JSON of the errors.
 */
function content(summary: string, withBody: boolean) {
  const headers = {
    'Content-Type': text('视频的实际类型，例如 video/mp4。'),
    'Content-Length': integer(undefined, { minimum: 1 }),
    'Accept-Ranges': text(undefined, { const: 'bytes' }),
    'Content-Disposition': text('download=1 时为 attachment，否则为 inline。'),
    'Access-Control-Allow-Origin': text(undefined, { const: '*' }),
    'Access-Control-Expose-Headers': text(undefined, { examples: [EXPOSED_HEADERS] }),
  };
  const video = withBody ? { 'video/*': { schema: text(undefined, { format: 'binary' }) } } : undefined;
  // The undefined content has to come after the spread of failure(), whose content it overrides.
  // When there is a body, false is spread instead, which adds nothing.
  const refused = (status: 404 | 409 | 502, more?: Record<string, Schema>) => ({
    ...failure(CONTENT_REPLIES[status], more),
    ...(!withBody && { content: undefined }),
  });
  // The empty security list cancels the bearer key that OPENAPI demands for the whole document.
  // Without it the description would ask for a key to play a public video.
  return {
    summary,
    security: [],
    parameters: [
      TASK_ID,
      parameter('header', 'Range', text(undefined, { examples: ['bytes=0-1048575'] })),
      parameter('query', 'download', integer('作为附件下载。', { enum: [1] })),
    ],
    responses: {
      200: { description: CONTENT_REPLIES[200], headers: headersOf(headers), content: video },
      206: { description: CONTENT_REPLIES[206], headers: headersOf({ ...headers, 'Content-Range': text() }), content: video },
      404: refused(404),
      409: refused(409, PENDING_RETRY),
      416: { description: CONTENT_REPLIES[416] },
      502: refused(502),
    },
  };
}

/**
 * Stands beside the schema of both upload forms, since the limit applies to the whole request body
 * and not to the image alone. The x- prefix marks a keyword outside the OpenAPI standard.
 */
const UPLOAD_LIMIT = { 'x-max-body-bytes': API_LIMITS.uploadBytes };
/**
 * Pairs of status and response, which PATHS turns into an object. An object holds one response per
 * status, so of two codes with the same status the later one is described. Only 429 gets the
 * Retry-After header.
 */
const uploadFailures = Object.entries(UPLOAD_ERRORS).map(([code, { status, message }]) => [
  status,
  failure(message, status === 429 ? RETRY : undefined, { ok: false, error: { code, message } }),
]);

/**
 * The summary is required because the documentation's overview prints it for its rows. Other
 * OpenAPI keywords pass unchecked.
 */
type Operation = { summary: string; [keyword: string]: unknown };

/**
 * Used twice: as the paths of the description and as the source of the overview table, whose rows
 * follow this order. A new path therefore appears in both. Responses special to an operation are
 * written out and the common ones spread in after them, so a status given in both places would end
 * up as the common one. Creation's 202 allows any wait from one second, while the 202 of a single
 * task states the fixed one.
 */
export const PATHS: Record<string, Record<string, Operation>> = {
  '/v1/models': {
    get: { summary: '获取可用模型', responses: { 200: reply('当前可用的模型。', ref('ModelList')), ...failures(401, 429) } },
  },
  '/v1/balance': {
    get: {
      summary: '获取账号余额',
      responses: { 200: reply('账号余额和此 Key 的额度。', ref('Balance')), ...failures(401, 429) },
    },
  },
  '/v1/uploads/images': {
    post: {
      summary: '上传单张参考图片',
      operationId: 'uploadReferenceImage',
      requestBody: {
        required: true,
        content: {
          'multipart/form-data': { schema: ref('ImageUploadMultipart'), ...UPLOAD_LIMIT },
          'application/json': { schema: ref('ImageUploadJson'), example: UPLOAD_REQUEST, ...UPLOAD_LIMIT },
        },
      },
      responses: {
        200: reply('图片的公开地址。', ref('ImageUpload'), undefined, UPLOAD_REPLY),
        ...Object.fromEntries(uploadFailures),
      },
    },
  },
  '/v1/videos': {
    post: {
      summary: '创建视频任务',
      parameters: [
        parameter('header', 'Idempotency-Key', text('同一账号内，一个键只对应一份请求体。', { pattern: IDEMPOTENCY_KEY.source })),
      ],
      requestBody: { required: true, content: { 'application/json': { schema: ref('CreateVideoRequest') } } },
      responses: {
        200: reply('已受理；是否成功只看 status。', ref('VideoTask'), {
          ...MADE_KEY,
          'Idempotent-Replayed': text('重放的响应为 true。'),
        }),
        202: reply('已受理，结果待确认；继续查询此任务，不要重新创建。', ref('VideoTask'), { ...MADE_KEY, ...RETRY }),
        410: failure(CREATION_FAILURES[410]),
        422: failure(CREATION_FAILURES[422]),
        ...failures(400, 401, 402, 409, 429, 502, 503),
      },
    },
    get: {
      summary: '获取当前账号的任务历史',
      parameters: [
        parameter('query', 'limit', integer(undefined, { minimum: 1, maximum: 100, default: 20 })),
        parameter('query', 'cursor', text('上一页的 next_cursor。')),
      ],
      responses: { 200: reply('最近 24 小时的任务快照。', ref('VideoTaskList')), ...failures(401, 429) },
    },
  },
  '/v1/videos/{task_id}': {
    get: {
      summary: '刷新并获取单个任务',
      parameters: [TASK_ID],
      responses: {
        200: reply('任务的最新状态。', ref('VideoTask')),
        202: reply('video_result_pending：文件仍在准备。', ref('VideoTask'), PENDING_RETRY),
        ...failures(401, 404, 409, 429, 502, 503),
      },
    },
  },
  '/v1/videos/{task_id}/content': {
    get: content('读取成功视频（无需鉴权）', true),
    head: content('读取视频响应头（无需鉴权）', false),
  },
  '/v1/videos/{task_id}/revoke-link': {
    post: {
      summary: '兼容旧撤销接口（公开下载不支持撤销）',
      deprecated: true,
      parameters: [TASK_ID],
      responses: {
        200: reply('地址和任务均保持不变。', {
          type: 'object',
          properties: { revoked: { const: false }, public_download: { const: true } },
        }),
        ...failures(404),
      },
    },
  },
};

/**
 * Puts the parts together under the names that the references use: SCHEMAS for ref(), FAILURES for
 * failures() and TaskId for TASK_ID. Moving or renaming one of these leaves references that lead
 * nowhere, and the compiler won't notice.
 */
export const OPENAPI = {
  openapi: '3.1.0',
  info: {
    title: BRAND.publicApi,
    version: '1.1.0',
    description: [
      '模型随后台配置变化，接入前先读取模型列表。',
      '同一账号的所有 Key 共用余额、频率限制、任务记录和幂等范围。',
      '成片地址是公开的，上传图片不扣费。',
      '结果自首次确认成功起保留 24 小时，以 result_expires_at 为准（expires_at 为兼容字段）；任务和账务记录不随之删除。',
    ].join(''),
  },
  servers: [{ url: '/' }],
  security: [{ bearerAuth: [] }],
  paths: PATHS,
  components: {
    securitySchemes: { bearerAuth: { type: 'http', scheme: 'bearer', bearerFormat: `${API_KEY_PREFIX}…` } },
    parameters: { TaskId: { ...parameter('path', 'task_id', text('创建响应中的任务编号，原样使用。')), required: true } },
    schemas: SCHEMAS,
    responses: Object.fromEntries(
      Object.entries(FAILURES).map(([name, { status, about }]) => [name, failure(about, status === 429 ? RETRY : undefined)]),
    ),
  },
};
