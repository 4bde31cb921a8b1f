/*
 * Tests signing in, registering, changing a password and signing out on a freshly imported page
 * that talks to a simulated cloud. Before each test, a new cloud and a client for it are made,
 * then the global `fetch` is replaced by one that notes each JSON body and hands the request to
 * that client, and only then is the page opened. The tests fill the inputs by id, call the page's
 * own functions, and compare the message line, the lock class on the body, the shared sign-in
 * state and the requests. Some tests replace `fetch` again midway to produce answers that end or
 * interrupt a session.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { SAMPLE_PASSWORD } from '../../../../cloud/account/accounts.ts';
import { createCloud, type SimulatedCloud } from '../../../../cloud/index.ts';
import { client } from '../../../../cloud/test-client.ts';
import { storedKeys } from '../../../rules/stored-keys.ts';

let cloud: SimulatedCloud;
/**
 * Only requests with a body are noted, so the session check and other plain reads don't appear
 * here.
 */
let sent: { path: string; body: Record<string, unknown> }[];
let page: Awaited<ReturnType<typeof open>>;

/** Loads a new page that talks to the simulated cloud. */
async function open() {
  // The imports below then evaluate their modules again, so the sign-in state, the form and the
  // countdown start from their initial values. They share one set of instances because nothing is
  // reset between them.
  vi.resetModules();
  document.documentElement.className = 'auth-checking';
  document.body.className = 'auth-locked';
  // The link must exist before `initAuth` runs, which looks it up here for the retry. There is no
  // detail element, so `showStartup` sets only the title.
  document.body.innerHTML = '<section id="startupStatus"><h2 id="startupStatusTitle"></h2><a href="/">重新加载</a></section>';
  const { drawPage } = await import('../page.tsx');
  drawPage();
  return {
    ...(await import('./check.ts')),
    ...(await import('./dialog.tsx')),
    ...(await import('./email-code.ts')),
    ...(await import('./invitation.ts')),
    ...(await import('./mode.ts')),
    ...(await import('./sign-in.ts')),
    ...(await import('./state.ts')),
    store: (await import('../tasks/record-store.ts')).DaveduTaskRecordStore,
  };
}

beforeEach(async () => {
  Object.assign(HTMLDialogElement.prototype, {
    showModal(this: HTMLDialogElement) {
      this.open = true;
    },
    close(this: HTMLDialogElement) {
      this.open = false;
    },
  });
  vi.stubGlobal('matchMedia', () => ({ matches: true }));
  vi.stubGlobal(
    'IntersectionObserver',
    class {
      observe() {}
      disconnect() {}
    },
  );
  cloud = createCloud();
  sent = [];
  const person = await client(cloud);
  vi.stubGlobal('fetch', async (path: string, init: RequestInit = {}) => {
    // Noted before the request goes out, so a request that fails is counted too. The body must be
    // JSON, otherwise this throws.
    if (init.body) sent.push({ path, body: JSON.parse(String(init.body)) });
    // An abort signal from the page is dropped here, so it can't cancel a request to the simulated
    // cloud.
    return person.fetch(path, { ...init, signal: undefined });
  });
  localStorage.clear();
  page = await open();
  Object.assign(window, { DaveduDisclaimer: { ensureRegistration: async () => true, resetRegistration() {} } });
});
afterEach(async () => {
  // Without this, the countdown would continue to draw into the next test's page.
  page.registrationEmailCooldown(0);
  vi.unstubAllGlobals();
  await cloud.close();
});

const field = (name: string) => document.getElementById(`auth${name}Input`) as HTMLInputElement;
/**
 * Setting `value` from code fires no input event. The handlers that empty the e-mail code while
 * someone types therefore don't run, and the fields can be filled in any order.
 */
const fill = (entries: Record<string, string>) => {
  for (const [name, value] of Object.entries(entries)) field(name).value = value;
};
const message = () => document.getElementById('configMsg')?.textContent;
const locked = () => document.body.classList.contains('auth-locked');

test('at the start, the user can retry until the cloud answers whether they are signed in', async () => {
  // Two faults are armed for the session check, matching the two rounds below. Neither a lost
  // connection nor an unclear answer may count as signed out.
  cloud.arm('drop-before', { match: { path: '/auth/me' } });
  cloud.arm('auth.incomplete', { match: { path: '/auth/me' } });
  // Not awaited yet, because it settles only after the retries that the loop triggers.
  const start = page.initAuth();
  const retry = document.querySelector('a') as HTMLAnchorElement;
  for (const _round of [1, 2]) {
    await vi.waitFor(() => expect(document.getElementById('startupStatus')?.className).toBe('is-error'));
    expect(retry.textContent).toBe('立即重试');
    retry.click();
  }
  expect(await start).toMatchObject({ authenticated: false, user: null });
  expect(document.documentElement.className).toBe('');
  expect(locked()).toBe(true);
});

