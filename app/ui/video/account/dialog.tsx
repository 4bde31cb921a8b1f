// The sign-in dialog: sign in, register, set a new password, or see the account. Inputs that a view doesn't need are only hidden,
// so that a typed account name or email address isn't lost.
import './account.css';
import { render, type VNode } from 'preact';
import { pageEvent } from '../../../rules/events.ts';
import { money } from '../../../rules/prices.ts';
import { Button } from '../../kit/design/button.tsx';
import { DialogClose, mayDiscard } from '../../kit/design/dialog.tsx';
import { Tabs } from '../../kit/design/tabs.tsx';
import { element } from '../elements.ts';
import { closeModal, Modal } from '../modals.tsx';
import { renderLoginStatus } from './credits.ts';
import { codeButton, requestRegistrationEmail } from './email-code.ts';
import { type AuthMode, currentMode, empty, form, hasSession, typed, write } from './form.ts';
import { checkExpiry, setAuthMode } from './mode.ts';
import { logoutAuth, submitAuthFormEvent } from './sign-in.ts';
import { authState, hasUnlimitedCredits } from './state.ts';

const SUBMITS: Record<AuthMode, string> = { login: '登录', register: '注册账号', forgot: '重置密码', reset: '保存新密码' };
const HEADINGS: Record<AuthMode, string> = {
  login: '欢迎回到Davedu',
  register: '加入Rezove DA',
  forgot: '找回密码',
  reset: '修改密码',
};
/**
 * Only two modes have a tab. The others are reached through buttons below the form.
 */
const MODES = [
  { value: 'login', id: 'authLoginTab', label: '登录' },
  { value: 'register', id: 'authRegisterTab', label: '注册' },
] as const;
/**
 * The text for "login" appears only for someone who isn't signed in and whose session hasn't
 * expired; `SIGNED_IN` and `EXPIRED` replace it otherwise.
 */
const DESCRIPTIONS: Record<AuthMode, string> = {
  login: '登录Rezove DA，继续你的故事与创作。',
  register: '创建Davedu账号，开启你的影像创作之旅。请先验证邮箱。',
  forgot: '填写账号和注册邮箱，获取验证码后设置新密码。邮箱无法使用请联系管理员。',
  reset: '请输入注册邮箱和当前密码，再设置新密码。',
};
const SIGNED_IN = '账号信息已验证，可修改密码或退出登录。';
const EXPIRED = '登录已失效，请输入密码重新登录。打开的内容都会保留。';

/**
 * The fields that belong to a password change. They are emptied together when the form is opened
 * or closed, and text in any one of them counts as unsaved input.
 */
const PASSWORD_CHANGE = ['authEmailInput', 'authCurrentPasswordInput', 'authPasswordInput', 'authPasswordConfirmInput'] as const;
/** True while the user fills in the form for another password. Before signing in, the dialog can't be left. */
const isChangingPassword = () => hasSession() && currentMode() === 'reset' && PASSWORD_CHANGE.some(typed);

async function togglePasswordChange(): Promise<void> {
  // Asks before anything is emptied, so a user who decides to stay finds the form as it was.
  if (isChangingPassword() && !(await mayDiscard())) return;
  empty(...PASSWORD_CHANGE);
  // One button opens and closes the form, so the target depends on the mode at this moment, read
  // after the question was answered.
  await setAuthMode(currentMode() === 'reset' ? 'login' : 'reset');
  // The session may have ended while the form was open.
  await checkExpiry();
}

/** The frame of the dialog. `drawSignIn` draws its content. */
export function SignInDialog(): VNode {
  // The inner `div` stays empty here. `drawSignIn` renders into it as a root of its own, so a
  // redraw of the account doesn't go through this component.
  return (
    <Modal id="configModal" class="sign-in" unsaved={isChangingPassword} aria-labelledby="authHeading">
      <DialogClose label="关闭账户窗口" onPress={() => closeModal('configModal')} />
      <div class="account-view" />
    </Modal>
  );
}

/** A forgotten password has no tab of its own; the sign-in tab stays selected. */
const ModeTabs = ({ mode }: { mode: AuthMode }): VNode => (
  <Tabs
    label="登录或注册"
    value={mode === 'register' ? mode : 'login'}
    choices={MODES}
    onChange={value => void setAuthMode(value)}
  />
);

