// The account's balance.
import { authState } from './state.ts';

/**
 * False when signed out, even if `user` still holds an admin.
 */
export const hasUnlimitedCredits = (): boolean =>
  authState.authenticated && (authState.user?.unlimitedCredits === true || authState.user?.role === 'admin');
