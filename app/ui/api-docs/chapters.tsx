/*
 * Renders the written chapters of the API documentation in three blocks: setup and rules, creating
 * a task, and following it through to download, billing and errors. Field tables, status tables
 * and the list of operations are built from the same contract objects as the OpenAPI description,
 * so a change there reaches both. The sample records below are shared between chapters, and their
 * ids, parameters and amounts have to agree with one another. Limits written out in the prose are
 * plain text and have to be changed by hand.
 */
import type { VNode } from 'preact';
import { API_KEY_PREFIX } from '../../rules/brand.ts';
import { BILLING_MODES, type BillingMode } from '../../rules/prices.ts';
import { API_LIMITS, PLACEHOLDER_ORIGIN as SITE, UPLOAD_ERRORS } from '../../rules/public-api.ts';
import { CONTENT_REPLIES, CREATION_FAILURES, FAILURES, PATHS, UPLOAD_REPLY, UPLOAD_REQUEST } from './contract/openapi.ts';
import { SCHEMAS } from './contract/schemas.ts';
import { curlExample } from './examples.ts';
import { ClientLink, Fields, Rows, Sample, withOwnOrigin } from './parts.tsx';
import { BASH, CLIENT_USAGE, POLLING, PYTHON } from './samples.ts';

/**
 * The keys are link targets. Those with # must match an element id on the page, so renaming a
 * heading's id breaks its link without any error. The key that starts with a slash is a file, and
 * Introduction gives it a download attribute.
 */
const CONTENTS = {
  '#apiQuickStart': '接入准备',
  '#models': '读取模型',
  '#provider-examples': '模型标识',
  '#upload': '上传图片',
  '#create': '创建任务',
  '#image-example': '完整示例',
  '#poll': '查询和轮询',
  '#download': '预览和下载',
  '#errors': '错误处理',
  '/openapi.json': 'OpenAPI 描述',
};

/**
 * Builds a command for the shell. The address stands in single quotes, but the header needs double
 * quotes so that the shell fills in $API_KEY. Without more, the result is two lines ending at the
 * header; the upload sample passes its -F option and gets a third, with the backslash that joins
 * it.
 */
const curl = (path: string, more = '') =>
  `curl --fail-with-body '${SITE}${path}' \\\n  -H "Authorization: Bearer $API_KEY"${more && ` \\\n  ${more}`}`;
/**
 * The double quotes belong to the text, because the shell has to fill in $TASK_ID. The download
 * sample replaces the closing quote with ?download=1 and a new quote, so this string must go on
 * ending in one.
 */
const CONTENT = `"${SITE}/v1/videos/$TASK_ID/content"`;

/**
 * The one sample model. Its id also appears in the creation request and in TASK, and its price of
 * 0.18 per second is what TASK's amount is worked out from. Both spellings of the billing mode are
 * given, with equal values, as the contract promises.
 */
const MODEL = {
  ...{ id: 'your-model-id', object: 'video.model', name: '示例模型', billingMode: 'per_second', billing_mode: 'per_second' },
  ...{ resolutions: [{ value: '720p', label: '720P', price: 0.18 }], durations: [5, 10, 15] },
  ...{ supports_reference_audio: true, supports_reference_video: false, max_images: 9, max_audios: 3, max_videos: 0 },
  ...{ allowed_ratios: ['16:9', '9:16'], requires_media: false },
};
/**
 * The Record type demands an entry for each billing mode, so a new mode doesn't compile until it
 * is explained here. Creating takes the row order from BILLING_MODES, not from this object. The
 * second example is 0.18 × 15 = 2.70, the same sum as in TASK.
 */
const BILLING: Record<BillingMode, [amount: string, example: string]> = {
  per_task: ['所选分辨率的 API 单价', '单价 2.8，任何时长都是 2.8'],
  per_second: ['API 单价 × 请求的时长', '单价 0.18，15 秒是 2.70'],
};
/**
 * Used for the request sample and for the task that answers it. Each value has to be one that
 * MODEL offers: 720p is its resolution, 16:9 is among its ratios and 15 among its durations.
 */
const PARAMETERS = { resolution: '720p', ratio: '16:9', duration: 15 };
/**
 * A task that has been accepted but not finished, so url is an empty string and not absent. The
 * amount is already there because the charge is made at creation: 0.18 per second for 15 seconds
 * gives 2.7. The query, creation and history samples all show this record.
 */
const TASK = {
  id: 'task-example',
  object: 'video.task',
  model: MODEL.id,
  status: 'processing',
  ...PARAMETERS,
  url: '',
  amount: 2.7,
  created_at: '2026-01-01T08:00:00.000Z',
};
const VOICED_INPUT = {
  prompt: '@图1 是小林，小林使用 @音频1 的声音说：“我们出发吧。”',
  media: [
    { type: 'reference_image', url: `${SITE}/replace-with-uploaded-image.png`, name: '小林' },
    { type: 'reference_voice', url: `${SITE}/replace-with-public-voice.mp3`, name: '小林' },
  ],
};
/**
 * The figures have to add up: 100 − 2.7 = 97.3. The used part equals TASK's amount, as if that
 * task were the only one charged to the key.
 */
