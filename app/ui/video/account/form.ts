// What the sign-in dialog knows beyond the account itself, and how its inputs are read.
import { element } from '../elements.ts';
import { authState } from './state.ts';

export type AuthMode = (typeof authState)['authMode'];

export const form = {
  /** Raised whenever the dialog changes its purpose: a code request made before it drops its outcome. */
  revision: 0,
  /** The code of an invitation link. The first one wins, and it can't be edited. */
  invitation: '',
  submitting: false,
  message: '',
  messageIsError: false,
  sendingCode: false,
  /** No new code may be asked for before this time. */
  retryAt: 0,
};

export const currentMode = (): AuthMode => authState.authMode || (authState.registerMode ? 'register' : 'login');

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
