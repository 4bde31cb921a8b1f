// Money that an operator moves is booked once, whatever happens to the reply. Each round plays one of the cases below.
import assert from 'node:assert/strict';
import type { Frame } from 'puppeteer-core';
import { amountOf } from '../../cloud/account/accounts.ts';
import type { SimulatedCloud } from '../../cloud/index.ts';
import {
  accept,
  assertBalancesAreSums,
  chooseTab,
  enter,
  gone,
  onUser,
  openConsole,
  openPhone,
  press,
  shows,
  signInOnPhone,
} from '../console-steps.ts';
import type { App } from '../harness.ts';
import type { Journey } from '../journey.ts';

/**
 * What a case gets from the run function. Note and amount differ from round to round, so bookings
 * of earlier rounds can't be mistaken for this one's.
 */
interface Round {
  /** The note under which this round's money is booked. */
  note: string;
  /**
   * Positive in each round. Cases that take money away report it with a minus sign.
   */
  amount: number;
  /** Lets the next POST to the path fail, before or after the cloud has booked it. */
  lose(cloud: SimulatedCloud, path: RegExp): void;
}

/** The amounts that the cloud booked under a note, and the amounts that the program reported as booked. */
type Outcome = { booked: number[]; confirmed: number[] };

/**
 * Returns the single bookings and not their sum, so one made twice shows as [1.07, 1.07] instead
 * of [1.07]. An empty list means that nothing was booked.
 */
const bookedIn = ({ inside }: SimulatedCloud, note: string, wallet: string) =>
  [...inside.accounts.entries.values()]
    .filter(entry => entry.note === note && entry.wallet === wallet)
    .map(entry => amountOf(entry.units));

/**
 * The wait starts together with the reload. Started afterwards, it could miss the navigation.
 */
async function reload(page: Frame): Promise<void> {
  await Promise.all([page.waitForNavigation(), page.evaluate(() => location.reload())]);
}

/**
 * Each case fills in a form, lets the request fail, and then finishes the operation through what
 * the page offers. lose is called just before the press, because it strikes the next matching
 * POST.
 */
