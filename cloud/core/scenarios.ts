import type { LogEntry } from './log.ts';

/** Every misbehaviour that can be switched on, with what it does. The demonstration shows these texts too. */
export const SCENARIO_NAMES = {
  hold: 'The request is processed; the reply waits for release() or `ms`.',
  'drop-before': 'The connection breaks; nothing was processed.',
  'drop-after': 'Processed and charged, then the connection breaks before the first byte.',
  'cut-body': 'Headers and half of the body (or `at` bytes), then a break.',
  'slow-body': 'The body trickles at `rate` bytes a second.',
  'silent-body': 'Headers, then nothing more.',
  refuse: 'The given `status`, `code`, `error`, `retryAfter` and `fields`; nothing processed.',
  burst: 'Replies of `status` (503) without a code.',
  'not-json': 'Status 200 with a text page.',
  'signed-out': 'The session ends: 401 from here on.',
  'account-switch': 'The session belongs to the account `to`, without a sign-in request.',
  'auth.wrong-password': 'A refusal that says nothing about the session.',
  'auth.incomplete': '200 and `authenticated: true`, but no `username`.',
  'catalog.progressive': 'A catalog in groups; `failGroup` answers 500, `missing` leaves out the rows of a group.',
  'catalog.changed': 'Prices and order change between two reads.',
  'video.capacity': 'Refused for lack of capacity with `code` and `status`; the same key may come again.',
  'video.uncertain': '503 that leaves open whether the task exists; it does, unless `created: false`.',
  'video.reconcile': 'Accepted, but to be reconciled for `ms`; then as usual, or with `fails` failed. `noId` leaves out the id.',
  'video.no-id': 'Accepted without a task id.',
  'video.fail': 'Fails and is refunded, with `error`; `atOnce` already in the first reply.',
  'video.pending': 'The result stays pending for `ms` more.',
  'video.no-address': 'Finished, but without an address.',
  'video.gone': 'The task is gone on the cloud: `as` deleted, expired or unavailable.',
  'video.archived': 'The task is older than a day; `withoutAddress` also in the history.',
  'video.lookup': 'The lookup by key answers `state`, or 404 without one.',
  'video.upscale': 'The task has an upscale job with `status`, `attempt`; `unsettled`: it stands in no list.',
  'video.signed-source': 'Content is answered with a signed address; `broken`: expired, redirected, type, range, member.',
  'video.retag': 'Other bytes under another tag from the next read on.',
  'video.large': 'The result is a playable file of `bytes`.',
  'history.echo': 'A deletion leaves out one id and one key of its reply.',
  'history.pages': 'The history repeats its cursor, or `missing` lacks the list, or `mixed` ignores the source.',
  receipt: "The receipt says `eligible: false`, names another `savedTaskId`, or `unacknowledged` isn't taken.",
  'upload.expired': 'The address of an upload answers 404.',
  'upload.redirect': 'A read of an upload is sent on to the cache host.',
  'image.partial': '`count` pictures (1) fail, with `error`.',
  'image.forget': 'The job is unknown.',
  'image.expired': 'The pictures have expired.',
  'image.no-ranges': 'Pictures answer a range with everything.',
  'image.signed-source': 'Pictures are answered with a signed address.',
  'payment.paid': 'The order is paid at the next check.',
  'payment.closed': 'The order is closed at the next check.',
  'payment.expired': 'The order has expired at the next check.',
  'payment.unknown': "The gateway doesn't know what became of the order.",
  'skills.stale': 'Another device wrote first: the revision is old.',
} as const;

export type ScenarioName = keyof typeof SCENARIO_NAMES;

export interface ScenarioOptions {
  /** How many requests it applies to; endless with Infinity. */
  times?: number;
  match?: {
    path?: string | RegExp;
    method?: string;
    account?: string;
    task?: string;
    key?: string;
    query?: Record<string, string>;
  };
  [option: string]: unknown;
}

/** An armed scenario. A handler reads its options; the test that armed it may release held replies or take it back. */
export interface Armed {
  readonly name: ScenarioName;
  readonly options: ScenarioOptions;
  readonly used: number;
  release(): void;
  readonly released: Promise<void>;
  disarm(): void;
}

interface Facts {
  task?: string;
  key?: string;
}

export interface Scenarios {
  arm(name: ScenarioName, options?: ScenarioOptions): Armed;
  /** Armed, but no request ever met them. */
  unused(): string[];
  clear(): void;
}

export function createScenarios() {
  let all: (Armed & { used: number; left: number })[] = [];

  const fits = (armed: Armed, entry: LogEntry, facts: Facts) => {
    const { match } = armed.options;
    if (!match) return true;
    const key = facts.key ?? entry.headers['idempotency-key'] ?? entry.query.key;
    return (
      (match.path === undefined || (typeof match.path === 'string' ? entry.path === match.path : match.path.test(entry.path))) &&
      (match.method === undefined || match.method === entry.method) &&
      (match.account === undefined || match.account === entry.account) &&
      (match.task === undefined || match.task === facts.task || entry.path.includes(match.task)) &&
      (match.key === undefined || match.key === key) &&
      Object.entries(match.query ?? {}).every(([name, value]) => entry.query[name] === value)
    );
  };

  const scenarios: Scenarios = {
    arm(name, options = {}) {
      if (!(name in SCENARIO_NAMES)) throw new Error(`There is no scenario "${name}".`);
      let release = () => {};
      const released = new Promise<void>(done => (release = done));
      const armed = {
        name,
        options,
        used: 0,
        left: options.times ?? 1,
        released,
        release: () => release(),
        disarm: () => void (armed.left = 0),
      };
      all.push(armed);
      return armed;
    },
    unused: () => all.filter(armed => !armed.used && armed.left > 0).map(armed => armed.name),
    clear: () => void (all = []),
  };

  return {
    scenarios,
    /** Uses up one turn of the first armed scenario of this name that fits. */
    take(name: ScenarioName, entry: LogEntry, facts: Facts = {}): Armed | undefined {
      const armed = all.find(one => one.name === name && one.left > 0 && fits(one, entry, facts));
      if (!armed) return undefined;
      armed.left--;
      armed.used++;
      entry.scenarios.push(name);
      return armed;
    },
  };
}
