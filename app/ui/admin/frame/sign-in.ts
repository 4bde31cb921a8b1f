// Signs administrators in and out. Only the cloud's session cookie says who is signed in, so every start asks the cloud.
import { onPageEvent } from '../../../rules/events.ts';
import { Failure, messageOf } from '../../../rules/failure.ts';
import { RozudovuMedia } from '../../kit/media/media-compat.ts';
import { maySignOut } from '../../kit/page/sign-out.ts';
import { AdminConsole, type Administrator, type TabFactories } from './console.ts';
import type { TabKey } from './page-info.ts';
import { request, SESSION_PATH, statusOf } from './request.ts';

declare global {
  interface PageGlobals {
    /** Stops the script that shows a retry button if the console doesn't start. */
    finishAdminBootstrap?: () => void;
  }
}

type Screen =
  | { name: 'checking' | 'failed'; line: string }
  | { name: 'login'; busy: boolean; refusal: string }
  | { name: 'console'; admin: AdminConsole };

export interface SignIn {
  readonly screen: Screen;
  restoreAdminSession(): Promise<void>;
  loginAdmin(username: string, password: string): Promise<void>;
  logout(): Promise<void>;
}

const CHECKING: Screen = { name: 'checking', line: '正在确认登录状态' };
/**
 * The limit holds for each attempt. With one retry after 350 ms, a check can take a little over 24
 * s before it fails.
 */
const CHECK_LIMIT_MS = 12_000;
const LOGIN_LIMIT_MS = 20_000;

/**
 * A status of 0 means that no HTTP refusal came, so a broken connection or an incomplete reply
 * gets the last text, as does a status such as 404.
 */
function checkFailureText(error: unknown): string {
  if (error instanceof Failure && error.code === 'TIMEOUT') return error.message;
  if (statusOf(error) >= 500) return `云端服务暂时不可用（HTTP ${statusOf(error)}），已自动重试，请稍后再试。`;
  return '无法确认登录状态，连接异常或响应不完整，请重试。';
}

export function createSignIn(factories: TabFactories, draw: () => void): SignIn {
  let screen: Screen = CHECKING;
  let adminSessionPending = false;
  /** Kept after a sign-out, so that the next console opens with the same tab. */
  let tab: TabKey = 'overview';
  /** The console whose sign-in has expired. If the same administrator signs in again, it continues with its typed text. */
  let expired: AdminConsole | null = null;

  // Each change of screen goes through here. A console on screen is ended before its successor is
  // drawn, and its tab is remembered first.
  function show(next: Screen): void {
    if (screen.name === 'console') {
      tab = screen.admin.tab;
      screen.admin.end();
      RozudovuMedia.clear();
    }
    screen = next;
    draw();
  }

  const showLogin = (refusal = '') => show({ name: 'login', busy: false, refusal });

  function createConsole(user: Administrator): AdminConsole {
    const admin: AdminConsole = new AdminConsole(user, factories, {
      draw,
      // The call inside reaches the outer `showLogin`, not this method. It ends the console, which
      // is then kept in `expired` for a later `resume`.
      showLogin() {
        showLogin();
        expired = admin;
      },
    });
    return admin;
  }

  // A console that can't be resumed for this user is dropped, and a new one takes its place. The
  // tab is selected before `show`, so the first drawing already has it.
  function showAdmin(user: Administrator): void {
    const admin = expired?.resume(user) ? expired : createConsole(user);
    expired = null;
    admin.selectAdminTab(tab);
    show({ name: 'console', admin });
    window.RozudovuWorkspace?.setOwner(user.username);
  }

  const readAdminSession = () =>
    request<{ authenticated: boolean; user?: Administrator }>(SESSION_PATH, {
      timeoutMs: CHECK_LIMIT_MS,
      onRetry: () => show({ name: 'checking', line: '连接暂时不稳定，正在重新确认登录状态…' }),
    });

  // Forgetting the expired console here keeps its typed text from returning after the session has
  // ended.
  onPageEvent(window, 'workspace:session-end', () => {
    expired = null;
    show(CHECKING);
  });

  return {
    // A getter, because `show` replaces the variable. A plain property would stay at the first
    // screen.
    get screen() {
      return screen;
    },

    async restoreAdminSession() {
      // A second call during a check returns at once and doesn't wait for the first.
      if (adminSessionPending) return;
      adminSessionPending = true;
      show(CHECKING);
      try {
        const { authenticated, user } = await readAdminSession();
        if (authenticated && user?.role === 'admin') showAdmin(user);
        else showLogin();
      } catch (error) {
        // These statuses are a clear answer that leads to the login form. Other failures leave it
        // open whether someone is signed in.
        if ([401, 403].includes(statusOf(error))) showLogin();
        else show({ name: 'failed', line: checkFailureText(error) });
      } finally {
        adminSessionPending = false;
      }
    },

    async loginAdmin(username, password) {
      // The busy login screen is itself the lock against a second submission.
      if (screen.name !== 'login' || screen.busy) return;
      show({ name: 'login', busy: true, refusal: '' });
      try {
        const { user } = await request<{ user?: Administrator }>('/auth/login', {
          method: 'POST',
          json: { username, password },
          timeoutMs: LOGIN_LIMIT_MS,
        });
        // `request` checks only reads for completeness, so a login reply without a role has to be
        // caught here.
        if (!user?.role) return showLogin('登录响应不完整，请重试。');
        if (user.role === 'admin') return showAdmin(user);
        // Another account has signed in, so the expired console is given up. After a failed login
        // it is kept, and the next try can still resume it.
        expired = null;
        showLogin('该账号不是管理员');
        // This account is now signed in on every page of the workspace.
        window.RozudovuWorkspace?.setOwner(user.username);
      } catch (error) {
        showLogin(messageOf(error));
      }
    },

    // If the request fails, the error goes to the caller and the screen stays as it was.
    async logout() {
      if (!(await maySignOut())) return;
      await request('/auth/logout', { method: 'POST' });
      if (window.RozudovuWorkspace) window.RozudovuWorkspace.resetSession();
      else showLogin();
    },
  };
}
