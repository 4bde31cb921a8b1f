// An invitation link opens the registration with its code already in place. An account that exists can't be invited any more.
import { isInvitationCode } from '../../../rules/invitation.ts';
import type { DaveduInvitation } from '../../kit/contracts/bridges.ts';
import { desktop } from '../../kit/desktop.ts';
import { publish } from '../../kit/publish.ts';
import { form, write } from './form.ts';
import { openConfigModal, setAuthMode } from './mode.ts';
import { authState } from './state.ts';

/**
 * 'retained' means that another code was already held and stays in place.
 */
type Outcome = 'invalid' | 'signed-in' | 'retained' | 'register';

const bridge = (): DaveduInvitation | null => window.DaveduInvitation ?? desktop.invitation();

/**
 * The bridge call reads `form.invitation` first, so the form may only be emptied after it. A
 * failed clear is ignored.
 */
export function forgetInvitation(): void {
  void bridge()
    ?.clear(form.invitation)
    .catch(() => undefined);
  form.set({ invitation: '' });
  write('authReferralInput', '');
}

function confirmSignedIn(): void {
  let ask = window.siteConfirm;
  // Reading a property of `window.top` throws if the top page has another origin. The dialog of
  // this window is then used.
  try {
    ask = window.top?.siteConfirm ?? ask;
  } catch {}
  void ask?.({
    title: '当前账号已登录',
    description: '此链接用于新账号注册，已有账号不能补绑邀请关系。当前账号和工作区保持不变。',
    confirmText: '知道了',
    cancelText: '关闭',
  });
}

export async function openInvitation(code: string): Promise<Outcome> {
  if (!isInvitationCode(code)) return 'invalid';
  if (authState.authenticated) {
    await bridge()?.clear(code);
    confirmSignedIn();
    return 'signed-in';
  }
  if (form.invitation && form.invitation !== code) return 'retained';
  // The code must be in the form before the dialog opens: `openConfigModal` copies it into the
  // field, and a registration sends it in preference to the typed text.
  form.set({ invitation: code });
  write('authReferralInput', code);
  openConfigModal();
  void setAuthMode('register');
  return 'register';
}

export function publishInvitation(): void {
  publish('DaveduOpenInvitation', openInvitation);
}