function desktopCases(app: App): Record<string, (round: Round) => Promise<Outcome>> {
  const { cloud } = app;
  const openTab = async (tab: string) => {
    const page = await openConsole(app);
    await chooseTab(page, tab);
    return page;
  };
  return {
    async 'recharge, page reloaded'({ note, amount, lose }) {
      const page = await openTab('users');
      await onUser(page, 'demo', '充值');
      await enter(page, '#creditAmount', String(amount));
      await enter(page, '#creditNote', note);
      lose(cloud, /\/recharge$/);
      await press(page, '#creditSubmit');
      // The page must not claim success or failure here: depending on the turn, the cloud may have
      // booked the recharge or never received it.
      await shows(page, '#creditMsg', '提交结果待确认');
      await reload(page);
      await chooseTab(page, 'users');
      // 余额管理 also opens the unfinished recharge.
      await onUser(page, 'demo', '余额管理');
      // The amount is locked, so the retry can only repeat the first operation.
      await page.waitForSelector('#creditAmount:disabled');
      await press(page, '#creditSubmit', '重试本次操作');
      await shows(page, '#adminMsg', '充值成功');
      return { booked: bookedIn(cloud, note, 'demo'), confirmed: [amount] };
    },

    async 'deduction, lost twice'({ note, amount, lose }) {
      const page = await openTab('users');
      await onUser(page, 'heavy', '余额管理');
      await enter(page, '#creditAmount', String(amount));
      await enter(page, '#creditNote', note);
      // The first submission and the first retry both fail; the press after the loop gets through.
      // A loss is armed anew for each pass, and the button changes its text after the first.
      for (const button of ['确认修改', '重试本次操作']) {
        lose(cloud, /\/adjust$/);
        await press(page, '#creditSubmit', button);
        await shows(page, '#creditMsg', '提交结果待确认');
      }
      await press(page, '#creditSubmit', '重试本次操作');
      await gone(page, '#creditDialog');
      return { booked: bookedIn(cloud, note, 'heavy'), confirmed: [-amount] };
    },

    async 'team funding, program started again'({ note, amount, lose }) {
      let page = await openTab('users');
      // Rounded up to a whole number: 1.09 in the first turn and 1.16 in the second both become 2.
      const whole = Math.ceil(amount);
      await onUser(page, 'studio', '工作室充值');
      await enter(page, '#agentFundDialog [type="number"]', String(whole));
      await enter(page, '#agentFundDialog [maxlength]', note);
      lose(cloud, /\/wallet$/);
      await press(page, '#agentFundDialog button', '确认充值');
      await shows(page, '#agentFundDialog', '重试原充值');
      // The unfinished funding must outlive the program, not just the page. The old frame is gone
      // after the start, so page is set again.
      await app.quit();
      await app.start();
      page = await openTab('users');
      await onUser(page, 'studio', '工作室充值');
      await press(page, '#agentFundDialog button', '重试原充值');
      // Two outcomes are possible, and the selector waits for whichever comes. If the retry is
      // refused, the dialog offers to fund all the same, after one more confirmation.
      await shows(page, '#adminMsg, #agentFundDialog .status-line.fail', '充值');
      if (await page.$('#agentFundDialog .status-line.fail')) {
        await press(page, '#agentFundDialog button', '核对后另充一笔');
        await accept(page);
      }
      await shows(page, '#adminMsg', '充值成功');
      return { booked: bookedIn(cloud, note, 'team:studio'), confirmed: [whole] };
    },

    async cost({ note, amount, lose }) {
      const page = await openTab('business');
      await enter(page, '#costAmount', String(amount));
      await enter(page, '#costNote', note);
      lose(cloud, /\/costs$/);
      await press(page, 'button', '保存本次成本');
      await shows(page, '#costForm', '保存结果待确认');
      // No input may be enabled while the result is open. Otherwise the second press could send a
      // different cost under the same operation.
      assert.equal(await page.$('#costForm input:enabled'), null, 'an open cost can be changed');
      await press(page, 'button', '保存本次成本');
      await page.waitForSelector('#costAmount:enabled');
      // Costs have a table of their own and don't appear among the wallet entries that bookedIn
      // reads.
      const costs = [...cloud.inside.state.table<{ note: string; amount: number }>('costs').values()];
      return { booked: costs.filter(cost => cost.note === note).map(cost => cost.amount), confirmed: [amount] };
    },

    async 'refund, dialog cancelled and opened again'({ note, amount, lose }) {
      const page = await app.open('adminRewards');
      await shows(page, '#rewardStatus', '分账已核对');
      await press(page, '#rewardUsers button', 'heavy');
      await shows(page, '#rewardStatus', '分账已核对');
      await press(page, 'button', '申请退款');
      await enter(page, '[name="cents"]', String(amount));
      await enter(page, '[name="reason"]', note);
      lose(cloud, /\/admin\/rewards$/);
      await press(page, 'button', '确认操作');
      await page.waitForSelector('#rewardActionDialog .status-line.fail');
      await press(page, '#rewardActionDialog button', '取消');
      await gone(page, '#rewardActionDialog');
      await press(page, 'button', '申请退款');
      // Cancelling closed the dialog but didn't drop the refund: opened again, it shows the same
      // amount, locked.
      await page.waitForSelector('[name="cents"]:disabled');
      await press(page, 'button', '确认操作');
      await gone(page, '#rewardActionDialog');
      return { booked: bookedIn(cloud, note, 'heavy'), confirmed: [-amount] };
    },
  };
}

/**
 * Both tabs belong to one phone, which has its own cloud, so the bookings are looked up there and
 * not in the desktop app's.
 */
