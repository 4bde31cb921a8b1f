/*
 * Brings text into one script project in many ways, as dropped and chosen files, library
 * templates, prompts from archives and PDFs, a text sent by another page, and typing, and checks
 * after the steps what the stored draft holds. The run opens a single workbench page and passes it
 * to the helpers, which change it and read the draft back. Their order matters. The prompt
 * imported last must turn up in the request to the model, the word typed into the novel is looked
 * for in the saved asset, and episodes are addressed by position. The step with the second window
 * comes last, because it locks the first.
 */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Frame } from 'puppeteer-core';
import { storedKeys } from '../../app/rules/stored-keys.ts';
import { dropFiles } from '../drop-files.ts';
import type { App } from '../harness.ts';
import type { Journey } from '../journey.ts';
import {
  chooseFile,
  chooseStyle,
  confirmScreenplay,
  homeFile,
  openScript,
  press,
  saved,
  shows,
  storedDraft,
} from '../script-steps.ts';

const PROJECT = 'files';
const PROMPT_INPUT = '.adaptation input[type="file"]';
const PICKER = '#promptFilePicker';

const sample = (name: string) => join(import.meta.dirname, '../files', name);
/**
 * Keeps the name and its extension but only the first 600 bytes, so the file is recognised by type
 * and then can't be read to its end.
 */
const brokenOff = (app: App, name: string) => homeFile(app, name, readFileSync(sample(name)).subarray(0, 600));

async function novels(app: App, page: Frame): Promise<void> {
  await dropFiles(app.page, page, '#novelSource', [sample('novel.docx'), sample('prompt.pdf')]);
  await shows(page, '#novelStatus', '请一次拖入一个');
  await dropFiles(app.page, page, '#novelSource', [sample('novel.docx')]);
  await shows(page, '#novelStatus', '网文已导入');
  const imported = await storedDraft(page, PROJECT);
  assert.equal(imported.name, 'novel');
  // Word files are XML inside, where "&" has to be written as an entity. Finding the plain
  // character shows that it was decoded. The number of blank lines between paragraphs is left
  // open.
  assert.match(
    imported.episodes[0]?.script ?? '',
    /^第一章 渡口\n+天色将晚，沈青梧提着红灯笼走到渡口 & 石桥之间。\n+第二章 夜航/,
  );

  // A broken DOCX and a PDF fail for different reasons, and each must name its own.
  for (const [file, refusal] of [
    [brokenOff(app, 'novel.docx'), 'DOCX'],
    [sample('prompt.pdf'), '支持 TXT、Markdown 和 DOCX'],
  ] as const) {
    await chooseFile(page, '#novelFile', file);
    await shows(page, '#novelStatus.is-error', refusal);
  }
  // Compares the whole draft with the one from the good import, so a refused file may not change
  // even the project's name.
  assert.deepEqual(await storedDraft(page, PROJECT), imported);
}

async function libraryTemplates(page: Frame): Promise<void> {
  // Stores two prompts through the page's own library. The first is listed but refused when it is
  // chosen, the second is accepted.
  await page.evaluate(async () => {
    const skill = (id: string, name: string, prompt: string) =>
      window.rozudovuLibrary?.save({ id, name, prompt, kind: 'prompt', inLibrary: true });
    await skill('skill-preview', '试用', '【本站Skill预览:一】');
    await skill('template-own', '我的改编', '多写对白。');
  });
  await press(page, '#adaptationTemplate');
  await press(page, '.template-list button', '试用');
  await shows(page, '#adaptationNote', '演示 Skill 不能用于实际制作');
  await press(page, '#adaptationTemplate');
  await press(page, '.template-list button', '我的改编');
  await shows(page, '#adaptationTemplate', '我的改编');
  await page.waitForSelector('#novelModels:enabled');
  // The chosen template is not saved yet, so a restart has to be refused. Once the change is
  // cancelled, the same call returns true.
  await assert.rejects(
    page.evaluate(() => window.DaveduUpdateRestartPage?.()),
    /有尚未保存的内容/,
  );
  await press(page, '.adaptation button', '取消修改');
  assert.equal(await page.evaluate(() => window.DaveduUpdateRestartPage?.()), true);
}

