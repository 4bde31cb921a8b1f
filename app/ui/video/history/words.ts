// The texts in a row of the video history.
import { ledgerText } from '../../../rules/prices.ts';
import { isObject, own, stringOf } from '../../../rules/records.ts';
import type { HistoryTask } from './state.ts';

const LONGEST_PROMPT = 160;

/**
 * Line breaks and runs of spaces become one space before the length is measured. A prompt of 200
 * characters becomes 160 and an ellipsis.
 */
export function historyTaskPrompt(row: Pick<HistoryTask, 'prompt'>): string {
  const prompt = row.prompt.replace(/\s+/g, ' ').trim();
  if (!prompt) return '未记录提示词';
  return prompt.length > LONGEST_PROMPT ? `${prompt.slice(0, LONGEST_PROMPT)}…` : prompt;
}

/**
 * The order matters: a source that matches both patterns, such as `web-api`, is labelled as API.
 * An empty source counts as the web page, and an unknown one is shown as it is.
 */
export function historySourceLabel(source: string): string {
  if (/api|external/i.test(source)) return 'API 接口';
  return !source || /web|front|site|browser|网页|前台/i.test(source) ? '网页前台' : source;
}

export function historyTaskMetaText({ resolution, ratio, duration, amount }: HistoryTask): string {
  // Only a fraction of nothing but zeros is cut: 2 gives `2`, while 0.5 stays `0.500000`.
  const price = amount === null ? '' : `${amount.toFixed(6).replace(/\.0+$/, '')} 余额`;
  return [resolution, ratio, duration > 0 ? `${duration}秒` : '', price].filter(Boolean).join(' · ') || '参数未记录';
}

const BILLING_LABELS: Record<string, string> = {
  free: '免扣费',
  not_charged: '未扣费',
  charged: '已扣费',
  refunded: '已退款',
  partial_refund: '部分退款',
  refund_pending: '退款待处理',
  pending: '扣费状态待核对',
};

export function billingLine(billing: unknown): string {
  if (!isObject(billing)) return '消费记录待同步';
  const { expected, actual, refunded, status } = billing;
  const label = own(BILLING_LABELS, stringOf(status)) ?? '待核对';
  return `预计费用 ¥${ledgerText(expected)} · 实际扣费 ¥${ledgerText(actual)} · 已退款 ¥${ledgerText(refunded)} · ${label}`;
}
