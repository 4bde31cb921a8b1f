// Two operators change the same users and models: one in the window, the other with single requests. Replies are lost and a
// sign-in expires. Every change must be made and booked once, and what was withdrawn must not be sold again.
import assert from 'node:assert/strict';
import type { Frame } from 'puppeteer-core';
import { SAMPLE_PASSWORD } from '../../cloud/account/accounts.ts';
import { type Client, client } from '../../cloud/test-client.ts';
import {
  assertBalancesAreSums,
  chooseTab,
  closeDialog,
  enter,
  gone,
  onUser,
  openConsole,
  press,
  shows,
} from '../console-steps.ts';
import type { App } from '../harness.ts';
import type { Journey } from '../journey.ts';

/**
 * Both models are in the catalog from the start. The other operator raises the price of the first
 * and deletes the second while the window has their forms open.
 */
const SOLD = 'yunjing-2-pro';
const WITHDRAWN = 'yunjing-2-lite';
/**
 * Kept without :enabled, which is added where the field must be editable again.
 */
const STUDIO_FUND = '#agentFundDialog [type="number"]';

const valueIn = (page: Frame, selector: string) => page.$eval(selector, field => (field as HTMLInputElement).value);

/** Loses the reply to the next request with this method and path. By then the cloud has done what the request asked for. */
const loseReply = ({ cloud }: App, method: string, path: string) => cloud.arm('drop-after', { match: { method, path } });

/**
 * Waits for the ready mark, so the form's fields can be read or changed as soon as this returns.
 * If the form held unsaved changes, a question would come first and this wait would not end by
 * itself.
 */
async function openModel(page: Frame, id: string): Promise<void> {
  await press(page, `[data-model="${id}"] [data-action=edit]`);
  await page.waitForSelector('#modelEyeMaskMode[data-ready=true]');
}

/**
 * The page is the first operator's window; other sends the second operator's requests, timed
 * between the opening of a form and its saving.
 */
async function sellTogether(app: App, page: Frame, other: Client): Promise<void> {
  const { models } = app.cloud.inside.catalog;
  // Fetches the list anew on each call, so the record is as the cloud has it at that moment.
  const entry = async (id: string) =>
    (await other.get('/api/admin/models')).body.models.find((model: { id: string }) => model.id === id);
  await chooseTab(page, 'api');
  await press(page, '#providerForm > summary');
  for (const [name, value] of Object.entries({ name: '远山', base_url: 'https://api.yuanshan.example', api_key: 'sk-first' }))
    await enter(page, `[name=${name}]`, value);
  const lost = loseReply(app, 'POST', '/api/admin/apis');
  await press(page, '#saveApiBtn');
  await page.waitForSelector('#settingsMsg.fail');
  // Proves that the armed loss struck this request, and that the failure on the page has no other
  // cause.
  assert(lost.used);
  // The name changes between the two tries. The second save must rename the provider that the
  // cloud has already made, not add another. The count of names at the end of the run checks this.
  await enter(page, '[name=name]', '远山视频');
  await press(page, '#saveApiBtn');
  await shows(page, '#providerNotice', 'Provider“远山视频”已添加。');
  await press(page, '[data-provider="5"] [data-action=edit]');
  await enter(page, '#providerEditDialog [name=models_path]', '/v1/models');
  await press(page, '#providerEditDialog [type=submit]');
  await gone(page, '#providerEditDialog');

  await press(page, '#modelForm > summary');
  await enter(page, '#modelNameInput', '远山一号');
  await page.select('#modelApiInput', '5');
  loseReply(app, 'POST', '/api/admin/models');
  await press(page, '#saveModelBtn');
  await page.waitForSelector('#modelMsg.fail');
  // To the page the model is still a new one, though the cloud has it. Saving again must lead to
  // one model, not two.
  await shows(page, '#modelForm > summary', '新增模型');
  await press(page, '#saveModelBtn');
  await shows(page, '#providerNotice', '已保存。');

  // The provider is asked for, not written down, because its block has to be opened before the
  // model's button can be pressed.
  const provider = String((await entry(SOLD)).apiConfigId);
  await press(page, `[data-provider="${provider}"] .provider-name`);
  await openModel(page, SOLD);
  // The duration is switched off and on again, so the form ends as it began. A page that only
  // noted that something was touched would ask about unsaved changes at the next step.
  for (const _ of ['off', 'on']) await press(page, '#modelDurationPicker label', '5s');
  // Nothing has changed, so no question comes.
  await openModel(page, WITHDRAWN);
  // The form still shows the model when the other operator deletes it. Saving must be refused, or
  // it would put the model back on sale.
  assert.equal((await other.send('DELETE', `/api/admin/models/${WITHDRAWN}`)).status, 200);
  await press(page, '#saveModelBtn');
  await shows(page, '#modelMsg', '模型已变化，请刷新');
  await press(page, '#cancelModelBtn');

  await openModel(page, SOLD);
  // The whole record is read after the window has loaded its form, so the window is left with the
  // old price when this one is posted.
  const dearer = await entry(SOLD);
  for (const variant of dearer.resolutions) variant.price = 7.5;
  assert.equal((await other.post('/api/admin/models', dearer)).status, 200);
  await enter(page, '#modelNameInput', '云境 2.0');
  await press(page, '#saveModelBtn');
  await shows(page, '#modelMsg', '价格已被其他管理员修改');
  // After the refusal the form holds the other operator's price and this operator's name. The
  // second save can then keep both changes, which the catalog confirms below.
  assert.equal(await valueIn(page, '#modelVariant-0-price'), '7.5');
  assert.equal(await valueIn(page, '#modelNameInput'), '云境 2.0');
  await press(page, '#saveModelBtn');
  await shows(page, '#providerNotice', `模型“${SOLD}”已保存。`);
  assert.deepEqual([models.get(SOLD)?.name, models.get(SOLD)?.resolutions[0]?.price], ['云境 2.0', 7.5]);
}

