import { createHash, randomBytes, randomUUID, scryptSync, timingSafeEqual } from 'node:crypto';
import type { Clock } from '../core/clock.ts';
import { type Json, Refusal } from '../core/http.ts';
import type { State } from '../core/state.ts';

export type Role = 'user' | 'studio' | 'admin';

export interface Account {
  /** The key of the account everywhere; never changes. */
  username: string;
  loginName: string;
  email: string;
  role: Role;
  primaryAdmin?: true;
  password: string;
  createdAt: number;
  apiAccess: boolean;
  blocked?: true;
  deletedAt?: number;
  /** The studio whose employee this is. */
  studio?: string;
  teamNote?: string;
  /** Special prices for this account and its employees, by `{model}:{resolution}`, plus `:api` for the public interface. */
  prices?: Record<string, number>;
  pricesRevision?: number;
  /** The computers on which it has signed in. */
  machines?: string[];
}

export const SOURCES = ['signin', 'invite', 'admin', 'transfer', 'marketplace', 'legacy', 'cash'] as const;
export type Source = (typeof SOURCES)[number];
type Parts = Partial<Record<Source, number>>;

/** One change of a wallet's balance. Amounts are whole millionths, so that sums stay exact. */
export interface Entry {
  id: string;
  wallet: string;
  kind: string;
  units: number;
  parts: Parts;
  at: number;
  actor: string;
  note: string;
  /** What the entry is about: for example the id of a task or an order, or the employee who got credits. */
  about?: string;
  /** Yuan paid, where money came in. */
  cash?: number;
  /** The id of the charge that this entry refunds. */
  refunds?: string;
  /** The studio whose employee paid. */
  studio?: string;
}

interface Movement {
  /** A second movement with the same id changes nothing. */
  id: string;
  wallet: string;
  kind: string;
  amount: number;
  source?: Source;
  actor?: string;
  note?: string;
  about?: string;
  cash?: number;
  at?: number;
}

type Facts = Omit<Movement, 'amount' | 'source'> & Pick<Entry, 'refunds' | 'studio'>;

const MILLION = 1_000_000;
export const unitsOf = (amount: number) => Math.round(amount * MILLION);
export const amountOf = (units: number) => units / MILLION;

export type Accounts = ReturnType<typeof createAccounts>;