/** Another page sends a text while the workbench is open. */
async function receiveText(app: App, page: Frame): Promise<void> {
  // The text has a Windows line break on purpose: the last check of this function expects a plain
  // one in the stored script.
  const record = { owner: 'demo', projectId: PROJECT, name: '来稿', text: '甲\r\n乙' };
  // Runs in the outer page, not in the workbench's frame. Puppeteer sends only the function's
  // source there, so the key, the record and the address are passed as arguments.
  const send = (key: string, record: string, address: string) => {
    localStorage.setItem(key, record);
    window.RozudovuWorkspaceHost?.navigate(address);
  };
  const address = `/novel-script?project=${PROJECT}&extract=sent`;
  await app.page.evaluate(send, storedKeys.projectExtract('demo', PROJECT, 'sent'), JSON.stringify(record), address);
  await press(page, '#studioImportSave');
  // The parameter leaves the address once the import is taken over. Only then is it worth waiting
  // for the save.
  await app.until(() => !app.page.url().includes('extract'));
  await saved(page);
  assert.equal((await storedDraft(page, PROJECT)).episodes.at(-1)?.script, '甲\n乙');
}

async function keepAsAsset(page: Frame): Promise<void> {
  // Saves the same text twice. One library item at the end shows that the second save replaced the
  // first instead of adding a copy.
  for (let time = 0; time < 2; time++) {
    await press(page, '#studioIntake .more > summary');
    await press(page, '#novelSave');
    await page.waitForSelector('#novelSave:enabled');
    await shows(page, '#novelStatus', '已新增到当前项目资产库');
  }
  const texts = await page.evaluate(async () =>
    (await window.rozudovuLibrary?.list())?.filter(item => item.id.startsWith('novel-')),
  );
  assert.equal(texts?.length, 1);
  // END was typed by the run before this function is called, so the item must hold the edited
  // text. The s flag lets the dot pass line breaks.
  assert.match(texts[0]?.prompt ?? '', /^# .*END/s);
}

async function prompts(app: App, page: Frame): Promise<void> {
  // The last two sizes lie just over their limits: 20 MiB plus one byte, and 200,001 characters
  // against 200,000.
  for (const [file, refusal] of [
    [sample('locked.pdf'), 'PDF 有密码，请解锁后导入'],
    [brokenOff(app, 'prompt.pdf'), 'PDF 读取失败'],
    [homeFile(app, 'large.pdf', new Uint8Array(20 * 1024 * 1024 + 1)), 'PDF 最多 20 MiB'],
    [sample('locked.rar'), 'RAR 已加密'],
    [homeFile(app, 'long.txt', '字'.repeat(200_001)), '超过此入口的 200,000 字上限'],
  ] as const) {
    await page.waitForSelector('#adaptationTemplate:enabled');
    await chooseFile(page, PROMPT_INPUT, file);
    await shows(page, `${PICKER} [role="status"]`, refusal);
    // After a refusal the picker can't be confirmed, only cancelled. It must be gone before the
    // next file is chosen.
    await page.waitForSelector(`${PICKER} .primary:disabled`);
    await press(page, `${PICKER} button`, '取消');
    await page.waitForSelector(PICKER, { hidden: true });
  }
  // None of the refused files may leave a choice waiting to be saved.
  assert.doesNotMatch(await page.$eval('.adaptation', panel => panel.textContent), /保存选择/);

  // Each row gives the file, the value to select in the picker, and what the stored prompt must
  // look like. The PDF has to stay last: the run looks for its words 保留全部对白 in the request to the
  // model.
  for (const [name, choice, content] of [
    ['prompts.rar', '1', /^hogehoge$/],
    ['nested.zip', '2', /^分镜规则：一镜一个动作。\n$/],
    ['prompt.pdf', '0', /^改编规则：保留全部对白。\s+每场写明地点与时间。\s*\n\n结尾留下悬念。/],
  ] as const) {
    await page.waitForSelector('#adaptationTemplate:enabled');
    await chooseFile(page, PROMPT_INPUT, sample(name));
    await page.waitForSelector(`${PICKER} select`);
    await page.select(`${PICKER} select`, choice);
    await press(page, `${PICKER} button`, '使用所选提示词');
    await press(page, '.adaptation button', '保存选择');
    // The save button's text disappears when the choice is stored. Reading the draft earlier could
    // still find the previous prompt.
    await page.waitForFunction(() => !document.querySelector('.adaptation')?.textContent.includes('保存选择'));
    assert.match((await storedDraft(page, PROJECT)).studio?.adaptationTemplate?.prompt ?? '', content);
  }
}

export default {
  title: 'The script workbench reads DOCX, PDF, ZIP and RAR, refuses broken files, and loses no typed text',
  async run({ start, tell }) {
    const app = await start({ as: 'demo' });
    const page = await openScript(app, PROJECT, '渡口');
    await chooseStyle(page);
    await press(page, '#studioScript');
    await page.waitForSelector('#novelSource:enabled');
    await novels(app, page);
    tell('a dropped DOCX became the novel; two files at once were refused, and so were a broken DOCX and a PDF');

    await press(page, '#studioManualEpisodes');
    await press(page, '#studioSaveEpisodes');
    await libraryTemplates(page);
    await prompts(app, page);
    await page.waitForSelector('#novelModel:enabled');
    await press(page, '.model-trigger');
    // Takes a model that is not the selected one, so that the request shows whether the new choice
    // was used.
    await press(page, '.model-menu [aria-selected="false"]');
    await shows(page, '#novelStatus', '已选择推理模型');
    const model = await page.$eval('#novelModel', select => (select as HTMLSelectElement).value);
    await press(page, '#adaptationRun');
    await confirmScreenplay(page);
    const sent = app.cloud.log.find({ method: 'POST' }).map(entry => entry.body as Record<string, string>);
    const request = sent.find(body => body?.action === 'adapt');
    assert.match(request?.instructions ?? '', /保留全部对白/);
    assert.equal(request?.modelId, model);
    tell(
      `prompts came from a RAR, a ZIP in a ZIP and a PDF; ${model} got the last one; locked, broken and large files were refused`,
    );

    await press(page, '#studioEditSource');
    // Taken before the typing, to build the expected draft from it.
    const typed = await storedDraft(page, PROJECT);
    await page.locator('#novelSource:enabled').click();
    await app.page.keyboard.type('END');
    await saved(page);
    // Where END lands depends on where the click put the cursor, so the new text is read from the
    // field instead of being computed.
    const script = await page.$eval('#novelSource', area => (area as HTMLTextAreaElement).value);
    // Typing may change just two things in the first episode: its script, and the confirmed
    // review, which becomes false. Any other difference in the draft fails the comparison.
    Object.assign(typed.episodes[0] ?? {}, { script, adaptation: { ...typed.episodes[0]?.adaptation, reviewConfirmed: false } });
    assert.match(script, /END/);
    assert.deepEqual(await storedDraft(page, PROJECT), typed);
    await keepAsAsset(page);

    // The heading line has 7 characters, the 5000 lines have 6 each, and the end mark is one more:
    // 30,008 together. After one typed letter the stored script must have 30,009.
    const long = `第1章 远行\n${'长路漫漫。\n'.repeat(5000)}尾`;
    await chooseFile(page, '#novelFile', homeFile(app, '长篇.txt', long));
    await shows(page, '#novelStatus', '网文已导入');
    await page.locator('#novelSource:enabled').click();
    await app.page.keyboard.type('A');
    await saved(page);
    const { script: edited = '' } = (await storedDraft(page, PROJECT)).episodes[2] ?? {};
    // Taking the letter out again must give the imported text exactly, so nothing was cut off
    // wherever the letter was typed.
    assert.deepEqual([edited.length, edited.replace('A', '')], [long.length + 1, long]);
    tell('typed text was saved; the rest of the draft and the hidden end of a long text stayed unchanged');

    // "天色將晚" in Big5.
    await chooseFile(
      page,
      '#novelFile',
      homeFile(app, '繁體.txt', Uint8Array.of(0xa4, 0xd1, 0xa6, 0xe2, 0xb1, 0x4e, 0xb1, 0xdf)),
    );
    await shows(page, '#novelStatus', '文字可能是乱码，请核对原文');
    await receiveText(app, page);
    tell('a text in another encoding was imported with a warning, and a text from another page was imported, too');

    // Opens the workbench a second time, as a frame inside the first one. Both share the same
    // project and draft, like two windows of one user.
    await page.evaluate(() =>
      document.body.append(Object.assign(document.createElement('iframe'), { src: `${location.href}&second` })),
    );
    const second = await app.page.waitForFrame(frame => frame.parentFrame() === page);
    await press(second, '#studioAdd');
    await saved(second);
    await shows(page, '.foot', '另一窗口已修改此草稿');
    // The first window may no longer change the draft, but its export must stay usable so that its
    // own state can be kept.
    await page.waitForSelector('.episode:disabled');
    await page.waitForSelector('#novelBackup:enabled', { visible: true });
    tell('after a save in another window, this window was locked and offered to export its draft');
  },
} satisfies Journey;
