// A top-up order as the cloud reports it, and what the panel says about it. Only the cloud decides that an order is paid.
import { cashierUrl } from '../../../../rules/cashier.ts';
import { own } from '../../../../rules/records.ts';

export interface PaymentOrder {
  id: string;
  provider: string;
  amount: number;
  credits: number;
  wallet: string;
  status: string;
  expires?: number;
  expired?: boolean;
  checkoutUrl?: string;
  qr?: string;
  createdAt?: number | string;
}

export interface PaymentChannel {
  provider: string;
  min: number;
  max: number;
}

export interface PaymentConfig {
  demo?: boolean;
  channels: PaymentChannel[];
  rate?: number;
  wallet?: string;
}

export const PRESETS = [10, 20, 50, 100, 200, 500, 1000];

const METHODS = { alipay: '支付宝', wechat: '微信支付' };
const STATUSES = { creating: '正在创建', pending: '等待付款', unknown: '创建结果待确认', paid: '已到账', closed: '已关闭' };

export const methodName = (provider: string): string => own(METHODS, provider) ?? provider;
export const statusText = ({ status }: PaymentOrder): string => own(STATUSES, status) ?? status;
export const yuan = (amount: number): string => `¥${Number(amount).toFixed(2)}`;
export const walletName = (wallet?: string): string => (wallet === 'team' ? '团队余额' : '余额');

export const offeredBy = (channel?: PaymentChannel): number[] =>
  channel ? PRESETS.filter(amount => amount >= channel.min && amount <= channel.max) : [];

export const isExpired = (order: PaymentOrder): boolean => order.expired === true || Date.now() >= (order.expires ?? Infinity);
export const isFinal = ({ status }: PaymentOrder): boolean => status === 'paid' || status === 'closed';
/** True if the order has expired, but may have been paid: the last known status doesn't tell. */
export const isExpiredUnconfirmed = (order: PaymentOrder): boolean => isExpired(order) && !isFinal(order);
/** True if the order isn't paid as far as we know, and can no longer be paid. */
export const hasEndedUnpaid = (order: PaymentOrder): boolean =>
  order.status !== 'paid' && (isExpired(order) || order.status === 'closed');
export const isAwaited = (order: PaymentOrder): boolean =>
  ['creating', 'pending', 'unknown'].includes(order.status) && !isExpired(order);
const isRunning = (order: PaymentOrder) => !isExpired(order) && order.expires !== undefined;
export const isPayable = (order: PaymentOrder): boolean => order.status === 'pending' && isRunning(order);
export const isRecoverable = (order: PaymentOrder): boolean => order.status === 'unknown' && isRunning(order);

/** The address of the payment page, or an empty text if the order can't be paid there. */
export const cashierOf = (order: PaymentOrder): string =>
  isPayable(order) && cashierUrl(order.checkoutUrl) ? order.checkoutUrl : '';

export function titleOf(order: PaymentOrder, hasCode: boolean): string {
  if (order.status === 'paid') return '充值已到账';
  if (isExpired(order)) return '订单已到期';
  if (order.status === 'closed') return '订单已关闭';
  if (cashierOf(order)) return '收银台付款';
  return hasCode ? '扫码完成充值' : '暂未取得付款二维码';
}

export function hintOf(order: PaymentOrder, hasCode: boolean): string {
  if (order.status === 'paid') return `本次已增加 ${order.credits} ${walletName(order.wallet)}，可关闭窗口继续创作。`;
  if (hasCode) return `请使用${methodName(order.provider)}扫一扫`;
  if (cashierOf(order)) return '请用手机扫描电脑收银台窗口里的收款码，只需扫一次。';
  return isAwaited(order) ? '支付服务尚未返回可用的付款入口，请查询订单结果；如已付款，请勿重复付款。' : '';
}

export function resumeLabel(order: PaymentOrder): string {
  if (!isPayable(order)) return '查看订单结果';
  return cashierOf(order) ? '查看收银台订单' : '查看付款二维码';
}

/** Describes the order's state: `status` is the long text for the panel, `result` the short one for the scan dialog. */
export function reportOf(order: PaymentOrder, demo: boolean): { status: string; result: string } {
  const lapsed = order.status !== 'paid' && isExpired(order);
  const state = lapsed ? '二维码已到期。如已付款，请查询支付结果，不要重复付款。' : statusText(order);
  const lines = (...all: (string | false)[]) => all.filter(Boolean).join('\n');
  return {
    status: lines(
      demo && '【模拟订单，不会收款】',
      `订单 ${order.id}`,
      `${methodName(order.provider)} · ${yuan(order.amount)} → ${order.credits} 余额`,
      order.status === 'unknown' ? `${state}：暂未取得付款信息，请查询结果；请勿重复付款。` : state,
    ),
    result: lines(
      demo && '模拟订单 · 不会真实收款',
      lapsed ? '订单已到期，如已付款请查询结果，不要重复付款。' : statusText(order),
    ),
  };
}
