// Opens the sign-in dialog, and switches it between signing in, registering and resetting a forgotten password.
import { element } from '../elements.ts';
import { openModal } from '../modals.tsx';
import { type AuthMode, currentMode, empty, focusField, form, setMode, showConfigMsg, typed, write } from './form.ts';
import { authRequest } from './request.ts';
import { authState } from './state.ts';

const MODES: readonly AuthMode[] = ['login', 'register', 'forgot', 'reset'];

export function openConfigModal(): void {
  const { authenticated: signed, user } = authState;
  if (user) write('authUsernameInput', user.loginName || user.username);
  empty('authPasswordInput', 'authCurrentPasswordInput', 'authPasswordConfirmInput', 'authEmailInput');
  if (signed) setMode('login');
  if (form.invitation) write('authReferralInput', form.invitation);
  showConfigMsg('');
  openModal('configModal');
  if (signed) return void checkExpiry();
  form.set({ expired: false });
  focusField(typed('authUsernameInput') ? 'authPasswordInput' : 'authUsernameInput');
}

/** Without a clear answer, nothing changes. */
export async function checkExpiry(): Promise<void> {
  const expired = await authRequest('/auth/me').then(
    ({ authenticated }) => authenticated === false,
    ({ status }) => (status === 401 ? true : undefined),
  );
  // By now the user may have signed out, or be changing the password.
  if (expired === undefined || !authState.authenticated || currentMode() !== 'login') return;
  form.set({ expired });
  if (expired) focusField('authPasswordInput');
}

const MISSING_DISCLAIMER = '使用说明暂未载入，请刷新后重试。';

/** Returns true if the usage notes have been read for a registration. If they can't be shown, a message says so. */
export async function disclaimerRead(): Promise<boolean> {
  if (window.DaveduDisclaimer) return window.DaveduDisclaimer.ensureRegistration();
  showConfigMsg(MISSING_DISCLAIMER, true);
  return false;
}

export async function setAuthMode(wanted: string): Promise<void> {
  if (form.submitting) return;
  const mode = MODES.find(known => known === wanted) ?? 'login';
  if (mode !== authState.authMode) {
    form.set({ revision: form.revision + 1 });
    empty('authPasswordInput', 'authPasswordConfirmInput', 'authCurrentPasswordInput', 'authEmailCodeInput');
  }
  setMode(mode);
  showConfigMsg('');
  if (mode !== 'register' || authState.authenticated) return window.DaveduDisclaimer?.resetRegistration();
  if (!window.DaveduDisclaimer) return showConfigMsg(MISSING_DISCLAIMER, true);
  // When the usage notes close, the focus returns to the element that had it before.
  element('authUsernameInput')?.focus();
  const read = await window.DaveduDisclaimer.ensureRegistration();
  if (!read && authState.authMode === 'register') await setAuthMode('login');
}
