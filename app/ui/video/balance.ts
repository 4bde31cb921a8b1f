// The account's balance.
import { refreshCreditsOnce } from './credits.ts';
import { authState, page } from './state.ts';

export const hasUnlimitedCredits = (): boolean =>
  authState.authenticated && (authState.user?.unlimitedCredits === true || authState.user?.role === 'admin');

/** One read at a time; whoever asks meanwhile gets its answer. */
export function refreshCredits(): Promise<number | undefined> {
  page.creditsRequest ??= refreshCreditsOnce().finally(() => {
    page.creditsRequest = null;
  });
  return page.creditsRequest;
}
