// The cloud ends the session while several pages are open and a video is being made. The user types the password and goes on.
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { ElementHandle } from 'puppeteer-core';
import { SAMPLE_PASSWORD } from '../../cloud/account/accounts.ts';
import { act, openCanvas, saved } from '../canvas-page.ts';
import { DRAFT_FIELD, openChat, replyTo } from '../chat-steps.ts';
import { openEditing, planEpisodes } from '../editing-episodes.ts';
import { editingSteps } from '../editing-steps.ts';
import { enter } from '../fields.ts';
import { CREATE, compose, openImages } from '../image-page.ts';
import type { Journey } from '../journey.ts';

const textIn = (field: Element) => (field as HTMLTextAreaElement).value;

export default {
  title: 'After the cloud has ended the session, the password is enough: open pages keep everything, and paid work goes on',
  async run({ start, tell }) {
    const app = await start({ as: 'demo', cloud: { pace: 'staged' } });
    const { accounts } = app.cloud.inside;
    // One keyboard serves all the pages. It types into whatever has the focus, so a field is
    // clicked or filled in before each use.
    const { keyboard } = app.page;

    const chat = await openChat(app, 'inn', '临江客栈');
    await enter(chat, DRAFT_FIELD, '灯为什么灭了');
    const images = await openImages(app, 'inn');
    await compose(images, '夜雨', 1);
    const prompts = join(app.home, '提示词.txt');
    // Two lines in the file become two prompts, which the text of the button confirms with 2 条.
    // They are not sent yet: they must outlast the end of the session.
    writeFileSync(prompts, '红灯\n白灯');
    await ((await images.waitForSelector('#imagePromptFile:enabled')) as ElementHandle<HTMLInputElement>).uploadFile(prompts);
    await images.waitForSelector('#generateImageBtn:enabled::-p-text(一键批量生成（2 条）)');

    const editing = await openEditing(app);
    const { click, seek, shows } = editingSteps(editing);
    await planEpisodes(app, editing, [{ seconds: 2 }]);
    // A cut at second 1 of an episode of 2 seconds leaves two intervals. This summary is compared
    // again after the new sign-in.
    await seek(1);
    await click('#autoEditSplitAtCursor');
    await shows('#autoEditTimelineSummary', '2 个保留区间');

    const video = await app.open('/?project=inn#generate');
    await video.waitForSelector('.model-trigger:enabled');
    await video.click('.model-trigger');
    await (await video.waitForSelector('.model-picker:popover-open .models button:enabled'))?.click();
    await video.click('#editor');
    await keyboard.type('走过长街');
    await video.click('#generateBtn:enabled');
    // The video has to be under way before the session ends, or the journey wouldn't test that
    // paid work goes on.
    await video.waitForSelector('#taskList .badge::-p-text(生成中)');

    const canvas = await openCanvas(app, 'inn');
    await act(canvas, 'new');
    await saved(canvas);
    await act(canvas, 'image', '#toolBar');
    await enter(canvas, '#nodePrompt', '夜雨');
    await act(canvas, 'generate-image');
    // The picture of the canvas is already ordered too and waits in the queue. It counts as one of
    // the three orders at the end.
    await canvas.waitForSelector('.node-generation-status ::-p-text(排队中)');

    // The session ends on the side of the cloud, with no action in the app. Each page has to
    // notice by itself and say so in its own place: the canvas at the node, the image page in its
    // status, the video page in the task list.
    accounts.closeOthers('demo');
    await canvas.waitForSelector('.node-generation-status ::-p-text(登录已失效)');
    await app.open('/image.html?project=inn');
    await images.waitForSelector('#imageStatus::-p-text(请先登录)');
    await app.open('/?project=inn#generate');
    await video.waitForSelector('#taskList ::-p-text(请确认登录后重新查询)');
    await video.click('#configBtn');
    await video.waitForSelector('#authPasswordInput', { visible: true });
    // A wrong password comes first. It must show an error and leave the window open, so that the
    // right one can be typed into the same field.
    await enter(video, '#authPasswordInput', 'not the password');
    await keyboard.press('Enter');
    await video.waitForSelector('.config-msg-error');
    // No user name is entered in either attempt, so the window has to know the account already.
    await enter(video, '#authPasswordInput', SAMPLE_PASSWORD);
    await keyboard.press('Enter');
    await video.waitForSelector('#configModal:not([open])');
    tell('the account window asked for the password only');

    // The task from before the end of the session finishes and is saved without another press on
    // the generate button.
    await video.waitForSelector('#taskList ::-p-text(已保存到本地)');
    await video.waitForSelector('#modelResolutionSelect:enabled');
    // The chat is read through the frame that was opened at the start, and the test types nothing
    // into it again. The same holds for the cuts on the next line.
    assert.equal(await chat.$eval(DRAFT_FIELD, textIn), '灯为什么灭了');
    await shows('#autoEditTimelineSummary', '2 个保留区间');
    // The picture ordered before the session ended appears in its node, though nothing was pressed
    // on the canvas since.
    await canvas.waitForSelector('.node > img');
    await app.open('/image.html?project=inn');
    await images.click('#generateImageBtn:enabled::-p-text(一键批量生成（2 条）)');
    // Three orders in all: one from the canvas and two from the batch of two prompts. A fourth
    // would mean that something was ordered twice.
    await app.until(() => app.cloud.log.find(CREATE).length === 3);
    await openChat(app, 'inn');
    // The kept draft is sent as it stands, which shows that the chat works again with the new
    // session.
    await replyTo(chat, '#chatSend');
    tell(
      'the video of that time was saved; the cuts, the prompts and the message were still there, and were used without a reload',
    );
  },
} satisfies Journey;
