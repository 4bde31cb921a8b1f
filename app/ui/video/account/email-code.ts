// Codes by e-mail, for a registration and for a forgotten password. After a request, the cloud refuses another one for a while.
// So the button counts down, even if the form changes.
import { messageOf } from '../../../rules/failure.ts';
import { currentMode, emailTyped, focusField, form, hasSession, isEmail, showConfigMsg, typed } from './form.ts';
import { AUTH_MUTATION_TIMEOUT_MS, authRequest } from './request.ts';

const WAIT_SECONDS = 60;
let ticker: ReturnType<typeof setInterval> | undefined;

/**
 * Rounded up, so the button stays disabled until the time has really passed: with 200 ms left this
 * is still 1.
 */
const secondsLeft = () => Math.max(0, Math.ceil((form.retryAt - Date.now()) / 1000));

/** What the button says, and whether it can be pressed. */
export function codeButton(): { text: string; disabled: boolean } {
  if (form.sendingCode) return { text: '发送中…', disabled: true };
  const seconds = secondsLeft();
  return seconds ? { text: `${seconds} 秒后重发`, disabled: true } : { text: '获取验证码', disabled: false };
}

export function renderRegistrationEmailButton(): void {
  // The timer stops itself on the first redraw after the wait has ended.
  if (!secondsLeft()) clearInterval(ticker);
  form.changed();
}

export function registrationEmailCooldown(seconds: unknown): void {
  // Accepts whatever the cloud sent: "30" gives 30 seconds, while text, negative numbers and
  // infinity give no wait.
  const wait = Number(seconds);
  form.set({ retryAt: Date.now() + (wait > 0 && Number.isFinite(wait) ? wait : 0) * 1000 });
  // Removes the earlier timer first, so only one runs. With a wait of 0, the call below stops the
  // new one at once.
  clearInterval(ticker);
  ticker = setInterval(renderRegistrationEmailButton, 1000);
  renderRegistrationEmailButton();
}

/**
 * 3 to 64 characters, beginning with a letter or digit.
 */
const isAccount = (text: string): boolean => /^[a-z\d][\w.-]{2,63}$/i.test(text);

export async function requestRegistrationEmail(): Promise<void> {
  const mode = currentMode();
  const { revision } = form;
  if (form.sendingCode || secondsLeft() || hasSession() || (mode !== 'register' && mode !== 'forgot')) return;
  const forgot = mode === 'forgot';
  const username = typed('authUsernameInput').trim();
  const email = emailTyped();
  if (forgot && !isAccount(username)) {
    showConfigMsg('请先填写有效的账号', true);
    focusField('authUsernameInput');
    return;
  }
  if (!isEmail(email)) {
    showConfigMsg('请先填写有效的注册邮箱', true);
    focusField('authEmailInput');
    return;
  }

  // Compared with the values from before the request, so a late answer doesn't write into a view
  // the user has left.
  const stillWanted = () => form.revision === revision && currentMode() === mode && !hasSession();
  form.set({ sendingCode: true });
  showConfigMsg('');
  try {
    const reply = await authRequest<{ retryAfter?: unknown; message?: unknown }>(
      forgot ? '/auth/forgot-password/email-code' : '/auth/register/email-code',
      {
        method: 'POST',
        body: JSON.stringify(forgot ? { username, email } : { email }),
        timeoutMs: AUTH_MUTATION_TIMEOUT_MS,
      },
    );
    // Started before the checks below, because the cloud's waiting time holds even if the user has
    // moved on.
    registrationEmailCooldown(reply.retryAfter ?? WAIT_SECONDS);
    if (!stillWanted()) return;
    if (emailTyped() !== email || (forgot && typed('authUsernameInput').trim() !== username))
      return showConfigMsg('账号或邮箱已修改，请等待倒计时结束后重新获取验证码', true);
    showConfigMsg(String(reply.message || '验证码已发送，请查收邮箱'));
    focusField('authEmailCodeInput');
  } catch (error) {
    const { retryAfter } = error as { retryAfter?: number };
    // A refusal can also name a waiting time, and the button then follows it.
    if (retryAfter) registrationEmailCooldown(retryAfter);
    if (stillWanted()) showConfigMsg(messageOf(error, '验证码发送失败，请重试'), true);
  } finally {
    // Also runs after the early returns above, so the button can't stay on "发送中…".
    form.set({ sendingCode: false });
    renderRegistrationEmailButton();
  }
}
