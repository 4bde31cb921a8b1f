// The signed-in account, and the mode of the sign-in dialog.
import { Store } from '../store.ts';

export interface SignedInUser {
  username: string;
  loginName?: string;
  email?: string;
  role: 'admin' | 'studio' | 'user';
  /** With at most six decimals. */
  credits?: number;
  wallet?: number;
  unlimitedCredits?: boolean;
  rechargeVisible?: boolean;
  apiAccessEnabled?: boolean;
}

class Account extends Store {
  readonly authenticated: boolean = false;
  readonly user: SignedInUser | null = null;
  readonly registerMode: boolean = false;
  readonly authMode: 'login' | 'register' | 'forgot' | 'reset' = 'login';
}
export const authState = new Account();

/** The name of the signed-in account, or ''. Work that waits compares the name before and after the wait. */
export const signedInName = (): string => (authState.authenticated && authState.user?.username) || '';

/** Whether the account may use the public API. */
export const apiAccessAllowed = (): boolean =>
  authState.authenticated && (authState.user?.role === 'admin' || authState.user?.apiAccessEnabled === true);

export const hasUnlimitedCredits = (): boolean =>
  authState.authenticated && (authState.user?.unlimitedCredits === true || authState.user?.role === 'admin');

/** The real key never reaches the page. This text only shows that a user is signed in. */
export const currentDerodoApiKey = (): string => (authState.authenticated ? 'server-session' : '');
