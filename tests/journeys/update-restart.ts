/*
 * Takes an installed program from 1.3.0 to 1.4.0 and then to 1.5.0, with releases that the test
 * makes and publishes itself. Before the first restart it types a text into each page of a table,
 * and afterwards it reads the texts back through the same table. The first update is refused while
 * a dialog is open. The second is refused for three pages in turn and then forced while a request
 * is still running. The canvas entry stores its board in a shared variable, so its text must be
 * typed before it is read.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Frame } from 'puppeteer-core';
import type { AppUpdateInfo } from '../../app/updates/index.ts';
import { TEST_KEY } from '../../app/updates/installer/test-releases.ts';
import { act, openCanvas } from '../canvas-page.ts';
import { DRAFT_FIELD, openChat } from '../chat-steps.ts';
import { chooseTab, enter, openConsole } from '../console-steps.ts';
import { type App, cloudOrigin } from '../harness.ts';
import { openImages } from '../image-page.ts';
import { installations, installProgram, makeInstaller, releaseInstaller } from '../installed-program.ts';
import type { Journey, JourneyTools } from '../journey.ts';
import { filesBelow } from '../kills/index.ts';
import { chooseStyle, homeFile, importEpisodes, NOVEL, openScript, press, shows, storedDraft } from '../script-steps.ts';

const PROJECT = 'inn';
const TYPED = '雨夜，檐角的红灯笼慢慢亮起。';

/**
 * How to handle one page: `open` leads to it, `type` enters the test text, and `read` returns what
 * the page has kept, which should equal that text after a restart.
 */
interface Work {
  open(app: App): Promise<Frame>;
  type(page: Frame): Promise<unknown>;
  read(page: Frame): Promise<string | undefined>;
}

async function openVideo(app: App): Promise<Frame> {
  const page = await app.open(`/?project=${PROJECT}#generate`);
  await page.waitForSelector('.model-trigger:enabled');
  return page;
}

/**
 * A form field gives its value, even an empty one. An element without a value, such as an editable
 * block, gives undefined, and its text is read instead.
 */
const inField = (field: string) => ({
  type: (page: Frame) => enter(page, field, TYPED),
  read: (page: Frame) => page.$eval(field, element => (element as HTMLInputElement).value ?? element.textContent),
});

/** The board with the typed text. Without a board, the canvas opens with the list of boards. */
let board = '';
/** Pages that save typed text automatically, either after a moment or when the program asks them to. */
const SAVING_PAGES: Record<string, Work> = {
  video: { open: openVideo, ...inField('#editor'), type: page => page.locator('#editor').fill(TYPED) },
  image: { open: app => openImages(app, PROJECT), ...inField('#imagePrompt') },
  chat: { open: app => openChat(app, PROJECT), ...inField(DRAFT_FIELD) },
  canvas: {
    ...inField('#boardName'),
    // Comes after the spread and reads `board` at each call, so the same entry opens the list at
    // first and the typed board after the restart.
    open: app => openCanvas(app, PROJECT, board),
    // Makes a board first, because the name field belongs to one. It then takes the board's id
    // from the address, so "#board=abc" gives "abc".
    async type(page) {
      await act(page, 'new');
      await enter(page, '#boardName', TYPED);
      board = await page.evaluate(() => location.hash.slice('#board='.length));
    },
  },
  script: {
    open: app => openScript(app, PROJECT),
    type: page => enter(page, '#novelSource', TYPED),
    // Reads the saved draft instead of the field, so the text counts only once it has really been
    // stored.
    read: async page => (await storedDraft(page, PROJECT, 'owner')).episodes[0]?.script,
  },
};
/**
 * Opened without editing anything before the first update. They must not stand in the way of the
 * restart.
 */
const OTHERS = [
  '/auto-edit',
  '/ai-toolbox',
  '/agent',
  '/billing',
  '/api-docs',
  '/api-settings',
  '/admin-rewards',
  '/balance-monitor',
];

/** Asks for the restart and returns the refusal that the user sees, or nothing when the program has ended. */
const restart = (app: App): Promise<string> =>
  app.page
    .evaluate(() => window.DaveduClientRelease!.appUpdates!('restart').then(String, error => error.message))
    .then(said => said.replace(/^.*Error: /, ''))
    .catch(() => '');

