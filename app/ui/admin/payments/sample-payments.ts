// Answers the top-up tab from the page's memory, because users of the demonstration can't change real channels.
import { objectOf } from '../../../rules/records.ts';
import type { ConsoleRequestOptions } from '../frame/request.ts';
import type { PaymentChannelSettings } from './payments.tsx';

const HOUR = 3_600_000;
/**
 * The channels start with nothing but a provider. Having no protocol, they count as not
 * configured, and the tab fills in its defaults.
 */
const channels = new Map<string, PaymentChannelSettings>(['alipay', 'wechat'].map(provider => [provider, { provider }]));
const ORDERS = [
  { id: 'P-sample-2', username: 'demo', provider: 'wechat', amount: 50, credits: 50, status: 'pending', createdAt: Date.now() },
  {
    ...{ id: 'P-sample-1', username: 'studio', provider: 'alipay', amount: 500, credits: 500, wallet: 'team' },
    ...{ status: 'paid', tradeId: 'T-sample-1', createdAt: Date.now() - 5 * HOUR },
  },
];

/**
 * Orders are recognised by their path; any other request that isn't a PUT gets the settings.
 */
function answer(path: string, { method, json }: ConsoleRequestOptions): object {
  if (path.includes('/orders')) return { orders: ORDERS, more: false };
  if (method !== 'PUT') return { paymentProtocols: ['epay'], channels: [...channels.values()] };
  // The last part of the path names the channel: `/api/admin/payments/settings/wechat` gives
  // `wechat`.
  const provider = path.split('/').at(-1) ?? '';
  const { merchantKey, ...fields } = objectOf(json);
  // The typed key isn't stored, just the fact that there is one. A blank key keeps the earlier
  // answer, matching the form's hint.
  const merchantKeySaved = Boolean(merchantKey) || channels.get(provider)?.merchantKeySaved;
  const settings = { ...fields, provider, merchantKeySaved, notifyUrl: `${location.origin}/api/payments/notify/${provider}` };
  channels.set(provider, settings);
  return { settings };
}

/**
 * Being async, it turns an error in `answer` into a rejection, as a real request would. The cast
 * to `Reply` isn't checked.
 */
export const sampleRequest = async <Reply>(path: string, options: ConsoleRequestOptions = {}) => answer(path, options) as Reply;
