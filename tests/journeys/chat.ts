// A conversation about the user's own files, from the first question until after a restart.
import assert from 'node:assert/strict';
import { mkdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { ElementHandle, Frame } from 'puppeteer-core';
import { wav } from '../../app/rules/wav.ts';
import { sceneFile } from '../../cloud/media/scenes.ts';
import {
  ask,
  DRAFT_FIELD,
  latestConversation,
  openChat,
  openChatAt,
  ready,
  replies,
  replyTo,
  sentTurns,
  TURN,
  write,
} from '../chat-steps.ts';
import { makeClip } from '../clips.ts';
import { dropFiles } from '../drop-files.ts';
import type { App } from '../harness.ts';
import type { Journey } from '../journey.ts';
import { homeFile, press, shows } from '../script-steps.ts';

/**
 * The helpers run in a fixed order on one growing history, and later counts rest on earlier steps.
 * `withFiles` leaves two replies, `withOtherModel` adds the third, `withImage` and `inTask` go on
 * with that conversation, and `refused` makes one that it deletes again. `withoutProject` starts
 * one elsewhere and links it to the project. The restart at the end then compares the stored
 * result with all of this.
 */
const MARKUP = '<img id=injected src=x>';
const STATUS = '.log .status';
const sample = (name: string) => join(import.meta.dirname, '../files', name);
const accept = (page: Frame) => press(page, '[data-answer="accept"]');
const draftOf = (page: Frame) => page.$eval(DRAFT_FIELD, field => (field as HTMLTextAreaElement).value);
/**
 * 32,000 samples at 16,000 per second make a sound of two seconds.
 */
const tone = () =>
  wav(
    Float32Array.from({ length: 32_000 }, (_, at) => 0.4 * Math.sin(at / 6)),
    { rate: 16_000 },
  );
/**
 * The page has a size but no content, so there is no text to extract and it has to be handled as a
 * scanned page.
 */
const SCANNED_PDF = `%PDF-1.4
1 0 obj <</Type/Catalog/Pages 2 0 R>> endobj
2 0 obj <</Type/Pages/Kids[3 0 R]/Count 1>> endobj
3 0 obj <</Type/Page/Parent 2 0 R/MediaBox[0 0 200 300]>> endobj
trailer <</Root 1 0 R>>`;

async function attach(page: Frame, ...files: string[]): Promise<void> {
  const picker = (await page.$('.assistant-composer [type="file"]')) as ElementHandle<HTMLInputElement>;
  await picker.uploadFile(...files);
}

/** Opens the chat while the cloud doesn't say who is signed in. */
async function whileCloudFails(app: App): Promise<Frame> {
  await app.request('POST', '/api/library/projects', { id: 'inn', name: '临江客栈' });
  // The high count keeps each further request failing until `disarm`, so the message can't vanish
  // through a repeated request before it is checked.
  const failing = app.cloud.arm('refuse', { status: 502, match: { path: '/auth/me' }, times: 1000 });
  const page = await app.open('/chat?project=inn');
  await shows(page, '#chatStatus', '云端暂时没有响应');
  failing.disarm();
  await press(page, '#chatStatus button', '重试');
  await ready(page);
  return page;
}

async function withFiles(app: App, page: Frame): Promise<void> {
  // The markup and the link must come back as plain text. The reply is searched for both strings,
  // and the page for an element or a link made from them.
  await write(page, DRAFT_FIELD, `看看 ${MARKUP} [链接](https://example.com)`);
  // These fail in three ways: an unsupported format, a password and a broken image. They are
  // attached between two readable files, which must still arrive.
  const unreadable = [homeFile(app, '照片.heic', 'x'), sample('locked.pdf'), homeFile(app, '坏图.png', 'x')];
  await attach(page, homeFile(app, `${MARKUP}.txt`, '沈青梧戴着红珠发簪。'), ...unreadable, sample('prompt.pdf'));
  await shows(page, STATUS, '照片.heic：暂不支持此格式：heic');
  await shows(page, STATUS, 'locked.pdf：PDF 有密码，请解锁后导入；坏图.png：图片无法解码');
  assert.match(await draftOf(page), /^看看/);

  // Enter must not send when an input method uses it, or together with Shift.
  await page.$eval(DRAFT_FIELD, field => {
    // Key code 229 is what browsers report for a key that an input method is handling, even where
    // `isComposing` isn't set.
    for (const more of [{ isComposing: true }, { keyCode: 229 }, { shiftKey: true }])
      field.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true, ...more }));
  });
  assert.equal(await page.$('.activity, .mine'), null);
  await page.focus(DRAFT_FIELD);
  await app.page.keyboard.press('Enter');
  await shows(page, STATUS, '回复已保存');
  const [first = ''] = await replies(page);
  for (const text of ['模拟回复', MARKUP, '[链接](https://example.com)', '红珠发簪', 'prompt.pdf：PDF 2 页'])
    assert.ok(first.includes(text), first);
  assert.equal(await page.$('#injected, .answer a'), null);

  // Two frames are sampled from these four seconds, which is why the reply below must report two
  // pictures for the clip.
  const clip = makeClip(join(app.home, '试片.mp4'), { id: 1, seconds: 4 });
  const media = [
    sceneFile('hat'),
    clip,
    homeFile(app, '扫描.pdf', SCANNED_PDF),
    homeFile(app, '对白.wav', new Uint8Array(tone())),
  ];
  await dropFiles(app.page, page, DRAFT_FIELD, media);
  await shows(page, STATUS, '文件已加入对话。');
  // The draft is empty, as the first message took its text. This press is refused because the
  // sound has no transcript yet. The later press sends the files with a stock request to read
  // them.
  await press(page, '#chatSend');
  await shows(page, STATUS, '请先打开音频附件');
  await press(page, '.chips button', '待转录');
  await press(page, '#chatFiles button', '转录声音');
  await accept(page);
  await shows(page, '#chatFiles pre', '秒] ');
  await press(page, '[aria-label="关闭文件预览"]');
  const second = await replyTo(page, '#chatSend');
  for (const text of [
    /请阅读我附上的文件/,
    /hat.jpg：图片 · 已读取，收到 1 张/,
    /抽样 2 帧.*收到 2 张/,
    /1 个扫描页中抽样 1 页/,
    /已转录声音，读到“\[0\.0–/,
  ])
    assert.match(second, text);
}

