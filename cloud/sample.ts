/*
 * Fills a new simulated cloud with models, accounts and opening credits, and lists those accounts
 * for programs that show them. The constant tables hold the data; `addSamples` writes them into
 * the catalog and the accounts, and books each balance as a movement in a wallet instead of
 * storing it on the account. Works, customers and a release come last and only on request, since
 * they build on the accounts. After that the tables serve only as a list of names: roles and
 * balances are read from the live state.
 */
import type { Account } from './account/accounts.ts';
import type { Model } from './video/catalog.ts';
import type { Cloud } from './index.ts';
import { addSampleCustomers } from './admin/sample-customers.ts';
import { addSampleRelease } from './releases/sample.ts';
import { addSampleWorks } from './sample-works.ts';
import { SAMPLE_PASSWORD } from './account/accounts.ts';

/**
 * Takes 90 % of the price and rounds it to three decimals in one step: 0.35 becomes 315 / 1000 =
 * 0.315.
 */
const tier = (resolution: string, price: number) => ({
  resolution,
  label: resolution.toUpperCase(),
  price,
  apiPrice: Math.round(price * 900) / 1000,
});

const RATIOS = ['16:9', '9:16', '1:1', '4:3', '3:4', '21:9'];

/**
 * Each model spreads these values first and then overrides some. The omitted fields have no
 * default, so the compiler demands them from every model, except `order`, which comes from the
 * position in the list.
 */
const BASIC: Omit<Model, 'id' | 'name' | 'apiName' | 'resolutions' | 'order'> = {
  billingMode: 'per_second',
  durations: [5, 10, 15],
  allowedRatios: RATIOS,
  supportsAudio: false,
  supportsVideo: false,
  supportsFirstFrame: false,
  supportsLastFrame: false,
  requiresMedia: false,
  maxImages: 4,
  maxAudios: 0,
  maxVideos: 0,
  eyeMaskEnabled: false,
  eyeMaskMode: 'classic',
  modelEnabled: true,
  apiEnabled: true,
  archived: false,
};

const models: Omit<Model, 'order'>[] = [
  {
    ...BASIC,
    id: 'yunjing-2-pro',
    name: '云境视频 2.0 专业版 · 多参考',
    apiName: '云境',
    resolutions: [tier('720p', 0.35), tier('1080p', 0.6), tier('4k', 1.5)],
    supportsAudio: true,
    supportsVideo: true,
    supportsFirstFrame: true,
    supportsLastFrame: true,
    maxImages: 9,
    maxAudios: 3,
    maxVideos: 3,
  },
  { ...BASIC, id: 'yunjing-2-lite', name: '云境视频 2.0 极速版', apiName: '云境', resolutions: [tier('720p', 0.2)] },
  {
    ...BASIC,
    id: 'rozudovu-2-pro',
    name: 'Rozudovu 2.0 Pro',
    apiName: 'Rozudovu',
    billingMode: 'per_task',
    resolutions: [tier('720p', 2.8), tier('1080p', 4.8)],
    durations: [4, 8, 12],
    allowedRatios: ['adaptive', ...RATIOS],
    supportsAudio: true,
    maxImages: 6,
    maxAudios: 1,
    eyeMaskEnabled: true,
  },
  {
    ...BASIC,
    id: 'rozudovu-1-5',
    name: 'Rozudovu 1.5 首尾帧',
    apiName: 'Rozudovu',
    billingMode: 'per_task',
    resolutions: [tier('480p', 0.8), tier('720p', 1.6)],
    durations: [5, 10],
    supportsFirstFrame: true,
    supportsLastFrame: true,
    requiresMedia: true,
    maxImages: 2,
  },
  {
    ...BASIC,
    id: 'heyan-cinema',
    name: '鹤岩电影镜头 · 高清交付',
    apiName: '鹤岩',
    resolutions: [tier('720p', 0.9)],
    durations: [5, 10],
    maxImages: null,
    upscale: '1080p',
  },
  {
    ...BASIC,
    id: 'shiguang-story',
    name: '拾光短片 · 纯文字',
    apiName: '拾光',
    billingMode: 'per_task',
    resolutions: [tier('720p', 0.5)],
    durations: [5],
    maxImages: 0,
  },
];

/**
 * `balance` isn't a field of the account. `addSamples` separates it from the rest and books it as
 * the opening movement.
 */
const PEOPLE: (Partial<Account> & Pick<Account, 'username' | 'role'> & { balance: number })[] = [
  { username: 'demo', role: 'user', balance: 500, apiAccess: true },
  { username: 'lowfund', role: 'user', balance: 0.5 },
  { username: 'studio', role: 'studio', balance: 2000, apiAccess: true },
  { username: 'studio01', role: 'user', balance: 80, studio: 'studio', teamNote: '分镜' },
  { username: 'studio02', role: 'user', balance: 20, studio: 'studio', teamNote: '剪辑' },
  { username: 'heavy', role: 'user', balance: 20_000 },
  { username: 'operator', role: 'admin', balance: 0 },
  { username: 'owner', role: 'admin', balance: 0, primaryAdmin: true },
];

/** The sample accounts with their present balance, for programs that list them. */
export function sampleAccounts({ accounts, tasks }: Cloud) {
  // Must come before the balances are read, so that whatever it books is already in them.
  tasks.settle();
  // An account that is no longer in the state gives an empty array, which `flatMap` drops.
  return PEOPLE.flatMap(({ username }) => {
    const account = accounts.accounts.get(username);
    return account ? [{ username, role: account.role, balance: accounts.balanceOf(accounts.walletOf(account)) }] : [];
  });
}

/** Fills an empty state. If `works` is true, also adds sample works, customers and a release, which most tests don't need. */
export function addSamples(cloud: Cloud, works: boolean) {
  const { accounts, catalog, clock, state } = cloud;
  // One existing account is enough to leave the state as it is. Opening credits are therefore not
  // booked twice, and `works` has no effect on a state that was filled without them.
  if (accounts.accounts.size) return;
  const password = accounts.hashPassword(SAMPLE_PASSWORD);
  const createdAt = clock.now() - 30 * 24 * 3_600_000;
  state.together(() => {
    for (const [order, model] of models.entries()) catalog.models.set(model.id, { ...model, order });
    for (const { balance, ...person } of PEOPLE) {
      // `person` is spread last so that its values win: `demo` and `studio` get API access despite
      // the default above it.
      const account = accounts.accounts.set(person.username, {
        loginName: person.username,
        email: `${person.username}@davedu.example`,
        password,
        createdAt,
        apiAccess: false,
        ...person,
      });
      // Accounts with a balance of 0, such as `operator`, get no movement at all. Of the others,
      // `studio01` gets a team fund by transfer, `lowfund` a recharge by an admin and `demo` a
      // recharge in cash.
      if (balance)
        accounts.move({
          id: `opening:${person.username}`,
          wallet: accounts.walletOf(account),
          kind: person.studio ? 'team_fund' : 'recharge',
          source: person.studio ? 'transfer' : person.username === 'lowfund' ? 'admin' : 'cash',
          amount: balance,
          // Recent enough for the daily gifts, which only go to those who have paid lately.
          at: clock.now() - 24 * 3_600_000,
        });
    }
  });
  // The works look up accounts such as `studio01` and rely on finding them, so they can only
  // follow the block above.
  if (!works) return;
  addSampleWorks(cloud);
  addSampleCustomers(cloud);
  addSampleRelease(cloud);
}
