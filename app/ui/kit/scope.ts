// The account, the project or the edited thing may change during every wait. A result that comes back into another
// world must be dropped, or it would land in the wrong account or project.
import { Failure } from '../../rules/failure.ts';

/** One thing that a piece of work belongs to, read afresh on every call. */
type ScopePart = () => unknown;

export interface Scope {
  /** True while everything is as it was when the work began. */
  current(): boolean;
  /** Throws the message when it is not. */
  guard(message: string): void;
}

export const owner: ScopePart = () => window.DaveduProjects?.owner() ?? '';
export const project: ScopePart = () => window.DaveduProjects?.id() ?? '';

/** Remembers what the given parts are now, to be asked again after each wait. */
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

/** For work of which only the newest run counts: beginning again ends the one before, and `end` ends the last. */
export function latest(): { begin(): Turn; end(): void } {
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
