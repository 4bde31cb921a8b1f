// Moves credits between a team and its employees. No transfer may happen twice, although replies are lost and sign-ins expire.
import assert from 'node:assert/strict';
import { SAMPLE_PASSWORD } from '../../cloud/account/accounts.ts';
import { addWork } from '../../cloud/video/past-works.ts';
import { agree, fill, press, says } from '../finished-videos.ts';
import type { Journey } from '../journey.ts';

/**
 * Matches transfers for whichever employee the path names. The same filter counts the requests in
 * the log and chooses the ones that a fault hits.
 */
const CREDITS = { method: 'POST', path: /\/credits$/ };
/**
 * The first three are armed in the cloud. 'reload' is carried out by the test itself and sends
 * nothing.
 */
type Fault = 'drop-before' | 'drop-after' | 'signed-out' | 'reload';
/** The faults of the first rounds. Later rounds get random faults. */
const PLANS: Fault[][] = [
  [],
  ['drop-after', 'signed-out', 'reload'],
  ['drop-after', 'reload', 'signed-out'],
  ['signed-out'],
  ['drop-before'],
];
/**
 * Has no 'reload', which makes sense only while an operation is pending. A random plan could
 * otherwise begin with it.
 */
const RANDOM_FAULTS: Fault[] = ['drop-before', 'drop-after', 'signed-out'];
/**
 * Gives a whole number from 0 to `count - 1`, so `below(2)` is a coin toss and `1 + below(9)` lies
 * between 1 and 9.
 */
const below = (count: number) => Math.floor(Math.random() * count);