function Account(): VNode {
  // Read directly from the shared state, without a hook. The values change on screen only because
  // `drawSignIn` renders again after each change.
  const { user } = authState;
  const credits = user?.credits;
  // Unlimited accounts come first, because their number has no meaning for the user. An unknown
  // balance shows "--" rather than 0, and a balance below zero shows as 0.
  const balance = hasUnlimitedCredits()
    ? '无限'
    : typeof credits === 'number' && Number.isFinite(credits)
      ? String(Math.max(0, money(credits)))
      : '--';
  // Depends on `authenticated` and not on `hasSession()`, so the account stays visible while an
  // expired session waits for its password.
  return (
    <dl id="authUserInfo" hidden={!authState.authenticated}>
      <dt>账号</dt>
      <dd id="authUserName">{user?.loginName || user?.username || '--'}</dd>
      <dt>邮箱</dt>
      <dd id="authUserEmail">{user?.email || '未设置'}</dd>
      <dt>身份</dt>
      <dd id="authUserRole">{user?.role === 'admin' ? '管理员' : '普通用户'}</dd>
      <dt>余额</dt>
      <dd id="authUserCredits" class="number">
        {balance}
      </dd>
    </dl>
  );
}

/** The inputs of each mode. `signed` is true while someone is signed in. After an expired session, the account can't be changed. */
function Fields({ mode, signed }: { mode: AuthMode; signed: boolean }): VNode {
  const changing = mode === 'reset' || mode === 'forgot';
  // A code by mail stands in for the current password. Someone with a session gives that password
  // instead, so the mode "reset" needs no code.
  const byMail = !signed && (mode === 'register' || mode === 'forgot');
  // Whether a password is entered at all: without a session in each mode, with one only for
  // "reset".
  const account = signed ? mode === 'reset' : true;
  // The text depends on the clock, so the number falls only because the countdown in email-code.ts
  // causes a redraw each second.
  const code = codeButton();
  // The inputs get no `value`, so a redraw leaves typed text alone, and other code reads and
  // writes them by id. Typing another address empties the code, since a code belongs to the
  // address it was requested for. In the mode "forgot" it also belongs to the account name. The
  // name is hidden and disabled by `authenticated`, which can still be true after the session has
  // expired, while `signed` is then false.
  return (
    <>
      <label class="field" id="authUsernameField" hidden={authState.authenticated}>
        <span>账号</span>
        <input
          class="input"
          id="authUsernameInput"
          name="username"
          autocomplete="username"
          spellcheck={false}
          disabled={authState.authenticated}
          onInput={() => mode === 'forgot' && empty('authEmailCodeInput')}
        />
      </label>
      <label class="field" id="authEmailField" hidden={mode === 'login'}>
        <span>邮箱</span>
        <input
          class="input"
          id="authEmailInput"
          type="email"
          autocomplete="email"
          required={mode !== 'login'}
          onInput={() => empty('authEmailCodeInput')}
        />
      </label>
      <div class="field" id="authEmailCodeField" hidden={!byMail}>
        <label for="authEmailCodeInput" class="label">
          邮箱验证码
        </label>
        <div class="row">
          <input
            class="input number"
            id="authEmailCodeInput"
            inputMode="numeric"
            autocomplete="one-time-code"
            maxLength={6}
            disabled={!byMail}
            required={byMail}
          />
          <Button
            class="number"
            id="authSendEmailCodeBtn"
            disabled={code.disabled}
            onClick={() => void requestRegistrationEmail()}
          >
            {code.text}
          </Button>
        </div>
      </div>
      <label class="field" id="authCurrentPasswordField" hidden={!(signed && mode === 'reset')}>
        <span>当前密码</span>
        <input class="input" id="authCurrentPasswordInput" type="password" autocomplete="current-password" />
      </label>
      <label class="field" id="authPasswordField" hidden={!account}>
        <span>{changing ? '新密码' : '密码'}</span>
        <input
          class="input"
          id="authPasswordInput"
          type="password"
          autocomplete={mode === 'login' ? 'current-password' : 'new-password'}
          placeholder={changing ? '请输入新密码（至少 8 位）' : '请输入密码（至少 8 位）'}
        />
      </label>
      <label class="field" id="authPasswordConfirmField" hidden={mode === 'login'}>
        <span>确认密码</span>
        <input class="input" id="authPasswordConfirmInput" type="password" autocomplete="new-password" />
      </label>
      <label class="field" id="authReferralField" hidden={signed || mode !== 'register'}>
        <span>{form.invitation ? '邀请码（已自动绑定）' : '邀请码（选填）'}</span>
        <input
          class="input"
          id="authReferralInput"
          autocomplete="off"
          spellcheck={false}
          readOnly={Boolean(form.invitation)}
          aria-describedby="authReferralNote"
        />
        <small class="muted" id="authReferralNote">
          {form.invitation ? '来自邀请链接，注册时自动绑定，不可修改。' : '没有邀请码也可以直接注册。'}
        </small>
      </label>
    </>
  );
}