/**
 * A page is blocked by making its body inert. After a refusal, no frame may be left in that state.
 */
const isUsable = (app: App): Promise<boolean> =>
  Promise.all(app.page.frames().map(frame => frame.evaluate(() => !document.body.inert))).then(all => all.every(Boolean));

const ORDER = { method: 'POST', path: '/api/derodo/v1/videos' };

export default {
  title: 'A restart for an update keeps typed text, and is refused while unsaved work would be lost',
  // The program's folder has a space and Chinese characters in its name, so installing and
  // restarting are tried with such a path.
  async run(tools) {
    const place = mkdtempSync(join(tmpdir(), 'davedu-restart-'));
    await update(tools, join(place, '应用 程序'), join(place, 'releases'));
    rmSync(place, { recursive: true });
  },
} satisfies Journey;

async function update({ start, tell }: JourneyTools, installed: string, releases: string): Promise<void> {
  installProgram(installed, '1.3.0');
  // The promise runs its function at once, so the empty function is replaced before anything can
  // call it.
  let finishSaving = () => {};
  const saving = new Promise<void>(done => (finishSaving = done));
  const app = await start({
    as: 'owner',
    installed,
    cloud: { releases },
    env: { DAVEDU_UPDATE_SYSTEM: 'win32-x64', DAVEDU_UPDATE_KEY: TEST_KEY },
    // Holds back the answer to one address until `finishSaving` is called. This stands for a save
    // that is still running when the restart is asked for.
    async between(request, cloud) {
      if (request.url.endsWith('/api/slow')) await saving;
      return cloud(request);
    },
  });
  const state = () => app.page.evaluate(() => window.DaveduClientRelease!.appUpdates!('info')) as Promise<AppUpdateInfo>;
  // Returns only when the program reports the update as ready, since a restart before that would
  // have nothing to install.
  const publish = async (version: string) => {
    app.cloud.inside.releases.publish('app', releaseInstaller(releases, cloudOrigin, version, makeInstaller(version)));
    await app.page.evaluate(() => window.DaveduClientRelease!.appUpdates!('check'));
    await app.until(async () => (await state()).status === 'ready');
  };
  /** Waits until the program has ended and the update is installed, and starts the program again. */
  const openNew = async (version: string) => {
    // The order matters: the old program must have ended and the new version must be installed
    // before the start, or the old version could open again.
    await app.ended();
    await app.until(() => installations(installed).at(-1) === version);
    await app.start();
    assert.equal(await app.page.evaluate(async () => (await window.DaveduClientRelease!.info()).version), version);
  };
  const assertKept = async (names = Object.keys(SAVING_PAGES)) => {
    for (const name of names) {
      const { open, read } = SAVING_PAGES[name]!;
      const page = await open(app);
      // Polls, because a page may fill its field some time after it has opened.
      await app.until(async () => (await read(page)) === TYPED);
    }
  };

  await app.request('POST', '/api/library/projects', { id: PROJECT, name: '临江客栈' });
  const script = await openScript(app, PROJECT);
  await chooseStyle(script);
  await importEpisodes(script, homeFile(app, '客栈.txt', NOVEL));
  for (const address of OTHERS) await app.open(address);
  await openConsole(app);
  await publish('1.4.0');
  // Leaves a dialog open on the script page, which is the reason for the refusal that follows.
  for (const { open, type } of Object.values(SAVING_PAGES)) await type(await open(app));
  assert.equal(await restart(app), '有尚未关闭的编辑弹窗。可以返回保存，或选择放弃未保存内容并更新。');
  assert(await isUsable(app));
  await press(script, 'dialog[open] .close');
  await script.waitForFunction(() => !document.querySelector('dialog[open]'));
  // An empty answer means that the program ended before it could reply, so the restart was
  // accepted.
  assert.equal(await restart(app), '');
  await openNew('1.4.0');
  await assertKept();
  tell(
    `the restart was refused while a dialog was open; then the new version had all texts in ${Object.keys(SAVING_PAGES).join(', ')}`,
  );

  await publish('1.5.0');
  const host = app.page.mainFrame();
  await press(host, '#clientNativeUpdateDialog button', '稍后');
  const editing = await app.open('/auto-edit');
  const model = await editing.waitForSelector('#autoEditAIModel');
  const before = await model!.evaluate(field => (field as HTMLInputElement).value);
  await enter(editing, '#autoEditAIModel', '另一个模型');
  assert.match(await restart(app), /^自动剪辑的 AI 接口配置尚未保存/);
  // Puts the old value back, after which this page no longer objects. The next refusal can then
  // come from another page.
  await enter(editing, '#autoEditAIModel', before);

  const video = await openVideo(app);
  await app.open(`/?project=${PROJECT}#assets`);
  assert.match(await restart(app), /^请先保存当前设置，并返回项目首页或生成视频页面/);
  // Goes back to a page that allows the restart, so that the next refusal is about the edited
  // form.
  await openVideo(app);

  const admin = await openConsole(app);
  await chooseTab(admin, 'announcement');
  // This text stays unsaved on purpose. It also causes the refusal in the program's own dialog
  // further down.
  await enter(admin, '#announcementContent', TYPED);
  assert.equal(await restart(app), '还有编辑过的表单。可以返回保存，或选择放弃未保存内容并更新。');
  assert(await isUsable(app));
  assert.equal(await admin.$eval('#announcementContent', field => (field as HTMLTextAreaElement).value), TYPED);
  tell('three pages refused the restart, each with its own message, and typed text stayed in its field');

  const permissions = () => filesBelow(app.userData).filter(file => file.endsWith('.commit'));
  // Remembered before the restart is forced. As long as the list is the same, no new permission to
  // install has been given.
  const given = permissions();
  await openVideo(app);
  await video.click('.model-trigger');
  await (await video.waitForSelector('.model-picker:popover-open .models button:enabled'))?.click();
  await video.waitForSelector('#generateBtn:enabled');
  // The program may end before the page gets the answer.
  app.request('POST', '/api/slow').catch(() => {});
  await press(host, '#desktopTitlebar button', '重启更新');
  await press(host, '#clientNativeUpdateDialog button', '重启更新');
  await shows(host, '#clientNativeUpdateDialog [role="status"]', '还有编辑过的表单');
  await press(host, '#clientNativeUpdateDialog button', '放弃未保存内容并更新');
  // Giving up unsaved work takes two presses: the choice itself and its confirmation.
  await press(host, '#clientNativeUpdateDialog button', '确认放弃并更新');
  // The status 409 shows that the program has begun to refuse new requests. Only then is it
  // certain that the order below falls into the time before the restart.
  await app.until(async () => (await app.request('POST', '/api/probe')).status === 409);
  // The user can't press the button any more, but a page may order automatically.
  await video.$eval('#generateBtn', button => (button as HTMLElement).click());
  await shows(video, '#taskList', '正在准备重启更新，请稍后再操作。');
  // The attempt must be over before the log is checked, or an order still on its way would be
  // missed.
  await video.waitForSelector('#generateBtn[aria-busy="false"]');
  assert.deepEqual(app.cloud.log.find(ORDER), []);
  // The slow request hasn't been answered yet, so the program must still be running and must not
  // have let the installer begin.
  assert.equal(app.process.exitCode, null);
  assert.deepEqual(permissions(), given, 'the installer may begin before everything is saved');
  finishSaving();
  await openNew('1.5.0');
  // The request that was running was allowed to finish and wasn't sent a second time by the new
  // version.
  assert.equal(app.cloud.log.find({ path: '/api/slow' }).length, 1);
  // The video page is left out, because its text went into the refused order, which is checked
  // next.
  await assertKept(['image', 'chat', 'canvas', 'script']);
  const again = await openVideo(app);
  // The refused order is still in the list after the update. Sending it from there makes the first
  // and only order in the cloud's log.
  await press(again, '#taskList .task-regenerate');
  await again.waitForSelector('#taskList .task-video button, #taskList .task-preview-button');
  assert.equal(app.cloud.log.find(ORDER).length, 1);
  tell('a forced restart waited for a running save; an order sent in that time was refused, kept, and paid once later');
}