const QUOTA = {
  quotaLimit: 100,
  quotaUsed: 2.7,
  quotaRemaining: 97.3,
  quotaRevision: 1,
  quotaStartedAt: '2026-01-01T00:00:00.000Z',
};

/**
 * Table rows for the overview, made once when the module loads. HEAD gets no row of its own; a
 * path that has it is labelled GET / HEAD instead, so the nine operations in PATHS give eight
 * rows. That label goes to each remaining method of such a path, which is right as long as GET is
 * the only one.
 */
const operations = Object.entries(PATHS).flatMap(([path, methods]) =>
  Object.entries(methods)
    .filter(([method]) => method !== 'head')
    .map(([method, { summary }]) => [
      <b key="method">{methods.head ? 'GET / HEAD' : method.toUpperCase()}</b>,
      <code key="path">{path}</code>,
      summary,
    ]),
);

/**
 * The request limit is printed twice because reads and writes each have their own allowance of
 * that size, shared by an account's keys. In the contents, an undefined download attribute is left
 * off, so the # links still jump within the page. The image advice and the pixel limit fit
 * together: 2048 × 2048 is exactly 4,194,304 pixels, so a picture within the advised edge can't
 * exceed it.
 */
export const Introduction = (): VNode => (
  <>
    <h2 id="base">1. 接入地址和准备</h2>
    <p>
      接入地址是 <code>{withOwnOrigin(SITE)}</code>，所有路径从 <code>/v1</code> 开始，不要再加 <code>/api</code>。
    </p>
    <p>
      API 权限由管理员按账号开通。开通后，在网页 API 控制台（<code>/api-console</code>）或桌面端“账户与服务 → API 管理 →
      密钥与记录”创建 Key，两处是同一份列表。完整的 Key 只在创建时显示一次；每个 Key 可以单独设置累计消费额度。
    </p>
    <nav class="api-contents" aria-label="目录">
      {Object.entries(CONTENTS).map(([href, label]) => (
        <a key={href} class="btn s" href={href} download={href.startsWith('/') ? '' : undefined}>
          {label}
        </a>
      ))}
    </nav>
    <h2 id="rules">2. 通用规则</h2>
    <Rows
      heads={['项目', '规则']}
      rows={[
        ['鉴权', `请求头 Authorization: Bearer ${API_KEY_PREFIX}…。读取成片不需要鉴权；网页的登录状态不能代替 Key。`],
        ['请求格式', '创建任务使用 application/json，请求体最大 1 MB。'],
        [
          '频率限制',
          `每个账号每分钟最多 ${API_LIMITS.perMinute} 次读取，另有 ${API_LIMITS.perMinute} 次写入（上传和创建），所有 Key 合计。生成服务另有自己的并发限制。`,
        ],
        [
          '幂等',
          '创建时建议带 Idempotency-Key（8 至 128 位字母、数字或 ._:-）。同一账号内一个键只对应一份请求体；未带时服务按请求体生成，并在响应头中返回。要把相同内容再生成一次，请使用新键。',
        ],
        ['跨域', '响应带 Access-Control-Allow-Origin: *，但 Key 仍然不能放进浏览器代码。'],
      ]}
    />
    <p class="notice">参考素材必须是可公开读取的 HTTP(S) 地址。本地图片请先上传，再使用返回的 url。</p>
    <p id="api-reference-processing">
      管理员为模型开启挡眼处理后，服务会自动处理参考图、首帧和尾帧（classic、soft-black 或
      face-eyes-mouth），调用方无需传参。face-eyes-mouth
      在原图的眼部和嘴部加半透明白条，不改变构图；未检测到人脸的图片原样使用。处理失败时任务在扣费和提交前停止。
    </p>
    <p id="api-reference-validation">
      每张参考图都会在扣费前读取并检查，失败时返回 422，param 和 reference_index 指出是哪一张。未开启挡眼时，JPEG、PNG、WebP
      按原尺寸提交，单个文件最大 300 MiB。开启挡眼，或 GIF（取第一帧）、BMP 需要转换时，建议长边不超过 2048 像素；超过 4,194,304
      像素或任一边超过 16,384 像素会被拒绝。AVIF 不做转换。
    </p>
    <h2 id="endpoints">3. 接口总览</h2>
    <Rows heads={['方法', '路径', '用途']} rows={operations} />
  </>
);

