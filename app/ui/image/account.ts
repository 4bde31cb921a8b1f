// Asks the cloud who is signed in, tells the page if the account has changed, and then runs the page's loading steps in order. No
// further step runs once a newer load has begun or the session has ended.
import { Failure } from '../../rules/failure.ts';
import type { ImagePageAccount } from '../kit/contracts/image.ts';
import { imageRequest } from '../kit/image-job.ts';
import { latestRunOnly } from '../kit/scope.ts';
import type { Session } from './session.ts';

const ACCOUNT_MS = 30_000;

interface AccountOptions {
  session: Session;
  /** Called before the cloud is asked who is signed in. */
  onAsk(): void;
  /** Called when the account changes, while the session still has the old one. */
  onLeave(): void;
  /** Called when the account has changed and the session has the new one, or none. */
  onEnter(): void;
  /** Run in this order after every load that finds an account. */
  steps: readonly (() => unknown)[];
}

export function createAccount({ session, onAsk, onLeave, onEnter, steps }: AccountOptions) {
  const loads = latestRunOnly();

  function updateAccount(user: ImagePageAccount | null): void {
    const changed = (user?.username ?? '') !== session.owner;
    if (changed) {
      session.accountSessionVersion += 1;
      onLeave();
    }
    session.user = user;
    session.checked = true;
    if (changed) onEnter();
    session.library?.setOwner(session.owner);
    session.redraw();
  }

  /** If the cloud has ended the session, the page keeps the account and its content: the same user may sign in again. */
  function nobodySignedIn(): null {
    if (!session.owner) updateAccount(null);
    return null;
  }

  return {
    /** Returns null if nobody is signed in, a newer load has begun or the load failed. */
    async loadAccount(): Promise<ImagePageAccount | null> {
      const { current } = loads.begin();
      onAsk();
      try {
        const { user } = await imageRequest<{ user?: ImagePageAccount | null }>('/auth/me', { timeoutMs: ACCOUNT_MS });
        if (!current()) return null;
        if (!user?.username) return nobodySignedIn();
        updateAccount(user);
        for (const step of steps) {
          await step();
          if (!current()) return null;
        }
        return session.user;
      } catch (error) {
        if (!current()) return null;
        if (error instanceof Failure && error.status === 401) return nobodySignedIn();
        session.report(error, '登录状态检查失败');
        return null;
      }
    },

    endSession(): void {
      loads.end();
      updateAccount(null);
    },
  };
}
