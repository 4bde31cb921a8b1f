// Decides what is possible after a failed extraction request. A new, paid request is offered only if the old one surely failed.
import { objectOf, own, stringOf } from '../records.ts';

export interface ExtractionFailure {
  code: string;
  /** The request has permanently failed, so a new one for the chunk is safe. */
  retryable: boolean;
  /** The cloud doesn't know the request: it may be sent again under the same id. */
  resubmit: boolean;
  message: string;
}

const EVIDENCE_MISMATCH = 'script_source_evidence_mismatch';
const MISSING = 'script_request_missing';

/**
 * Being a key here is what makes a code retryable. Add one only if its request can no longer
 * succeed, because the user is then told to start a new model call.
 */
const TERMINAL_TEXTS: Readonly<Record<string, string>> = {
  [EVIDENCE_MISMATCH]: '引用原文校验失败，未接受不实引用。',
  script_output_incomplete: '模型输出被截断或不完整。',
  script_output_invalid_json: '模型没有返回有效 JSON。',
  script_output_invalid_schema: '模型输出字段或原文依据缺失。',
  invalid_upstream: '模型输出未通过解析校验。',
  upstream_rejected: '本批请求被服务拒绝，未取得解析结果。',
  upstream_timeout: '本批 API 接口响应超时，未取得解析结果。',
  insufficient_credits: '余额不足，本批未调用模型。',
};

const UPDATE_FIRST = '请先完成客户端更新，再继续提取。';
const OPEN_TEXTS: Readonly<Record<string, string>> = {
  [MISSING]: '尚未查到原请求，不能据此确认之前没有提交。',
  request_conflict: '原请求编号与输入不一致，请保留草稿并联系管理员核对。',
  not_configured: '平台尚未开通资产提取服务，请联系管理员。',
  desktop_update_required: UPDATE_FIRST,
  client_update_required: UPDATE_FIRST,
  desktop_update_preparing: UPDATE_FIRST,
};

const MISMATCH_REASONS: Readonly<Record<string, string>> = {
  punctuation_difference: '标点与原文不同',
  not_in_source: '引用不是本批连续原文（可能改写、删词或引用了其他批次）',
  source_too_long: '引用超过长度要求',
  invalid_source_reference: '原文片段编号无效',
};

function mismatchText({ total, issues }: Record<string, unknown>): string {
  // A total that isn't a whole number counts as 0, and 0 or less leaves the count out of the
  // message. Larger totals are capped at 4000.
  const count = typeof total === 'number' && Number.isInteger(total) ? Math.min(total, 4000) : 0;
  // The set names a repeated reason once, in order of first appearance, and reasons outside
  // `MISMATCH_REASONS` drop out. A total of 3 with the issues source_too_long, not_in_source,
  // source_too_long gives “共 3 处。” and two sentences.
  const reasons = new Set(Array.isArray(issues) ? issues.map(issue => stringOf(objectOf(issue)['reason'])) : []);
  const texts = [...reasons].map(reason => own(MISMATCH_REASONS, reason)).filter(Boolean);
  return (count > 0 ? ` 共 ${count} 处。` : '') + texts.map(text => `${text}。`).join('');
}

function advice(code: string, retryable: boolean): string {
  // This code and upstream_timeout are retryable too, so both must be tested before the general
  // retryable branch, or their own advice would never appear.
  if (code === 'insufficient_credits') return '充值后点击“重试本批”继续，已完成内容保留。';
  if (code === 'upstream_timeout') return '可稍后或更换推理模型后，点击“重试本批”；将重新调用模型，不会自动重试。';
  if (retryable) return '核对原文或选择其他推理模型后，点击“重试本批”；将重新调用模型，不会自动重试。';
  if (code === MISSING) return '如需继续，请主动点击“沿用原编号提交”；迟到请求仍由同一编号保护。';
  return '点击“查询原任务”只读取状态，不会重新调用模型。';
}

/** `error` carries `code` and `details`; `work.index` counts from 0. */
export function extractionFailure(
  error: unknown,
  work: { index: number; total: number },
  request: { requestId: string },
): ExtractionFailure {
  const fields = objectOf(error);
  const details = objectOf(fields['details']);
  // An error without a code gets one that is in neither table, so it counts as unresolved: no
  // retry, no resubmission, and the default text.
  const given = stringOf(fields['code']) || 'request_unconfirmed';
  const code = given === 'invalid_upstream' && details['type'] === 'source_evidence_mismatch' ? EVIDENCE_MISMATCH : given;
  const terminal = own(TERMINAL_TEXTS, code);
  const retryable = terminal !== undefined;
  // Because `index` counts from 0, it is also the number of chunks before this one: index 2 of 5
  // prints batch 3 / 5 and 2 batches of saved progress.
  const message = [
    `第 ${work.index + 1} / ${work.total} 批：`,
    terminal ?? own(OPEN_TEXTS, code) ?? '原请求状态尚未确认，请查询原任务，勿重复提交。',
    code === EVIDENCE_MISMATCH ? mismatchText(details) : '',
    advice(code, retryable),
    ` 已保存原文及 ${work.index} 批进度。原请求编号：${request.requestId}`,
  ].join('');
  return { code, retryable, resubmit: code === MISSING, message };
}
