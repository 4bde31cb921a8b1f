/*
 * Runs the restart gate against a host window with a real iframe inside and compares its answers
 * with the exact texts that users see. The setup builds a fresh host page, frame and gate before a
 * test, and releases the gate afterwards so that no lock is left behind. The tests then fill the
 * frame, install checks on either window, and call `prepare`, `verify` and `release` in different
 * orders. Since a successful `prepare` is remembered, a test that wants a new answer with other
 * options has to call `release` first.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { UpdateRestartGate } from '../../kit/contracts/page.ts';
import { createRestartChecks } from './restart-checks.ts';

let gate: UpdateRestartGate;
let page: Window;

async function addFrame(html = ''): Promise<Window> {
  const frame = document.createElement('iframe');
  // The listener is added before the frame enters the page, because loading may finish as soon as
  // it is appended. The content is written after that, into the document that stays.
  const loaded = new Promise(done => frame.addEventListener('load', done, { once: true }));
  document.body.append(frame);
  await loaded;
  const { contentWindow } = frame;
  contentWindow!.document.body.innerHTML = html;
  return contentWindow as Window;
}

beforeEach(async () => {
  document.body.innerHTML = '';
  delete window.DaveduUpdateRestartChecks;
  page = await addFrame();
  // The simulated document has no layout, so every element would count as hidden.
  (page as Window & typeof globalThis).Element.prototype.getClientRects = () => [{}] as never;
  // Comes after the frame has loaded: the gate looks at the open pages when it is created, and
  // from then on notes input events in the frame's document. Replacing the body's content later
  // keeps that document and its listeners.
  gate = createRestartChecks(window);
});
afterEach(() => gate.release());

/**
 * Turns a refusal into its message, so that `true` and a refusal can be compared in the same way.
 */
const outcome = (discardUnsaved = false) => gate.prepare({ discardUnsaved }).catch((error: Error) => error.message);
/**
 * Sends the event without changing a value, which marks the field as edited but not as filled.
 */
const type = (selector: string) => page.document.querySelector(selector)?.dispatchEvent(new Event('input', { bubbles: true }));

const FILLED = '还有未确认保存的编辑内容。可以返回保存，或选择放弃未保存内容并更新。';
const EDITED = '还有编辑过的表单。可以返回保存，或选择放弃未保存内容并更新。';
const BUSY = '有操作正在进行，请完成后再重启更新。';
// The columns are the page's content, the selector of a field to edit, the answer when unsaved
// work counts, and the answer when it is discarded. Running work refuses in both cases.
test.each<[string, string, unknown, unknown]>([
  ['', '', true, true],
  ['<input value="雨夜">', '', FILLED, true],
  ['<div contenteditable="true"> 雨夜 </div>', '', FILLED, true],
  ['<input value="雨夜" readonly><textarea> </textarea><input type="checkbox" value="on">', '', true, true],
  ['<select><option>1</select>', 'select', EDITED, true],
  ['<input type="search" value="雨夜">', 'input', true, true],
  ['<form data-unsaved="false"><input value="雨夜">', 'input', true, true],
  ['<form data-unsaved="true"><input value="雨夜">', '', FILLED, true],
  ['<p aria-busy="true">', '', BUSY, BUSY],
  ['<div data-update-dialog><input value="雨夜"><p aria-busy="true"></div>', 'input', true, true],
])('a page without its own check is judged by its content: %s', async (html, typed, careful, careless) => {
  page.document.body.innerHTML = html;
  if (typed) type(typed);
  expect(await outcome()).toBe(careful);
  // Without this, the second call would find the first result and verify it with its old options,
  // ignoring `discardUnsaved`.
  gate.release();
  expect(await outcome(true)).toBe(careless);
});

test('pages and open components run their own checks, which learn whether the user discards unsaved work', async () => {
  const told: unknown[] = [];
  page.document.body.innerHTML = '<input value="雨夜">';
  page.DaveduUpdateRestartPage = async options => {
    told.push(options);
    return true;
  };
  window.DaveduUpdateRestartChecks = [
    ({ discardUnsaved }) => {
      if (!discardUnsaved) throw new Error('请先保存 Skill');
      return true;
    },
  ];
  // `told` stays empty because the host's component is asked first and its refusal ends the round
  // before the frame's page is reached.
  expect([await outcome(), told]).toEqual(['请先保存 Skill', []]);
  expect([await outcome(true), told]).toEqual([true, [{ discardUnsaved: true }]]);
  expect(gate.isDiscarding()).toBe(true);

  gate.release();
  window.DaveduUpdateRestartChecks = [];
  page.DaveduUpdateRestartPage = async () => 'saved' as never;
  expect(await outcome()).toBe('当前页面仍有未保存的内容，请保存后再重启更新。');
  page.DaveduUpdateRestartPage = async () => true;
  page.document.body.innerHTML = '<dialog open><select></select></dialog>';
  expect(await outcome()).toBe('有尚未关闭的编辑弹窗。可以返回保存，或选择放弃未保存内容并更新。');
  expect(await outcome(true)).toBe(true);
});

test('the workspace is locked until it is released, and every page is then as it was before', async () => {
  page.document.body.inert = true;
  document.body.inert = false;
  expect(await gate.verify()).toBe(false);
  // The second call joins the attempt that is already running, so its own option is ignored and
  // `isDiscarding` is false below.
  const [first, second] = [gate.prepare(), gate.prepare({ discardUnsaved: true })];
  expect(await Promise.all([first, second])).toEqual([true, true]);
  expect([document.body.inert, gate.isDiscarding(), await gate.verify()]).toEqual([true, false, true]);
  gate.release();
  expect([document.body.inert, page.document.body.inert]).toEqual([false, true]);
});

test('a page that changes during the checks, or after them, stops the restart', async () => {
  const changed = '页面刚发生变化，请稍后重试更新。';
  page.DaveduUpdateRestartPage = async () => {
    window.DaveduUpdateRestartChecks = [() => true];
    return true;
  };
  expect(await outcome()).toBe(changed);
  expect(document.body.inert).toBe(false);

  // The page's check installs a new function at each call, so a repeated attempt finds a changed
  // list again.
  expect(await outcome()).toBe(changed);
  page.DaveduUpdateRestartPage = async () => true;
  expect(await outcome()).toBe(true);
  // The extra frame makes three pages where two were asked, so the earlier answer no longer holds
  // and the lock is removed.
  await addFrame();
  await expect(gate.verify()).rejects.toThrow(changed);
  expect(document.body.inert).toBe(false);

  page.DaveduUpdateRestartPage = async () => {
    // Releasing in the middle of a check makes the running attempt outdated, which is reported as
    // a cancellation and not as a change of the page.
    gate.release();
    return true;
  };
  expect(await outcome()).toBe('重启准备已取消。');
});
