// Signing in and out. Only one submission runs at a time. When no answer comes, a registration or a new password may still have
// reached the cloud, so the messages say only what is certain.
import { pageEvent } from '../../../rules/events.ts';
import { Failure, messageOf } from '../../../rules/failure.ts';
import { rewardDevice } from '../../kit/account/reward-device.ts';
import { clear as clearMedia } from '../../kit/media/media-compat.ts';
import { eachFrame } from '../../kit/frames.ts';
import { maySignOut } from '../../kit/page/sign-out.ts';
import { restoreTheme } from '../../kit/page/theme.ts';
import { RequestFailure } from '../../kit/request.ts';
import { element } from '../elements.ts';
import { closeModal } from '../modals.tsx';
import { refreshCredits } from './credits.ts';
import {
  type AuthMode,
  currentMode,
  emailTyped,
  empty,
  focusField,
  form,
  hasSession,
  isEmail,
  setMode,
  showConfigMsg,
  typed,
  write,
} from './form.ts';
import { forgetInvitation } from './invitation.ts';
import { disclaimerRead, openConfigModal } from './mode.ts';
import { AUTH_MUTATION_TIMEOUT_MS, authRequest } from './request.ts';
import { authState, type SignedInUser, signedInName } from './state.ts';

const CLOSES_AFTER_MS = 700;

/** Covers the page while nobody is signed in. The covered page is always dark. */
export function setAuthGateLocked(locked: boolean): void {
  document.body.classList.toggle('auth-locked', locked);
  restoreTheme();
  window.dispatchEvent(pageEvent('rozudovu:account-updated'));
}

interface SignInReply {
  authenticated?: unknown;
  user?: SignedInUser;
}

const post = (path: string, body?: object) =>
  authRequest<SignInReply>(path, {
    method: 'POST',
    ...(body && { body: JSON.stringify(body), timeoutMs: AUTH_MUTATION_TIMEOUT_MS }),
  });

/** Returns '' if the device's identity can't be stored, because signing in must still work then. */
function deviceId(): string {
  try {
    return rewardDevice.id();
  } catch {
    return '';
  }
}

// ---- Submitting the form

interface Entries {
  username: string;
  email: string;
  password: string;
  currentPassword: string;
  confirmation: string;
  emailCode: string;
}

const entries = (): Entries => ({
  username: typed('authUsernameInput').trim(),
  email: emailTyped(),
  password: typed('authPasswordInput'),
  currentPassword: typed('authCurrentPasswordInput'),
  confirmation: typed('authPasswordConfirmInput'),
  emailCode: typed('authEmailCodeInput').trim(),
});

/** Returns the first mistake in what was typed, or ''. When signing in, only the cloud checks the password. */
function wrongEntry(mode: AuthMode, entry: Entries): string {
  if (!entry.username) return '请输入账号';
  if (mode === 'login') return '';
  if (!isEmail(entry.email)) return '请输入有效的注册邮箱';
  if (entry.confirmation !== entry.password) return '两次输入的密码不一致';
  if (mode !== 'reset' && !/^\d{6}$/.test(entry.emailCode)) return '请输入邮箱收到的 6 位验证码';
  if (entry.password.length < 8 || entry.password.length > 256) return '密码需为 8-256 位';
  if (mode === 'reset' && entry.currentPassword.length < 8) return '请输入当前密码';
  return '';
}

function send(mode: AuthMode, entry: Entries): Promise<SignInReply> {
  const { username, email, password, currentPassword, emailCode } = entry;
  switch (mode) {
    case 'forgot':
      return post('/auth/forgot-password', { username, email, emailCode, password });
    case 'reset':
      return post('/auth/reset-password', { username, email, currentPassword, password });
    case 'register': {
      if (form.invitation) write('authReferralInput', form.invitation);
      const referral = form.invitation || rewardDevice.referral(typed('authReferralInput'));
      return post('/auth/register', { username, email, emailCode, password, referral, rewardDevice: deviceId() });
    }
    default:
      return post('/auth/login', { username, password, rewardDevice: deviceId() });
  }
}

export async function submitAuthForm(): Promise<void> {
  const mode = currentMode();
  if (hasSession() && mode === 'login') return logoutAuth();
  const entry = entries();
  const wrong = wrongEntry(mode, entry);
  if (wrong) return showConfigMsg(wrong, true);
  if (mode === 'register' && (!(await disclaimerRead()) || currentMode() !== 'register')) return;
  try {
    const reply = await send(mode, entry);
    if (mode === 'forgot') showResetResult(reply);
    else if (mode === 'reset' && !reply.authenticated) await signOutAfterPasswordChange();
    // After a change of password, the same account goes on.
    else if (form.expired || (mode === 'reset' && reply.user?.username === signedInName())) await renewSession(reply.user);
    else await completeSignIn(mode, reply.user ?? { username: entry.username, role: 'user' });
  } catch (error) {
    showConfigMsg(failureText(mode, error), true);
  }
}