function SignIn(): VNode {
  const signed = hasSession();
  const { expired } = form;
  // With a session this is only "login" or "reset", and "login" then means the account view. That
  // is why the submit button is hidden for that pair.
  const mode = currentMode();
  // The form has `noValidate`, so the browser doesn't hold back a submission for a `required`
  // field and the checks show their own text in `configMsg`. The tabs disappear after an expired
  // session, but the link for a forgotten password remains. Signing out follows `authenticated`,
  // so it's still offered then, which is the way to change to another account.
  return (
    <>
      <img src="/playful-davedu.svg" alt="" />
      <h2 class="studio-login-heading" id="authHeading">
        {HEADINGS[mode]}
      </h2>
      <p id="authDescription">
        {mode !== 'login' ? DESCRIPTIONS[mode] : signed ? SIGNED_IN : expired ? EXPIRED : DESCRIPTIONS.login}
      </p>
      {!signed && !expired && <ModeTabs mode={mode} />}
      <Account />
      <form id="authForm" class={mode} noValidate onSubmit={event => void submitAuthFormEvent(event)}>
        <Fields mode={mode} signed={signed} />
        <p
          id="configMsg"
          class={`config-msg ${form.message ? (form.messageIsError ? 'config-msg-error' : 'config-msg-ok') : ''}`}
          role={form.messageIsError ? 'alert' : 'status'}
        >
          {form.message}
        </p>
        <Button
          id="saveConfigBtn"
          type="submit"
          kind="primary"
          size="l"
          busy={form.submitting}
          hidden={signed && mode === 'login'}
        >
          {SUBMITS[mode]}
        </Button>
        <div class="row">
          <Button
            kind="quiet"
            size="s"
            id="authForgotPasswordBtn"
            hidden={signed || (mode !== 'login' && mode !== 'forgot')}
            onClick={() => void setAuthMode(mode === 'forgot' ? 'login' : 'forgot')}
          >
            {mode === 'forgot' ? '返回登录' : '忘记密码？'}
          </Button>
          <Button id="authEditPasswordBtn" hidden={!signed} onClick={() => void togglePasswordChange()}>
            {mode === 'reset' ? '取消修改' : '修改密码'}
          </Button>
          <Button id="authLogoutBtn" hidden={!authState.authenticated} onClick={() => void logoutAuth()}>
            退出登录
          </Button>
        </div>
        <small class="muted" id="authDisclaimerNote" hidden={signed || mode !== 'register'}>
          注册前请阅读
          <button type="button" class="link" data-disclaimer>
            使用说明与免责声明
          </button>
        </small>
      </form>
    </>
  );
}

function drawSignIn(): void {
  const dialog = element('configModal');
  const view = dialog?.querySelector('.account-view');
  // The dialog may not be drawn yet. The state isn't lost, because the next call reads it again.
  if (!dialog || !view) return;
  dialog.classList.toggle('auth-signed-in', authState.authenticated);
  // Rendering into the same element updates the existing tree, so the inputs keep their text and
  // focus.
  render(<SignIn />, view);
}

/** Redraws the dialog and tells the other places that show the account. */
function updateAuthUserInfo(): void {
  // The event is delivered synchronously, so listeners already find the redrawn dialog.
  drawSignIn();
  window.dispatchEvent(pageEvent('rozudovu:account-updated'));
}

/** Updates what the page shows of the account. */
export function updateAuthUi(): void {
  const { authenticated: signed, user } = authState;
  const recharge = element('rechargeEntryBtn');
  if (recharge) {
    // Only an explicit `false` hides the entry; a missing `rechargeVisible` leaves it shown. A
    // missing or unlisted role hides it.
    const shown = signed && ['user', 'studio', 'admin'].includes(user?.role ?? '') && user?.rechargeVisible !== false;
    recharge.hidden = !shown;
    // Emptied together with hiding, so no earlier account's name stays on the button.
    recharge.dataset.owner = shown ? (user?.username ?? '') : '';
  }
  const administration = element('adminEntryBtn');
  if (administration) administration.hidden = !(signed && user?.role === 'admin');
  const name = element('studioAccountName');
  if (name) name.textContent = user?.loginName || user?.username || '登录账号';
  // Uses the name written just above, so it has to come after that line.
  element('configBtn')?.setAttribute('aria-label', signed ? `个人账户：${name?.textContent}` : '登录账号');
  renderLoginStatus();
  // The input isn't bound to the state, so the code is written into it again on each update.
  if (form.invitation) write('authReferralInput', form.invitation);
  updateAuthUserInfo();
}

export function bindAccountUi(): void {
  // A change of the account updates the whole page. A change of the form, such as the countdown
  // each second, redraws only the dialog.
  authState.onChange(updateAuthUi);
  form.onChange(drawSignIn);
  drawSignIn();
}
