// Makes, finds, switches and removes projects as a user does, and checks the files on the disk.
import assert from 'node:assert/strict';
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Frame } from 'puppeteer-core';
import type { App } from '../harness.ts';
import type { Journey, JourneyTools } from '../journey.ts';

const DOT =
  'data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';
const STATUS = '#projectCreateDialog .status';

export default {
  title: 'A user creates, finds, opens and removes projects, and each account sees only its own',
  async run(tools) {
    const app = await tools.start({ as: 'demo' });
    const page = await app.open('/#projects');
    // The steps build on each other: each needs the projects and the open page that the earlier
    // ones left behind.
    await makes(app, page, tools);
    await provesSaves(app, page, tools);
    await survivesLostAnswer(app, page, tools);
    const desk = await app.open('/#projects');
    await removes(app, desk, tools);
    await opensManyProjects(app, tools);
    await readsAgain(app, tools);
    await switchesAccount(app, tools);
  },
} satisfies Journey;

/**
 * Takes the first account folder, which holds while one account has used the library. The last
 * step signs in another one and doesn't call this any more.
 */
const root = (app: App) => join(app.library, readdirSync(app.library)[0] ?? '');
/**
 * Matches by prefix, so a second folder such as '云中来信 (2)' is found too.
 */
const folders = (app: App, name: string) => readdirSync(root(app)).filter(folder => folder.startsWith(name));
const records = (app: App) => join(root(app), '项目与草稿.json');
/**
 * The function runs in the page and can't see variables of the test, so both values are passed as
 * arguments. A missing element counts as not yet there.
 */
const says = (page: Frame, selector: string, text: string) =>
  page.waitForFunction((selector, text) => document.querySelector(selector)?.textContent?.includes(text), {}, selector, text);
const current = (page: Frame) => page.evaluate(() => window.DaveduProjects?.current()?.name);
const names = (page: Frame) => page.$$eval('.project-card h3', headings => headings.map(heading => heading.textContent));

/** Waits until no dialog is open. A closing dialog still covers the page for a moment. */
const dialogsClosed = (page: Frame) => page.waitForFunction(() => !document.querySelector('dialog[open]'));

async function create(page: Frame, name: string) {
  await dialogsClosed(page);
  await page.click('[data-create-project]');
  const field = await page.waitForSelector('#projectCreateDialog input');
  // An empty name leaves the field as the dialog filled it, and Enter submits that.
  if (name) await field?.type(name);
  await field?.press('Enter');
}
/**
 * The project's name alone isn't enough: the view must have changed too, and an open dialog would
 * catch the next click.
 */
const entered = (page: Frame, name: string) =>
  page.waitForFunction(
    name =>
      document.body.dataset['studioView'] === 'home' &&
      window.DaveduProjects?.current()?.name === name &&
      !document.querySelector('dialog[open]'),
    {},
    name,
  );

/** The library creates the project, but the page never gets the answer. */
const loseAnswer = (page: Frame) =>
  page.evaluate(() => {
    const whole = window.fetch;
    window.fetch = async (...request) => {
      // The reply is awaited first, so the library has finished its work. The original fetch is
      // put back before the error is thrown, so one creation loses its answer and the retry gets
      // through.
      const reply = await whole(...request);
      if (!(request[1]?.method === 'POST' && String(request[0]).endsWith('/api/library/workflow'))) return reply;
      window.fetch = whole;
      throw new TypeError('Failed to fetch');
    };
  });

async function makes(app: App, page: Frame, { tell }: JourneyTools) {
  await says(page, '#projectHubList', '从一个名字，开始这次创作');
  await create(page, '江上客栈');
  await entered(page, '江上客栈');
  const folder = join(root(app), '江上客栈');
  const id = await page.evaluate(() => window.DaveduProjects?.id());
  // The page, the marker in the folder and the address must agree on one id.
  assert.equal(JSON.parse(readFileSync(join(folder, '项目.json'), 'utf8')).id, id);
  assert.equal(new URL(app.page.url()).searchParams.get('project'), id);
  await app.page.waitForFunction(() => document.querySelector('[data-current-project-name]')?.textContent === '江上客栈');
  tell(`made 江上客栈: ${readdirSync(folder).join(', ')}`);
}

async function provesSaves(app: App, page: Frame, { tell }: JourneyTools) {
  const message = await page.evaluate(async dataUrl => {
    const whole = window.fetch;
    // Reads get a foreign asset while writes go through, so the save reaches the disk but its
    // check finds something else.
    window.fetch = async (...request) =>
      !request[1]?.method || request[1].method === 'GET'
        ? Response.json({ ok: true, asset: { id: 'another', kind: 'prompt' } })
        : whole(...request);
    const save = window.rozudovuLibrary?.save({ name: '灯笼', kind: 'prop', dataUrl });
    // Turns success into '' and a failure into its text, so the original fetch is put back in both
    // cases.
    const failure = await save?.then(() => '', String);
    window.fetch = whole;
    return failure;
  }, DOT);
  assert.match(message ?? '', /保存后读取校验失败，可点击重试/);
  const after = await page.evaluate(async () => {
    const retried = await window.rozudovuLibrary?.retry();
    return [retried?.success, (await window.rozudovuLibrary?.list())?.length];
  });
  // One retried save and one listed asset: the retry must not store the picture twice.
  assert.deepEqual(after, [1, 1]);
  assert.equal(readdirSync(join(root(app), '江上客栈/图片')).length, 1);
  tell('a saved asset that read back differently was reported as failed; after the retry, there was one asset and one file');
}

