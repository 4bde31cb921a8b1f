/*
 * Checks when `AreaUse` reports the composer as busy and where `HeldFocus` puts the focus. Time is
 * faked and starts at 0, so each test moves the clock instead of waiting. The events must follow
 * the creation of `AreaUse`, whose constructor adds the listeners.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { composerPanel } from './composer-content.ts';
import { AreaUse, HeldFocus } from './composer-use.ts';

beforeEach(() => {
  vi.useFakeTimers({ now: 0 });
  document.body.innerHTML =
    '<div id="studioGenerateView"><div class="composer"><textarea></textarea><input type="file" /></div></div><input id="elsewhere" />';
});
afterEach(() => void vi.useRealTimers());

const field = () => document.querySelector('textarea')!;

// An open composition lasts 60 s, an ended one only the usual 5 s.
test.each<[events: string[], selector: string, seconds: number]>([
  [['keydown'], 'textarea', 5],
  [['keydown'], '#elsewhere', 0],
  [['compositionstart', 'compositionupdate'], 'textarea', 60],
  [['compositionstart', 'compositionend'], 'textarea', 5],
])('after %j in %s the composer is in use for %i s', (events, selector, seconds) => {
  const use = new AreaUse(composerPanel);
  for (const type of events) document.querySelector(selector)?.dispatchEvent(new Event(type, { bubbles: true }));
  // One millisecond before the limit is still in use; the limit itself, tested below, is not.
  vi.setSystemTime(seconds * 1000 - 1);
  expect(use.isActive).toBe(seconds > 0);
  // The negative time is a clock set back by an hour.
  for (const now of [seconds * 1000, -3_600_000]) {
    vi.setSystemTime(now);
    expect(use.isActive).toBe(false);
  }
});

test.each(['change', 'cancel'])('the composer counts as in use while the user chooses files, until the %s event', end => {
  const use = new AreaUse(composerPanel);
  const picker = document.querySelector<HTMLElement>('[type=file]')!;
  picker.dispatchEvent(new Event('click', { bubbles: true }));
  vi.setSystemTime(3_600_000);
  expect(use.isActive).toBe(true);
  picker.dispatchEvent(new Event(end, { bubbles: true }));
  // The end event counts as a touch, so use ends 5 s after it.
  vi.setSystemTime(3_605_000);
  expect(use.isActive).toBe(false);
});

test('the focus returns to the field in which the user was writing, but is not taken from another field', () => {
  // Without a next field the focus rests on the body, and only then may `restore` take it.
  for (const next of [undefined, document.querySelector<HTMLElement>('#elsewhere')!]) {
    field().focus();
    const held = new HeldFocus();
    expect(document.activeElement).toBe(document.body);
    next?.focus();
    held.restore();
    expect(document.activeElement).toBe(next ?? field());
  }
});