function phoneCases(cloud: SimulatedCloud, tabs: [Frame, Frame]): Record<string, (round: Round) => Promise<Outcome>> {
  // Goes as far as the confirmation dialog. The case itself submits, when its loss or hold has
  // been armed.
  async function prepare(page: Frame, { note, amount }: Round): Promise<void> {
    await page.page().bringToFront();
    await press(page, '.phone-bar button', '用户');
    await onUser(page, 'demo', '增加');
    await enter(page, '[name="amount"]', String(amount));
    await enter(page, '[name="note"]', note);
    await press(page, 'button', '核对并确认');
    await page.waitForSelector('#confirmDialog');
  }
  const noticeOf = async (page: Frame) => {
    // The check runs every 30 ms instead of on animation frames, which a tab in the background
    // doesn't get. The notice counts only once the form is enabled again.
    await page.waitForFunction(() => document.querySelector('.phone:enabled #phoneNotice:not(:empty)'), { polling: 30 });
    return page.$eval('#phoneNotice', notice => notice.textContent ?? '');
  };
  return {
    async 'phone, page reloaded'(round) {
      const [page] = tabs;
      await prepare(page, round);
      round.lose(cloud, /\/adjust$/);
      await press(page, 'button', '确认提交');
      await shows(page, '#pendingBanner', '有一笔余额操作待核对');
      await reload(page);
      await press(page, 'button', '核对原操作');
      await press(page, 'button', '确认提交');
      assert.match(await noticeOf(page), /余额已更新/);
      return { booked: bookedIn(cloud, round.note, 'demo'), confirmed: [round.amount] };
    },

    async 'phone, two tabs at once'(round) {
      // One after the other, since just one tab can be in front. This case loses no reply and
      // leaves round.lose unused.
      for (const page of tabs) await prepare(page, round);
      // The tab that submits first gets its reply late, so its operation is still unfinished when the other tab submits.
      const held = cloud.arm('hold', { match: { path: /\/adjust$/ } });
      await Promise.all(tabs.map(page => press(page, 'button', '确认提交')));
      // Both waits start before the release. The first notice must come from the refused tab, as
      // the other one's reply is still held.
      const notices = tabs.map(noticeOf);
      assert.match(await Promise.race(notices), /请先核对原操作|另一个页面有待核对余额操作/);
      held.release();
      // Of the two tabs, exactly one may report that the balance was changed.
      assert.equal((await Promise.all(notices)).filter(notice => notice.includes('余额已更新')).length, 1);
      // Clears the notices, which noticeOf could otherwise take for new ones in a later round.
      for (const page of tabs) await reload(page);
      return { booked: bookedIn(cloud, round.note, 'demo'), confirmed: [round.amount] };
    },
  };
}

export default {
  title: 'Balance changes, costs and refunds are booked once, despite lost replies, reloaded pages, and two phone tabs at once',
  rounds: 7,
  async run({ start, tell, times }) {
    const app = await start({ as: 'owner' });
    const phone = await openPhone();
    try {
      const first = await phone.openTab();
      await signInOnPhone(first, 'operator');
      await first.waitForSelector('.phone-bar');
      // The second tab is opened after the sign-in and uses it too. Together there are 5 + 2 = 7
      // cases, as many as the journey's usual rounds.
      const cases = Object.entries({ ...desktopCases(app), ...phoneCases(phone.cloud, [first, await phone.openTab()]) });
      const played = new Map<string, number>();
      // Plays each case at least once, even when fewer rounds are asked for.
      const rounds = Math.max(times, cases.length);
      for (let round = 0; round < rounds; round++) {
        // The cases take turns. Round index 9 is case 9 % 7 = 2, the team funding, in turn 1, with
        // the note 第 10 轮核对 and the amount 1.16.
        const [name, play] = cases[round % cases.length]!;
        const turn = Math.floor(round / cases.length);
        // The kind of loss changes with the turn, not with the round. A desktop case meets its
        // three kinds in 21 rounds, a phone case its two in 14.
        const lose = (cloud: SimulatedCloud, path: RegExp) => {
          // The phone's requests must get at least one byte of a reply: without any, a browser sends them again by itself.
          const losses =
            cloud === app.cloud ? (['drop-after', 'drop-before', 'cut-body'] as const) : (['cut-body', 'burst'] as const);
          cloud.arm(losses[turn % losses.length]!, { match: { method: 'POST', path } });
        };
        // A whole number divided by 100 gives the same number as reading 1.08 from text. Adding up
        // steps of 0.01 could drift and spoil the exact comparison.
        const { booked, confirmed } = await play({ note: `第 ${round + 1} 轮核对`, amount: (107 + round) / 100, lose });
        assert.deepEqual(booked, confirmed, `round ${round + 1}: ${name}`);
        played.set(name, turn + 1);
      }
      for (const cloud of [app.cloud, phone.cloud]) assertBalancesAreSums(cloud);
      const repeats = [app.cloud, phone.cloud].flatMap(cloud => cloud.log.entries).filter(entry => entry.replayOf).length;
      // Guards against a journey that passes without testing anything. In turn 0 the five desktop
      // cases lose the reply after the booking, so each should leave at least one repeat.
      assert(repeats >= 5, 'no request ever met an operation that was booked already');
      tell([...played].map(([name, count]) => `${name} ×${count}`).join('; '));
      tell(`${rounds} rounds, ${repeats} repeated requests: each operation booked once, every balance the sum of its ledger`);
    } finally {
      // The phone is closed even if a round fails.
      await phone.close();
    }
  },
} satisfies Journey;
