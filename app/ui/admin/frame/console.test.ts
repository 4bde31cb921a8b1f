/*
 * Runs AdminConsole with stub tabs and a stub page, so a load settles only when the test says so.
 * The first test lets a load fail after its tab was left. The second ends the console, tries to
 * resume it as three different users, and checks which tabs are created again.
 */
import { expect, test } from 'vitest';
import { AdminConsole } from './console.ts';

test('when the user leaves a tab during a request, the next tab can be used and doesn’t show that request’s error', async () => {
  let fail = (_error: Error) => {};
  const slow = new Promise<void>((_, reject) => {
    fail = reject;
  });
  const tab = (load: () => Promise<void> | undefined) => () => ({ View: () => ({}) as never, load });
  const tabs = { business: tab(() => slow), users: tab(() => undefined) };
  const admin = new AdminConsole({ username: 'owner' }, tabs, { draw() {}, showLogin() {} });
  admin.selectAdminTab('business');
  const refresh = admin.refreshAdminPage();
  expect(admin.refreshButton.busy).toBe(true);
  admin.selectAdminTab('users');
  expect(admin.refreshButton.busy).toBe(false);
  // Choosing the tab and refreshing it both wait for this promise, so both failures arrive while
  // `users` is current and both must be ignored.
  fail(new Error('云端响应超时'));
  await refresh;
  expect(admin.error).toBe('');
});

test('after an expired sign-in only the same administrator gets the typed text back, and data are read again', () => {
  const made: string[] = [];
  const tab =
    (key: string, more = {}) =>
    () => {
      made.push(key);
      return { View: () => ({}) as never, load: () => undefined, ...more };
    };
  let told = '';
  const forget = () => {
    told = '';
  };
  const tabs = { users: tab('users'), announcement: tab('announcement', { forget }) };
  const admin = new AdminConsole({ username: 'owner', primaryAdmin: true }, tabs, { draw() {}, showLogin() {} });
  // Taken before the end, because resuming replaces both.
  const { data, signal } = admin;
  admin.end();
  expect(admin.resume({ username: 'operator', primaryAdmin: true })).toBe(false);
  expect(admin.resume({ username: 'owner' })).toBe(false);
  told = 'a failure that came late';
  expect(admin.resume({ username: 'owner', primaryAdmin: true })).toBe(true);
  expect(told).toBe('');
  // `users` has no `forget`, so it is created a second time; `announcement` is kept and cleared.
  expect(made).toEqual(['users', 'announcement', 'users']);
  expect([signal.aborted, admin.signal.aborted, admin.data === data]).toEqual([true, false, false]);
});
