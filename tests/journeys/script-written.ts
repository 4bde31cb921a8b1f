// What the user wrote for the style and the assets of a script stays, or goes only after a question.
import assert from 'node:assert/strict';
import type { Frame } from 'puppeteer-core';
import { enter } from '../fields.ts';
import type { Journey } from '../journey.ts';
import { openScript, press, shows, storeDraft, storedDraft } from '../script-steps.ts';

const PROJECT = 'inn';
const SCRIPT = '第1场 临江客栈 夜 内\n△ 沈青梧踮脚摘下檐角的灯笼。\n沈青梧：客官，今夜打烊了。\n';
/** Older styles have one extraction prompt. The page shows it as the one for characters. */
const STYLE = { type: 'custom' as const, name: '夜雨', prompts: { base: '木版画，雨丝斜落', extraction: '只提取主角' } };

/**
 * Presses a button of the confirmation dialog and waits until that dialog is no longer open.
 * Without the wait, the next step could still find the answered question on the screen.
 */
async function answer(page: Frame, text: string): Promise<void> {
  await press(page, '#siteConfirmDialog button', text);
  await page.waitForFunction(() => !document.querySelector('#siteConfirmDialog[open]'));
}

/**
 * Runs the whole way from the episode to its finished shots. The run button is accepted under
 * either of two ids, and the last wait makes sure that shots are in the list before a caller
 * checks them.
 */
async function splitByModel(page: Frame): Promise<void> {
  await press(page, '.episode');
  await press(page, '#studioAiMode');
  await press(page, ':is(#studioRun, #studioSourceAiRun)');
  await press(page, '#intakeFinish', '完成，查看本集分镜');
  await page.waitForSelector('#studioCards .shot');
}

/**
 * Ends with the click and waits for no result, because the result differs: 古风动画 raises a question
 * when a storyboard exists, while 自定义画风 opens the style detail. The caller has to wait for what it
 * expects.
 */
async function chooseStyle(page: Frame, name: string): Promise<void> {
  await press(page, '#studioStyleStep');
  await press(page, '#studioStylePanel button', name);
}

/**
 * Waits for the hint with or without `data-stale` instead of comparing once, since the mark may
 * change a little after the style does. A state that doesn't come ends in a timeout, which fails
 * the journey.
 */
async function assertStoryboard(page: Frame, state: 'current' | 'outdated'): Promise<void> {
  await press(page, '.episode');
  await page.waitForSelector(state === 'current' ? '#studioHint:not([data-stale])' : '#studioHint[data-stale]');
}

async function chooseTemplate(page: Frame, name: string): Promise<void> {
  await press(page, '.extraction-template .choice');
  await press(page, '#studioOptionDialog .options button', name);
}

/**
 * Saves a text as the user's own template. The last wait matters to callers that go on to choose
 * another template: by then the saved text is the chosen one.
 */
async function writeTemplate(page: Frame, text: string): Promise<void> {
  await press(page, '.extraction-template button', '调整提示词');
  await enter(page, '#studioExtractionSettings textarea', text);
  await press(page, '#studioExtractionSettings button', '保存提示词');
  await shows(page, '.extraction-template .choice', '自定义人物提取模板');
}

/** Leaves a dialog in all ways, with and without a typed text. */
async function leaveDialog(page: Frame, opener: string, dialog: string, ways = ['×', '取消', 'Escape']): Promise<void> {
  const field = `${dialog} textarea`;
  for (const way of ways) {
    const open = async () => {
      await press(page, 'button', opener);
      await page.waitForSelector(field);
    };
    const leave = async () => {
      if (way === '×') return press(page, `${dialog} .close`);
      if (way === '取消') return press(page, `${dialog} footer button`, way);
      // Key presses go to whatever has the focus in the whole browser page. The focus is therefore
      // put inside this dialog first, so that Escape arrives here and not in another frame.
      await page.focus(`${dialog} .dialog-head`);
      await page.page().keyboard.press('Escape');
    };
    await open();
    await leave();
    // Nothing was typed, so the dialog has to start closing without a question. No `answer` is
    // called here.
    await page.waitForSelector(`${dialog}.is-closing`);
    await open();
    await enter(page, field, '雨夜');
    await leave();
    // 取消 answers the question, not the dialog: it means to stay. The typed text must then still be
    // in the field, which the next line checks before the dialog is left for good.
    await answer(page, '取消');
    assert.equal(await page.$eval(field, textarea => (textarea as HTMLTextAreaElement).value), '雨夜');
    await leave();
    await answer(page, '放弃修改');
    // Waits until the dialog is gone from the document, so that the next round can't take the old
    // text field for the new one. The selector is passed as an argument because the function runs
    // in the page and can't see variables of the test.
    await page.waitForFunction(selector => !document.querySelector(selector), {}, dialog);
  }
}

