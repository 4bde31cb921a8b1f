import {
  conciseGenerationDiagnostic,
  publicNoticeText,
  redactGenerationDiagnostic,
  SERVICE,
  textOf,
} from './notice-redaction.ts';
import { factsOf, refundPattern, upstreamFundingNotice } from './notice-shortage.ts';
import { isObject, own } from './records.ts';
import { cut } from './text.ts';

export { conciseGenerationDiagnostic, publicNoticeText, redactGenerationDiagnostic } from './notice-redaction.ts';
export { creditDiagnosticEvidenceText, isInsufficientComputeError, upstreamFundingNotice } from './notice-shortage.ts';

/**
 * Turns errors into texts for customers. Errors from the cloud can contain a supplier's name, addresses or keys. They are stored
 * unchanged and pass through here when they are shown, so that today's rules also apply to old records.
 */

export const REFERENCE_PROCESSING_MESSAGES: Readonly<Record<string, string>> = Object.freeze({
  unknown: '此任务未保存人脸处理记录',
  disabled: '提交时未开启自动挡眼',
  not_needed: '未使用参考图片，无需处理',
  processed: '已完成挡眼处理',
  no_face: '未检测到人脸，使用原图',
  failed: '图片处理失败，未提交生成',
  not_processed: '未处理（前面的图片处理失败）',
});

/** Says what happened to the faces in a reference picture. */
export const referenceProcessingStatusText = (status: unknown): string =>
  own(REFERENCE_PROCESSING_MESSAGES, String(status)) ?? (REFERENCE_PROCESSING_MESSAGES['unknown'] as string);

const CODE_TEXTS: Readonly<Record<string, string>> = {
  content_moderation_failed: '提示词或参考素材未通过内容审核，请修改后重试',
  content_policy_violation: '内容未通过安全审核，请修改提示词或参考素材后重试',
  insufficient_credits: '生成服务返回积分不足，请联系管理员核查该任务使用的账户积分',
  insufficient_quota: '生成服务返回可用额度不足，请联系管理员核查额度',
  insufficient_balance: '生成服务返回余额不足，请联系管理员核查余额',
  no_available_accounts: '生成服务当前没有可用账号，请联系管理员检查账号状态',
  rate_limit_exceeded: '生成服务请求频率超过限制，请稍后重试',
};

export const generationDiagnosticCodeText = (value: unknown): string => own(CODE_TEXTS, textOf(value).toLowerCase()) ?? '';

