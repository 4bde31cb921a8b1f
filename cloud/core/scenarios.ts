import { SCENARIO_NAMES } from '../scenarios.ts';
import type { LogEntry } from './log.ts';

export type ScenarioName = keyof typeof SCENARIO_NAMES;

export interface ScenarioOptions {
  /** How many requests the scenario applies to, or Infinity. */
  times?: number;
  match?: {
    path?: string | RegExp;
    method?: string;
    account?: string;
    task?: string;
    key?: string;
    query?: Record<string, string>;
    /** The lower-case name of a header that the request must have. Only headers that the log keeps can be found. */
    header?: string;
  };
  [option: string]: unknown;
}

/** A scenario that a test has switched on. `release` sends the replies that it held back, `disarm` switches it off. */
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
  /** Armed scenarios that no request has matched. */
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
      (match.header === undefined || match.header in entry.headers) &&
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