export function createAccounts(state: State, clock: Clock, onEntry: (entry: Entry) => void = () => {}) {
  const accounts = state.table<Account>('accounts');
  const entries = state.table<Entry>('ledger');
  const sessions = state.table<{ username: string; at: number }>('sessions');

  /** Frozen wallets, by their name: they can't pay and can't collect gifts. */
  const freezes = state.table<{ reason: string }>('freezes');

  // A balance is the sum of its ledger entries. The sums are kept here, so that not every request has to add up all entries.
  const sums = new Map<string, Parts>();
  const add = (wallet: string, parts: Parts, sign: 1 | -1) => {
    const sum = { ...sums.get(wallet) };
    for (const [source, units] of Object.entries(parts) as [Source, number][]) sum[source] = (sum[source] ?? 0) + sign * units;
    sums.set(wallet, sum);
  };
  for (const entry of entries.values()) add(entry.wallet, entry.parts, 1);

  const total = (parts: Parts) => Object.values(parts).reduce((sum, units) => sum + units, 0);

  /** Splits a payment between the sources. Gifts are spent before money, so that what a person paid lasts longest. */
  const take = (wallet: string, units: number): Parts => {
    const parts: Parts = {};
    let left = units;
    for (const source of SOURCES) {
      const part = Math.min(left, Math.max(0, sums.get(wallet)?.[source] ?? 0));
      if (part) parts[source] = -part;
      left -= part;
    }
    if (left) parts.cash = (parts.cash ?? 0) - left;
    return parts;
  };

  const record = (movement: Facts, parts: Parts): Entry => {
    const entry: Entry = {
      id: movement.id,
      wallet: movement.wallet,
      kind: movement.kind,
      units: total(parts),
      parts,
      at: movement.at ?? clock.now(),
      actor: movement.actor ?? '',
      note: movement.note ?? '',
      ...(movement.about ? { about: movement.about } : {}),
      ...(movement.cash === undefined ? {} : { cash: movement.cash }),
      ...(movement.refunds ? { refunds: movement.refunds } : {}),
      ...(movement.studio ? { studio: movement.studio } : {}),
    };
    entries.set(entry.id, entry);
    // Change the sum together with the ledger. If the ledger's change is undone, the sum's change is undone too.
    add(entry.wallet, parts, 1);
    state.undo(() => add(entry.wallet, parts, -1));
    onEntry(entry);
    return entry;
  };

  /** Moves the whole personal balance to the team's wallet. Each part keeps its source. */
  const passToTeam = (username: string, actor = '') => {
    const id = `to-team:${randomUUID()}`;
    const movement = { kind: 'personal_to_team', actor };
    for (const [source, units] of Object.entries(sums.get(username) ?? {})) {
      if (!units) continue;
      record({ ...movement, id: `${id}:${source}:out`, wallet: username }, { [source]: -units });
      record({ ...movement, id: `${id}:${source}:in`, wallet: `team:${username}` }, { [source]: units });
    }
  };

  const balanceOf = (wallet: string) => amountOf(total(sums.get(wallet) ?? {}));

  /** A studio's owner pays from the team's wallet, everybody else from their own. */
  const walletOf = (account: Account) => (account.role === 'studio' ? `team:${account.username}` : account.username);

  /** Adds an amount, or takes it out if it is negative. */
  const move = (movement: Movement): Entry => {
    const known = entries.get(movement.id);
    if (known) return known;
    const units = unitsOf(movement.amount);
    return record(movement, units < 0 ? take(movement.wallet, -units) : { [movement.source ?? 'admin']: units });
  };

  /** Moves credits from the team to the employee, or back if the amount is negative. */
  const allocate = (owner: Account, employee: string, id: string, amount: number) => {
    const kind = amount > 0 ? 'team_allocate' : 'team_reclaim';
    const common = { kind, actor: owner.username, about: employee, source: 'transfer' as const };
    move({ ...common, id: `${owner.username}/${id}:employee`, wallet: employee, amount });
    // What the super administrator gives costs nobody anything; a studio's owner gives from the team's balance.
    if (!owner.primaryAdmin) move({ ...common, id: `${owner.username}/${id}:team`, wallet: walletOf(owner), amount: -amount });
  };

  return {
    accounts,
    entries,
    freezes,
    /** An employee pays the studio's prices. */
    ownPrice: (account: Account | undefined, key: string): number | undefined =>
      (account?.studio ? accounts.get(account.studio) : account)?.prices?.[key],
    get: (username: string) => {
      const account = accounts.get(username);
      return account?.deletedAt ? undefined : account;
    },
    byLogin: (name: string) => {
      const wanted = name.trim().toLowerCase();
      for (const account of accounts.values())
        if (!account.deletedAt && [account.username, account.loginName, account.email].some(own => own.toLowerCase() === wanted))
          return account;
      return undefined;
    },

    // —— balance ——
    walletOf,
    balanceOf,
    sourcesOf: (wallet: string) =>
      SOURCES.map(source => ({ source, amount: amountOf(sums.get(wallet)?.[source] ?? 0) })).filter(({ amount }) => amount !== 0),

    /** Takes an amount, or refuses and takes nothing. A second charge with the same id changes nothing. */
    charge(movement: Movement): Entry {
      const known = entries.get(movement.id);
      if (known) return known;
      if (freezes.has(movement.wallet)) throw new Refusal(403, '余额已冻结，请联系客服', { code: 'balance_frozen' });
      const units = unitsOf(movement.amount);
      if (total(sums.get(movement.wallet) ?? {}) < units)
        throw new Refusal(402, '余额不足，请充值后重试', {
          code: 'insufficient_credits',
          credits: balanceOf(movement.wallet),
          requiredCredits: movement.amount,
        });
      return record({ ...movement, studio: accounts.get(movement.wallet)?.studio }, take(movement.wallet, units));
    },
    passToTeam,
    allocate,
    /** Called when an employee leaves: moves their credits back to the team and returns the amount, or 0 for other accounts. */
    leaveTeam({ username, studio = '' }: Account): number {
      const owner = accounts.get(studio);
      const rest = owner ? balanceOf(username) : 0;
      if (owner && rest) allocate(owner, username, `leave:${username}`, -rest);
      return rest;
    },
    /** Gives back what a charge took, or a part of it, to the wallet and the sources it came from. */
    refund(o: { charge: string; amount: number; part?: string | number; note?: string; at?: number }): Entry {
      const id = `refund:${o.charge}${o.part === undefined ? '' : `:${o.part}`}`;
      const known = entries.get(id);
      if (known) return known;
      const charge = entries.get(o.charge);
      if (!charge) throw new Error(`Nothing was charged as ${o.charge}.`);
      const returned = [...entries.values()].filter(entry => entry.refunds === o.charge);
      let left = unitsOf(o.amount);
      const parts: Parts = {};
      for (const source of [...SOURCES].reverse()) {
        const open = -(charge.parts[source] ?? 0) - returned.reduce((sum, entry) => sum + (entry.parts[source] ?? 0), 0);
        const part = Math.min(left, open);
        if (part <= 0) continue;
        parts[source] = part;
        left -= part;
      }
      if (left) throw new Error(`${o.charge} can't return more than it took.`);
      const { wallet, about } = charge;
      return state.together(() => {
        const entry = record({ id, wallet, about, kind: 'refund', note: o.note, at: o.at, refunds: o.charge }, parts);
        const payer = accounts.get(wallet);
        const studio = accounts.get(charge.studio ?? payer?.studio ?? '');
        // The employee has left the team by now, so the refund goes to the team, as the rest of their balance did.
        if (studio && (payer?.deletedAt || payer?.studio !== studio.username))
          allocate(studio, wallet, id, -amountOf(entry.units));
        // The user has become a studio by now and pays from the team's wallet, so the refund goes there.
        else if (payer?.role === 'studio') passToTeam(wallet);
        return entry;
      });
    },
    move,
    /** Takes an amount from one source only. The caller has checked that the source holds enough. */
    takeFrom: (movement: Movement & { source: Source }): Entry =>
      entries.get(movement.id) ?? record(movement, { [movement.source]: -unitsOf(movement.amount) }),

    // —— sign-in ——
    checkPassword: (account: Account, password: string) => samePassword(account.password, password),
    hashPassword,
    openSession(username: string): string {
      const token = randomBytes(24).toString('base64url');
      sessions.set(sessionKey(token), { username, at: clock.now() });
      return `${COOKIE_NAME}=${token}; Path=/; Max-Age=31536000; HttpOnly; Secure; SameSite=Lax`;
    },
    closeSession(request: Request) {
      const token = cookieOf(request);
      if (token) sessions.delete(sessionKey(token));
    },
    /** Ends every session of an account except the one of this request. */
    closeOthers(username: string, request?: Request) {
      const own = request && sessionKey(cookieOf(request));
      for (const [key, session] of [...sessions.entries()])
        if (session.username === username && key !== own) sessions.delete(key);
    },
    switchSession(request: Request, username: string) {
      sessions.set(sessionKey(cookieOf(request)), { username, at: clock.now() });
    },
    signedIn(request: Request): Account | undefined {
      const token = cookieOf(request);
      const session = token ? sessions.get(sessionKey(token)) : undefined;
      const account = session && accounts.get(session.username);
      return account && !account.deletedAt && !account.blocked ? account : undefined;
    },
  };
}