/**
 * The keys given to Fields are prefixes for the field names: an empty one for the request itself
 * and input.media[]. for the entries of its media list. The upload error table turns UPLOAD_ERRORS
 * round, since there the code is the key and the status lies inside. The advice on recovery rests
 * on one rule: a key belongs to one request body, and a fresh upload changes the address in that
 * body, so the old key no longer fits it.
 */
export const Creating = (): VNode => (
  <>
    <h2 id="models">4. 读取模型</h2>
    <Sample of={curl('/v1/models')} />
    <p>
      列表只包含已启用且可用的模型，会随后台配置变化，每次接入前请重新读取；data
      为空时不能创建任务。max_images、max_audios、max_videos 是各类参考素材的数量上限，allowed_ratios 是可用比例，requires_media
      表示至少需要一个参考素材。
    </p>
    <Sample of={{ object: 'list', data: [MODEL] }} />
    <Rows heads={['计费方式', '金额', '例']} rows={BILLING_MODES.map(mode => [mode, ...BILLING[mode]])} />
    <p>计费方式由模型决定，请求不能更改；总额保留六位小数。API 单价可能与网页价格不同。</p>
    <h3 id="provider-examples">4.1 使用平台模型标识</h3>
    <p>
      示例中的 <code>{MODEL.id}</code> 只是占位，请替换为列表中真实的 id。匹配不到模型时返回 unknown_model，不提交、不扣费。
    </p>

    <h2 id="upload">5. 上传参考图片</h2>
    <p>每次上传一张 PNG、JPEG、GIF、WebP 或 AVIF，格式按图片内容识别。整个请求体最大 300 MiB。上传不扣费，也不创建任务。</p>
    <Rows
      heads={['形式', '字段', '说明']}
      rows={[
        ['multipart/form-data', 'file，可选 originalName', '推荐。由请求库生成 boundary，不要手写 Content-Type。'],
        ['application/json', 'dataUrl，可选 originalName', '完整的 data URL；Base64 会使体积增加约三分之一。'],
      ]}
    />
    <Sample id="upload-curl" of={curl('/v1/uploads/images', "-F 'file=@./reference.png'")} />
    <Sample id="upload-json" of={UPLOAD_REQUEST} />
    <Sample id="upload-response" of={UPLOAD_REPLY} />
    <p>返回的地址是公开的，且不会永久保留，请尽快使用。上传计入写入频率；上传不是幂等的，每次成功都会得到新地址。</p>
    <Rows
      id="upload-errors"
      heads={['状态', '错误码', '说明']}
      rows={Object.entries(UPLOAD_ERRORS).map(([code, { status, message }]) => [status, code, message])}
    />

    <h2 id="create">6. 创建视频任务</h2>
    <Fields of={{ '': SCHEMAS.CreateVideoRequest, 'input.media[].': SCHEMAS.Media }} />
    <h3 id="audio-reference-names">参考音频与角色</h3>
    <p>
      提示词中的 @音频1、@音频2 按 reference_voice 的先后顺序对应，图片另按 @图1 编号。name
      只是名称，哪个角色用哪段声音要在提示词里写明。
    </p>
    <Sample id="audio-reference-example" of={{ input: VOICED_INPUT }} />
    <p id="api-model-media-limits" class="notice">
      Ziri-2.5-vy：参考音频须与图片或视频一起使用；单段最大 15 MiB，合计最大 64 MiB，总时长不超过 30.2
      秒（重复引用重复计算），建议每段至少 2 秒。参考时长与成片时长是两项独立的限制。
    </p>
    <Sample of={curlExample(SITE, { model: MODEL.id, input: { prompt: '清晨的竹林，镜头缓缓推近' }, parameters: PARAMETERS })} />
    <p>
      200 或 202 带有 id 即表示已受理：保存 id，此后只查询，不再创建。是否成功只看 status。202 表示结果待确认：processing_stage 为
      preparing 时素材仍在准备，reconciliation_required 为 true
      时提交仍在核对。超时或没有收到响应时，使用同一个键和同一份请求体重发。
    </p>
    <Sample of={TASK} />

    <h2 id="image-example">7. 本地图片生成视频：完整示例</h2>
    <h3>Bash（curl 和 jq）</h3>
    <Sample of={BASH} />
    <h3>Python（requests）</h3>
    <Sample of={PYTHON} />
    <p>
      恢复时不要重新上传：新地址会改变请求体。Bash 只重复最后一条命令，Python
      使用原状态文件再次运行。只有确实要新建任务时，才使用新的幂等键或状态文件。
    </p>
    <h3 id="recovery-client">可恢复的 Node.js 客户端</h3>
    <p>
      <ClientLink />
      。它创建一个任务、等待完成并校验下载，中断后可继续。Key 只放在环境变量里，不会写入脚本或状态文件。
    </p>
    <Sample of={CLIENT_USAGE} />
  </>
);

