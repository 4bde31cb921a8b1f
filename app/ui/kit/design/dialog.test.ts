/*
 * Checks when a dialog from `openDialog` asks about unsaved changes, when it closes and when it
 * holds the page. The tests replace the global `siteConfirm` with a mock, so its calls count the
 * questions and its result is the user's answer. The answer arrives asynchronously: what happens
 * before it is checked directly, and what follows it is awaited with `vi.waitFor`. Each dialog
 * ends closed, so that none is left open for the next case.
 */
import { expect, it, vi } from 'vitest';
import { type DialogOptions, openDialog } from './dialog.tsx';

/**
 * Unsaved changes are the default here, so a dialog asks unless a test overrides `unsaved` or is
 * `busy`. The spread comes last to let `options` win.
 */
const open = (options: Partial<DialogOptions>) => openDialog({ label: '', body: null, unsaved: () => true, ...options });
/**
 * Dispatching is synchronous: the dialog's own key handler has run by the time this returns.
 */
const pressEscape = (element: HTMLElement) => element.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape' }));

it('every way out of a dialog asks once about unsaved changes, and saving them closes it without a question', async () => {
  const ask = vi.fn(async () => false);
  vi.stubGlobal('siteConfirm', ask);
  const dialog = open({});
  dialog.close();
  pressEscape(dialog.element);
  // `close` has already set the state to "asking" and called the mock, so the Escape that follows
  // is ignored instead of asking a second question.
  expect(ask).toHaveBeenCalledOnce();
  // The answer "no" leaves the dialog open.
  await vi.waitFor(() => {
    // Until the first answer has been processed, the state is still "asking" and this key does
    // nothing. `waitFor` therefore presses again on each try, until the dialog is open again and
    // the second question comes.
    pressEscape(dialog.element);
    expect(ask).toHaveBeenCalledTimes(2);
  });
  expect(dialog.open).toBe(true);
  // The second question is still pending. `finish` closes without waiting for it, and the late
  // answer finds the state "closed" and is ignored.
  dialog.finish();
  expect([dialog.open, ask.mock.calls.length]).toEqual([false, 2]);

  ask.mockResolvedValue(true);
  const second = open({});
  second.close();
  // Even a "yes" closes the dialog only after the promise has resolved, so `open` is still true
  // right after `close`.
  await vi.waitFor(() => expect(second.open).toBe(false));
});

// In the second case `unsaved` stays true from the default, which shows that `busy` is checked
// before the question: the dialog stays open and nothing is asked.
it.each([
  { title: 'nothing is unsaved', options: { unsaved: () => false }, closed: true },
  { title: 'work is running', options: { busy: () => true }, closed: false },
])('leaving asks nothing while $title', ({ options, closed }) => {
  const ask = vi.fn(async () => true);
  vi.stubGlobal('siteConfirm', ask);
  const dialog = open(options);
  dialog.close();
  expect([dialog.open, ask.mock.calls.length]).toEqual([!closed, 0]);
  // `finish` ignores `busy`, so it removes the dialog that had to stay open. In the case that has
  // already closed, it does nothing.
  dialog.finish();
});

it.each([true, false])('unsaved changes hold a page, but not the page around all others (around: %s)', isHost => {
  // Must come before `open`: the dialog reads this attribute once, while it opens, to decide
  // whether to listen for `beforeunload`.
  document.body.toggleAttribute('data-workspace-host', isHost);
  const dialog = open({});
  // `dispatchEvent` returns false when a listener has prevented a cancelable event. With the
  // attribute no listener is added, so the result is true; without it, the unsaved changes prevent
  // the event and the result is false.
  expect(window.dispatchEvent(new Event('beforeunload', { cancelable: true }))).toBe(isHost);
  dialog.finish();
});
