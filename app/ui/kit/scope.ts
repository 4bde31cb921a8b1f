// The account, the project or the edited object may change during every wait. A result that arrives after such a change must
// be dropped, or it would end up in the wrong account or project.
import { Failure } from '../../rules/failure.ts';

/** Returns the current value of one thing that the work belongs to, such as the account. */
type ScopePart = () => unknown;

export interface Scope {
  /** True while everything is as it was when the work began. */
  current(): boolean;
  /** Throws an error with this message if something has changed. */
  guard(message: string): void;
}

export const owner: ScopePart = () => window.DaveduProjects?.owner() ?? '';
export const project: ScopePart = () => window.DaveduProjects?.id() ?? '';

/** Remembers the current values of these parts. Check the scope again after each wait. */
export function capture(...parts: ScopePart[]): Scope {
  const before = parts.map(part => part());
  const current = () => parts.every((part, index) => Object.is(part(), before[index]));
  return {
    current,
    guard(message) {
      if (!current()) throw new Failure(message);
    },
  };
}

export interface Turn {
  current(): boolean;
  signal: AbortSignal;
}

/** For work where only the newest run counts: `begin` ends the previous run, and `end` ends the current one. */
export function latestRunOnly(): { begin(): Turn; end(): void } {
  let running: AbortController | null = null;
  const end = () => {
    running?.abort();
    running = null;
  };
  return {
    begin() {
      end();
      const mine = new AbortController();
      running = mine;
      return { current: () => running === mine, signal: mine.signal };
    },
    end,
  };
}
