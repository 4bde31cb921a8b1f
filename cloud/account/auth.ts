/*
 * Signs users in and out, registers them and replaces their passwords. Registration and recovery
 * take two requests: sendCode stores a six-digit code under a key made of the purpose and what the
 * user typed, and useCode checks the entry under the same key, so both requests must build that
 * key alike. Accounts and sessions are changed through the shared accounts object, and writes that
 * belong together run inside state.together. A refusal is thrown, while success mostly ends in
 * signedIn, which adds a cookie when a new session was opened.
 */
import { randomInt } from 'node:crypto';
import { HEADER_NAMES } from '../../app/rules/cloud-paths.ts';
import { type Account, CLEARED_COOKIE, userOf } from './accounts.ts';
import { type Call, json, Refusal, type Route, raw, text } from '../core/http.ts';
import type { Cloud } from '../index.ts';
import { addHeavyWorks } from '../sample-works.ts';

/** A code that was "sent" to an address. */
interface Code {
  code: string;
  /**
   * Both the wait before the next code and the end of validity are counted from this time.
   */
  at: number;
  tries: number;
}

const WAIT_MS = 60_000;
const VALID_MS = 10 * 60_000;

export const authRoutes = (cloud: Cloud): Route[] => {
  const { accounts, state, clock } = cloud;
  const codes = state.table<Code>('codes');
  const signedIn = (account: Account, cookie?: string) =>
    json({ ok: true, authenticated: true, user: userOf(accounts, account) }, 200, cookie ? { 'Set-Cookie': cookie } : {});

  const sendCode = (key: string) => {
    const now = clock.now();
    // A code sent 12.5 seconds ago leaves 47.5, rounded up to 48, so a client that waits this long
    // isn't refused again. Without an earlier code the time counts as 0 and the result is far
    // below zero.
    const wait = Math.ceil(((codes.get(key)?.at ?? 0) + WAIT_MS - now) / 1000);
    if (wait > 0) throw new Refusal(429, `请在 ${wait} 秒后重新获取验证码`, { code: 'email_code_too_early', retryAfter: wait });
    // Padding keeps leading zeros: 42 becomes 000042. useCode compares strings, so the length
    // matters.
    const code = String(randomInt(1_000_000)).padStart(6, '0');
    // A new code replaces the old one and starts again with no failed tries.
    codes.set(key, { code, at: now, tries: 0 });
    return { retryAfter: WAIT_MS / 1000, message: `模拟邮件，验证码 ${code}` };
  };
  // Checks a code but doesn't remove it. Callers delete it together with the change it permits.
  const useCode = (key: string, entered: string) => {
    const known = codes.get(key);
    // After five wrong entries tries is 5, and even the right code is refused until a new one is
    // sent.
    const valid = known && known.tries < 5 && clock.now() < known.at + VALID_MS && known.code === entered;
    // Six digits can be guessed, so a code allows only a few tries. The count is kept although the request is refused.
    if (known && !valid) codes.patch(key, { tries: known.tries + 1 });
    if (!valid) throw new Refusal(400, '邮箱验证码错误或已过期', { code: 'invalid_email_code' });
  };
  const newPassword = (call: Call) => {
    const password = raw(call.body.password);
    if (password.length < 8 || password.length > 256)
      throw new Refusal(400, '密码长度须为 8 至 256 位', { code: 'invalid_password' });
    return password;
  };
  // Adds this request's machine to those already known, without duplicates. Empty ids are dropped,
  // since they would make unrelated visitors look like the same machine during registration.
  const machinesOf = (call: Call, known: string[] = []) =>
    [...new Set([...known, text(call.request.headers.get(HEADER_NAMES.machine), 200)])].filter(Boolean);
  const email = (call: Call) => text(call.body.email, 254).toLowerCase();

  /** An invitation from an installer counts only with the proof that came with it. A code that the user typed needs none. */
  const inviter = (call: Call): string => {
    // The value has the form code.proof. With a wrong or missing proof the result is an empty
    // string, and the typed referral is not used instead.
    const [code = '', proof] = text(call.body.installationInvitation, 100).split('.');
    if (!code) return text(call.body.referral, 64);
    return proof === cloud.deliveries.sign(`invitation:${code}`) ? code : '';
  };

  const changePassword = (call: Call) => {
    if (call.scenario('auth.wrong-password') || !accounts.checkPassword(call.account, raw(call.body.currentPassword)))
      throw new Refusal(400, '当前密码错误', { code: 'wrong_password' });
    const password = newPassword(call);
    // The new password and the end of other sessions go together. The request is passed along
    // because the answer sets no new cookie, so this browser goes on with the one it has.
    state.together(() => {
      accounts.accounts.patch(call.account.username, { password: accounts.hashPassword(password) });
      accounts.closeOthers(call.account.username, call.request);
    });
    return signedIn(call.account);
  };

  return [
    {
      method: 'GET',
      path: '/auth/me',
      access: 'open',
      answer(call) {
        if (call.scenario('auth.incomplete')) return json({ ok: true, authenticated: true, user: {} });
        // Answer instead of throwing: it is normal here that nobody is signed in.
        if (!call.visitor) return json({ ok: false, error: '请先登录', authenticated: false, user: null }, 401);
        return signedIn(call.visitor);
      },
    },
    {
      method: 'POST',
      path: '/auth/login',
      access: 'open',
      answer(call) {
        const account = accounts.byLogin(text(call.body.username, 254));
        const password = raw(call.body.password);
        // An unknown name and a wrong password get the same answer, so it doesn't tell which of
        // the two was wrong.
        if (call.scenario('auth.wrong-password') || !account || !accounts.checkPassword(account, password))
          throw new Refusal(401, '账号或密码错误', { code: 'invalid_credentials' });
        // Checked after the password, so that someone who merely knows the name doesn't learn that
        // the account is blocked.
        if (account.blocked) throw new Refusal(403, '账号已停用，请联系客服', { code: 'account_blocked' });
        // Registration later compares new visitors with these ids, so each login has to keep the
        // earlier ones.
        accounts.accounts.patch(account.username, { machines: machinesOf(call, account.machines) });
        if (account.username === 'heavy') addHeavyWorks(cloud);
        return signedIn(account, accounts.openSession(account.username));
      },
    },
    {
      method: 'POST',
      path: '/auth/register/email-code',
      access: 'open',
      answer(call) {
        const address = email(call);
        if (!/^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(address)) throw new Refusal(400, '邮箱格式错误', { code: 'invalid_email' });
        return sendCode(`register:${address}`);
      },
    },
    {
      method: 'POST',
      path: '/auth/register',
      access: 'open',
      answer(call) {
        const name = text(call.body.username, 64);
        if (!/^[\p{L}\p{N}_.-]{2,64}$/u.test(name)) throw new Refusal(400, '用户名格式错误', { code: 'invalid_username' });
        const password = newPassword(call);
        const address = email(call);
        // The name must be free both as the key of the accounts table and as something to log in
        // with.
        if (accounts.accounts.has(name) || accounts.byLogin(name))
          throw new Refusal(409, '用户名已被使用', { code: 'username_taken' });
        if (accounts.byLogin(address)) throw new Refusal(409, '邮箱已被使用', { code: 'email_taken' });
        const machines = machinesOf(call);
        if ([...accounts.accounts.values()].some(one => one.blocked && one.machines?.some(id => machines.includes(id))))
          throw new Refusal(403, '此设备已被限制注册，请联系客服', { code: 'machine_blocked' });
        // The code comes last, so a taken name or a short password doesn't use up one of its
        // tries.
        useCode(`register:${address}`, text(call.body.emailCode, 12));
        // Removing the code, creating the account, recording the invitation and opening the
        // session form one unit. The account is stored before the invitation and the session that
        // refer to it.
        return state.together(() => {
          codes.delete(`register:${address}`);
          const account = accounts.accounts.set(name, {
            username: name,
            loginName: name,
            email: address,
            role: 'user',
            password: accounts.hashPassword(password),
            createdAt: clock.now(),
            apiAccess: false,
            machines,
          });
          cloud.rewards.invite(name, inviter(call));
          return signedIn(account, accounts.openSession(name));
        });
      },
    },
    { method: 'POST', path: '/auth/reset-password', access: 'account', answer: changePassword },
    { method: 'POST', path: '/auth/change-password', access: 'account', answer: changePassword },
    {
      method: 'POST',
      path: '/auth/forgot-password/email-code',
      access: 'open',
      answer(call) {
        // Unknown names get the same answer, so that it doesn't tell which accounts exist.
        return sendCode(`forgot:${text(call.body.username, 254).toLowerCase()}:${email(call)}`);
      },
    },
    {
      method: 'POST',
      path: '/auth/forgot-password',
      access: 'open',
      answer(call) {
        const name = text(call.body.username, 254);
        // Must match the key of the email-code route exactly, including the lower case of both
        // parts.
        const key = `forgot:${name.toLowerCase()}:${email(call)}`;
        const password = newPassword(call);
        useCode(key, text(call.body.emailCode, 12));
        const account = accounts.byLogin(name);
        // The code proves control of the typed address, not that the address belongs to this
        // account. This comparison ties the two together.
        if (!account || account.email.toLowerCase() !== email(call))
          throw new Refusal(400, '账号与邮箱不匹配', { code: 'account_email_mismatch' });
        state.together(() => {
          codes.delete(key);
          accounts.accounts.patch(account.username, { password: accounts.hashPassword(password) });
          // No request is passed here, so no session is singled out to stay. The current one is
          // closed below and its cookie cleared, and the user has to log in with the new password.
          accounts.closeOthers(account.username);
        });
        accounts.closeSession(call.request);
        return json({ ok: true, authenticated: false }, 200, { 'Set-Cookie': CLEARED_COOKIE });
      },
    },
    {
      method: 'POST',
      path: '/auth/logout',
      access: 'open',
      answer(call) {
        accounts.closeSession(call.request);
        return json({ ok: true }, 200, { 'Set-Cookie': CLEARED_COOKIE });
      },
    },
    {
      method: 'GET',
      path: '/api/credits',
      access: 'account',
      answer: call => ({ credits: accounts.balanceOf(accounts.walletOf(call.account)) }),
    },
  ];
};
