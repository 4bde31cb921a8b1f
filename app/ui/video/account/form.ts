// The state of the sign-in dialog, and functions that read and write its fields.
import { pageEvent } from '../../../rules/events.ts';
import { element } from '../elements.ts';
import { Store } from '../store.ts';
import { authState } from './state.ts';

export type AuthMode = (typeof authState)['authMode'];

class SignInForm extends Store {
  /** Goes up when the dialog changes its mode. A code request that began in an earlier mode doesn't show its result. */
  readonly revision: number = 0;
  /** The code of an invitation link. The first one wins, and it can't be edited. */
  readonly invitation: string = '';
  readonly submitting: boolean = false;
  /** The cloud has ended the session. The page keeps its content, and the dialog asks for the password again. */
  readonly expired: boolean = false;
  readonly message: string = '';
  readonly messageIsError: boolean = false;
  readonly sendingCode: boolean = false;
  /** No new code may be asked for before this time. */
  readonly retryAt: number = 0;
}
export const form = new SignInForm();

/** False also while the cloud has ended the session. */
export const hasSession = (): boolean => authState.authenticated && !form.expired;

/** For a signed-in user, the dialog only shows the account ('login') or changes the password ('reset'). */
export function currentMode(): AuthMode {
  const mode = authState.authMode || (authState.registerMode ? 'register' : 'login');
  return hasSession() && mode !== 'reset' ? 'login' : mode;
}

export const setMode = (authMode: AuthMode): void => authState.set({ authMode, registerMode: authMode === 'register' });

export function showConfigMsg(text: string, error = false): void {
  form.set({ message: text, messageIsError: error && Boolean(text) });
  window.dispatchEvent(pageEvent('rozudovu:config-message', { text, error }));
}

/** Waits until the dialog is redrawn, because the field may still be hidden. */
export const focusField = (field: Field): void => queueMicrotask(() => element(field)?.focus());

type Field =
  | 'authUsernameInput'
  | 'authEmailInput'
  | 'authEmailCodeInput'
  | 'authCurrentPasswordInput'
  | 'authPasswordInput'
  | 'authPasswordConfirmInput'
  | 'authReferralInput';

export const typed = (field: Field): string => element(field)?.value ?? '';
export const emailTyped = (): string => typed('authEmailInput').trim().toLowerCase();

export function write(field: Field, text: string): void {
  const input = element(field);
  if (input) input.value = text;
}

export function empty(...fields: Field[]): void {
  for (const field of fields) write(field, '');
}

export const isEmail = (text: string): boolean => /^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(text);