/**
 * The other operator funds the studio with 300 first. The window then enters the same amount, is
 * warned, and cancels, so the balance may rise by 300 and not by 600.
 */
async function fundTogether(app: App, page: Frame, other: Client): Promise<void> {
  const { accounts } = app.cloud.inside;
  const before = accounts.balanceOf('team:studio');
  const funding = { id: crypto.randomUUID(), amount: 300, note: '月初' };
  assert.equal((await other.post('/api/admin/agents/studio/wallet', funding)).status, 200);
  await chooseTab(page, 'users');
  await onUser(page, 'studio', '工作室充值');
  const amount = await page.waitForSelector(STUDIO_FUND);
  // The click gives the field the focus and leaves the mouse over it. Only so can the wheel reach
  // a number field that would count up or down.
  await amount?.click();
  await amount?.type('300');
  await app.page.mouse.wheel({ deltaY: 200 });
  // The page takes the focus away when the wheel turns. Waiting for that makes sure the wheel has
  // been handled before the value is read.
  await page.waitForFunction(selector => document.activeElement !== document.querySelector(selector), {}, STUDIO_FUND);
  assert.equal(await valueIn(page, STUDIO_FUND), '300');
  await press(page, '#agentFundDialog button', '确认充值');
  // The first press sent nothing through: the button now asks to fund once more in spite of the
  // other's 300. The question that follows is answered with cancel.
  await press(page, '#agentFundDialog button', '核对后另充一笔');
  await press(page, '[data-answer="cancel"]');
  // After cancelling, the form must be as before the warning: the amount can be edited and the
  // button has its first text again.
  await page.waitForSelector(`${STUDIO_FUND}:enabled`);
  await shows(page, '#agentFundDialog [type=submit]', '确认充值');
  await closeDialog(page, 'agentFundDialog');
  assert.equal(accounts.balanceOf('team:studio'), before + 300);
}