const COOKIE_NAME = 'davedu_session';
export const CLEARED_COOKIE = `${COOKIE_NAME}=; Path=/; Max-Age=0; HttpOnly; Secure; SameSite=Lax`;

const cookieOf = (request: Request) =>
  new RegExp(`(?:^|;\\s*)${COOKIE_NAME}=([^;]+)`).exec(request.headers.get('cookie') ?? '')?.[1] ?? '';

/** Only a digest of the token is stored, so nobody can sign in with what they read in the state. */
const sessionKey = (token: string) => createHash('sha256').update(token).digest('hex');

const derive = (password: string, salt: string) => scryptSync(password, salt, 32, { N: 1024 });

export function hashPassword(password: string): string {
  const salt = randomUUID();
  return `${salt}:${derive(password, salt).toString('hex')}`;
}

function samePassword(stored: string, password: string): boolean {
  const [salt = '', hash = ''] = stored.split(':');
  const known = Buffer.from(hash, 'hex');
  const entered = derive(password, salt);
  return known.length === entered.length && timingSafeEqual(known, entered);
}

/** The account as the cloud describes it to the user who is signed in. */
export function userOf(service: Accounts, account: Account): Json {
  const credits = service.balanceOf(service.walletOf(account));
  return {
    username: account.username,
    loginName: account.loginName,
    email: account.email,
    role: account.role,
    primaryAdmin: account.primaryAdmin === true,
    credits,
    ...(account.role === 'studio' ? { wallet: credits } : {}),
    unlimitedCredits: account.role === 'admin',
    rechargeVisible: !account.studio,
    apiAccessEnabled: account.apiAccess,
  };
}

/** The password of every sample account. Such accounts exist only in this simulated cloud. */
export const SAMPLE_PASSWORD = 'davedu-demo';
