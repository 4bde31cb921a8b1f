// Measures the console of a large service: how soon a tab is drawn after its reply, and what a refresh without news disturbs.
import type { Frame } from 'puppeteer-core';
import type { Cloud } from '../../cloud/index.ts';
import { addWork } from '../../cloud/video/past-works.ts';
import type { Line, Measurement } from '../bench.ts';
import { median, round } from '../bench-windows.ts';
import { chooseTab, openConsole, press } from '../console-steps.ts';
import { startApp } from '../harness.ts';

const USERS = 10_000;
/**
 * Must be a multiple of USERS, since fill gives every user the same number of works: 50,000 /
 * 10,000 = 5.
 */
const TASKS = 50_000;
const TURNS = 5;
const TABS = [
  { tab: 'users', path: '/api/admin/users', rows: '#userRows' },
  { tab: 'tasks', path: '/api/admin/tasks', rows: '#taskRows' },
  { tab: 'ledger', path: '/api/admin/ledger', rows: '#ledgerTable tbody' },
];

function fill(cloud: Cloud): void {
  const { accounts } = cloud;
  // The copies below take all their fields from this account except the three names that have to
  // be unique.
  const model = accounts.accounts.get('lowfund')!;
  for (let n = 0; n < USERS; n++) {
    const username = `user-${n}`;
    // The account returned here is the one addWork receives below, so the works belong to the new
    // user and not to the model.
    const account = accounts.accounts.set(username, {
      ...model,
      username,
      loginName: username,
      email: `${username}@davedu.example`,
    });
    // The username keeps the id of each move distinct. Amounts run from 50 to 1,049 in a fixed
    // order that is the same in every run: user 1 gets 50 + 919 = 969, user 2 gets 50 + 838 = 888.
    accounts.move({
      id: `opening:${username}`,
      wallet: username,
      kind: 'recharge',
      source: 'cash',
      amount: 50 + ((n * 7919) % 1000),
    });
    // The fraction n / USERS stays below 1, so no two works have the same age. The third work (k =
    // 2) of user 2,500 has the age 1 + 2 + 0.25 = 3.25.
    for (let k = 0; k < TASKS / USERS; k++)
      addWork(
        cloud,
        account,
        { prompt: '雨夜长街，霓虹招牌映在积水里，撑伞的人停在街心回头。', age: 1 + k + n / USERS },
        k,
        `web:${k}`,
      );
  }
}

/** Opens a tab for the first time. Returns the time from the last byte of the reply until its rows are laid out. */
function timeToRows(page: Frame, { tab, path, rows }: (typeof TABS)[number]): Promise<number> {
  return page.evaluate(
    async (tab, path, rows) => {
      // The observer is in place before the click below, so rows that appear quickly are not
      // missed.
      const drawn = new Promise<number>(done => {
        const watch = new MutationObserver(() => {
          const body = document.querySelector(rows);
          // A body with fewer than two child elements does not count as drawn, and the observer
          // keeps watching.
          if (!body || body.childElementCount < 2) return;
          watch.disconnect();
          // Asking for the box forces the browser to lay out the new rows at once, so the time
          // taken next includes that work.
          body.getBoundingClientRect();
          done(performance.now());
        });
        watch.observe(document.body, { childList: true, subtree: true });
      });
      document.querySelector<HTMLElement>(tab === 'ledger' ? '#financeAdminEntry' : `[data-admin-tab="${tab}"]`)?.click();
      const at = await drawn;
      // The browser may list a reply only after the page has drawn it.
      for (;;) {
        const replies = performance.getEntriesByType('resource') as PerformanceResourceTiming[];
        // This finds the first reply for the path, whatever its query. It is the right one as long
        // as the page was reloaded and has not fetched this path before the click.
        const reply = replies.find(one => new URL(one.name).pathname === path);
        // Both times come from the page's own clock. A reply that ended at 1,200 ms with rows laid
        // out at 1,260 ms gives 60.
        if (reply) return at - reply.responseEnd;
        await new Promise(done => setTimeout(done, 20));
      }
    },
    tab,
    path,
    rows,
  );
}

/** Counts the changes to the rows during two refreshes, plus one each if the selection, focus or scroll position was lost. */
function disturbances(page: Frame, { path, rows }: (typeof TABS)[number]): Promise<number> {
  return page.evaluate(
    async (path, rows) => {
      const pause = () => new Promise(done => setTimeout(done, 300));
      const body = document.querySelector(rows) as HTMLElement;
      const box = body.querySelector<HTMLInputElement>('.check:enabled');
      const focused = body.querySelector('button') as HTMLElement;
      const scroller = body.closest('.table-wrap') as HTMLElement;
      // Focus and scroll position are set before the observer starts, and the pause lets their
      // effects settle, so they are not counted as changes.
      focused.focus();
      scroller.scrollTop = 120;
      await pause();
      let changes = 0;
      new MutationObserver(records => {
        changes += records.length;
      }).observe(body, { subtree: true, childList: true, attributes: true, characterData: true });
      // Forgetting the earlier replies makes the loop below wait for two new ones.
      performance.clearResourceTimings();
      while (performance.getEntriesByType('resource').filter(reply => new URL(reply.name).pathname === path).length < 2)
        await pause();
      // The second reply may have been listed before its rows were updated. This pause lets those
      // changes be counted too.
      await pause();
      // Each comparison adds 1 when it is true. Without an enabled check box, box?.checked is
      // undefined, which is not false, so nothing is added. Where there is one, it has to be
      // ticked beforehand.
      return (
        changes + Number(box?.checked === false) + Number(document.activeElement !== focused) + Number(scroller.scrollTop !== 120)
      );
    },
    path,
    rows,
  );
}

export default (async () => {
  const app = await startApp({ as: 'owner' });
  try {
    fill(app.cloud.inside);
    const page = await openConsole(app);
    const times = TABS.map((): number[] => []);
    for (let turn = 0; turn < TURNS; turn++) {
      // The wait for the navigation starts together with the reload. Started afterwards, it could
      // miss a navigation that was already over. Reloading also makes the next opening of each tab
      // a first one.
      await Promise.all([page.waitForNavigation(), page.evaluate(() => location.reload())]);
      await page.waitForSelector('#adminView');
      for (const [index, tab] of TABS.entries()) times[index]?.push(await timeToRows(page, tab));
    }
    const detail = `${USERS} users, ${TASKS} tasks`;
    const lines = TABS.map(
      ({ tab }, index): Line => ({
        name: `console: ${tab} drawn after the reply`,
        value: round(median(times[index] ?? [])),
        unit: 'ms',
        aim: '≤ 100',
        detail,
      }),
    );
    // The ledger is left out; only users and tasks are checked for disturbance.
    for (const tab of TABS.slice(0, 2)) {
      await chooseTab(page, tab.tab);
      // Ticks a task, so that disturbances can notice if a refresh clears the selection.
      if (tab.tab === 'tasks') await press(page, '#taskRows .check');
      await app.cloud.log.quiet(300);
      lines.push({
        name: `console: changes by a refresh of the same ${tab.tab}`,
        value: await disturbances(page, tab),
        aim: '≤ 0',
      });
    }
    return lines;
  } finally {
    await app.close();
  }
}) satisfies Measurement;
