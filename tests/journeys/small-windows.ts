// Checks the layout of pages in a small window. The pages run in an ordinary browser, without the desktop program.
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { SAMPLE_PASSWORD } from '../../cloud/account/accounts.ts';
import { openCloudServer } from '../../cloud/serve.ts';
import { buildFolder } from '../../scripts/build-folder.mjs';
import { press, shows } from '../console-steps.ts';
import type { Journey } from '../journey.ts';
import { launchBrowser } from '../shown-page.ts';

export default {
  title: 'In a small window, amounts and addresses are not broken over two lines, and the films stay in one row',
  async run({ tell }) {
    const server = await openCloudServer({ pages: join(buildFolder, 'ui'), sampleWorks: true });
    const browser = await launchBrowser();
    const tab = await browser.newPage();
    const page = tab.mainFrame();
    /** Opens a page, signed in as one of the sample accounts. */
    const open = async (path: string, username: string) => {
      // The sign-in is sent from inside the tab, so that the browser itself keeps the cookie. Its
      // relative address needs a document from this server, which is why a plain one is loaded
      // first.
      await tab.goto(`${server.origin}/openapi.json`);
      await page.evaluate(
        json => fetch('/auth/login', { method: 'POST', body: json }),
        JSON.stringify({ username, password: SAMPLE_PASSWORD }),
      );
      await tab.goto(server.origin + path);
    };
    /** The texts whose last part is broken over several lines. */
    const broken = (selector: string) =>
      page.$$eval(selector, elements =>
        elements
          .filter(({ lastChild }) => {
            // A range has one rectangle for each line that its text covers, so more than one means
            // a break. For an element without children the range stays empty, and the element
            // isn't reported.
            const piece = document.createRange();
            if (lastChild) piece.selectNode(lastChild);
            return piece.getClientRects().length > 1;
          })
          .map(element => element.textContent),
      );
    try {
      await tab.setViewport({ width: 960, height: 680 });
      // Seven digits before the point and six behind it make a long amount. Waiting for `.123456`
      // below also shows that no decimals are cut off.
      const paid = { kind: 'recharge', source: 'cash', amount: 1234567.123456, cash: 1234567.12 } as const;
      server.cloud.inside.accounts.move({ ...paid, id: 'large', wallet: 'demo' });
      await open('/admin-rewards', 'owner');
      await press(page, '#rewardUsers button', 'demo');
      await shows(page, '.reward-books', '.123456');
      // An empty list would also result if nothing matched the selector, so the content must have
      // appeared before.
      assert.deepEqual(await broken('.reward-books .amount'), []);

      // Must be armed before the page is opened, because the page asks for the status while it
      // loads.
      server.cloud.arm('refuse', { match: { path: '/api/admin/balance-monitor' }, status: 500, error: '暂时不可用', times: 2 });
      await open('/balance-monitor', 'owner');
      await shows(page, '#monitorMessage', '暂时不可用');
      assert.doesNotMatch(await page.$eval('main', main => main.textContent ?? ''), /正在读取检测状态/);

      // The note has 17 × 12 = 204 characters and belongs to `studio01`, but the address that is
      // checked is that of `studio02`.
      server.cloud.inside.accounts.accounts.patch('studio01', { teamNote: '负责第三季的分镜与配音，周末轮值；'.repeat(12) });
      await open('/agent', 'studio');
      await shows(page, '#teamEmployees', 'studio02@davedu.example');
      assert.deepEqual(await broken('[data-employee="studio02"] .team-mail'), []);

      await open('/home', 'demo');
      const tops = await page.$$eval('.story > figure', films => films.map(film => film.getBoundingClientRect().top));
      // Without any films the set would be empty, so that fails as well.
      assert.equal(new Set(tops).size, 1, 'the films stand in more than one row');
      tell('amounts and addresses were not broken, a failed status was not shown as loading, and the films stayed in one row');
    } finally {
      await browser.close();
      await server.close();
    }
  },
} satisfies Journey;