/**
 * The polling example is a sum to keep in step with API_LIMITS.perMinute: ten tasks asked every 3
 * seconds make 200 reads a minute. Both ends of a byte range count, so 0-1048575 is exactly 1 MiB.
 * In the last table the rows that apply only to creation follow the general ones, so 410 and 422
 * stand after 503. CONTENT_REPLIES has whole numbers as keys, which JavaScript lists in ascending
 * order however they are written.
 */
export const Following = (): VNode => (
  <>
    <h2 id="poll">8. 查询任务和轮询</h2>
    <Sample of={curl(`/v1/videos/${TASK.id}`)} />
    <p>
      按 2、4、8、15 秒逐步放慢查询。多个任务请统一调度：十个任务每 3 秒查一次就会超过频率限制。收到 202 和 video_result_pending
      时，等待 Retry-After 后再查同一任务。等待结束不代表任务失败。
    </p>
    <Fields of={{ '': SCHEMAS.VideoTask }} />
    <Sample of={POLLING} />

    <h2 id="list">9. 读取任务历史</h2>
    <Sample of={curl('/v1/videos?limit=20')} />
    <Sample of={{ object: 'list', data: [TASK], has_more: false, next_cursor: '' }} />
    <p>
      列表是最近 24 小时的快照，处理中的任务要单独查询才会刷新。limit 为 1 至 100；has_more 为 true 时，把 next_cursor 作为 cursor
      读取下一页。
    </p>

    <h2 id="download">10. 预览和下载</h2>
    <Sample of={`# 完整下载\ncurl --fail -L ${CONTENT.replace(/"$/, '?download=1"')} -o video.mp4`} />
    <Sample of={`# 只读响应头\ncurl --fail -I ${CONTENT}`} />
    <Sample of={`# 读取前 1 MiB\ncurl --fail -L -H 'Range: bytes=0-1048575' ${CONTENT} -o part.bin`} />
    <p>
      成片地址是公开的，知道地址的人都能读取，直到结果到期或任务被删除；播放和下载不会延长保留时间。旧链接中的 e、v、s
      参数会被忽略。旧的 revoke-link 接口不会撤销任何地址，只返回 revoked: false。
    </p>
    <Rows heads={['状态', '含义']} rows={Object.entries(CONTENT_REPLIES)} />

    <h2 id="balance">11. 余额、计费和保留时间</h2>
    <Sample of={curl('/v1/balance')} />
    <Sample of={{ object: 'balance', username: 'your-account', unlimited: false, credits: 497.3, key_quota: QUOTA }} />
    <p>
      key_quota 是此 Key 的累计消费上限，不是独立的钱包：null 表示不限，0
      表示不能新建付费任务。预扣计入已用，退款会恢复额度，修改上限不会清零已用；额度用完后仍可查询。
    </p>
    <p>
      创建时预扣余额。提交失败、任务明确失败或被取消时，按任务记录的 amount 退回一次。上传、查询和下载不扣费，管理员的任务金额为
      0。结果自首次确认成功起保留 24 小时，到期不退款，任务和账务记录继续保留。
    </p>

    <h2 id="errors">12. 错误处理</h2>
    <Rows
      id="api-rate-limit-states"
      heads={['情况', '做法']}
      rows={[
        ['409 request_in_progress，429 rate_limit_exceeded', '等待 Retry-After，使用原键和原请求体重发。'],
        [
          '429 provider_rate_limited',
          '仅当 video_submitted 为 false、pre_submit_validation 为 true 且 retryable 不为 false 时，等待后重发。',
        ],
        [
          'request_state_uncertain，idempotency_outcome_unknown，或 retryable 为 false',
          '停止自动创建，保留幂等键和追踪编号，联系管理员核对。',
        ],
        ['已得到 id（包括 202 待核对）', '只查询此任务。若最终为 failed，停止查询，核对账务并放慢后续提交。'],
      ]}
    />
    <p>
      任务的 error 是失败原因，message 只是进度说明。失败原因为空时，不能据此判断是参数或内容问题。错误响应的 error
      有对象和字符串两种形式：
    </p>
    <Sample of={{ ok: false, error: { code: 'insufficient_credits', message: '余额不足，请充值后重试' } }} />
    <Sample of={{ ok: false, error: '生成服务暂时不可用', upstreamStatus: 503 }} />
    <Fields of={{ '': SCHEMAS.Error }} />
    <Rows
      heads={['状态', '含义和处理']}
      rows={[...Object.values(FAILURES).map(({ status, about }) => [status, about]), ...Object.entries(CREATION_FAILURES)]}
    />
    <p>反馈问题时请提供任务编号、提交时间、HTTP 状态、错误码和实际账务，不要发送 Key、素材地址或提示词。</p>
  </>
);
