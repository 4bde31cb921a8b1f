// The operators' console, and what a user sees after its changes.
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Frame } from 'puppeteer-core';
import { SAMPLE_PASSWORD } from '../../cloud/account/accounts.ts';
import { money } from '../../app/rules/prices.ts';
import {
  accept,
  chooseTab,
  closeDialog,
  enter,
  gone,
  MARKUP,
  onUser,
  openConsole,
  press,
  shows,
  showsAsText,
  takeBack,
} from '../console-steps.ts';
import { cloudHash, downloadFolder, holdsFile } from '../finished-videos.ts';
import type { App } from '../harness.ts';
import type { Journey } from '../journey.ts';
import { chooseFile } from '../script-steps.ts';

const PICTURE = join(import.meta.dirname, '../../cloud/media/lamp.jpg');
const PRICE_KEY = 'yunjing-2-lite:720p';

/** Gives the sample customer a name that contains HTML, and a failed task with HTML in its prompt, reference and reason. */
async function addMarkup({ cloud: { inside } }: App) {
  const account = inside.accounts.accounts.patch('linxi', { loginName: MARKUP });
  const [stuck] = inside.tasks.of('linxi');
  assert(stuck);
  const { id, number, ...model } = stuck;
  const url = await inside.uploads.keep('linxi', readFileSync(PICTURE), { type: 'image/jpeg', extension: 'jpg', name: 'lamp' });
  const references = [{ type: 'reference_image', url, name: MARKUP }];
  const failed = inside.tasks.accept(account, {
    ...{ ...model, key: 'web:failed', prompt: MARKUP, modelName: MARKUP, references },
    ...{ failure: `审核未通过 ${MARKUP}`, endsAt: model.createdAt + 41_000 },
  });
  inside.tasks.settle();
  return { stuck, failed };
}

async function changeBalanceAndPrices(page: Frame): Promise<void> {
  await chooseTab(page, 'users');
  await enter(page, '#userSearchInput', 'LINXI@');
  await shows(page, '#userSearchMeta', '筛选 1 / ');
  await showsAsText(page, '#userRows');
  await onUser(page, 'linxi', '充值');
  await showsAsText(page, '#creditDialog');
  await enter(page, '#creditAmount', '1024.07');
  await enter(page, '#creditNote', MARKUP);
  await shows(page, '#creditPreview', '本次增加 1,024.07 余额');
  await press(page, '#creditSubmit');
  await shows(page, '#adminMsg', '充值成功');
  await onUser(page, 'linxi', '调价');
  await enter(page, `[data-price="${PRICE_KEY}"]`, '0.123');
  await showsAsText(page, '#accountPricingDialog');
  await press(page, 'button', '保存调价');
  await shows(page, '#accountPricingDialog', '已保存。');
  await closeDialog(page, 'accountPricingDialog');
}

async function keepTypedPrice(app: App): Promise<void> {
  let page = await app.frame('admin');
  await onUser(page, 'linxi', '调价');
  await enter(page, `[data-price="${PRICE_KEY}"]`, '0.9');
  const video = await app.open('video');
  await video.$eval('#authLogoutBtn', button => (button as HTMLElement).click());
  await press(video, '#siteConfirmDialog button', '继续创作');
  page = await app.open('admin');
  await press(page, '#accountPricingDialog .close');
  await press(page, '#siteConfirmDialog button', '取消');
  assert.equal(await page.$eval(`[data-price="${PRICE_KEY}"]`, field => (field as HTMLInputElement).value), '0.9');
  await enter(page, `[data-price="${PRICE_KEY}"]`, '0.123');
  await closeDialog(page, 'accountPricingDialog');
}

/** The next page of a list begins with its first row, although the user has scrolled down to the pager. */
async function turnPage({ cloud }: App, page: Frame): Promise<void> {
  const { accounts } = cloud.inside.accounts;
  const linxi = accounts.get('linxi');
  assert(linxi);
  for (let number = 0; number < 30; number++) accounts.set(`extra${number}`, { ...linxi, username: `extra${number}` });
  await press(page, '#pageRefreshBtn');
  await enter(page, '#userSearchInput', '');
  await shows(page, '#page-users .pager', '第 1 / 2 页');
  const scrolled = () => page.$eval('#page-users .table-wrap', list => list.scrollTop);
  await page.$eval('#page-users .table-wrap', list => list.scrollTo(0, list.scrollHeight));
  assert(await scrolled());
  await press(page, '#page-users .pager button', '下一页');
  await shows(page, '#page-users .pager', '第 2 / 2 页');
  assert.equal(await scrolled(), 0);
  for (let number = 0; number < 30; number++) accounts.delete(`extra${number}`);
  await press(page, '#pageRefreshBtn');
}

