// On the page for a script's assets: from the script to pictures of its characters, scenes and props.
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { ElementHandle } from 'puppeteer-core';
import { CREATE } from '../image-page.ts';
import { enter } from '../fields.ts';
import type { Journey } from '../journey.ts';

/**
 * The checks look for 沈青梧, who appears both in the action and as a speaker. How many other assets
 * are found is left open.
 */
const SCRIPT = '第一场 临江客栈 夜 内\n沈青梧提着红灯笼走进临江客栈。\n沈青梧：“掌柜，住店。”\n斗笠客：“姑娘，借一步说话。”\n';

export default {
  title: 'A script’s assets are extracted, given a style, and become pictures through the batch editor',
  async run({ start, tell }) {
    const app = await start({ as: 'demo' });
    await app.request('POST', '/api/library/projects', { id: 'inn', name: '临江客栈' });
    // The page is opened in a frame that covers the whole window. Clicks go to a point on the
    // screen, so nothing of the outer page may lie above it.
    const frame = await app.page.evaluateHandle(() => {
      const frame = Object.assign(document.createElement('iframe'), { src: '/image-script-assets.html?project=inn#assets' });
      frame.style.cssText = 'position: fixed; inset: 0; width: 100%; height: 100%; border: 0; z-index: 99';
      return document.body.appendChild(frame);
    });
    const page = await frame.contentFrame();
    const says = (text: string) => page.waitForSelector(`#imageScriptStatus::-p-text(${text})`);

    const file = join(app.home, '第一集.txt');
    writeFileSync(file, SCRIPT);
    // The input must be enabled before it gets the file, so this also waits until the page is
    // ready for a script.
    await ((await page.waitForSelector('#imageScriptFile:enabled')) as ElementHandle<HTMLInputElement>).uploadFile(file);
    await page.locator('.model-trigger:enabled').click();
    await page.locator('.model-menu ::-p-text(深度推理)').click();
    // The status must confirm the chosen model before the extraction starts.
    await says('沿用通用推理模型');
    await page.locator('#imageScriptRun:enabled').click();
    await says('提取完成');
    // These names set the expected number of pictures, cards and prompts for the rest of the
    // journey.
    const names = await page.$$eval('.script-assets .card b', all => all.map(({ textContent }) => textContent));
    assert(names.includes('沈青梧'), names.join());
    tell(`with another model chosen, the extraction found ${names.join('、')}`);

    await page.locator('.script-assets .head ::-p-text(生图提示词)').click();
    await enter(page, '.asset-prompt-dialog textarea', '水墨动漫');
    // Cancelling with unsaved text brings up a question. The answer "cancel" leads back to the
    // dialog, where the text must still be there to be saved. The prompts checked below prove that
    // it was.
    await page.locator('.asset-prompt-dialog ::-p-text(取消)').click();
    await page.locator('[data-answer="cancel"]').click();
    await page.locator('.asset-prompt-dialog ::-p-text(保存提示词)').click();
    await page.waitForSelector('.asset-prompt-dialog', { hidden: true });
    await page.locator('#imageScriptSend:enabled').click();
    await page.locator('#generateImageBtn:enabled::-p-text(一键批量生成)').click();
    // The names live in the test and not in the page, so their number is handed over as an
    // argument.
    await page.waitForFunction(count => document.querySelectorAll('.work-on-disk').length === count, {}, names.length);
    const prompts = app.cloud.log.find(CREATE).map(({ body }) => (body as { prompt: string }).prompt);
    // The style has to stand on a line of its own at the start of each prompt. A single asset
    // without it makes the count too low.
    assert.equal(prompts.filter(prompt => prompt.startsWith('水墨动漫\n')).length, names.length);
    // The label begins with the asset's name, so the picture did not get a name made from its
    // prompt.
    await page.waitForSelector('.work[aria-label^="沈青梧，"]');
    tell('each asset became one picture in the chosen style, under its own name');
  },
} satisfies Journey;