/** Lets the sign-in expire and signs in again. The forms must then have their text again, except keys. */
async function signInAgain(app: App, page: Frame): Promise<void> {
  // Leaves unsaved text in forms on three tabs before the sign-in ends: a style, an announcement,
  // and a provider together with a model's price. The page has to bring back the text on the
  // hidden tabs too.
  await chooseTab(page, 'studioStyles');
  await shows(page, '#styleStatus', '已读取');
  await press(page, '#newStyleBtn');
  await enter(page, '#styleForm [name=name]', '敦煌壁画');
  await chooseTab(page, 'announcement');
  await page.waitForSelector('#saveAnnouncementBtn:enabled');
  await enter(page, '#announcementTitle', '今晚维护');
  await chooseTab(page, 'api');
  await press(page, '#providerForm > summary');
  await enter(page, '[name=name]', '近水');
  await enter(page, '[name=api_key]', 'sk-second');
  await openModel(page, SOLD);
  await enter(page, '#modelVariant-0-price', '8');

  /** Presses the button when the sign-in has expired, and signs in again. */
  async function signInAfter(button: string, path: string): Promise<void> {
    // The path must be one that the button sends a request to; otherwise the sign-in form never
    // comes. The user signs in as owner, the same one the app was started with.
    const ended = app.cloud.arm('signed-out', { match: { path } });
    await press(page, button);
    await page.waitForSelector('#loginView');
    assert(ended.used);
    await enter(page, '#username', 'owner');
    await enter(page, '#password', SAMPLE_PASSWORD);
    await press(page, '#loginBtn');
  }
  await signInAfter('#pageRefreshBtn', '/api/admin/apis');
  // The api tab must come back by itself, with the model's form open and loaded.
  await page.waitForSelector('#page-api.active #modelEyeMaskMode[data-ready=true]');
  // The name and the price are there again, the key is not.
  assert.deepEqual(
    [await valueIn(page, '[name=name]'), await valueIn(page, '[name=api_key]'), await valueIn(page, '#modelVariant-0-price')],
    ['近水', '', '8'],
  );
  // The restored form must also work: the price of 8 is saved from it without being typed again.
  await press(page, '#saveModelBtn');
  await shows(page, '#providerNotice', `模型“${SOLD}”已保存。`);
  await chooseTab(page, 'announcement');
  await page.waitForSelector('#saveAnnouncementBtn:enabled');
  assert.equal(await valueIn(page, '#announcementTitle'), '今晚维护');

  await chooseTab(page, 'studioStyles');
  await shows(page, '#styleStatus', '已读取');
  // This save meets the expired sign-in, so the style is still unsaved afterwards and just its
  // text returns.
  await signInAfter('#styleForm [type=submit]', '/api/admin/studio-styles');
  await shows(page, '#styleStatus', '已读取');
  assert.equal(await valueIn(page, '#styleForm [name=name]'), '敦煌壁画');
  // The cloud has stored the style when this reply is lost. The second press must not store
  // another; the run function counts the name.
  loseReply(app, 'PUT', '/api/admin/studio-styles');
  await press(page, '#styleForm [type=submit]');
  await page.waitForSelector('#styleStatus.fail');
  await press(page, '#styleForm [type=submit]');
  await shows(page, '#styleStatus', '公共画风已保存');

  const merchant = '#page-payments.active [inputmode=numeric]';
  await chooseTab(page, 'payments');
  // The field is disabled until the settings have been read, and text entered earlier could be
  // overwritten.
  await page.waitForSelector(`${merchant}:enabled`);
  await enter(page, merchant, '10087');
  await signInAfter('#page-payments [type=submit]', '/api/admin/payments/settings/alipay');
  await page.waitForSelector(`${merchant}:enabled`);
  assert.equal(await valueIn(page, merchant), '10087');

  // Two settings forms of the same build, each with an address and a key. Only the first has a
  // fold that must be opened. In both, the address must return and the key must stay empty.
  for (const { tab, fold, form, path } of [
    { tab: 'api', fold: '#upscaleService > summary', form: '#upscaleService', path: '/api/admin/video-upscale-settings' },
    { tab: 'imageApi', form: '#imageSettingsForm', path: '/api/admin/image-settings' },
  ]) {
    const [address, key] = [`${form} [name=endpoint]`, `${form} [name=apiKey]`];
    await chooseTab(page, tab);
    if (fold) await press(page, fold);
    await page.waitForSelector(`${form} [type=submit]:enabled`);
    await enter(page, address, 'https://media.example/v2');
    await enter(page, key, 'sk-third');
    await signInAfter(`${form} [type=submit]`, path);
    await page.waitForSelector(`#page-${tab}.active ${address}:enabled`);
    assert.deepEqual([await valueIn(page, address), await valueIn(page, key)], ['https://media.example/v2', '']);
  }

  const [prices, price] = ['/api/admin/users/demo/pricing', '#accountPricingDialog [data-price]'];
  await chooseTab(page, 'users');
  await onUser(page, 'demo', '调价');
  await enter(page, price, '9');
  // The expired sign-in stops this save, so the 9 exists only as a draft in the window.
  await signInAfter('#accountPricingDialog [type=submit]', prices);
  const elsewhere = await client(app.cloud, 'owner');
  // Changes the user's prices from a second client while the draft waits. The draft is now based
  // on an older state, and saving it must be refused.
  assert.equal((await elsewhere.send('PUT', prices, { revision: 0, prices: {} })).status, 200);
  await onUser(page, 'demo', '调价');
  assert.equal(await valueIn(page, price), '9');
  await press(page, '#accountPricingDialog [type=submit]');
  await shows(page, '#accountPricingDialog .status-line', '调价已在别处修改');
  // Closing asks because of the draft. Once it has been discarded, the dialog shows the cloud's
  // state, which has no price here since an empty set was stored.
  await press(page, '#accountPricingDialog .close');
  await press(page, '#siteConfirmDialog button', '放弃修改');
  await gone(page, '#accountPricingDialog');
  await onUser(page, 'demo', '调价');
  await page.waitForSelector(price);
  assert.equal(await valueIn(page, price), '');
  await closeDialog(page, 'accountPricingDialog');
}

