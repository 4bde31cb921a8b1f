// The texts that writers bring are not tidy: boxes in a Word file, a chapter that is too long, indented shots, a ZIP from a Mac.
import assert from 'node:assert/strict';
import { mkdirSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import type { Frame } from 'puppeteer-core';
import { writeZip } from '../../app/rules/zip.ts';
import { enter } from '../fields.ts';
import type { App } from '../harness.ts';
import type { Journey } from '../journey.ts';
import {
  chooseFile,
  chooseStyle,
  confirmScreenplay,
  homeFile,
  NOVEL,
  openScript,
  press,
  saved,
  shows,
  storedDraft,
} from '../script-steps.ts';

const PROJECT = 'texts';
/**
 * Each shot writes its number differently: a plain digit, a full-width digit and a Chinese
 * numeral. The split must return exactly these strings, with their indentation and line ends, so
 * they are also the expected result.
 */
const SHOTS = ['　　镜头1：雨夜，远景。渡口只有一盏灯。\n', '　　镜头２：沈青梧回头。\n', '　　镜头三：特写，鱼符。'];
/**
 * The lookahead cuts at the line break before the second chapter without consuming its heading, so
 * this is the first chapter alone.
 */
const [FIRST = ''] = NOVEL.split(/\n(?=第二章)/);
const STORY = FIRST.split('\n').slice(1).join('');
/**
 * Cut to at most 16000 characters, which is meant to be above the page's limit of 12000. Each copy
 * of the story is a single line, so line breaks occur only between copies.
 */
const LONG = `第一章 长路\n${`${STORY}\n`.repeat(200)}`.slice(0, 16_000);
/**
 * The position just after the first line break from 8000 on. A heading inserted there starts its
 * own line, and both parts stay below 12000: about 8000 characters each.
 */
const HALF = LONG.indexOf('\n', 8000) + 1;
const DIVIDED = `${LONG.slice(0, HALF)}第二章 归途\n${LONG.slice(HALF)}`;

async function makeZip(app: App, name: string, files: Record<string, BlobPart>): Promise<string> {
  const entries = Object.entries(files).map(([name, data]) => ({ name, data: new Blob([data]) }));
  return homeFile(app, name, new Uint8Array(await (await writeZip(entries, { tooLarge: '' })).arrayBuffer()));
}

/** Word stores a text box twice, inside the paragraph that it is tied to. */
function wordFile(app: App, paragraphs: string[], box: string): Promise<string> {
  // `more` goes inside the same paragraph, after its text. The texts are not escaped, so they must
  // not contain characters such as `<` or `&`.
  const paragraph = (text: string, more = '') => `<w:p><w:r><w:t>${text}</w:t></w:r>${more}</w:p>`;
  const content = `<w:txbxContent>${paragraph(box)}</w:txbxContent>`;
  const boxed = `<w:r><mc:AlternateContent><mc:Choice Requires="wps">${content}</mc:Choice><mc:Fallback>${content}</mc:Fallback></mc:AlternateContent></w:r>`;
  const names =
    'xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main" xmlns:mc="http://schemas.openxmlformats.org/markup-compatibility/2006"';
  // The box is tied to the second paragraph. The journey therefore expects its text once, after
  // the first two paragraphs, although the file contains it twice.
  const body = paragraphs.map((text, index) => paragraph(text, index === 1 ? boxed : '')).join('');
  return makeZip(app, '渡口.docx', { 'word/document.xml': `<w:document ${names}><w:body>${body}</w:body></w:document>` });
}

async function importText(page: Frame, file: string): Promise<void> {
  await chooseFile(page, '#novelFile', file);
  await shows(page, '#novelStatus', '网文已导入');
}

async function confirmParts(page: Frame): Promise<void> {
  await press(page, '#studioManualEpisodes', '分集');
  await press(page, '#studioSaveEpisodes');
  await saved(page);
}

/**
 * Takes the open episode through the whole chain: adapt, confirm the screenplay, split it with the
 * model, and finish. Each step uses a button that belongs to the result of the one before, so the
 * order is fixed.
 */
async function toStoryboard(page: Frame): Promise<void> {
  await press(page, '#adaptationRun', '生成本集剧本');
  await confirmScreenplay(page);
  await press(page, '#screenplaySplit');
  await press(page, '#studioSourceAiRun', '生成本集分镜');
  await press(page, '#intakeFinish', '完成，查看本集分镜');
  await page.waitForSelector('#studioCards .shot');
}

/** Chooses a prompt from a ZIP that macOS has packed. Such a ZIP also contains companion files that are no prompts. */
async function choosePrompt(app: App, page: Frame): Promise<void> {
  const companion = Uint8Array.of(0, 5, 22, 7);
  // One companion also ends in `.txt` and the other in `.zip`, so the file extension alone can't
  // tell them from a prompt or a packed archive.
  const files = { '改编/规则.txt': '多写动作。', '__MACOSX/改编/._规则.txt': companion, '__MACOSX/._改编.zip': companion };
  await chooseFile(page, '.adaptation input[type="file"]', await makeZip(app, '规则.zip', files));
  await shows(page, '#promptFilePicker [role="status"]', '文本正文');
  await press(page, '#promptFilePicker button', '使用所选提示词');
}

async function divideLongChapter(app: App, page: Frame): Promise<void> {
  await confirmParts(page);
  // A failed adaptation of the earlier text must not keep the user from dividing the new one.
  await enter(page, '#novelSource', FIRST);
  app.cloud.arm('studio.code', { code: 'upstream_rejected' });
  await press(page, '#adaptationRun', '生成本集剧本');
  await shows(page, '#adaptationStatus', '推理服务拒绝了本次请求');
  await enter(page, '#novelSource', LONG);
  await press(page, '#adaptationRun', '生成本集剧本');
  await shows(page, '#adaptationStatus', '本集网文超过 12000 字，请先细分本集后转换');
  await press(page, '#studioManualEpisodes');
  await shows(page, '.episode-parts', '超过 12000 字，改编前请在正文中加标题行，再分集');
  // While a part is too long, the page must not offer to confirm the division.
  assert.equal(await page.$('#studioConfirmEpisodes'), null);
  await enter(page, '#novelSource', DIVIDED);
  await shows(page, '.episode-parts', '第二章');
  // With the typed heading, each part is below the limit and the warning must go. Only then are
  // the parts saved.
  assert.doesNotMatch(await page.$eval('.episode-parts', parts => parts.textContent), /超过 12000 字/);
  await press(page, '#studioSaveEpisodes');
  await page.waitForSelector('#studioManualEpisodes', { hidden: true });
  await saved(page);
}

async function splitNumbered(page: Frame): Promise<void> {
  await press(page, '#studioScript');
  await press(page, '#intakeTab-manual');
  await enter(page, '#studioManualText', SHOTS.join(''));
  await press(page, '.manual-split button', '自定义切分');
  // The prefix and suffix enclose the number: in `镜头２：` only `２` lies between them. All three ways
  // of writing it must be recognised, hence 3 shots.
  await enter(page, '#studioManualPrefix', '镜头');
  await enter(page, '#studioManualSuffix', '：');
  await shows(page, '#studioManualStatus', '已识别 3 镜');
  await press(page, '#studioManualSave');
  await shows(page, '#studioStatus', '已手动切分并保存 3 镜');
}

async function backUpAndRestore(app: App, page: Frame): Promise<string> {
  // A new, empty folder, so the only file found in it later is the backup. Its answer to the
  // folder dialog must be ready before the export asks for it.
  const folder = join(app.home, '备份');
  mkdirSync(folder);
  app.desktop.answer('选择下载文件夹', folder);
  const before = await storedDraft(page, PROJECT);
  await press(page, '#novelDrafts', '草稿管理');
  await press(page, '#novelExport');
  // The file must be written before the folder is read. In an empty folder `readdirSync` gives no
  // name, and `backup` would be the path of the folder itself.
  await app.page.waitForSelector('#desktopDownloadNotice ::-p-text(已保存到)');
  await press(page, '#novelDraftsDialog button', '完成');
  const backup = join(folder, readdirSync(folder)[0] ?? '');

  await press(page, '#novelClear');
  await press(page, 'dialog button', '清空项目剧本');
  await shows(page, '.episodes', '导入正文，开始第一集');
  assert.equal((await page.$$('.novel-shell .btn.primary')).length, 1);
  // Proves that the project is really empty, so the later equality can only come from the backup
  // file.
  assert.deepEqual((await storedDraft(page, PROJECT)).episodes, []);

  await press(page, '#novelDrafts');
  await chooseFile(page, '#novelDraftsDialog input', backup);
  await press(page, 'dialog button', '保留当前版本并恢复');
  await page.waitForSelector('#novelDraftsDialog', { hidden: true });
  await shows(page, '#novelSaved', '草稿已保存到本机');
  assert.deepEqual(await storedDraft(page, PROJECT), before);
  return backup;
}

export default {
  title: 'Untidy texts are imported completely and become storyboards, and the draft is restored from its backup file',
  async run({ start, tell }) {
    const app = await start({ as: 'demo' });
    const page = await openScript(app, PROJECT, '渡口');
    await press(page, '#novelDrafts');
    await press(page, '#novelDraftsDialog button', '完成');
    await chooseStyle(page);

    await press(page, '#studioScript');
    const paragraphs = FIRST.split('\n');
    await importText(page, await wordFile(app, paragraphs, '（旁白：那年冬天，江没有封冻。）'));
    const [first] = (await storedDraft(page, PROJECT)).episodes;
    assert.equal(
      first?.script,
      [...paragraphs.slice(0, 2), '（旁白：那年冬天，江没有封冻。）', ...paragraphs.slice(2)].join('\n'),
    );
    await confirmParts(page);
    await choosePrompt(app, page);
    await toStoryboard(page);
    const adapted = app.cloud.log.find({ method: 'POST' }).map(entry => entry.body as Record<string, string>);
    // The instructions must be exactly the text of the one real prompt file, with nothing from the
    // companion files mixed in.
    assert.equal(adapted.find(body => body?.action === 'adapt')?.instructions, '多写动作。');
    tell('a Word file with a text box became a storyboard, with a prompt from a ZIP that macOS had packed');

    await press(page, '#studioScript');
    await importText(page, homeFile(app, '长路.txt', LONG));
    await divideLongChapter(app, page);
    await toStoryboard(page);
    // Skips the episode from the Word file. The first half was adapted, so its novel text is now
    // in `adaptation.source`, while the second half still has it in `script`. Joined, they must
    // give the typed text without a lost or doubled character.
    const [, half, rest] = (await storedDraft(page, PROJECT)).episodes;
    assert.equal(`${half?.adaptation?.source}${rest?.script}`, DIVIDED);
    tell(`a chapter of ${LONG.length} characters was divided by a typed heading, and its first half became a storyboard`);

    await splitNumbered(page);
    await saved(page);
    const numbered = (await storedDraft(page, PROJECT)).episodes.at(-1);
    assert.deepEqual(
      numbered?.shots?.map(shot => shot.text),
      SHOTS,
    );
    tell('indented shots were cut at their numbers');

    const backup = await backUpAndRestore(app, page);
    const other = await openScript(app, 'other', '别的项目');
    await press(other, '#novelDrafts');
    await chooseFile(other, '#novelDraftsDialog input', backup);
    await shows(other, '#novelDraftsDialog .is-error', '此备份属于其他账号或项目');
    // Undefined, not an empty draft: the refused file must leave nothing stored for the other
    // project.
    assert.equal(await storedDraft(other, 'other'), undefined);
    tell('the draft was exported, emptied and restored from its file; another project refused that file');
  },
} satisfies Journey;
