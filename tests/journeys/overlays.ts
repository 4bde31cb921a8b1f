/*
 * Opens four dialogs over a framed workspace page and checks that Tab stays inside each one, that
 * Escape closes it, and that the focus returns to the frame. The second half posts messages about
 * finished steps from the first frame while the user types on another page. One of them names a
 * different project, and just one dialog may appear, after the typing is done. The first frame
 * must stay alive behind the billing page, because it sends the messages and receives the host's
 * answer.
 */
import assert from 'node:assert/strict';
import type { Journey } from '../journey.ts';

/** Dialogs over the workspace, each with the call that opens it. */
const overlays = {
  // The keys are the aria-labels of the dialogs and go into a selector, so they must match
  // exactly. The functions run in the browser and can't use anything from this module.
  每日签到: () => void window.RozudovuWorkspaceHost?.navigate('/rewards'),
  邀请有奖: () => void window.RozudovuWorkspaceHost?.navigate('/rewards?view=invite'),
  图片预览: () => window.openWorkspaceImagePreview?.('/playful-davedu.svg'),
  团队模式未开通: () => document.querySelector<HTMLElement>('[data-creative-nav="team"]')?.click(),
};

export default {
  title: 'A dialog over the workspace keeps the focus inside, and the page gets the focus back when the dialog closes',
  async run({ start, tell }) {
    const app = await start({ as: 'demo' });
    const { page } = app;
    const frame = await app.open('/novel-script?project=a');
    // The :modal selector leaves out a dialog that is open without blocking the page behind it.
    const opened = (label: string) => page.waitForSelector(`dialog[aria-label="${label}"]:modal`);
    // Seen from the outer document, the active element is the iframe itself whenever the focus is
    // anywhere in the framed page.
    const closed = () =>
      page.waitForFunction(() => !document.querySelector('dialog[open]') && document.activeElement?.matches('iframe'));
    await page.waitForFunction(() => document.activeElement?.matches('iframe'));

    for (const [label, open] of Object.entries(overlays)) {
      await page.evaluate(open);
      await opened(label);
      for (let press = 0; press < 3; press++) await page.keyboard.press('Tab');
      assert.equal(
        await page.evaluate(() => document.activeElement?.closest('dialog') !== null),
        true,
        `${label} lost the focus`,
      );
      // The rewards calls look like navigation, but the page below the dialog must stay where it
      // is.
      assert.equal(await page.evaluate(() => location.pathname), '/novel-script');
      // A dialog may show a page in a frame, which gets all keys while it has the focus. So focus a button outside it first.
      await page.focus('dialog[open] button');
      await page.keyboard.press('Escape');
      await closed();
    }
    tell(`${Object.keys(overlays).length} dialogs: focus inside, closed by Escape, focus back in the page`);

    /** Reports a finished step from the page, and keeps the type of the host's answer in `window.answered`. */
    const complete = (task: object) =>
      frame.evaluate(task => {
        const { origin } = location;
        // Listens before it posts, so a quick answer can't be missed.
        window.addEventListener('message', ({ data }) => {
          if (/^studio-task/.test(data.type)) Object.assign(window, { answered: data.type });
        });
        const common = { channel: 'rozudovu-workspace-v1', type: 'studio-task-complete', owner: 'demo', projectId: 'a' };
        // The task is spread last, so its projectId "b" replaces the "a" of the common fields. The
        // origin limits delivery to a parent of the same origin.
        window.parent.postMessage({ ...common, detail: '共 12 个镜头', kind: 'shots', ...task }, origin);
      }, task);
    const answer = () => frame.waitForFunction(() => (window as { answered?: string }).answered);

    await frame.evaluate(() => window.RozudovuWorkspace?.setOwner('demo'));
    const billing = await app.open('/billing');
    const sentence = 'The rain has stopped. She hangs the lamp back under the eaves.';
    await billing.evaluate(() => document.body.appendChild(document.createElement('textarea')).focus());
    await complete({ id: 'of-another-project', projectId: 'b' });
    await complete({ id: 'first-task' });
    // 62 characters at 30 ms each take about 1.9 seconds, so the message arrives during the
    // typing. A dialog that took the focus too early would swallow letters, and the next assertion
    // would show it.
    await page.keyboard.type(sentence, { delay: 30 });
    assert.equal(await billing.$eval('textarea', field => field.value), sentence);
    await opened('分镜已切分完成');
    // A second open dialog here would mean that the task of project "b" was announced too.
    assert.equal((await page.$$('dialog[open]')).length, 1);
    await page.keyboard.press('Tab');
    await page.keyboard.press('Enter');
    await page.waitForFunction(() => location.pathname === '/novel-script');
    assert.equal(await (await answer()).jsonValue(), 'studio-task-open');
    tell('a step that finished in the background was announced once, and led to its page');
  },
} satisfies Journey;