test.each([
  ['login', '请输入账号', {}],
  ['register', '请输入有效的注册邮箱', { Email: 'lin@davedu' }],
  ['register', '两次输入的密码不一致', { PasswordConfirm: 'abcdefgi' }],
  ['forgot', '请输入邮箱收到的 6 位验证码', { EmailCode: '12345' }],
  ['register', '密码需为 8-256 位', { Password: 'x'.repeat(257), PasswordConfirm: 'x'.repeat(257) }],
  ['register', '请粘贴完整邀请链接或 32 位邀请码', { Referral: 'https://davedu.example/invite?ref=x' }],
])('in the mode "%s", the form shows "%s" before anything is sent', async (mode, text, wrong) => {
  await page.setAuthMode(mode);
  const password = { Password: 'abcdefgh', PasswordConfirm: 'abcdefgh' };
  // `wrong` is spread last, so it spoils one rule of an otherwise valid form: '12345' is one digit
  // short, and 257 characters are one more than the limit. In the mode "login" the form stays
  // empty.
  if (mode !== 'login') fill({ Username: 'lin', Email: 'lin@davedu.example', EmailCode: '123456', ...password, ...wrong });
  await page.submitAuthForm();
  expect(message()).toBe(text);
  expect(sent).toEqual([]);
});

test('an invited person registers with a code by mail and is signed in', async () => {
  const code = 'ab'.repeat(16);
  // A code is 32 characters, here 'ab' 16 times. Upper case is refused, and the refusal must not
  // use up the place of the first valid code.
  expect(await page.openInvitation(code.toUpperCase())).toBe('invalid');
  expect(await page.openInvitation(code)).toBe('register');
  expect(await page.openInvitation('cd'.repeat(16))).toBe('retained');
  expect(field('Referral')).toMatchObject({ value: code, readOnly: true });

  fill({ Username: 'linxi', Email: ' LinXi@Davedu.example ' });
  await page.requestRegistrationEmail();
  // The simulated cloud puts the six digits in its reply, and the dialog shows that reply as its
  // message, so the code can be read from there.
  const mailed = /\d{6}/.exec(message() ?? '')?.[0] ?? '';
  expect(document.getElementById('authSendEmailCodeBtn')?.textContent).toMatch(/^\d+ 秒后重发$/);
  fill({ EmailCode: mailed, Password: 'abcdefgh', PasswordConfirm: 'abcdefgh' });
  await page.submitAuthForm();
  expect(message()).toBe('账号注册成功');
  // The last entry is the registration, since the code request was noted before it. The address
  // arrives trimmed and in lower case.
  expect(sent.at(-1)).toMatchObject({ path: '/auth/register', body: { email: 'linxi@davedu.example', referral: code } });
  expect(page.authState).toMatchObject({ authenticated: true, authMode: 'login', user: { username: 'linxi' } });
  expect([locked(), field('Referral').value]).toEqual([false, '']);
  expect(await page.openInvitation(code)).toBe('signed-in');
});

test('nobody is registered without reading the usage notes', async () => {
  const read = vi.fn(async () => false);
  Object.assign(window, { DaveduDisclaimer: { ensureRegistration: read, resetRegistration() {} } });
  await page.setAuthMode('register');
  expect(page.authState.authMode).toBe('login');
  // Answers true once, for the change of mode. The submission asks again and gets the default,
  // false, so the form stays in "register" and nothing is sent.
  read.mockResolvedValueOnce(true);
  await page.setAuthMode('register');
  fill({ Username: 'lin', Email: 'l@d.cn', EmailCode: '123456', Password: 'abcdefgh', PasswordConfirm: 'abcdefgh' });
  await page.submitAuthForm();
  expect([page.authState.authMode, sent]).toEqual(['register', []]);
});

test('if the e-mail address changes during a code request, the user is told to request another code', async () => {
  await page.setAuthMode('register');
  fill({ Email: 'a@davedu.example' });
  // Runs up to the request before it returns, so the first address is already taken when the next
  // line changes the field.
  const asked = page.requestRegistrationEmail();
  fill({ Email: 'b@davedu.example' });
  await asked;
  expect(message()).toBe('账号或邮箱已修改，请等待倒计时结束后重新获取验证码');
  // The countdown from the first request is still running, so this call returns without sending.
  await page.requestRegistrationEmail();
  expect(sent).toHaveLength(1);
});