export default {
  title: 'A team creates employees, no transfer of credits happens twice, and employees see only their own data',
  rounds: 10,
  async run({ start, tell, times }) {
    const app = await start({ as: 'studio' });
    const { accounts } = app.cloud.inside;
    const names = ['cut09', 'cut10', 'cut11'];
    // Transfers only move credits between these four wallets, so the sum has to stay at 2000
    // whatever happens to a reply.
    const teamSum = () => ['team:studio', ...names].reduce((sum, wallet) => sum + accounts.balanceOf(wallet), 0);
    const row = (name: string) => `[data-employee="${name}"]`;
    let page = await app.open('agent');

    await press(page, '#teamCreate > summary');
    for (const [name, value] of Object.entries({ username: 'Cut09', count: '3', password: SAMPLE_PASSWORD })) {
      await fill(page, `#teamCreate [name="${name}"]`, value);
    }
    // The preview shows how the three names come about: "Cut09" is put in lower case and counted
    // up, keeping the leading zero.
    await says(page, '#teamCreatePreview', 'cut09、cut10、cut11');
    await press(page, '#teamCreate [type="submit"]');
    await page.waitForSelector(row('cut11'));
    await press(page, '#teamCreate > summary');

    /** Presses a button and waits for the cloud's answer. Returns true if the operation is still pending. */
    const send = async (button: string) => {
      // Read before the click. The wait below compares with it and so can't be satisfied by an
      // earlier request.
      const sent = app.cloud.log.find(CREDITS).length;
      await page.waitForSelector(`${button}:enabled`);
      await page.$eval(button, element => (element as HTMLElement).click());
      await app.until(() => app.cloud.log.find(CREDITS).length > sent);
      // After the request is logged, the page still has to handle the answer. An enabled button,
      // either of the pending operation or of a form, shows that it has done so.
      await page.waitForSelector('#teamPending .btn:enabled, .team-credit .btn:enabled');
      return (await page.$('#teamPending')) !== null;
    };
    // Fills in the amount and returns the selector of the matching button without pressing it, so
    // that callers choose how to press.
    const enter = async (name: string, mode: string, amount: number) => {
      await fill(page, `${row(name)} input`, String(amount));
      return `${row(name)} [data-mode="${mode}"]`;
    };

    let confirmed = 0;
    // Runs at least as many rounds as there are fixed plans, so a small `times` can't skip one of
    // them.
    const rounds = Math.max(times, PLANS.length);
    for (let round = 0; round < rounds; round++) {
      const name = names[round % names.length]!;
      const before = accounts.balanceOf(name);
      const amount = 1 + below(9);
      // Deducts only what the employee has. With a balance of 4 and an amount of 7 the round
      // always adds; with 7 or more the coin decides.
      const change = before >= amount && below(2) ? -amount : amount;
      const plan = PLANS[round] ?? Array.from({ length: below(4) }, () => RANDOM_FAULTS[below(RANDOM_FAULTS.length)]!);
      let button = await enter(name, change > 0 ? 'add' : 'deduct', amount);
      let pending = true;
      // Traced for 'drop-after', 'signed-out', 'reload': the transfer is sent and its reply lost,
      // the pending button repeats it and meets an expired sign-in, and the page is reloaded. The
      // send after the loop then settles the same operation.
      for (const fault of plan) {
        if (fault === 'reload') {
          await app.reload();
          page = await app.open('agent');
          continue;
        }
        app.cloud.arm(fault, { match: CREDITS });
        pending = await send(button);
        // The next request needs a valid sign-in again, also when this operation ends here and the
        // next round starts.
        if (fault === 'signed-out') await app.request('POST', '/auth/login', { username: 'studio', password: SAMPLE_PASSWORD });
        if (!pending) break;
        button = '#teamPending .btn';
      }
      // Only an operation whose very first request was refused may be dropped.
      assert.equal(pending, plan[0] !== 'signed-out', `after ${plan}`);
      if (pending) {
        // No fault is armed now, so this answer gets through. For an empty plan it is the first
        // request, otherwise a repetition.
        assert.equal(await send(button), false);
        await says(page, '#teamEmployeeMessage', `员工“${name}”余额已更新`);
        confirmed++;
      }
      // Compared with the balance from before the round, so a repeated request that moved the
      // amount again would show, for example, +10 instead of +5.
      assert.equal(accounts.balanceOf(name), pending ? before + change : before, `after ${plan}`);
      assert.equal(teamSum(), 2000);
    }
    tell(`${rounds} operations with lost replies and expired sign-ins: ${confirmed} moved credits once, the refused ones never`);

    const { mouse, keyboard } = app.page;
    const byMouse = async (clickCount: number) => {
      await mouse.down({ clickCount });
      await mouse.up({ clickCount });
    };
    // `press` here hides the imported helper and gets 1, then 2. The mouse turns that into the
    // click count of a double click, the second way sends two single clicks, and the third presses
    // Enter again without releasing it.
    for (const [way, press] of [
      ['a double click', byMouse],
      ['a second click', () => byMouse(1)],
      ['a key held down', () => keyboard.down('Enter')],
    ] as const) {
      const hand = await page.waitForSelector(await enter('cut09', 'add', 3));
      const { x, y } = await hand!.clickablePoint();
      await mouse.move(x, y);
      await hand!.focus();
      const [sent, before] = [app.cloud.log.find(CREDITS).length, accounts.balanceOf('cut09')];
      await press(1);
      await app.until(() => accounts.balanceOf('cut09') === before + 3);
      // Waits until the button is enabled and focused again. A second press on a disabled button
      // would do nothing and prove nothing.
      await page.waitForFunction(button => document.activeElement === button && !button?.matches(':disabled'), {}, hand);
      await press(2);
      // A second request may arrive late, so the log has to stay quiet for a while before it is
      // counted.
      await app.cloud.log.quiet(200);
      assert.equal(app.cloud.log.find(CREDITS).length, sent + 1, way);
      await says(page, '#teamEmployeeMessage', '余额已更新');
    }
    await keyboard.up('Enter');
    tell('a double click, a second click and a held key moved credits once');

    // More than the whole team owns. The refusal is final, so `send` returns false and no pending
    // operation stays behind.
    assert.equal(await send(await enter('cut09', 'add', 5000)), false);
    await says(page, '#teamEmployeeMessage', '团队可分配余额小于本次分配金额');
    await press(page, `${row('cut11')} .removes`);
    await agree(page);
    await says(page, '#teamEmployeeMessage', '员工账号已删除，收回余额');
    // The deleted employee's remaining credits went back to the team, so the sum over the same
    // wallets is unchanged.
    assert.equal(teamSum(), 2000);

    addWork(app.cloud.inside, accounts.get('studio01')!, { prompt: '分镜组的雨夜', age: 0.1 }, 1, 'web:first');
    addWork(app.cloud.inside, accounts.get('studio02')!, { prompt: '剪辑组的雪山', age: 0.1 }, 1, 'web:second');
    await press(page, '#teamRefresh');
    await says(page, '#teamVideos', '2 个视频');
    await says(page, '#teamUsage', '3.5');

    await app.signIn('studio01');
    page = await app.open('agent');
    await says(page, '#teamName', '我的团队：studio · 员工：studio01 · 可用余额：78.25');
    await says(page, '#teamVideos', '分镜组的雨夜');
    // Runs after the employee's own video has appeared, so the page is filled by then. Neither the
    // other employee's prompt nor the team's balance and transfers may be in its text.
    assert.doesNotMatch(await page.$eval('main', main => main.textContent), /剪辑组|团队共享余额|团队流水/);
    assert.ok(await page.$('#rechargeEntryBtn[hidden]'));
    tell("the owner watched the employees' videos and usage; an employee saw only their own");
  },
} satisfies Journey;