export default {
  title: 'What the user wrote for a script’s style and assets stays, or goes only after a question',
  async run({ start, tell }) {
    const app = await start({ as: 'demo' });
    await app.request('POST', '/api/library/projects', { id: PROJECT, name: '临江客栈' });
    // The draft starts with the user's own style in the older form, with its one `extraction`
    // text. The check of `styleChoice` further down compares with this same object.
    await storeDraft(app, PROJECT, [{ script: SCRIPT, inputKind: 'script' }], { studio: { style: 'none', styleChoice: STYLE } });
    const page = await openScript(app, PROJECT);
    await splitByModel(page);
    await assertStoryboard(page, 'current');

    await press(page, '#studioStyleStep');
    await press(page, '[aria-label="查看古风动画详情"]');
    await press(page, '#studioStyleDetail button', '选择此画风');
    // The question names the number of episodes whose results would become outdated. It is 1 here,
    // because the draft has one episode and `splitByModel` has just made its storyboard.
    await shows(page, '#siteConfirmDescription', '1 集已生成的分镜或提取结果会过期');
    await answer(page, '取消');
    // After the refusal the style detail is still open and has to be closed before the episode can
    // be checked.
    await press(page, '#studioStyleDetail .close');
    await assertStoryboard(page, 'current');
    await chooseStyle(page, '古风动画');
    await answer(page, '更改画风');
    await shows(page, '.current-style', '古风动画');
    await assertStoryboard(page, 'outdated');
    // Saving the unchanged own style makes the storyboard current again, with no new split in
    // between. So being outdated depends on the style chosen now, and isn't a mark that stays once
    // it is set.
    await chooseStyle(page, '自定义画风');
    await press(page, '#studioStyleDetail button', '保存画风');
    await shows(page, '.current-style', '夜雨');
    await assertStoryboard(page, 'current');
    // Going to a public style and back must not alter the stored style, nor turn its single
    // extraction text into another form.
    assert.deepEqual((await storedDraft(page, PROJECT)).studio?.styleChoice, STYLE);
    tell(
      'a public style replaced the user’s own one only after a question, and back in the own one the paid storyboard was current',
    );

    await press(page, '.side button', '人物');
    await press(page, 'button.opens', '提取设置');
    await writeTemplate(page, '只找有名字的人');
    await chooseTemplate(page, '跟随剧本 · 人物提取');
    await writeTemplate(page, '只找主角');
    // First a template that isn't the user's own is chosen, then the first own text, which the
    // list offers under its wording. Both own texts have to survive these changes.
    await chooseTemplate(page, '自定义画风 · 人物提取');
    await chooseTemplate(page, '只找有名字的人');
    // The draft is read again until it matches. The chosen template comes first, then the other
    // own ones: 只找有名字的人 is chosen and 只找主角 is left in the list. A lost text would shorten the
    // joined string or leave a gap, and a doubled one would lengthen it.
    await app.until(async () => {
      const { extractionTemplates, ownTemplates } = (await storedDraft(page, PROJECT)).studio ?? {};
      const texts = [extractionTemplates?.character, ...(ownTemplates?.character ?? [])].map(template => template?.prompt);
      return texts.join() === '只找有名字的人,只找主角';
    });
    tell('two extraction prompts stayed in the list while other templates were chosen');

    await leaveDialog(page, '调整提示词', '#studioExtractionSettings');
    await leaveDialog(page, '批量提示词', '#studioImageBatchSettings');
    await leaveDialog(page, '＋ 关联／新建资产', '#studioAddAsset');
    // This time the dialog is filled in and saved. The steps before left it without saving, and
    // the asset has to exist before the voice dialog is opened.
    await press(page, 'button', '＋ 关联／新建资产');
    await enter(page, '#studioAddAsset [name="name"]', '沈青梧');
    await enter(page, '#studioAddAsset textarea', '青衣，提灯');
    await press(page, '#studioAddAsset button', '保存并关联');
    await page.waitForSelector('.asset');
    // For this dialog just two ways out are tried, without 取消 in its footer.
    await leaveDialog(page, '角色音色', '#studioVoiceDialog', ['×', 'Escape']);
    await press(page, '#studioStyleStep');
    await leaveDialog(page, '自定义画风', '#studioStyleDetail');
    tell('five dialogs asked before a typed text was discarded, at each way out, and never without a change');
  },
} satisfies Journey;