test.each([
  () => Promise.reject(new TypeError('Failed to fetch')),
  async () => Response.json({ ok: false, error: '连接被中断', code: 'desktop_network_error' }, { status: 503 }),
])('if a request for a new password gets no answer, the user is told that the outcome is unknown (%#)', async broken => {
  await page.setAuthMode('forgot');
  fill({
    Username: 'demo',
    Email: 'demo@davedu.example',
    EmailCode: '123456',
    Password: 'abcdefgh',
    PasswordConfirm: 'abcdefgh',
  });
  // Replaced only now, so that just the submission meets the broken connection. The password may
  // have been changed even though no answer came, so the message must not speak of a failure.
  vi.stubGlobal('fetch', broken);
  await page.submitAuthForm();
  expect(message()).toMatch(/^密码重置结果尚未确认。/);
});

test('a password change that ends the session counts as a success', async () => {
  fill({ Username: 'demo', Password: SAMPLE_PASSWORD });
  await page.submitAuthForm();
  await page.setAuthMode('reset');
  const password = { CurrentPassword: SAMPLE_PASSWORD, Password: 'abcdefgh', PasswordConfirm: 'abcdefgh' };
  fill({ Email: 'demo@davedu.example', ...password });
  // The change itself is accepted, and every later request finds the session gone.
  vi.stubGlobal('fetch', async (path: string) =>
    path === '/auth/reset-password' ? Response.json({ ok: true }) : Response.json({ error: '请先登录' }, { status: 401 }),
  );
  await page.submitAuthForm();
  expect([page.authState.authenticated, locked(), message()]).toEqual([false, true, '密码修改成功，请使用新密码登录']);
});

test('the user stays signed in while records of paid tasks cannot be stored', async () => {
  fill({ Username: 'demo', Password: SAMPLE_PASSWORD });
  await page.submitAuthForm();
  expect(page.authState.user?.username).toBe('demo');
  // Makes every write to IndexedDB fail, so the removal below can't be stored. Signing out must
  // then stop before the cloud is asked, which the empty log shows.
  const put = vi.spyOn(IDBObjectStore.prototype, 'put').mockImplementation(() => {
    throw new DOMException('The disk is full', 'QuotaExceededError');
  });
  page.store.remove(storedKeys.taskList('demo'));
  await page.logoutAuth();
  expect([page.authState.authenticated, cloud.log.find({ path: '/auth/logout' }).length]).toEqual([true, 0]);
  expect(message()).toBe('任务记录未能保存，请稍后重试。');
  put.mockRestore();
  await page.logoutAuth();
  expect([page.authState.authenticated, locked(), message()]).toEqual([false, true, '已退出登录']);
});

test('when the cloud has ended the session, the same account signs in again and the page keeps its content', async () => {
  fill({ Username: 'demo', Password: SAMPLE_PASSWORD });
  await page.submitAuthForm();
  const prompt = document.getElementById('editor') as HTMLElement;
  prompt.textContent = '未写完';
  page.openConfigModal();
  const changePassword = document.getElementById('authEditPasswordBtn');
  changePassword?.click();
  // Ends the session in the cloud without the page noticing. The next click closes the password
  // form, and the check that follows it discovers the loss.
  await fetch('/auth/logout', { method: 'POST' });
  changePassword?.click();
  await vi.waitFor(() => expect(document.getElementById('authDescription')?.textContent).toMatch(/^登录已失效/));
  await page.setAuthMode('forgot');
  fill({ Email: 'demo@davedu.example' });
  await page.requestRegistrationEmail();
  expect(sent.at(-1)?.path).toBe('/auth/forgot-password/email-code');
  await page.setAuthMode('login');
  fill({ Username: 'lowfund', Password: SAMPLE_PASSWORD });
  await page.submitAuthForm();
  // The 401 shows that the refused sign-in left no session of the other account behind.
  expect([message(), (await fetch('/auth/me')).status]).toEqual(['登录的是另一个账号，请先退出登录', 401]);
  // Changed while the session is over, to show that signing in again takes the user's data from
  // the cloud and not from the page.
  cloud.inside.accounts.accounts.patch('demo', { role: 'studio' });
  fill({ Username: 'demo', Password: SAMPLE_PASSWORD });
  await page.submitAuthForm();
  expect([message(), prompt.textContent, (await fetch('/auth/me')).status]).toEqual(['登录成功', '未写完', 200]);
  expect(page.authState.user?.role).toBe('studio');
});

test('a change of password keeps what is in the composer', async () => {
  fill({ Username: 'demo', Password: SAMPLE_PASSWORD });
  await page.submitAuthForm();
  const prompt = document.getElementById('editor') as HTMLElement;
  prompt.textContent = '未写完';
  await page.setAuthMode('reset');
  const password = 'another password';
  fill({ Email: 'demo@davedu.example', CurrentPassword: SAMPLE_PASSWORD, Password: password, PasswordConfirm: password });
  await page.submitAuthForm();
  expect([message(), prompt.textContent]).toEqual(['登录成功', '未写完']);
});