async function publishNotices(app: App, page: Frame): Promise<void> {
  const refused = app.cloud.arm('refuse', { match: { path: '/api/admin/announcement' }, status: 429 });
  await chooseTab(page, 'announcement');
  await shows(page, '#pageError', '部分数据暂时无法加载：公告');
  assert(refused.used && (await page.$('#saveAnnouncementBtn:disabled')), 'an announcement that was never read can be replaced');
  await enter(page, '#announcementTitle', '今晚维护');
  await enter(page, '#announcementContent', '23:00 起暂停提交半小时。');
  await press(page, '#announcementEnabled');
  await press(page, '#pageRefreshBtn');
  await press(page, '#saveAnnouncementBtn');
  await shows(page, '#announcementMsg', '公告已保存。');

  await chooseTab(page, 'customerService');
  await chooseFile(page, '[data-code="groupQr"] input', PICTURE);
  await shows(page, '[data-code="groupQr"]', '已选择图片');
  await press(page, 'button', '保存群二维码');
  await shows(page, '[data-code="groupQr"]', '群二维码已保存');
}

async function readFinance(page: Frame): Promise<void> {
  await chooseTab(page, 'users');
  await onUser(page, 'linxi', '查流水');
  await shows(page, '#ledgerTable', '+1,024.07');
  await shows(page, '#ledgerTable', '任务退款');
  await showsAsText(page, '#ledgerTable');
  await chooseTab(page, 'rechargeAudit');
  await showsAsText(page, '#rechargeAuditTable');
  await chooseTab(page, 'business');
  await showsAsText(page, '#rechargeTable');
  await enter(page, '#costAmount', '3');
  await enter(page, '#costNote', MARKUP);
  await press(page, 'button', '保存本次成本');
  await showsAsText(page, '#costTable');
  await chooseTab(page, 'payments');
  await shows(page, '#paymentOrders', '已到账');
  await takeBack(page, '#page-payments form', '[inputmode=numeric]');
  await press(page, 'button', '保存渠道配置');
  await shows(page, '#paymentMsg', '已保存并启用渠道。');
  await page.click('#page-payments .check-label');
  await press(page, 'button', '保存渠道配置');
  await shows(page, '#paymentMsg', '配置已保存，渠道保持关闭。');
}

async function manageAccount(page: Frame): Promise<void> {
  await press(page, '#newAccount summary');
  await enter(page, '#newAccount [minlength="3"]', 'newcomer');
  await enter(page, '#newAccount [type="email"]', 'newcomer@davedu.example');
  await enter(page, '#newAccount [type="password"]', 'first password');
  await page.select('#newAccount select', 'admin');
  await press(page, 'button', '创建账号');
  for (const [action, outcome] of [
    ['取消管理员', '已设为普通用户'],
    ['API 入口：未开启', '开启 API 入口'],
  ] as const) {
    await onUser(page, 'newcomer', action);
    await accept(page);
    await shows(page, '#adminMsg', outcome);
  }
  await onUser(page, 'newcomer', '修改密码');
  for (const field of ['8-256', '再次']) await enter(page, `#passwordDialog [placeholder*="${field}"]`, 'second password');
  await press(page, 'button', '保存密码');
  await shows(page, '#adminMsg', '的密码已修改');
  await onUser(page, 'newcomer', '删除用户');
  await accept(page);
  await shows(page, '#adminMsg', '已删除账号“newcomer”');
}

const TABLES = ['users', 'tasks', 'imageApi', 'creativeActivity', 'ledger', 'rechargeAudit', 'business', 'payments'];

/** Checks at several window widths that the headings of a table stay in one row, and that only the table scrolls sideways. */
async function fitEveryWidth(app: App, page: Frame): Promise<void> {
  for (const width of [960, 1280, 1440]) {
    await app.page.setViewport({ width, height: 680 });
    for (const tab of TABLES) {
      await chooseTab(page, tab);
      await page.waitForSelector(`#page-${tab} .table`);
      await app.cloud.log.quiet(200);
      const broken = await page.$$eval(`#page-${tab} .table`, tables =>
        tables
          .filter(table => {
            const heads = [...table.querySelectorAll('th')].map(head => head.getBoundingClientRect());
            return new Set(heads.filter(head => head.width).map(head => Math.round(head.top))).size > 1;
          })
          .map(table => table.ariaLabel),
      );
      assert.deepEqual(broken, [], `heads in several rows at ${width} px`);
      const scrolls = await page.$eval(`#page-${tab}`, element => {
        let around: Element | null = element;
        while (around && around.scrollWidth <= around.clientWidth) around = around.parentElement;
        return around !== null;
      });
      assert(!scrolls, `${tab} scrolls sideways at ${width} px`);
    }
  }
  await app.page.setViewport(null);
}

async function signInToConsole(page: Frame, username: string): Promise<void> {
  await enter(page, '#username', username);
  await enter(page, '#password', SAMPLE_PASSWORD);
  await press(page, '#loginBtn');
}

