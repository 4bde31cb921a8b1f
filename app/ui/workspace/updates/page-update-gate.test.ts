/*
 * Checks the gate on a workspace with one simulated frame that is healthy and idle at first. Each
 * case disturbs one thing and then reads three values in order: whether the start counts as good,
 * whether `prepare` agrees, and whether the body was made inert.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { UiUpdateGate } from '../../kit/contracts/page.ts';
import { createUiUpdateGate } from './page-update-gate.ts';

let gate: UiUpdateGate;
let page: Window;

beforeEach(() => {
  vi.useFakeTimers();
  document.body.innerHTML =
    '<main id="workspaceViews"><iframe></iframe></main><p id="workspaceLoading" hidden><p id="workspaceError" hidden>';
  page = document.querySelector('iframe')?.contentWindow as Window;
  // The simulated frame loads nothing and lays nothing out.
  Object.defineProperty(page.document, 'URL', { value: 'https://cloud.test/image', configurable: true });
  (page as Window & typeof globalThis).Element.prototype.getClientRects = () => [{}] as never;
  // The page itself says that it is idle. Without this answer `prepare` refuses.
  page.DaveduUiUpdatePage = () => true;
  // The gate checks only that this exists, so an empty object will do.
  window.RozudovuWorkspaceHost = {} as never;
  gate = createUiUpdateGate(window);
  // Creating the gate counts as the last input. Exactly 60 seconds later the pages count as
  // untouched.
  vi.advanceTimersByTime(60_000);
});
afterEach(() => {
  gate.release();
  vi.useRealTimers();
});

const report = (type: string, fields: object) => page.dispatchEvent(Object.assign(new Event(type), fields));
const put = (html: string) => {
  page.document.body.innerHTML = html;
};

test.each<[string, boolean, () => unknown]>([
  ['an idle workspace', true, () => {}],
  [
    'a harmless error about element sizes',
    true,
    () => report('error', { message: 'ResizeObserver loop completed with undelivered notifications.' }),
  ],
  ['an uncaught error', false, () => report('error', { message: 'Uncaught Error: broken' })],
  ['an unhandled rejection', false, () => report('unhandledrejection', {})],
  ['a blank frame', false, () => Object.defineProperty(page.document, 'URL', { value: 'about:blank' })],
  ['a page that could not be opened', false, () => document.getElementById('workspaceError')?.removeAttribute('hidden')],
])('with %s the start counts as successful: %s', (_what, healthy, happen) => {
  happen();
  expect([gate.healthy(), gate.prepare(), document.body.inert ?? false]).toEqual([healthy, healthy, healthy]);
  // Unlocks the body after a successful `prepare`; after a refused one there is nothing to undo.
  gate.release();
  expect(document.body.inert ?? false).toBe(false);
});

test.each<[string, () => unknown]>([
  ['the user has just typed', () => page.document.dispatchEvent(new Event('keydown'))],
  [
    'a setting was changed, even long ago',
    () => {
      put('<select>');
      page.document.querySelector('select')?.dispatchEvent(new Event('change', { bubbles: true }));
      // Ten times the waiting period has passed, so only the remembered change can still hold the
      // replacement back.
      vi.advanceTimersByTime(600_000);
    },
  ],
  ['a dialog is open', () => put('<dialog open>')],
  ['a page is working', () => (page.DaveduUiUpdatePage = () => false)],
  ['a page gives no answer', () => delete page.DaveduUiUpdatePage],
])('the pages are not replaced when %s', (_what, happen) => {
  happen();
  // The start stays healthy in all these cases. Only the replacement is refused, and a refusal
  // must not lock the body.
  expect([gate.healthy(), gate.prepare(), document.body.inert ?? false]).toEqual([true, false, false]);
});