async function withOtherModel(app: App, page: Frame): Promise<void> {
  await press(page, '#chatModel');
  await shows(page, '.model-menu', '快速推理');
  // Lets requests that are still under way finish before the models change, so the menu keeps the
  // old list and the choice below is made from outdated entries.
  await app.cloud.log.quiet(200);
  app.cloud.arm('models.changed');
  await press(page, '[role="menuitemradio"]', '深度推理');
  await shows(page, '.model-menu', '模型配置已变化');
  await press(page, '.model-menu button', '刷新列表');
  await shows(page, '#chatModel', '长文写作');
  await press(page, '[role="menuitemradio"]', '长文写作');
  await shows(page, '#chatModel', '长文写作');
  await press(page, '#chatReasoning');
  await press(page, '.levels button', '超高');
  await press(page, '[aria-label="关闭思考强度"]');

  // Holding the turn keeps the reply unfinished long enough to press stop.
  const held = app.cloud.arm('hold', { match: TURN });
  await write(page, DRAFT_FIELD, '把整集都重写一遍。');
  await press(page, '#chatSend');
  // `withFiles` sent two turns, so this one is the third.
  await app.until(() => sentTurns(app).length === 3);
  await press(page, '#chatStop');
  await shows(page, STATUS, '已停止，可编辑原消息或重新思考');
  // `clickCount` makes a single click that reports itself as the second of a double click, unlike
  // `count`, which clicks repeatedly. It must leave the stopped turn as it was.
  await page.click('#chatSend', { clickCount: 2 });
  await shows(page, STATUS, '已停止，可编辑原消息或重新思考');
  held.release();
  // Looks the field up again each time, because closing the editor removes the earlier one.
  const field = () => page.waitForSelector('.edit textarea');
  await press(page, '.mine button', '编辑');
  await (await field())?.press('Escape');
  await press(page, '.mine button', '编辑');
  await write(page, '.edit textarea', '画一张千灯夜的江面');
  // The first Escape closed an unchanged edit at once. Now the text differs, so the page asks
  // first, and the answer "cancel" keeps the editor open with the new text for sending.
  await (await field())?.press('Escape');
  await press(page, '[data-answer="cancel"]');
  assert.match(await replyTo(page, '.edit button', '发送'), /长文写作.*思考强度：超高/);
  assert.equal((await replies(page)).length, 3, 'The new turn takes the place of the stopped one.');
  assert.equal(sentTurns(app).at(-1)?.body.modelId, 'writer-long');
}

async function withImage(app: App, page: Frame): Promise<void> {
  await press(page, '.reply button', '生成图片');
  await press(page, '.editor button', '确认生成 1 张');
  await page.waitForSelector('.made img');
  await press(page, '.made button', '存入项目素材');
  await shows(page, STATUS, '已存入项目素材');
  // One job in the cloud shows that saving the picture to the project didn't order another.
  assert.equal(app.cloud.inside.images.jobs.size, 1);
}

