/*
 * Holds back one read of the books, carries out a freeze meanwhile, and checks that the frozen
 * state still arrives.
 */
import { expect, test, vi } from 'vitest';
import { createAccounting } from './accounting.ts';
import { openAction } from './action-dialog.tsx';

test('after an action the books are read again, although an earlier read was still running', async () => {
  let frozen = false;
  let delay: Promise<void> | undefined;
  const fetch = vi.fn(async (_path: string, { method }: RequestInit) => {
    if (method === 'POST') frozen = true;
    // Built before the wait, so a delayed read answers with the state from before the action, as a
    // slow server reply would.
    const reply = Response.json({ ok: true, canManage: true, detail: { username: 'demo', frozen } });
    if (method !== 'POST') await delay;
    return reply;
  });
  vi.stubGlobal('fetch', fetch);
  const accounting = createAccounting(() => {});
  await accounting.read('demo');

  let answer = () => {};
  delay = new Promise(resolve => {
    answer = resolve;
  });
  void accounting.read();
  openAction(accounting, 'demo', { action: 'freeze' });
  document.querySelector('#rewardActionDialog form')?.dispatchEvent(new Event('submit', { cancelable: true }));
  await vi.waitFor(() => expect(document.querySelector('#rewardActionDialog[open]')).toBeNull());
  // Releases the held read, which still says "not frozen". Only the second read, started by
  // refresh, can satisfy the expectation below.
  answer();
  await vi.waitFor(() => expect(accounting.state.books.detail?.frozen).toBe(true));
});
