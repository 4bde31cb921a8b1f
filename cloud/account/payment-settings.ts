// What the administration sets for top-ups: how many credits one yuan buys, and the payment channels.
import type { Cloud } from '../index.ts';

type Store = Pick<Cloud, 'state'>;

export const PROVIDERS = ['alipay', 'wechat'] as const;

export interface Channel {
  /** New each time the channel's settings are saved. */
  id: string;
  provider: (typeof PROVIDERS)[number];
  gateway: string;
  pid: string;
  channelId: string;
  min: number;
  max: number;
  enabled: boolean;
  /** The simulated gateway signs nothing, so the key itself is not kept. */
  merchantKeySaved: boolean;
}

const rates = ({ state }: Store) => state.table<{ rate: number }>('rates');
export const rateOf = (cloud: Store): number => rates(cloud).get('current')?.rate ?? 1;
export const setRate = (cloud: Store, rate: number) => rates(cloud).set('current', { rate });

export const savedChannels = ({ state }: Store) => state.table<Channel>('payment-channels');

export const channelsOf = (cloud: Pick<Cloud, 'state' | 'hosts'>): Channel[] =>
  PROVIDERS.map(
    provider =>
      savedChannels(cloud).get(provider) ?? {
        ...{ id: `${provider}-1`, provider, gateway: `${cloud.hosts.gateway}/xpay/epay/`, pid: '10086', channelId: '' },
        ...{ min: 10, max: 1000, enabled: true, merchantKeySaved: true },
      },
  );

/** The channels as a paying user sees them. */
export const openChannels = (cloud: Pick<Cloud, 'state' | 'hosts'>) =>
  channelsOf(cloud)
    .filter(channel => channel.enabled)
    .map(({ provider, min, max }) => ({ provider, min, max }));
