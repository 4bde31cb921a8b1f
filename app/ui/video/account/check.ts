// Asks the cloud at the start who is signed in, and repeats the question until the answer is clear. Nobody is signed out
// because of a missing network, a busy service or an unreadable answer.
import { Failure } from '../../../rules/failure.ts';
import { element } from '../elements.ts';
import { refreshCredits } from './credits.ts';
import { authRequest } from './request.ts';
import { setAuthGateLocked } from './sign-in.ts';
import { authState, hasUnlimitedCredits, type SignedInUser } from './state.ts';

export const AUTH_BOOTSTRAP_TIMEOUT_MS = 15_000;

const RETRY_MS = 5_000;

export function clearStartupWatchdog(): void {
  clearTimeout(window.__rozudovuStartupWatchdog);
  window.__rozudovuStartupWatchdog = undefined;
}

export function showStartup(title: string, detail: string, failed: boolean): void {
  element('startupStatus')?.classList.toggle('is-error', failed);
  const [heading, text] = [element('startupStatusTitle'), element('startupStatusDetail')];
  if (heading) heading.textContent = title;
  if (text) text.textContent = detail;
}

/** Waits for the next try: after a few seconds, when the network is back, or when the user presses the link. */
async function waitForRetry(): Promise<void> {
  const link = element('startupStatus')?.querySelector('a');
  if (link) link.textContent = '立即重试';
  showStartup('暂时无法连接服务', '尚未确认登录状态，正在自动重试。网络恢复后会继续验证，无需重复输入密码。', true);
  const ended = new AbortController();
  await new Promise<void>(resolve => {
    const { signal } = ended;
    const timer = setTimeout(resolve, RETRY_MS);
    signal.addEventListener('abort', () => clearTimeout(timer));
    window.addEventListener('online', () => resolve(), { signal });
    link?.addEventListener(
      'click',
      event => {
        event.preventDefault();
        resolve();
      },
      { signal },
    );
  });
  ended.abort();
  showStartup('正在恢复登录', '正在验证已保存的登录状态，请稍候。', false);
}

async function checkSession(): Promise<void> {
  const { authenticated, user } = await authRequest<{ authenticated?: unknown; user?: SignedInUser | null }>('/auth/me', {
    timeoutMs: AUTH_BOOTSTRAP_TIMEOUT_MS,
  });
  if (typeof authenticated !== 'boolean' || (authenticated && !user?.username)) throw new Failure('登录状态暂时无法确认');
  authState.set({ authenticated: authenticated, user: user ?? null });
  if (authenticated && !hasUnlimitedCredits() && !Number.isFinite(user?.credits)) await refreshCredits();
}

export async function initAuth(): Promise<typeof authState> {
  clearStartupWatchdog();
  for (;;) {
    try {
      await checkSession();
      break;
    } catch (error) {
      const { status } = error as { status?: number };
      if (status === 401 || status === 403) {
        authState.set({ authenticated: false, user: null });
        break;
      }
      await waitForRetry();
    }
  }
  document.documentElement.classList.remove('auth-checking');
  setAuthGateLocked(!authState.authenticated);
  clearStartupWatchdog();
  return authState;
}
