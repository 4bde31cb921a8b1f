// Who is signed in. First comes the account, then its records, then files and configuration, and only then are jobs resumed:
// nothing ever acts on another account's data.
import { Failure } from '../../rules/failure.ts';
import type { ImagePageAccount } from '../kit/contracts/image.ts';
import { imageRequest } from '../kit/image-job.ts';
import { latest } from '../kit/scope.ts';
import type { Session } from './session.ts';

const ACCOUNT_MS = 30_000;

interface AccountOptions {
  session: Session;
  /** The cloud is being asked. */
  onAsk(): void;
  /** The account that goes is still the session's. */
  onLeave(): void;
  /** The account that comes, or nobody, is the session's now. */
  onEnter(): void;
  /** What follows every load, in this order. */
  steps: readonly (() => unknown)[];
}

export function createAccount({ session, onAsk, onLeave, onEnter, steps }: AccountOptions) {
  const loads = latest();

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

  return {
    /** Null when nobody is signed in, a newer load has begun or the load failed. */
    async loadAccount(): Promise<ImagePageAccount | null> {
      const { current } = loads.begin();
      onAsk();
      try {
        const { user } = await imageRequest<{ user?: ImagePageAccount | null }>('/auth/me', { timeoutMs: ACCOUNT_MS });
        if (!current()) return null;
        updateAccount(user?.username ? user : null);
        for (const step of session.owner ? steps : []) {
          await step();
          if (!current()) return null;
        }
        return session.user;
      } catch (error) {
        if (!current()) return null;
        if (error instanceof Failure && error.status === 401) updateAccount(null);
        else session.report(error, '登录状态检查失败');
        return null;
      }
    },

    endSession(): void {
      loads.end();
      updateAccount(null);
    },
  };
}