async function survivesLostAnswer(app: App, page: Frame, { tell }: JourneyTools) {
  await app.open('/#projects');
  // The replacement lives in the open page, so it has to come after opening and is gone after a
  // reload.
  await loseAnswer(page);
  await create(page, '山海奇遇记');
  await says(page, STATUS, '连接中断，请重试');
  await app.reload();
  const desk = await app.open('/#projects');
  await desk.waitForSelector('.project-card');
  await dialogsClosed(desk);
  // No name is typed here: the dialog still knows the unconfirmed one, and sending it again must
  // lead to the project made before.
  await desk.click('[data-create-project]');
  await says(desk, STATUS, '上次创建未确认，请使用原名称重试。');
  await desk.click('#projectCreateDialog .primary');
  await entered(desk, '山海奇遇记');
  assert.deepEqual(folders(app, '山海奇遇记'), ['山海奇遇记']);
  await app.open('/#projects');
  assert.deepEqual(await names(desk), ['山海奇遇记', '江上客栈']);
  tell('after a lost answer and a reload, creating the project again made no second project or folder');

  await desk.click('.project-card:last-child .enter');
  await entered(desk, '江上客栈');
  tell('a click on the card of the first project opened it again');
}

/** Removes a project whose creation was never confirmed. Its name must become free again. */
async function removes(app: App, desk: Frame, { tell }: JourneyTools) {
  await loseAnswer(desk);
  await create(desk, '云中来信');
  await says(desk, STATUS, '连接中断，请重试');
  await app.page.keyboard.press('Escape');
  await dialogsClosed(desk);
  // The page never learned that the project exists, so the list has to be read again before its
  // card can be clicked.
  await desk.evaluate(() => window.DaveduProjects?.refresh());
  await desk.click('.project-card [aria-label="更多操作：云中来信"]');
  await (await desk.waitForSelector('.menu .removes'))?.click();
  await says(desk, '#siteConfirmTitle', '删除项目「云中来信」？');
  await desk.click('#siteConfirmDialog [data-answer="accept"]');
  await desk.waitForFunction(() => document.querySelectorAll('.project-card').length === 2);
  assert.ok(existsSync(join(root(app), '云中来信/项目.json')));
  tell('removed 云中来信; its folder stays');

  // The dialog still holds the unconfirmed creation. Its first sending meets the deleted project
  // and is refused; the second makes a new one, in a folder with ' (2)' because the old folder
  // stayed.
  await create(desk, '');
  await says(desk, STATUS, '此项目已删除，请使用新编号创建');
  await desk.click('#projectCreateDialog .primary');
  await entered(desk, '云中来信');
  assert.deepEqual(folders(app, '云中来信').sort(), ['云中来信', '云中来信 (2)']);
  tell('a new project with the same name got a folder of its own');
}

async function opensManyProjects(app: App, { tell }: JourneyTools) {
  // The list is changed while the program is closed, so it reads the new content at its start.
  await app.quit();
  const data = JSON.parse(readFileSync(records(app), 'utf8'));
  const [first] = Object.values<object>(data.projects);
  // 497 copies and the three existing projects make 500.
  for (let at = 0; at < 497; at++)
    data.projects[`many-${at}`] = { ...first, id: `many-${at}`, name: `长安夜行录 第 ${at} 集`, updatedAt: '2020-01-01' };
  writeFileSync(records(app), JSON.stringify(data, null, 2));
  await app.start();
  const desk = await app.open('/#projects');
  await desk.waitForFunction(() => document.querySelectorAll('.project-card').length === 500);
  await desk.type('#studioProjectsView [type="search"]', '第 42');
  // '第 42' fits number 42 and the numbers 420 to 429, so eleven cards remain.
  await desk.waitForFunction(() => document.querySelectorAll('.project-card').length === 11);
  const opened = await desk.evaluate(async () => {
    // An animation frame callback runs before painting; the timer inside it fires after, so the
    // time includes drawing the list.
    const painted = () => new Promise(done => requestAnimationFrame(() => setTimeout(done)));
    const times: number[] = [];
    for (let round = 0; round < 10; round++) {
      location.hash = '#services';
      await painted();
      const began = performance.now();
      location.hash = '#projects';
      await painted();
      times.push(performance.now() - began);
    }
    // The shortest of ten rounds suffers least from other work on the computer. It is reported,
    // not compared with a limit.
    return Math.min(...times);
  });
  tell(`the page listed 500 projects, and 11 of them for a search; it opens in ${Math.round(opened)} ms`);
}

async function readsAgain(app: App, { tell }: JourneyTools) {
  const whole = readFileSync(records(app));
  writeFileSync(records(app), 'half a rec');
  await app.reload();
  const desk = await app.open('/#projects');
  await says(desk, '#projectHubList', '已有项目和本地文件不会被清空。');
  // The program must not replace what it can't read, or a repair would come too late.
  assert.equal(readFileSync(records(app), 'utf8'), 'half a rec');
  writeFileSync(records(app), whole);
  await desk.click('#projectHubList .btn');
  await desk.waitForSelector('.project-card');
  tell('a damaged list was reported and left as it was; once it was repaired, the projects came back');
}

async function switchesAccount(app: App, { tell }: JourneyTools) {
  await app.signOut();
  await app.signIn('lowfund');
  const desk = await app.open('/#projects');
  await says(desk, '#projectHubList', '从一个名字，开始这次创作');
  await create(desk, '江上客栈');
  await entered(desk, '江上客栈');
  await app.signOut();
  await app.signIn('demo');
  const again = await app.open('/#projects');
  await again.waitForFunction(() => document.querySelectorAll('.project-card').length === 500);
  // 云中来信 was the last project that this account entered, before the restart and the change of
  // account.
  assert.equal(await current(again), '云中来信');
  tell('another account saw only its own projects; the first account found its projects again, with the same one open');
}