async function inTask(app: App, page: Frame): Promise<void> {
  await press(page, '.starts button', '新任务');
  await write(page, '#chatTaskDialog input', '第三集改稿');
  await press(page, '#chatTaskDialog button', '保存');
  await page.waitForSelector('.welcome');
  await press(page, '.alone .thread button', '看看');
  await page.waitForSelector('.made');
  // The page gives the task its id, so the test reads it from the last option, where the new task
  // stands.
  const task = await page.$eval('#chatTask option:last-child', option => option.value);
  await page.select('#chatTask', task);
  await shows(page, '.chat-topbar', '第三集改稿 · 同任务对话共享上下文');
  await press(page, '.task .thread button', '新对话');
  await page.waitForSelector('.welcome');
  // The six sources come from the other conversation: the text and the PDF of its first message,
  // then the picture, clip, scan and sound of its second. The three unreadable files don't count.
  await shows(page, '.memory > button', '资料 · 6');
  await write(page, DRAFT_FIELD, '她戴着什么发簪？');
  // The second starter replaces the line of the first and keeps the typed question, so the draft
  // holds one starter line and not two.
  for (const title of ['聊聊一个想法', '一起理清思路']) await press(page, '.starters button', title);
  assert.equal(await draftOf(page), '我想和你一起梳理一个问题。\n她戴着什么发簪？');
  assert.match(await ask(page, '她戴着什么发簪？'), /红珠发簪.*同任务对话：“看看/);

  const target = join(app.home, '下载');
  mkdirSync(target);
  // The answer has to be ready before the export is pressed, as the export opens the folder
  // dialog.
  app.desktop.answer('选择下载文件夹', target);
  await press(page, '.memory summary');
  await press(page, '.memory button', '导出对话');
  const exported = '临江客栈-AI对话.json';
  await app.page.waitForSelector('#desktopDownloadNotice ::-p-text(已保存到)');
  assert.deepEqual(JSON.parse(readFileSync(join(target, exported), 'utf8')), await latestConversation(page));
}

/** Checks that a conversation stays usable after the cloud has refused a request. */
async function refused(app: App, page: Frame): Promise<void> {
  await press(page, '.starts button', '新对话');
  await page.waitForSelector('.welcome');
  for (const [code, said] of [
    ['insufficient_credits', '余额不足'],
    ['upstream_rejected', '模型未接受本次请求参数'],
  ] as const) {
    // Both codes refuse the turn outright, so the text has to return to the draft, where the user
    // can send it again.
    app.cloud.arm('studio.code', { code });
    await write(page, DRAFT_FIELD, '画一张雪岭');
    await press(page, '#chatSend');
    await shows(page, STATUS, said);
    assert.equal(await draftOf(page), '画一张雪岭');
  }
  // This failure leaves the turn unfinished instead. The draft still holds the text from the last
  // pass of the loop, so nothing is typed here.
  app.cloud.arm('studio.code', { code: 'invalid_upstream' });
  await press(page, '#chatSend');
  await shows(page, '.unfinished', '回复尚未完成');
  // A conversation with an unfinished turn can't be deleted. Stopping the reply ends that state,
  // and thinking again then completes the turn.
  await press(page, '[aria-label="删除对话 画一张雪岭"]');
  await shows(page, '#chatStatus', '这段对话有待恢复的任务');
  await press(page, '.unfinished button', '停止回复');
  await replyTo(page, '.stopped button', '重新思考');

  app.cloud.arm('refuse', {
    status: 422,
    error: '描述未通过内容审核',
    match: { method: 'POST', path: '/api/image-generation/jobs' },
  });
  await press(page, '.reply button', '生成图片');
  await press(page, '.editor button', '确认生成 1 张');
  await shows(page, '.made', '图片任务 · 生成失败');
  // A failed image job, unlike an unfinished reply, doesn't block the deletion. Afterwards the
  // page falls back to the conversation in the task.
  await press(page, '[aria-label="删除对话 画一张雪岭"]');
  await accept(page);
  await shows(page, '.mine', '她戴着什么发簪？');
}

async function withoutProject(app: App): Promise<void> {
  const page = await openChatAt(app, '/chat?legacy=1');
  await ask(page, '随便聊聊');
  // Without a chosen project the turn is sent under a workspace id that takes the project's place.
  assert.match(sentTurns(app).at(-1)?.body.projectId ?? '', /^davedu-chat-workspace-/);
  // Linking moves the conversation away, so the list here becomes empty. After the restart it is
  // looked for in the project.
  await page.select('[aria-label="关联项目"]', 'inn');
  await shows(page, '.threads', '从一个新对话开始');
  await shows(page, '#chatStatus', '对话已关联到“临江客栈”');
}

export default {
  title: 'A conversation reads files, changes its model, makes an image, joins a task and is there after a restart',
  async run({ start, tell }) {
    const app = await start({ as: 'demo' });
    let page = await whileCloudFails(app);
    await withFiles(app, page);
    await withOtherModel(app, page);
    await withImage(app, page);
    await inTask(app, page);
    await refused(app, page);
    await withoutProject(app);
    tell('text, PDF, picture, clip and sound arrived; no refusal locked the conversation');

    await app.quit();
    await app.start();
    page = await openChat(app, 'inn');
    await shows(page, '.mine', '随便聊聊');
    await press(page, '.task .thread button', '看看');
    await page.waitForSelector('.made img');
    await shows(page, '.memory > button', '资料 · 6');
    assert.equal((await replies(page)).length, 3);
    // The three are the first conversation, the one about the hairpin in the same task, and the
    // one linked from outside the project.
    assert.equal((await page.$$('.thread')).length, 3, 'The deleted conversation stays deleted.');
    await press(page, '.reply button', '提取为剧本');
    await app.frame('novelScript');
    tell('after a restart the conversations, the task, the files and the image were still there');
  },
} satisfies Journey;