export async function submitAuthFormEvent(event: Event): Promise<void> {
  event.preventDefault();
  if (form.submitting || !element('saveConfigBtn')) return;
  form.set({ submitting: true });
  try {
    await submitAuthForm();
  } finally {
    form.set({ submitting: false });
  }
}

function failureText(mode: AuthMode, error: unknown): string {
  const text = messageOf(error, '登录失败');
  const late = error instanceof Error && error.name === 'TimeoutError';
  const unreachable = /NetworkError|Failed to fetch|网络请求失败/i.test(text);
  // The main process gives this answer when the connection breaks. The cloud may already have changed the password by then.
  const broken = error instanceof RequestFailure && error.reply.code === 'desktop_network_error';
  if (mode === 'forgot' && (late || unreachable || broken))
    return '密码重置结果尚未确认。请先返回登录，尝试使用新密码登录；若仍无法登录，再重新获取验证码。';
  if (mode === 'register' && late)
    return '注册响应超时，但服务器可能已完成注册。请切换到“登录”，使用刚才的账号和密码登录，不要重复注册。';
  return unreachable ? '无法连接后台，请检查网络后重试或联系管理员' : text;
}

// ---- After the cloud's answer

function showResetResult({ authenticated }: SignInReply): void {
  if (authenticated !== false) {
    showConfigMsg('密码重置结果未确认，请先尝试使用新密码登录', true);
    return;
  }
  form.set({ revision: form.revision + 1 });
  setMode('login');
  empty('authPasswordInput', 'authPasswordConfirmInput', 'authCurrentPasswordInput', 'authEmailCodeInput');
  showConfigMsg('密码重置成功，请使用新密码登录');
  focusField('authPasswordInput');
}

async function signOutAfterPasswordChange(): Promise<void> {
  // The session has usually ended already. If this request is refused, the new password is still valid.
  if (authState.authenticated) await post('/auth/logout').catch(() => undefined);
  lockOut();
  empty('authPasswordInput', 'authPasswordConfirmInput');
  showConfigMsg('密码修改成功，请使用新密码登录');
}

function lockOut(): void {
  authState.set({ authenticated: false, user: null });
  setMode('login');
  setAuthGateLocked(true);
}

/** What the rest of the page does when someone signs in or out. */
export interface AccountFollower {
  /** Throws if the account's tasks can't be written to the disk. The user then stays signed in. */
  beforeSignOut(): Promise<void>;
  afterSignIn(): Promise<void>;
  /** The same account has signed in again after the cloud had ended its session. */
  afterRenewal(): void;
  /** Called when the dialog has closed after a sign-in. */
  afterDialogClosed(): void;
  afterSignOut(): Promise<void>;
}

let follower: AccountFollower;
export const followAccount = (page: AccountFollower): void => void (follower = page);

async function completeSignIn(mode: AuthMode, user: SignedInUser): Promise<void> {
  authState.set({ authenticated: true, user });
  if (form.invitation) forgetInvitation();
  window.DaveduDisclaimer?.resetRegistration();
  window.rozudovuLibrary?.setOwner(user.username);
  await follower.afterSignIn();
  setAuthGateLocked(false);
  finishSignIn(mode);
}

/** All open pages keep their content, so after an expired session only the same account may continue. */
async function renewSession(user: SignedInUser | undefined): Promise<void> {
  if (user && user.username !== signedInName()) {
    await post('/auth/logout');
    throw new Failure('登录的是另一个账号，请先退出登录');
  }
  form.set({ expired: false });
  // The account's rights may have changed since the last sign-in.
  if (user) authState.set({ user });
  // All pages continue as they do after a broken connection.
  eachFrame(window.top ?? window, page => page.dispatchEvent(new Event('online')));
  follower.afterRenewal();
  finishSignIn('login');
}

function finishSignIn(mode: AuthMode): void {
  void refreshCredits();
  showConfigMsg(mode === 'register' ? '账号注册成功' : '登录成功');
  setMode('login');
  setTimeout(() => {
    closeModal('configModal');
    follower.afterDialogClosed();
  }, CLOSES_AFTER_MS);
}

// ---- Signing out

async function signOut(): Promise<void> {
  await follower.beforeSignOut();
  await post('/auth/logout');
  authState.set({ authenticated: false, user: null });
}

async function showSignedOut(): Promise<void> {
  await follower.afterSignOut();
  lockOut();
  openConfigModal();
  showConfigMsg('已退出登录');
}

export async function logoutAuth(): Promise<void> {
  if (!(await maySignOut())) return;
  clearMedia();
  try {
    await signOut();
    // The workspace ends the work of every page and starts again.
    if (window.RozudovuWorkspace) return window.RozudovuWorkspace.resetSession();
    window.rozudovuLibrary?.setOwner('');
    await showSignedOut();
  } catch (error) {
    showConfigMsg(messageOf(error, '退出登录失败'), true);
  }
}