/** True if preparing the references failed on this computer, before the video was submitted. */
export const isLocalReferencePreparationError = (value: unknown): boolean =>
  /^(?:(?:任务\s*#?\s*[\d()（）-]*\s*)?提交失败[：:]\s*)?(?:处理第\s*\d+\s*张参考图|下载第\s*\d+\s*张参考图|上传第\s*\d+\s*张处理后的参考图|读取模型挡眼设置|读取本地挡眼设置|同步本地挡眼设置)[\s\S]*；视频尚未提交$/.test(
    textOf(value),
  );

/** True if a supplier's error mentions a face or a real person. */
export function isPrivateFaceGenerationError(value: unknown): boolean {
  const text = textOf(value);
  if (isLocalReferencePreparationError(text) || Object.values(REFERENCE_PROCESSING_MESSAGES).includes(text)) return false;
  return /人脸|面部|脸部|真人|肖像|真实人物|\b(?:faces?|facial|faceid|portrait)\b|\breal\s+(?:person|people|human)/i.test(
    text.replace(/[_-]+/g, ' '),
  );
}

const lastFact = new RegExp(`[；;，,。\\s]*${refundPattern}[。\\s]*$`);
const PLACEHOLDERS = [
  /^(?:生成服务返回)?\s*错误码 \d+，未提供具体原因。$/,
  /^生成服务返回 [A-Z][A-Z0-9_]*（错误码 \d+），未提供具体原因。$/,
  /^(?:ok|success|succeeded|successful|accepted|失败|failed|failure|error|成功|请求成功|操作成功|(?:视频|图片)?生成失败|任务失败|请求失败|(?:generation|task|request)[ _-]failed)(?:[，,。.!！；;\s]*(?:请稍后重试|请重试|please try again(?: later)?))?[.!。！\s]*$/i,
];

/** True if a text gives no reason: it only says that something failed or succeeded, or only names an error code. */
export function isGenericGenerationDiagnostic(value: unknown): boolean {
  const text = textOf(value).replace(lastFact, '');
  return PLACEHOLDERS.some(pattern => pattern.test(text));
}

const TASK_FAILURE = /^(?:官网|官方平台|DesignKit|生成服务)\s*任务失败\s*[：:]\s*/i;
const RETRY_ADVICE =
  /生成失败，请稍后重试；如果持续失败，请修改提示词或重新上传素材[。.]?|Generation failed\. Please try again later\. If the issue persists, revise your prompt or upload the media again\./gi;
const NO_RESULT =
  /(?:晴川|Qingchuan|生成服务)?未返回视频地址[（(]SSE\s+无\s+media_result[；;]\s*模型\s+[\w./-]+[；;]\s*事件\s+[\w、 ,.-]+[。. ]\s*正式版约\s*\d+(?:\.\d+)?\s*积分\/秒[，,]\s*若号积分不足也会表现为无成片[）)]/gi;
const IMAGE_TEXTS: Readonly<Record<string, string>> = {
  '图片生成超时，请稍后重试': '生图请求超时，可能发生在生成响应或图片下载阶段；具体原因待核查',
  '生图接口未返回图片，请检查模型和请求参数': '上游生图响应中没有图片数据，本次未取得有效图片',
};
const MISSING_REFERENCE =
  /^(?:提交失败[：:]\s*)?参考素材未齐全：[\s\S]*；请在“修改提示词”中补齐对应素材，或删除不再使用的引用；视频尚未提交$/;
const UNREADABLE_REFERENCE = /^(?:提交失败[：:]\s*)?参考(?:图片|音频|视频)“.*”无法读取：([\s\S]*)；视频尚未提交$/;

/** True for failures about the customer's own files, unless the reason is a face in a picture. */
function isUserContent(text: string): boolean {
  const reason = UNREADABLE_REFERENCE.exec(text)?.[1];
  return reason === undefined ? MISSING_REFERENCE.test(text) : !isPrivateFaceGenerationError(reason);
}

const isGatewayPage = (text: string): boolean =>
  /\bHTTP\s*523\b/i.test(text) && /上游网关返回\s*HTML\s*错误页|\borigin\s+is\s+unreachable\b/i.test(text);

/** Turns one diagnostic text into the text that a customer reads. */
export function publicGenerationErrorText(value: unknown, wide = false): string {
  let text = textOf(value);
  text = generationDiagnosticCodeText(text) || text;
  const fromTask = TASK_FAILURE.test(text);
  if (fromTask)
    text = text
      .replace(TASK_FAILURE, '')
      .replace(/(?:官网|官方平台|生成服务)未提供更具体原因[。.]?\s*/g, '')
      .replace(/实际扣费待(?:独立)?(?:核验|核对)[。.]?\s*/g, '')
      .trim();
  text = text
    .replace(RETRY_ADVICE, '请修改提示词或更换素材。')
    .replace(
      /^生图接口请求失败（HTTP (\d{3})），请检查后台模型与尺寸配置(?=；|$)/,
      '上游生图服务返回错误（HTTP $1），本次未取得有效图片',
    );
  text = (own(IMAGE_TEXTS, text) ?? text).replace(NO_RESULT, `${SERVICE}未返回视频地址，未取得有效成片`);
  if (isUserContent(text)) return publicNoticeText(text);
  if (isGatewayPage(text)) {
    const facts = factsOf(text, 'gateway');
    return `服务器暂时无法连接，请稍后查看原任务；若持续出现，请联系管理员。${facts.length ? `${facts.join('；')}。` : ''}`;
  }
  const result = conciseGenerationDiagnostic(redactGenerationDiagnostic(text, [], wide));
  return upstreamFundingNotice(result) || (fromTask && result.length > 160 ? `${cut(result, 159)}…` : result);
}

const MAX_DEPTH = 8;
const MESSAGE_FIELDS = [
  'error',
  'message',
  'msg',
  'err_msg',
  'error_message',
  'errorMessage',
  'reason',
  'fail_reason',
  'failure_reason',
  'detail',
  'details',
  'userMessage',
  'errors',
  'data',
] as const;
const DETAIL_FIELDS = ['detail', 'details', 'reason', 'fail_reason', 'failure_reason'] as const;

type Fields = Record<string, unknown>;

const isWrapper = (error: unknown): boolean =>
  typeof error === 'string' && /请求失败\s*[（(]HTTP\s*\d+[）)][：:]?$/.test(error.trim());

/** The upper-case type and status that a gateway gives in place of a message. */
function gatewayPair(fields: Fields): string {
  const pair = isObject(fields['code']) ? fields['code'] : fields;
  const type = pair['Type'];
  const code = String(pair['Code'] ?? '');
  if (typeof type !== 'string' || !/^[A-Z][A-Z0-9_]{1,79}$/.test(type) || !/^[1-5]\d\d$/.test(code)) return '';
  return `${SERVICE}返回 ${type}（错误码 ${code}），未提供具体原因。`;
}

/** The text for a record without a message, taken from its state or code. */
function stateText(fields: Fields, depth: number, wide: boolean): string {
  const status = fields['status'] || fields['state'];
  if (typeof status === 'string') {
    const text = status.trim();
    const reason = /^(?:FAILED|FAILURE|ERROR|REJECTED|CANCELLED|CANCELED)\s*[:：]\s*([\s\S]+)$/i.exec(text)?.[1];
    if (reason) return customerErrorDetail(reason, depth + 1, wide);
    if (/^失败\s*\d*\s*[:：]/.test(text)) return customerErrorDetail(text, depth + 1, wide);
  }
  const code = fields['code'] ?? fields['error_code'];
  if (Number.isSafeInteger(code)) return `${SERVICE}返回错误码 ${code}，未提供具体原因。`;
  return customerErrorDetail(code, depth + 1, wide);
}

/** Searches an error value of any form for its most useful text. */
export function customerErrorDetail(value: unknown, depth = 0, wide = false): string {
  if (value === undefined || value === null || depth > MAX_DEPTH) return '';
  if (typeof value === 'string') {
    const text = value.trim();
    if (!/^[{[]/.test(text)) return publicGenerationErrorText(text, wide);
    let parsed: unknown;
    try {
      parsed = JSON.parse(text);
    } catch {
      return publicGenerationErrorText(text, wide);
    }
    return customerErrorDetail(parsed, depth + 1, wide);
  }
  if (typeof value !== 'object') return '';
  const fields = value as Fields;
  // Only an error about the customer's own wallet has these fields. One about a supplier's balance has `upstreamStatus`.
  if (
    fields['code'] === 'insufficient_credits' &&
    !fields['upstreamStatus'] &&
    Object.hasOwn(fields, 'credits') &&
    Object.hasOwn(fields, 'requiredCredits')
  )
    return '当前账户需要充值后再提交';
  if (isLocalReferencePreparationError(fields['error'])) return publicGenerationErrorText(fields['error'], wide);

  const candidates = Array.isArray(value)
    ? value
    : [...(isWrapper(fields['error']) ? ['detail', 'data'] : []), ...MESSAGE_FIELDS].map(name => fields[name]);
  let fallback = '';
  for (const candidate of candidates) {
    const text = customerErrorDetail(candidate, depth + 1, wide);
    if (!text) continue;
    if (isGenericGenerationDiagnostic(text)) {
      fallback ||= text;
      continue;
    }
    const parts = [text];
    const add = (more: string) => {
      if (more && !parts.some(part => part.includes(more))) parts.push(more);
    };
    for (const name of DETAIL_FIELDS) {
      if (fields[name] === candidate) continue;
      const more = customerErrorDetail(fields[name], depth + 1, wide);
      if (!isGenericGenerationDiagnostic(more)) add(more);
    }
    factsOf(fallback).forEach(add);
    return parts.join('；');
  }

  const pair = gatewayPair(fields);
  const result = pair ? publicGenerationErrorText(pair, wide) : stateText(fields, depth, wide) || fallback;
  const facts = factsOf(fallback).filter(fact => !result.includes(fact));
  return conciseGenerationDiagnostic([result, ...facts].filter(Boolean).join('；'));
}

/** The text that a customer reads for any error value. Empty if there is nothing to say. */
export function customerErrorMessage(value: unknown, depth = 0, wide = false): string {
  const text = customerErrorDetail(value, depth, wide);
  if (!isGenericGenerationDiagnostic(text) || !/失败|failed|failure|error/i.test(text)) return text;
  return `生成失败，未提供具体原因，请联系管理员核查。${factsOf(text).join('；')}`;
}

/** Published as `RozudovuNotice`. */
export const notice = Object.freeze({
  /** For the program's own status lines and dialogs. */
  text: (value: unknown): string => publicNoticeText(value),
  /** For errors from the cloud. */
  error: (value: unknown): string => customerErrorMessage(value),
});
