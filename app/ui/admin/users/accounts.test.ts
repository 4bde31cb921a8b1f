/*
 * Checks how findUsers searches and sorts accounts, and when adminAccountName takes a name for
 * that of a subsite's customer.
 */
import { expect, test } from 'vitest';
import { adminAccountName, findUsers } from './accounts.ts';

test('administrators come last, and among equal balances the name that was searched for comes first', () => {
  const users = [
    { username: 'lin-admin', role: 'admin', credits: 900 },
    { username: 'lin-unknown', role: 'user' },
    { username: 'linxi', role: 'user', credits: 5 },
    { username: 'lin', role: 'user', credits: 5 },
    { username: 'lin-studio', role: 'studio', credits: 0, agentBalance: 70 },
    { username: 'chen', role: 'user', credits: 80 },
  ];
  // The search is trimmed and lower-cased, which leaves out only 'chen'. The studio counts with
  // its agentBalance of 70, and a missing balance ranks below 0.
  const found = findUsers(users, { search: ' LIN ', type: '', team: '', status: '' });
  expect(found.map(user => user.username)).toEqual(['lin-studio', 'lin', 'linxi', 'lin-unknown', 'lin-admin']);
});

test("a site's customer is named without the site's id", () => {
  // An id needs at least 16 characters. With 15 the name stays whole.
  expect(adminAccountName({ username: `subsite:${'a'.repeat(16)}:小周` })).toBe('小周 · 子站客户');
  expect(adminAccountName({ username: `subsite:${'a'.repeat(15)}:小周` })).toMatch(/^subsite:/);
});
