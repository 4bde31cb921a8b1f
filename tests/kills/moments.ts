// The moments at which a test can kill the program. Normally, one step stops, everything else continues for a short time, and
// then a power cut is simulated. So work that should wait for the step, but doesn't, has time to overtake it.

export type When = 'before' | 'after';

export interface RequestMatch {
  method?: string;
  path: string | RegExp;
  /** A further condition. `body` is the request's text. */
  holds?(request: Request, body: string): boolean;
}

export interface StoreMatch {
  /** One of `databases` in app/rules/databases.ts. */
  database: { name: string };
  store?: string;
  /** Whether this value is the one to aim at. Runs in the page, so it can use nothing from outside. */
  // biome-ignore lint/suspicious/noExplicitAny: each store has its own values
  holds?: (value: any) => boolean;
  /** Accepts that a power cut may lose the write. Otherwise the page must ask for strict durability, or the test fails. */
  mayBeLost?: boolean;
}

/** `rename` and `link` are matched by their new path. `flush` writes a file or a folder to the disk. */
type DiskStep = 'write' | 'flush' | 'rename' | 'link' | 'remove' | 'mkdir';

interface Counted {
  /** How many matching steps to skip first. */
  skip?: number;
  /** Only the program ends, not the computer: what it has written stays, and processes that it has started keep running. */
  crash?: true;
}

export type Moment = Counted &
  (
    | { kind: 'request'; when: When | 'during'; match: RequestMatch }
    | { kind: 'store'; when: When; match: StoreMatch }
    | { kind: 'disk'; when: When; step: DiskStep; path: RegExp }
    | { kind: 'state'; holds(): boolean | Promise<boolean> }
  );

/**
 * A request to the cloud. `before`: it has left the program and never arrives. `after`: the cloud has worked on it, and its
 * reply never arrives. `during`: half of the first piece of the reply's body arrives.
 */
export const atRequest = (when: When | 'during', match: RequestMatch, counted?: Counted): Moment => ({
  kind: 'request',
  when,
  match,
  ...counted,
});

/** A `put` or `add` in IndexedDB. `before`: it is never committed. `after`: it is committed, but the page gets no event. */
export const atStoreWrite = (when: When, match: StoreMatch, counted?: Counted): Moment => ({
  kind: 'store',
  when,
  match,
  ...counted,
});

/** A step of the main process on disk. Paths have `/` on every system. */
export const atDisk = (when: When, step: DiskStep, path: RegExp, counted?: Counted): Moment => ({
  kind: 'disk',
  when,
  step,
  path,
  ...counted,
});

/** The moment when `holds` becomes true. Use it for states that last, such as a running task: no step is stopped for it. */
export const atState = (holds: () => boolean | Promise<boolean>): Moment => ({ kind: 'state', holds });
