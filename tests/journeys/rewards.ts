// Takes the daily gift, and registers new accounts through an invitation link.
import assert from 'node:assert/strict';
import { existsSync, mkdtempSync, renameSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Frame } from 'puppeteer-core';
import { downloadFolder, fill, press, says } from '../finished-videos.ts';
import type { Journey } from '../journey.ts';

const DAY = 86_400_000;

export default {
  title: 'The daily gift comes once a day, and an invitation reaches the registration',
  async run({ start, tell }) {
    const folder = mkdtempSync(join(tmpdir(), 'davedu-invitation-'));
    try {
      const installed = join(folder, 'invitation.ini');
      // The program is told where to look for an invitation file. Nothing is there yet; the
      // downloaded file is moved to this place later.
      const app = await start({ as: 'demo', env: { DAVEDU_INVITATION_FIXTURE: installed } });
      const { accounts, rewards, clock } = app.cloud.inside;
      const inDialog = async (view: string) => {
        await app.page.evaluate(address => window.DaveduRewardsModal?.open(address), `/rewards.html?view=${view}`);
        // Waits for the frame and not just for the dialog, because the steps that follow work on
        // the page inside it.
        return app.page.waitForFrame(frame => frame.url().includes(`view=${view}&modal=1`));
      };
      const closeDialog = async () => {
        await app.page.evaluate(() => window.DaveduRewardsModal?.close());
        await app.page.waitForSelector('#daveduRewardsDialog', { hidden: true });
        // The old frame has to be gone as well. Otherwise the next inDialog with the same view
        // could find it and get a page that is about to disappear.
        await app.until(() => !app.page.frames().some(frame => frame.url().includes('modal=1')));
      };

      let page = await inDialog('signin');
      await press(page, '#rewardsConsent');
      await press(page, '#rewardsSignin:enabled');
      await says(page, '#rewardsSignin', '签到领取 ¥2');
      // The cloud carries out the request but its reply is lost, so the page reports a failure for
      // a gift that was already given.
      app.cloud.arm('drop-after', { match: { method: 'POST', path: '/api/user/rewards' } });
      await press(page, '#rewardsSignin:enabled');
      await page.waitForSelector('#rewardsStatus.fail');
      await press(page, '#rewardsSignin:enabled');
      await says(page, '#rewardsSignin:disabled', '今日已签到');
      // Two presses gave one gift: 500 + 2 = 502. A second gift would have made it 504.
      assert.equal(accounts.balanceOf('demo'), 502);
      await closeDialog();

      clock.advance(DAY);
      page = await inDialog('signin');
      await press(page, '#rewardsSignin:enabled');
      await says(page, '#rewardsSignin:disabled', '今日已签到');
      await closeDialog();
      // Together with the day before, the clock is now three days, or 72 hours, further than at
      // the start. The message about recharging appears, and the balance stays at 504 after two
      // gifts.
      clock.advance(2 * DAY);
      page = await inDialog('signin');
      await says(page, '#rewardsRechargeDialog', '你当前暂无符合条件的充值记录');
      assert.equal(accounts.balanceOf('demo'), 504);
      await closeDialog();
      tell('the user got one gift a day, even after a lost reply, and none when the last recharge was more than 72 hours ago');

      page = await inDialog('invite');
      await says(page, '#rewardsInvites', '已邀请 0 位好友');
      // The link is read from the user's own page and used twice: to open the invitation page, and
      // later as pasted text in a registration.
      const link = await page.$eval('input#rewardsInviteLink', field => field.value);
      await closeDialog();

      await app.page.evaluate(src => {
        document.body.append(Object.assign(document.createElement('iframe'), { id: 'invitePage', src }));
      }, link);
      // The link is opened in a frame of the program's page, so its download ends up in the same
      // folder as the program's other downloads.
      const invite = await app.page.waitForFrame(frame => frame.url() === link);
      const downloaded = join(downloadFolder(app), 'invitation.ini');
      await says(invite, '#inviteStatus', 'Windows 10 / 11');
      await invite.$eval('button#inviteDownload', button => button.click());
      await says(invite, '#inviteStatus', '下载已开始');
      await app.until(() => existsSync(downloaded) && statSync(downloaded).size > 0);

      // Fills in and sends the form, waits for the account and checks its inviter. The result is
      // the body of the latest registration request, from which the callers see whether the
      // invitation came from the file or from the form.
      const register = async (form: Frame, name: string, more: Record<string, string> = {}) => {
        const email = `${name}@example.test`;
        const password = 'a-long-password';
        const { body } = await app.request('POST', '/auth/register/email-code', { email });
        const fields = {
          Username: name,
          Email: email,
          EmailCode: /\d{6}/.exec(body.message)![0],
          Password: password,
          PasswordConfirm: password,
          ...more,
        };
        // The names of the fields are parts of element ids: Username becomes #authUsernameInput.
        // So an extra entry such as Referral fills in one more field without further code.
        for (const [field, value] of Object.entries(fields)) await fill(form, `#auth${field}Input`, value);
        await press(form, '#authForm [type="submit"]');
        await app.until(() => accounts.accounts.has(name));
        assert.equal(rewards.of(name).invitedBy, 'demo');
        return app.cloud.log.find({ method: 'POST', path: '/auth/register' }).at(-1)!.body as Record<string, unknown>;
      };
      const signedOut = async () => {
        await app.signOut();
        // The page is loaded again after signing out, so the form starts without anything left
        // from the account before.
        await app.reload();
        const form = await app.frame('video');
        await form.waitForSelector('#authUsernameInput', { visible: true });
        return form;
      };
      const readDisclaimer = (form: Frame) => press(form, '#disclaimerDialog .btn.primary:enabled');

      let form = await signedOut();
      // Moving the file puts it where the program looks for it. This has to happen before the
      // program is started again, because that start is what picks it up.
      renameSync(downloaded, installed);
      assert.equal(await app.startAgain(), 'second');
      await readDisclaimer(form);
      // The code from the file is filled in already and can't be edited, so this registration
      // passes no Referral of its own.
      await form.waitForSelector('#authReferralInput[readonly]');
      assert.ok((await register(form, 'installed')).installationInvitation);
      const pending = () => app.page.evaluate(() => window.DaveduInvitation?.read());
      // The pending invitation is cleared only after the registration, so the check has to wait
      // for it before the program is started once more.
      await app.until(async () => (await pending()) === '');
      // Listen for the event: a signed-in page clears a pending invitation immediately, so reading it alone proves little.
      await app.page.evaluate(() => window.DaveduInvitation?.onLink(adopted => Object.assign(window, { adopted })));
      await app.startAgain();
      assert.equal(await pending(), '');
      // The listener would have set adopted on window. Its absence shows that the second start
      // announced no invitation at all.
      assert.equal(await app.page.evaluate(() => 'adopted' in window), false);
      tell("the invitation page's file opened the registration, linked the new account to its inviter and was not used again");

      form = await signedOut();
      await press(form, '#authRegisterTab');
      await readDisclaimer(form);
      // The whole link is pasted, not just a code taken from it. The request carries no
      // installationInvitation, so the inviter that register checks can come only from the form.
      assert.equal((await register(form, 'linked', { Referral: link })).installationInvitation, undefined);
      tell('a pasted link linked another new account to its inviter');
    } finally {
      rmSync(folder, { recursive: true, force: true });
    }
  },
} satisfies Journey;
