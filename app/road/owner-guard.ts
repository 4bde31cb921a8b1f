/** The account may change during every wait. Work for one account is dropped, never finished for the next. */
import { Failure } from '../rules/failure.ts';

export interface OwnerSource {
  getOwner(): string;
  getRevision(): number;
}

export interface Ticket {
  readonly owner: string;
  readonly revision: number;
  /** Whether the account the work began with is still signed in. */
  current(): boolean;
  /** Waits for the work and fails when the account has changed meanwhile. */
  after<T>(work: Promise<T>): Promise<T>;
}

export interface OwnerGuard {
  capture(): Ticket;
  /** Fails unless `owner` is the account signed in now. */
  assert(owner: string): void;
}

const switched = () => new Failure('账号已切换', { status: 409, code: 'account_changed' });

/** `failure` gives the text and the status that a service answers with. */
export function ownerGuard(tracker: OwnerSource, failure: () => Error = switched): OwnerGuard {
  const assert = (owner: string) => {
    if (!owner || tracker.getOwner() !== owner) throw failure();
  };
  return {
    assert,
    capture() {
      const owner = tracker.getOwner();
      return {
        owner,
        revision: tracker.getRevision(),
        current: () => tracker.getOwner() === owner,
        async after(work) {
          const value = await work;
          if (tracker.getOwner() !== owner) throw failure();
          return value;
        },
      };
    },
  };
}

/** Whether a page asks for the account it believes in. Without the header only those paths answer that don't require it. */
export function matchesOwner(request: Request, owner: string, required: boolean): boolean {
  const header = request.headers.get('X-Workspace-Owner');
  return header === null ? !required : header === encodeURIComponent(owner);
}
