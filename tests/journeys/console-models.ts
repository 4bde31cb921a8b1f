// An operator puts models and an art style on sale. Users see them and pay the prices that the operator has set. Afterwards, the
// pages and the cloud's replies show none of the keys that the operator entered.
import assert from 'node:assert/strict';
import type { Frame } from 'puppeteer-core';
import { takeBack } from '../console-steps.ts';
import { enterAndLeave } from '../fields.ts';
import type { App } from '../harness.ts';
import { openImages } from '../image-page.ts';
import type { Journey } from '../journey.ts';
import { chooseStyle, homeFile, importEpisodes, NOVEL, openScript, press, shows } from '../script-steps.ts';

/**
 * Each key typed in this journey is made by key() and so carries this text. One search for it
 * therefore finds any of them, whichever form the key was typed in: key('first') gives
 * sk-never-seen-again-first-0000. The text stands in the middle, so a shortened display that shows
 * just the start or the end of a key doesn't match.
 */
const SECRET = 'never-seen-again';
const key = (name: string) => `sk-${SECRET}-${name}-0000`;
/**
 * sellModel uses this selector as soon as its provider is saved, so the journey depends on the new
 * provider getting the id 5.
 */
const PROVIDER = '[data-provider="5"]';
/**
 * The id serves three times: in the list of discovered models, in the selectors of the model's
 * buttons, and as its key in the cloud's catalog.
 */
const MODEL = 'motion-3-pro';
const PROJECT = 'tea-house';

/**
 * The fields are filled one after another, in the order in which the object names them.
 */
async function fill(page: Frame, values: Record<string, string>): Promise<void> {
  for (const [selector, value] of Object.entries(values)) await enterAndLeave(page, selector, value);
}

/**
 * Reads the live value. The value attribute in the HTML would not follow what was typed. It throws
 * if nothing matches the selector.
 */
const valueIn = (page: Frame, selector: string) => page.$eval(selector, field => (field as HTMLInputElement).value);
const textIn = (page: Frame, selector: string) => page.$eval(selector, element => element.textContent ?? '');
/**
 * The admin requests that may change something. checkRefusal compares their number before and
 * after a press, so reading requests may come in between.
 */
