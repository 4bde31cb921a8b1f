// Uses the console in a phone's browser by touch.
import assert from 'node:assert/strict';
import type { Frame } from 'puppeteer-core';
import { money } from '../../app/rules/prices.ts';
import { enter, gone, MARKUP, openPhone, shows, showsAsText, signInOnPhone } from '../console-steps.ts';
import type { Journey } from '../journey.ts';

const MIN_BUTTON_HEIGHT = 40;

/** Waits until the page takes input, and then taps a button where a finger would. */
async function tap(page: Frame, text: string, within = ''): Promise<void> {
  await gone(page, '.phone:disabled, dialog.is-closing');
  // An empty `within` searches the whole page; otherwise the button must lie inside that element.
  const button = await page.waitForSelector(`${within} button::-p-text(${text})`, { visible: true });
  // A button without a box counts as height 0 and fails as well.
  assert(button && ((await button.boundingBox())?.height ?? 0) >= MIN_BUTTON_HEIGHT, `"${text}" is too small for a finger`);
  await button.tap();
  // Measured after the tap, so it also covers what the tap opened. The root and each main area are
  // checked separately, because a main area that scrolls sideways need not widen the document.
  const overflows = () =>
    [document.documentElement, ...document.querySelectorAll('main')].some(box => box.scrollWidth > box.clientWidth);
  assert(!(await page.evaluate(overflows)), 'the page is wider than the phone');
}

/**
 * Goes through the form's refusals before the real deduction. Closing a half-filled form asks for
 * confirmation; cancelling that keeps the form, so the note can be added to it. The amount 99999
 * must exceed the user's balance, or the expected error won't appear.
 */
async function deduct(page: Frame, username: string, amount: string): Promise<void> {
  await tap(page, '用户', '.phone-bar');
  await tap(page, '扣减', `[data-user="${username}"]`);
  await enter(page, '[name="amount"]', '99999');
  await page.tap('#adjustDialog .close');
  await tap(page, '取消', '#siteConfirmDialog');
  await enter(page, '[name="note"]', MARKUP);
  await tap(page, '核对并确认');
  await shows(page, '#adjustDialog', '扣减数量超过当前余额');
  await enter(page, '[name="amount"]', amount);
  await tap(page, '核对并确认');
  await shows(page, '#confirmDialog', `−${amount} 余额`);
  await showsAsText(page, '#confirmDialog');
  await tap(page, '确认提交');
}

export default {
  title:
    'On a phone an administrator follows tasks, changes a balance and reads the ledger; the offline demonstration sends nothing',
  async run({ tell }) {
    const phone = await openPhone();
    try {
      const { accounts, tasks } = phone.cloud.inside;
      // The prompts become markup before the page loads them, so showsAsText can later prove that
      // they appear as text.
      for (const task of tasks.of('linxi')) tasks.change(task, { prompt: MARKUP });
      const page = await phone.openTab();
      await signInOnPhone(page, 'demo');
      await shows(page, '#phoneNotice', '请使用管理员账号登录');
      await signInOnPhone(page, 'operator');
      await tap(page, '生成中', '.filter');
      await shows(page, '.phone-work', '共 1 条');
      await showsAsText(page, '.phone-card');
      await gone(page, '.phone:disabled');
      await page.tap('.phone-card');
      await shows(page, '#taskDialog', '扣款记录：已扣款');
      await showsAsText(page, '#taskDialog');
      // An animation that runs once has to end before the tap, or the button could move away from
      // under it. Endless animations don't hold up the wait.
      await page.waitForFunction(() =>
        document.getAnimations().every(animation => animation.effect?.getTiming().iterations !== 1),
      );
      await page.tap('#taskDialog .close');
      tell('an ordinary user was refused; the administrator found the one running task');

      // Read before the deduction; both the message and the account are compared with this value
      // less 12.5.
      const before = accounts.balanceOf('linxi');
      await deduct(page, 'linxi', '12.5');
      await shows(page, '#phoneNotice', `余额已更新，当前余额 ${money(before - 12.5)}`);
      assert.equal(accounts.balanceOf('linxi'), money(before - 12.5));
      await tap(page, '流水', '.phone-bar');
      await shows(page, '.phone-card', '操作人：operator');
      await showsAsText(page, '.phone-card');
      await tap(page, '退出');
      await shows(page, '#phoneNotice', '已退出');
      tell('a deduction was checked, confirmed and booked, and is in the ledger');

      // Other paths aren't counted, so loading the page's own files doesn't disturb the
      // comparison.
      const asked = () => phone.cloud.log.find({ path: /^\/(?:api|auth)\// }).length;
      const askedBefore = asked();
      const demo = await phone.openTab('?demo=1');
      await tap(demo, '进入离线体验');
      // The balance ends at 120.5 after 8 is taken, so the demonstration has to start this user at
      // 128.5.
      await deduct(demo, 'linxi', '8');
      await shows(demo, '#phoneNotice', '当前余额 120.5');
      assert.equal(asked(), askedBefore);
      assert.deepEqual(phone.faults, []);
      tell('the offline demonstration made a deduction without a request');
    } finally {
      await phone.close();
    }
  },
} satisfies Journey;
