// The console's three screens: the check of the sign-in, the login form, and the sidebar with the current tab.
import type { VNode } from 'preact';
import { useLayoutEffect, useRef } from 'preact/hooks';
import { Button } from '../../kit/design/button.tsx';
import { Field } from '../../kit/design/field.tsx';
import { Icon } from '../../kit/design/icon.tsx';
import { Notice } from '../../kit/design/marks.tsx';
import { restoreTheme } from '../../kit/page/theme.ts';
import type { AdminConsole } from './console.ts';
import { FINANCE_TABS, isFinanceTab, pageInfo, type PageInfo, SIDEBAR, type TabKey } from './page-info.ts';
import { ActionButton, StatusLine, submitting } from './parts.tsx';
import type { SignIn } from './sign-in.ts';

/**
 * Lets the surrounding workspace open the address, if there is one. Without a workspace, or if
 * `navigate` returns something falsy, the browser loads the address as a new page.
 */
function goTo(address: string): void {
  if (!window.RozudovuWorkspace?.navigate(address)) location.assign(address);
}

/** Hidden inside the workspace, which has its own theme switch. */
function AppearanceControls(): VNode {
  // The empty list makes this run once per mount, before the browser paints. The login form and
  // the console each mount their own controls, so the theme is restored for each new button.
  useLayoutEffect(restoreTheme, []);
  return (
    <div id="adminAppearanceControls" role="group" aria-label="页面外观" hidden={Boolean(window.RozudovuWorkspace)}>
      <Button kind="quiet" id="themeToggleBtn">
        <span aria-hidden="true">◐</span>
        <b>黑色</b>
      </Button>
    </div>
  );
}

/**
 * Serves both the running check and its failure. While the check runs, the view is marked busy and
 * the retry button is hidden; `failed` reverses both and swaps the picture for a warning icon.
 */
function SessionView({ failed, line, retry }: { failed: boolean; line: string; retry(): void }): VNode {
  return (
    <main class={`blank admin-gate ${failed ? 'fail' : ''}`} id="adminSessionView" aria-busy={!failed}>
      {failed ? <Icon name="triangle-alert" /> : <img src="/playful-davedu.svg" alt="" />}
      <h3 id="adminSessionTitle">{failed ? '暂时无法打开后台' : '正在打开后台…'}</h3>
      <p id="adminSessionMessage" role="status">
        {line}
      </p>
      <Button id="adminSessionRetry" hidden={!failed} onClick={retry}>
        重试
      </Button>
    </main>
  );
}

/**
 * The inputs keep their own text and are read through refs only on submit. A redraw, such as one
 * that changes `busy` or `refusal`, therefore leaves the typed name and password in place.
 */
function LoginView({ signIn, busy, refusal }: { signIn: SignIn; busy: boolean; refusal: string }): VNode {
  const username = useRef<HTMLInputElement>(null);
  const password = useRef<HTMLInputElement>(null);
  const login = () => signIn.loginAdmin(username.current?.value ?? '', password.current?.value ?? '');
  return (
    <main class="admin-gate" id="loginView">
      <form class="admin-login" onSubmit={submitting(login)}>
        <img src="/playful-davedu.svg" alt="" />
        <h1>管理后台</h1>
        <p class="muted">请输入正确的管理员账号和密码即可登录。</p>
        <Field label="管理员账号">
          <input class="input" id="username" autocomplete="username" ref={username} />
        </Field>
        <Field label="登录密码">
          <input class="input" id="password" type="password" autocomplete="current-password" ref={password} />
        </Field>
        <Button kind="primary" type="submit" id="loginBtn" busy={busy}>
          登录后台
        </Button>
        <StatusLine id="loginMsg" message={{ text: refusal, kind: 'fail' }} />
        <AppearanceControls />
      </form>
    </main>
  );
}

/**
 * `tab` is left out for entries that don't stand for a single tab. Preact then writes no
 * `data-admin-tab` attribute, and likewise no `aria-current` while `current` is false or missing.
 */
interface EntryProps extends Pick<PageInfo, 'title' | 'icon'> {
  id?: string;
  tab?: TabKey;
  current?: boolean;
  choose(): void;
}

function Entry({ id, tab, title, icon, current, choose }: EntryProps): VNode {
  return (
    <Button
      kind="quiet"
      id={id}
      icon={icon}
      title={title}
      data-admin-tab={tab}
      aria-current={current ? 'page' : undefined}
      onClick={choose}
    >
      <span>{title}</span>
    </Button>
  );
}

/**
 * Turns each key of `SIDEBAR` into the props of a button and skips the keys that give none. The
 * titles serve as keys of the list, so two entries must not have the same title.
 */
