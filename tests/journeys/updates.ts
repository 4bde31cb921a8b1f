/*
 * Publishes a new prompt through the release center, installs it through the update dialog, and
 * loads it into a style of the demo project. One constant text ties the two halves together: it is
 * typed into the release form, and must come back as the value of the style's text field. In
 * between, the release in the cloud's feed is compared with the draft on the disk. Each step works
 * on the dialog or panel that the one before it left open, so their order is fixed.
 */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { enter } from '../fields.ts';
import type { Journey } from '../journey.ts';
import { openScript, press } from '../script-steps.ts';

const WORDS = '中国水墨，大面积留白，只点一处朱砂';

export default {
  title: 'New prompts are published, found, installed and used in a style',
  async run({ start, tell }) {
    const app = await start({ env: { DAVEDU_DEV: '1', DAVEDU_DEMO: '1' }, cloud: { sampleWorks: true } });
    const { page } = app;
    const host = page.mainFrame();
    await page.waitForSelector('#demoGuide[open]');
    await page.keyboard.press('Escape');
    // An open dialog could cover the button that is clicked next, so wait until none is left.
    await page.waitForFunction(() => !document.querySelector('dialog[open]'));

    await page.click('#desktopReleaseCenter');
    await page.waitForSelector('#clientReleaseCenter [type=submit]:enabled');
    await page.select('#clientReleaseCenter [name=kind]', 'prompts');
    await enter(page, '[name=version]', '1.0.1');
    await enter(page, '[name=notes]', '水墨画风更有层次。');
    await page.select('[name=promptKey]', 'style:ink');
    await enter(page, '[name=promptText]', WORDS);
    await press(host, 'dialog button', '核对并发送通知');
    await press(host, 'dialog button', '确认发布');
    await press(host, '#clientUpdateDialog button', '安装提示词更新');
    await press(host, '#clientUpdateDialog button', '关闭');
    const draft = JSON.parse(readFileSync(join(app.userData, 'client-release-draft.json'), 'utf8'));
    assert.deepEqual(app.cloud.inside.releases.feed().prompts, draft.release);
    assert.equal(await page.$eval('#desktopCheckUpdates', button => button.textContent), '检查更新');
    tell('the update was published as in the draft on the disk, found immediately, and installed');

    await press(host, '#clientReleaseCenter .close');
    const script = await openScript(app, 'demo-starlight');
    await press(script, '#studioStylePanel button', '载入新版提示词');
    await press(script, '.menu button', '水墨');
    const text = await script.waitForSelector('#studioStyleDetail textarea');
    // Checked before saving, and nothing was typed into this field, so the text can only come from
    // the loaded update.
    assert.equal(await text?.evaluate(field => field.value), WORDS);
    await press(script, '#studioStyleDetail button', '保存画风');
    await script.waitForFunction(() => document.querySelector('.current-style')?.textContent === '当前画风：水墨');
    tell('the style of the project has the new prompt');
  },
} satisfies Journey;
