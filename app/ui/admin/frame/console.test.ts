import { expect, test } from 'vitest';
import { AdminConsole } from './console.ts';

test('what a tab still reads when it is left neither holds up the next one nor complains there', async () => {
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
  fail(new Error('云端响应超时'));
  await refresh;
  expect(admin.error).toBe('');
});
