import { authState } from '../state.ts';

/** The account that is signed in now, or nothing. Work that waits compares it before and after. */
export const signedInName = (): string => (authState.authenticated && authState.user?.username) || '';

/** Whether the account may use the public API. */
export const apiAccessAllowed = (): boolean =>
  authState.authenticated && (authState.user?.role === 'admin' || authState.user?.apiAccessEnabled === true);