export default {
  title: 'An operator changes a balance, a price and a task; the user sees the changes; each role sees only its part',
  async run({ start, tell }) {
    const app = await start({ as: 'owner', cloud: { sampleWorks: true } });
    const { cloud } = app;
    const { stuck, failed } = await addMarkup(app);
    const before = cloud.inside.accounts.balanceOf('linxi');
    let page = await openConsole(app);
    await shows(page, '#overviewRefreshStatus', '最近更新');
    await shows(page, '#admins', '2');
    await changeBalanceAndPrices(page);
    await keepTypedPrice(app);
    await turnPage(app, page);
    await publishNotices(app, page);
    tell('the super administrator recharged a user, set a price, and published an announcement and a contact code');

    const onTask = (id: string, action: string) => press(page, `[data-task="${id}"] button`, action);
    await chooseTab(page, 'users');
    await onUser(page, 'linxi', '查任务');
    await showsAsText(page, `[data-task="${failed.id}"] .task-prompt-cell`);
    await onTask(failed.id, '错误详情');
    await shows(page, '#taskErrorDialog', '审核未通过');
    assert.equal(await page.$('#injected'), null);
    await closeDialog(page, 'taskErrorDialog');
    await onTask(failed.id, '查看详情');
    await showsAsText(page, '#taskDetailsDialog .task-reference');
    await showsAsText(page, '#taskDetailsDialog .task-text');
    await press(page, '.task-picture > button');
    await page.waitForFunction(() => document.querySelector<HTMLImageElement>('#taskReferenceDialog img')?.naturalWidth);
    await showsAsText(page, '#taskReferenceDialog');
    await closeDialog(page, 'taskReferenceDialog');
    await closeDialog(page, 'taskDetailsDialog');
    await shows(page, `[data-task="${stuck.id}"]`, '等待超过 1 小时');
    await onTask(stuck.id, '终止并退款');
    await accept(page);
    await shows(page, '#siteConfirmDescription', `已退回 ${stuck.amount} 积分`);
    await accept(page);
    await shows(page, `[data-task="${stuck.id}"]`, '已终止');

    const [finished] = cloud.inside.tasks.of('沙海旅人剧组');
    assert(finished);
    const folder = downloadFolder(app);
    await press(page, '#page-tasks button', '清除筛选');
    await press(page, `[data-task="${finished.id}"] [aria-label="预览视频"]`);
    await page.waitForFunction(
      () => (document.querySelector<HTMLVideoElement>('#taskPreviewDialog video')?.currentTime ?? 0) > 0,
    );
    await press(page, '#taskPreviewDialog button', '下载视频');
    const hash = await cloudHash(cloud, finished);
    await app.until(() => holdsFile(folder, hash));
    await closeDialog(page, 'taskPreviewDialog');
    tell('a failed task showed its reason, a stuck one was ended and refunded, and a finished video was played and downloaded');

    await readFinance(page);
    await fitEveryWidth(app, page);
    await chooseTab(page, 'users');
    await press(page, '#userFiltersClear');
    await onUser(page, 'lowfund', '拉黑账号');
    await accept(page);
    await shows(page, '[data-user="lowfund"] .badge', '已拉黑');
    await manageAccount(page);
    const books = await app.open('adminRewards');
    await showsAsText(books, '#rewardUsers');
    tell('the ledger, recharges and costs show every change; HTML in names, prompts and notes was shown as text');

    page = await openConsole(app);
    await chooseTab(page, 'tasks');
    cloud.arm('signed-out', { match: { path: '/api/admin/tasks' } });
    await signInToConsole(page, 'lowfund');
    await shows(page, '#loginMsg', '账号已停用');
    await Promise.all([app.page.waitForNavigation(), signInToConsole(page, 'linxi')]);
    const video = await app.open('video');
    await shows(video, '#announcementDialog[open]', '23:00 起暂停提交半小时。');
    const read = async (path: string) => (await app.request('GET', path)).body;
    assert.equal((await read('/auth/me')).user.credits, money(before + 1024.07 + stuck.amount));
    assert.equal(
      (await read('/api/derodo/pricing')).data.find(({ id }: { id: string }) => PRICE_KEY.startsWith(id)).price,
      0.123,
    );
    assert.equal((await read(`/api/derodo/v1/videos/${stuck.id}`)).billing.status, 'refunded');
    await (await app.open('admin')).waitForSelector('#loginView');
    assert.equal((await app.request('GET', '/api/admin/users')).status, 403);
    tell("a user who signed in on the console's form saw the changes in the workspace, but couldn't open the console");

    await app.signIn('operator');
    page = await openConsole(app);
    await chooseTab(page, 'users');
    await shows(page, '#userRows', '工作室充值');
    await chooseTab(page, 'business');
    await shows(page, '#costTable', '对象存储');
    await chooseTab(page, 'ledger');
    await shows(page, '#ledgerTable', '任务扣款');
    const offered = await page.$eval('#adminView', view => view.textContent ?? '');
    for (const reserved of [
      '设为管理员',
      '设为工作室',
      '调价',
      '积分管理',
      '人工充值',
      '利润明细',
      '账面差额',
      '最近充值记录',
      '1,024.07',
    ])
      assert(!offered.includes(reserved), `an ordinary administrator sees ${reserved}`);
    await gone(page, '#ledgerKind [value="recharge"]');
    tell('an ordinary administrator saw nothing that is reserved for the super administrator');
  },
} satisfies Journey;