async function offerReasoning(app: App, page: Frame): Promise<void> {
  await chooseTab(page, 'imageApi');
  await press(page, '[role=tab]', '推理模型');
  await press(page, '#inferenceAddBtn');
  await enter(page, '#inferenceDialog [name=name]', '长篇故事');
  await enter(page, '#inferenceDialog [name=endpoint]', 'https://text.example/v1');
  await enter(page, '#inferenceDialog [name=apiKey]', 'sk-text');
  await press(page, '#inferenceDialog button', '读取模型列表');
  // The option can't be selected before the list has come.
  await shows(page, '#inferenceDialog', 'story-max');
  await page.select('#inferenceDialog [name=model]', 'story-max');
  // The first save is stored but looks failed. The same dialog is saved again, and the model may
  // exist just once.
  loseReply(app, 'PUT', '/api/admin/inference-settings');
  await press(page, '#inferenceDialog [type=submit]');
  await page.waitForSelector('#inferenceDialog .actions .fail');
  await press(page, '#inferenceDialog [type=submit]');
  await gone(page, '#inferenceDialog');
}

/**
 * Starts from the console and goes on in the monitor's own frame. The parameter named console
 * hides the global one in this function.
 */
async function watchBalance(app: App, console: Frame): Promise<void> {
  await press(console, '#balanceMonitorEntry');
  const page = await app.frame('balanceMonitor');
  await press(page, '#addPlatformBtn');
  await enter(page, '[name=name]', '远山');
  await enter(page, '[name=origin]', 'https://api.yuanshan.example/console');
  loseReply(app, 'POST', '/api/admin/balance-monitor');
  await press(page, 'dialog [type=submit]');
  await page.waitForSelector('#platformDialog .status-line.fail');
  await press(page, 'dialog [type=submit]');
  await gone(page, '#platformDialog');
  await shows(page, '.platform', '远山');
}

export default {
  title:
    'Two operators change the same users and models, replies are lost, a sign-in expires, and still every change is made once',
  async run({ start, tell }) {
    const app = await start({ as: 'owner' });
    // The window works as owner and the requests as operator, so the two are different users with
    // separate sign-ins.
    const other = await client(app.cloud, 'operator');
    const page = await openConsole(app);
    await sellTogether(app, page, other);
    tell('a provider and a model were made once although replies were lost; a deleted model stayed deleted, a new price stayed');
    await fundTogether(app, page, other);
    tell("one operator was warned of the other's funding and cancelled; the mouse wheel did not change the amount");
    await signInAgain(app, page);
    tell('after an expired sign-in everything typed was there again, without the keys');
    await offerReasoning(app, page);
    await watchBalance(app, page);
    // watchBalance has left the console for the monitor, so the console is opened again to reach
    // the rewards page.
    await press(await openConsole(app), '#adminRewardsEntry');
    const books = await app.frame('adminRewards');
    await shows(books, '#rewardStatus', '分账已核对');

    // Each wallet must agree with its entries after all the refused, lost and repeated requests.
    assertBalancesAreSums(app.cloud);
    const { body } = await other.get('/api/admin/apis');
    const lists = {
      apis: body.apis,
      models: (await other.get('/api/admin/models')).body.models,
      styles: (await other.get('/api/admin/studio-styles?view=catalog')).body.styles,
      reasoning: (await other.get('/api/admin/inference-settings')).body.settings,
      monitors: (await other.get('/api/admin/balance-monitor')).body.monitors,
    };
    // The names from all five lists go into one array, since each name belongs to one thing only.
    const made = Object.values(lists).flatMap(list => list.map(({ name }: { name: string }) => name));
    // Names are compared whole, so 远山视频 and 远山一号 don't count as 远山. That one is the balance
    // monitor. If the provider's first, lost save had left a second provider behind, 远山 would be
    // found twice.
    for (const name of ['远山视频', '远山一号', '敦煌壁画', '长篇故事', '远山'])
      assert.equal(made.filter(one => one === name).length, 1, `${name} is there more than once, or never`);
    await app.signIn('demo');
    // Asks as an ordinary user, because what counts is the offer that users get, not the
    // operators' list.
    const offered = (await app.request('GET', '/api/derodo/pricing')).body.data.map(({ id }: { id: string }) => id);
    assert(offered.includes(SOLD) && !offered.includes(WITHDRAWN));
    tell('every balance is the sum of its ledger, everything was created once, and what was withdrawn is not sold');
  },
} satisfies Journey;