function Sidebar({ admin, signIn }: { admin: AdminConsole; signIn: SignIn }): VNode {
  const entry = (key: (typeof SIDEBAR)[number]): EntryProps | undefined => {
    if (key === 'balanceMonitor')
      return { id: 'balanceMonitorEntry', title: '余额监控', icon: 'activity', choose: () => goTo('/balance-monitor') };
    if (key === 'adminRewards')
      return { id: 'adminRewardsEntry', title: '签到与邀请账务', icon: 'gift', choose: () => goTo('/admin-rewards') };
    if (key === 'finance') {
      // Read at the click, so the entry returns to the finance tab used last. After `payments` and
      // then `users`, it opens `payments` again; before any finance tab was chosen, it opens
      // `ledger`.
      const choose = () => admin.selectAdminTab(admin.lastFinanceTab);
      return { id: 'financeAdminEntry', title: '财务管理', icon: 'wallet-cards', current: isFinanceTab(admin.tab), choose };
    }
    // Undefined if the console has no such tab, and then no button is drawn. With only `users` and
    // `announcement` created, the list shows these two and the three special entries handled
    // above.
    return admin.tabs[key] && { ...pageInfo[key], tab: key, current: admin.tab === key, choose: () => admin.selectAdminTab(key) };
  };
  return (
    <aside class="rail">
      <p class="label admin-brand">
        {!window.RozudovuWorkspace && <b>Rezove DA</b>}
        运营控制台
      </p>
      <nav class="admin-nav" aria-label="后台导航">
        {SIDEBAR.map(entry).map(props => props && <Entry key={props.title} {...props} />)}
        <Entry id="openFrontendBtn" title="进入前端" icon="external-link" choose={() => goTo('/')} />
      </nav>
      <footer>
        <div class="admin-who">
          <small class="hint">当前管理员</small>
          <b id="sidebarAdminName" class="one-line" title={admin.username}>
            {admin.username}
          </b>
          <small class="hint" id="sidebarAdminRole">
            {admin.isPrimary ? '超级管理员' : '普通管理员'}
          </small>
        </div>
        <ActionButton
          admin={admin}
          kind="quiet"
          size="s"
          icon="log-out"
          id="sidebarLogoutBtn"
          title="退出登录"
          run={signIn.logout}
        >
          <span>退出登录</span>
        </ActionButton>
      </footer>
    </aside>
  );
}

/**
 * An ordinary administrator gets three buttons instead of four. This matches `selectAdminTab`,
 * which sends such an administrator from `rechargeAudit` to `overview`; the two conditions must
 * stay in step.
 */
function FinanceBar({ admin }: { admin: AdminConsole }): VNode {
  return (
    <nav class="tabs" id="adminFinanceTabs" aria-label="财务管理分类">
      {FINANCE_TABS.filter(({ value }) => admin.isPrimary || value !== 'rechargeAudit').map(({ value, label }) => (
        <button
          type="button"
          key={value}
          data-admin-tab={value}
          aria-current={admin.tab === value ? 'page' : undefined}
          onClick={() => admin.selectAdminTab(value)}
        >
          {label}
        </button>
      ))}
    </nav>
  );
}

/** A tab that was left isn't drawn again until it is chosen. Its last drawing stays in the page, with all typed text. */
function Section({ admin, tab }: { admin: AdminConsole; tab: TabKey }): VNode {
  // A ref and not state, because storing the drawing must not cause another one. It is null until
  // the tab is first chosen, so the section of an unvisited tab is empty.
  const drawing = useRef<VNode | null>(null);
  const View = admin.tabs[tab]?.View;
  const active = admin.tab === tab;
  // Only the current tab gets a new element. For any other, Preact receives the same element
  // object as last time and skips its subtree, so `View` isn't called and the inputs keep their
  // text. Creating the element regardless of `active` would redraw every tab with each redraw of
  // the page.
  if (active && View) drawing.current = <View />;
  return (
    <section class={active ? 'admin-page active' : 'admin-page'} id={`page-${tab}`}>
      {drawing.current}
    </section>
  );
}

/**
 * Draws a section for every tab of the console and not just the current one, since removing a
 * section would discard its typed text. The finance tabs share one heading, so the subtitle and
 * the bar tell them apart.
 */
function ConsoleView({ admin, signIn }: { admin: AdminConsole; signIn: SignIn }): VNode {
  // The wider type is needed to read `ordinarySubtitle`, which only some entries of `pageInfo`
  // have.
  const info: PageInfo = pageInfo[admin.tab];
  const finance = isFinanceTab(admin.tab);
  return (
    <main id="adminView">
      <Sidebar admin={admin} signIn={signIn} />
      <div class="admin-content">
        <header class="admin-top">
          <h1 id="adminPageTitle">{finance ? '财务管理' : info.title}</h1>
          <span class="muted one-line" id="adminPageSubtitle">
            {(!admin.isPrimary && info.ordinarySubtitle) || info.subtitle}
          </span>
          <div class="admin-top-actions row">
            <span class="facts">
              <span>DASHBOARD</span>
              <span class="runtime-badge">Cloudflare Native</span>
            </span>
            <AppearanceControls />
            <Button
              id="pageRefreshBtn"
              icon="refresh-cw"
              busy={admin.refreshButton.busy}
              onClick={() => admin.refreshAdminPage()}
            >
              {admin.refreshButton.busy ? '刷新中…' : '刷新'}
            </Button>
          </div>
        </header>
        <div id="pageError">{admin.error !== '' && <Notice kind="fail">{admin.error}</Notice>}</div>
        {finance && <FinanceBar admin={admin} />}
        {(Object.keys(admin.tabs) as TabKey[]).map(tab => (
          <Section key={tab} admin={admin} tab={tab} />
        ))}
      </div>
    </main>
  );
}

/**
 * Chooses the view by the screen's name. Any screen other than `console` and `login` counts as the
 * sign-in check, and `failed` is the one that offers a retry.
 */
export function ConsolePage({ signIn }: { signIn: SignIn }): VNode {
  const { screen } = signIn;
  if (screen.name === 'console') return <ConsoleView admin={screen.admin} signIn={signIn} />;
  if (screen.name === 'login') return <LoginView signIn={signIn} busy={screen.busy} refusal={screen.refusal} />;
  // The hidden span stands in for the theme button, which this screen lacks. With it, an element
  // with the id `themeToggleBtn` exists on all three screens.
  return (
    <>
      <SessionView failed={screen.name === 'failed'} line={screen.line} retry={signIn.restoreAdminSession} />
      <span id="themeToggleBtn" hidden />
    </>
  );
}