const writes = (app: App) => app.cloud.log.find({ path: /^\/api\/admin\// }).filter(entry => entry.method !== 'GET');

async function openTab(app: App, tab: string): Promise<Frame> {
  const page = await app.open('admin');
  await press(page, `[data-admin-tab="${tab}"]`);
  return page;
}

/**
 * Waits until no dialog at all is open, so it can't be used while a second one is to stay.
 */
async function closeDialog(page: Frame): Promise<void> {
  await press(page, 'dialog .close');
  await page.waitForSelector('dialog[open]', { hidden: true });
}

/** Types bad values and saves: the refusal is shown, nothing is sent, and what was typed stays. */
async function checkRefusal(app: App, page: Frame, values: Record<string, string>, button: string, text: string): Promise<void> {
  // Counted before the typing, so a request sent on leaving a field would be noticed too.
  const before = writes(app).length;
  await fill(page, values);
  await press(page, button);
  await shows(page, '.status-line.fail', text);
  // The refusal has been shown by now. Its text doubles as the assertion message, which tells the
  // many calls apart.
  assert.equal(writes(app).length, before, text);
  for (const [selector, value] of Object.entries(values)) assert.equal(await valueIn(page, selector), value);
}

async function assertNoKeyIn(page: Frame): Promise<void> {
  // Text typed into a field doesn't appear in innerHTML, so the values of the inputs are collected
  // separately. The code runs inside the given frame and sees that document alone.
  const held = await page.evaluate(() =>
    JSON.stringify([
      document.body.innerHTML,
      [...document.querySelectorAll('input')].map(field => field.value),
      localStorage,
      sessionStorage,
    ]),
  );
  assert(!held.includes(SECRET), 'a key is in the page or its storage');
}

/**
 * Expects the api tab to be open. Adds a provider, then puts one of its discovered models on sale
 * in two resolutions, at 0.3 and 0.7 per second. The run function later buys at these prices.
 */
async function sellModel(app: App, page: Frame): Promise<void> {
  await press(page, '#providerForm > summary');
  // The last path is a default for the provider's models. saveUntouched looks for /v2/make in the
  // model's form.
  await fill(page, {
    '[name=name]': '远山',
    '[name=base_url]': 'https://api.yuanshan.example',
    '[name=api_key]': key('first'),
    '[name=models_path]': '/v1/models',
    '#default_call_create_path': '/v2/make',
  });
  // The JSON breaks off after the colon. The other fields are filled properly, so this one alone
  // can cause the refusal.
  await checkRefusal(app, page, { '[name=extra_headers_json]': '{"a":' }, '#saveApiBtn', 'Extra Headers 的 JSON 格式不正确');
  await fill(page, { '[name=extra_headers_json]': '' });
  await press(page, '#saveApiBtn');
  await shows(page, '#providerNotice', 'Provider“远山”已添加。');

  await press(page, `${PROVIDER} [data-action=discover]`);
  await press(page, `dialog [data-model="${MODEL}"] button`, '选择添加');
  // Choosing a model moves the focus to the name field. Filling the form before that would compete
  // with the page for the focus.
  await page.waitForFunction(() => document.activeElement?.id === 'modelNameInput');
  // The row numbers in the selectors start at 0, those in the page's messages at 1. That is why
  // the bad price in modelVariant-1 is reported for row 2.
  await fill(page, { '#modelBillingMode': 'per_second', '#modelVariant-0-price': '0.3', '#modelEyeMaskMode': 'soft-black' });
  await press(page, '#modelEyeMaskInput');
  await checkRefusal(app, page, { '#modelVariant-1-price': '-1' }, '#saveModelBtn', '第 2 行分辨率：网页价格须为');
  // The price is corrected to 0.7 in the same step, so the refusal can come from the id alone,
  // which another model has. Only the id then has to be put back before saving.
  await checkRefusal(
    app,
    page,
    { '#modelVariant-1-price': '0.7', '#modelIdInput': 'yunjing-2-pro' },
    '#saveModelBtn',
    '已被使用',
  );
  await fill(page, { '#modelIdInput': MODEL });
  await press(page, '#saveModelBtn');
  await shows(page, '#providerNotice', `模型“${MODEL}”已保存。`);
}

/**
 * Saves the model and the provider as they are and compares the cloud's records. Then it makes
 * changes in other forms and discards them, so the prices from sellModel are still in force when
 * it ends.
 */
async function saveUntouched(app: App, page: Frame): Promise<void> {
  const records = () => Promise.all(['models', 'apis'].map(async list => (await app.request('GET', `/api/admin/${list}`)).body));
  // The replacer returns undefined for updatedAt, which makes JSON.stringify leave that property
  // out. A save may renew this time without counting as a change.
  const comparable = async () => JSON.stringify(await records(), (name, value) => (name === 'updatedAt' ? undefined : value));
  const before = await comparable();
  await press(page, `${PROVIDER} .provider-name`);
  await press(page, `[data-model="${MODEL}"] [data-action=edit]`);
  await page.waitForSelector('#modelEyeMaskMode[data-ready=true]');
  // The model's form shows the path that was typed for the provider. The check of callConfig below
  // makes sure that saving didn't copy this inherited value into the model.
  assert.equal(await valueIn(page, '#model_call_create_path'), '/v2/make');
  await press(page, '#saveModelBtn');
  await page.waitForSelector('#modelForm:not([open])');
  // The child selector picks the button in the provider's own header. Models have edit buttons
  // with the same data-action.
  await press(page, `${PROVIDER} > header [data-action=edit]`);
  // A new address calls for the key to be typed again. With the old address back, the same form is
  // saved without a key.
  await checkRefusal(app, page, { '[name=base_url]': 'https://elsewhere.example' }, '#saveApiBtn', '请重新填写 API Key');
  await fill(page, { '[name=base_url]': 'https://api.yuanshan.example' });
  await press(page, '#saveApiBtn');
  await shows(page, '#providerNotice', 'Provider“远山”已保存。');
  assert.equal(await comparable(), before);
  assert.deepEqual(app.cloud.inside.catalog.models.get(MODEL)?.callConfig, {});

  await press(page, '#upscaleService > summary');
  await shows(page, '#upscaleServiceMsg', '配置已读取');
  // The upscale service keeps the same rule: another address, and the key must be entered anew.
  const elsewhere = { '#upscaleService [name=endpoint]': 'https://elsewhere.example' };
  await checkRefusal(app, page, elsewhere, '#upscaleService [type=submit]', '请重新填写 API Key');
  await press(page, '#upscaleService > summary');

  await press(page, `[data-model="${MODEL}"] [data-action=watermark]`);
  await press(page, '[data-aspect="16:9"] button');
  // The area reaches 90 + 10 = 100 across and 5 + 5 = 10 down, and the page must refuse it.
  const atEdge = { 'dialog [name=x]': '90', 'dialog [name=y]': '5', 'dialog [name=w]': '10', 'dialog [name=h]': '5' };
  await checkRefusal(app, page, atEdge, 'dialog [type=submit]', '横屏 16:9的范围不完整');
  // The refused numbers are still in the dialog, so closing it raises a question. The wait makes
  // sure that nothing covers the page before the next press.
  await press(page, 'dialog .close');
  await press(page, '#siteConfirmDialog button', '放弃修改');
  await page.waitForSelector('dialog[open]', { hidden: true });

  await press(page, `[data-model="${MODEL}"] [data-action=edit]`);
  await fill(page, { '#modelVariant-0-price': '0.9' });
  // A second press on edit would load the form anew and lose the 0.9, so the page asks first.
  // Answering 取消 must keep the typed price.
  await press(page, `[data-model="${MODEL}"] [data-action=edit]`);
  await press(page, '#siteConfirmDialog button', '取消');
  assert.equal(await valueIn(page, '#modelVariant-0-price'), '0.9');
  // The 0.9 must go: the run function expects to see 0.3 for this resolution.
  await press(page, '#cancelModelBtn');
  await press(page, '#siteConfirmDialog button', '放弃修改');
}

/**
 * Sets the image price 0.37, adds a reasoning model and publishes a style. The run function looks
 * for all three as a user, and withdrawAll takes them back.
 */
async function offerServices(app: App): Promise<void> {
  const page = await openTab(app, 'imageApi');
  await shows(page, '#imageSettingsStatus', '生图服务已启用');
  await takeBack(page, '#imageSettingsForm', '[name=model]');
  await fill(page, { '[name=apiKey]': key('image'), '[data-tier="1k"] [name=price]': '0.37' });
  await press(page, '#imageSettingsForm [type=submit]');
  await shows(page, '#imageSettingsStatus', '已保存并启用');

  await press(page, '[role=tab]', '推理模型');
  await press(page, '#inferenceAddBtn');
  await fill(page, {
    'dialog [name=name]': '长篇故事',
    'dialog [name=endpoint]': 'https://text.example/v1',
    'dialog [name=apiKey]': key('text'),
  });
  // The list is fetched first, because story-max is chosen from it.
  await press(page, 'dialog button', '读取模型列表');
  await fill(page, { 'dialog [name=model]': 'story-max', 'dialog [name=inputPrice]': '3' });
  await press(page, 'dialog [type=submit]');
  await shows(page, '#ai-models-inference tbody', '长篇故事');

  await press(page, '[data-admin-tab=studioStyles]');
  await shows(page, '#styleStatus', '已读取');
  await press(page, '#newStyleBtn');
  await fill(page, { '#styleForm [name=name]': '敦煌壁画', '#styleForm textarea': '矿物颜料，斑驳墙面' });
  await press(page, '#styleForm [type=submit]');
  await shows(page, '#styleStatus', '公共画风已保存');
  await takeBack(page, '#styleForm', '[name=name]');
  // The image key and the text key were both typed on this page, which hasn't been opened anew
  // since.
  await assertNoKeyIn(page);
}

/**
 * Undoes what sellModel and offerServices put on sale, then replaces the provider's key. It ends
 * by pressing the entry of the balance monitor, whose frame watchBalance expects.
 */
async function withdrawAll(app: App): Promise<void> {
  const page = await openTab(app, 'api');
  await press(page, `${PROVIDER} .provider-name`);
  await press(page, `[data-model="${MODEL}"] [data-action=switch]`);
  await shows(page, `[data-model="${MODEL}"]`, '已停用');
  await press(page, '[data-admin-tab=imageApi]');
  // The press toggles. It switches the service off only because offerServices left it on.
  await press(page, '#imageServiceEnabled');
  await press(page, '#imageSettingsForm [type=submit]');
  await shows(page, '#imageSettingsStatus', '当前未启用');
  await press(page, '[role=tab]', '推理模型');
  // Takes the row of the model that offerServices added, which must be the last one.
  await press(page, '#ai-models-inference tr:last-child button');
  await press(page, 'dialog [name=enabled]');
  await press(page, 'dialog [type=submit]');
  await shows(page, '#ai-models-inference tbody', '已下架');
  await press(page, '[data-admin-tab=studioStyles]');
  await press(page, '.styles > nav button', '敦煌壁画');
  await shows(page, '#styleStatus', '画风已读取');
  // Two buttons have this text: the one in the form opens a dialog, the one in the dialog deletes.
  await press(page, '#styleForm button', '删除画风');
  await press(page, 'dialog button', '删除画风');
  await shows(page, '#styleStatus', '画风已删除');

  await press(page, '[data-admin-tab=api]');
  await press(page, `${PROVIDER} [data-action=replace-key]`);
  // The card counts one success; one video has been bought by this time.
  await shows(page, '.key-card', '成功1 条');
  await fill(page, { '[name=newKey]': key('second') });
  await press(page, 'dialog button', '保存新 Key');
  // The first key has moved to the list of used ones. The search for keys comes while that list is
  // on show.
  await shows(page, 'dialog', '使用过的 Key（1）');
  await assertNoKeyIn(page);
  await closeDialog(page);
  await press(page, '#balanceMonitorEntry');
}

async function watchBalance(app: App): Promise<void> {
  const page = await app.frame('balanceMonitor');
  await press(page, '#addPlatformBtn');
  await fill(page, {
    '[name=name]': '远山',
    '[name=origin]': 'https://api.yuanshan.example/console',
    '[name=credential]': key('balance'),
  });
  // Armed before the platform is saved, since the low balance of 4 has to be reported straight
  // after that.
  app.cloud.arm('upstream.balance', { value: 4 });
  await press(page, 'dialog [type=submit]');
  await shows(page, '.platform', '余额不足');
  await shows(page, '#balanceEvents', '远山 余额不足');
  await press(page, '.platform button', '设置');
  // The refused origin stays in the form, which gives the dialog its unsaved change.
  await checkRefusal(app, page, { '[name=origin]': 'https://elsewhere.example' }, 'dialog [type=submit]', '请重新填写查询凭据');
  await assertNoKeyIn(page);
  // The page can't be left while the dialog has unsaved changes.
  await press(page, '#platformDialog button', '取消');
  await press(page, '[data-answer="accept"]');
  await page.waitForSelector('dialog[open]', { hidden: true });
}

/**
 * The project must exist. Waiting for 云境视频, which stays on sale throughout, makes sure that the
 * list has been loaded. Without it, a check that a model is missing could pass on an empty picker.
 */
async function openPicker(app: App): Promise<Frame> {
  const page = await app.open(`/?project=${PROJECT}#generate`);
  await press(page, '.model-trigger');
  await shows(page, '.model-picker', '云境视频');
  return page;
}

/** The names of the styles and of the reasoning models on the script page. */
async function scriptOffer(app: App, project: string): Promise<string> {
  const page = await openScript(app, project, project);
  // Until the cloud's catalog has come, the page shows its own styles, without pictures.
  await page.waitForSelector('#studioStylePanel img[src^="data:"]');
  const styles = await textIn(page, '#studioStylePanel');
  await chooseStyle(page);
  await importEpisodes(page, homeFile(app, `${project}.txt`, NOVEL));
  // Waiting for a model that is offered in any case shows that the list has come, so a missing
  // name really is missing.
  await shows(page, '#novelModel', '快速推理');
  return styles + (await textIn(page, '#novelModel'));
}

export default {
  title: 'Users can buy what an operator puts on sale, until the operator switches it off',
  async run({ start, tell }) {
    const replies: Promise<string>[] = [];
    const app = await start({
      as: 'operator',
      async between(request, cloud) {
        // A body can be read only once, so the text is taken from a clone and the app gets the
        // reply itself. An unreadable body is caught, or it would make Promise.all fail at the
        // end.
        const reply = await cloud(request);
        if (request.url.includes('/api/admin/'))
          replies.push(
            reply
              .clone()
              .text()
              .catch(() => ''),
          );
        return reply;
      },
    });
    const admin = await openTab(app, 'api');
    await sellModel(app, admin);
    await assertNoKeyIn(admin);
    await saveUntouched(app, admin);
    tell('a provider and a discovered model were added; saving without a change changed nothing, and bad input sent nothing');
    await offerServices(app);

    await app.signIn('demo');
    await app.request('POST', '/api/library/projects', { id: PROJECT, name: '临江客栈' });
    const video = await openPicker(app);
    await shows(video, '.model-picker', '远山 3.0 专业版 · 720p0.3元/秒');
    await press(video, '.model-picker .models button', '远山 3.0 专业版 · 1080p');
    // Typing starts once the picker has closed.
    await video.waitForSelector('.model-picker:popover-open', { hidden: true });
    await video.type('#editor', '云海日出');
    await shows(video, '#editor', '云海日出');
    // 15 s × 0.7 = 10.5. The user had 500 before, so 489.5 is left after the purchase.
    await shows(video, '#generationCost', '10.5');
    await press(video, '#generateBtn');
    await shows(video, '#creditText', '489.5');
    const { eyeMaskEnabled, eyeMaskMode } = app.cloud.inside.catalog.usable(MODEL) ?? {};
    assert.deepEqual([eyeMaskEnabled, eyeMaskMode], [true, 'soft-black']);
    await shows(await openImages(app, PROJECT), 'body', '0.37');
    // Two lookaheads accept the names in either order, and the s flag lets them search across line
    // breaks.
    assert.match(await scriptOffer(app, 'before'), /(?=.*长篇故事)(?=.*敦煌壁画)/s);
    tell('a user paid 15 s × 0.7 for a video, and found the image price, the reasoning model and the style');

    await app.signIn('operator');
    await withdrawAll(app);
    await watchBalance(app);
    // The replies are awaited first, because JSON.stringify would turn a pending promise into {}.
    // Besides them, the cloud's log and the program's output are searched.
    assert(!JSON.stringify([await Promise.all(replies), app.cloud.log.entries, app.output]).includes(SECRET));
    tell(`a key was replaced and a low balance reported; no key was found in ${replies.length} replies, the log or the pages`);

    await app.signIn('demo');
    assert.doesNotMatch(await textIn(await openPicker(app), '.model-picker'), /远山/);
    await app.page.keyboard.press('Escape');
    const images = await app.open(`/image.html?project=${PROJECT}`);
    await shows(images, 'body', '未配置生图模型');
    // A project of its own, so nothing chosen in the first one can play a part.
    assert.doesNotMatch(await scriptOffer(app, 'after'), /长篇故事|敦煌壁画/);
    tell('after they were switched off, users no longer saw the video model, the image model, the reasoning model and the style');
  },
} satisfies Journey;
