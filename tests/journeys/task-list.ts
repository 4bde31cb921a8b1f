// Uses the task list with finished videos. It redraws only what has changed, plays videos, sends a changed prompt again, and
// doesn't bring cleared tasks back.
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { join } from 'node:path';
import ffmpeg from '@ffmpeg-installer/ffmpeg';
import type { ElementHandle, Frame } from 'puppeteer-core';
import type { Journey } from '../journey.ts';

/**
 * The part of a logged order body that the checks read: the prompt as it was sent and the names of
 * its reference files.
 */
interface Order {
  input: { prompt: string; media: { name: string }[] };
}

/**
 * Cards hidden by a filter are left out, so the length of the result is what the user can see
 * under the chosen filter. Each entry joins a card's heading and its badge.
 */
const cards = (page: Frame) =>
  page.$$eval('#taskList > .task:not([hidden])', all =>
    all.map(card => `${card.querySelector('header b')?.textContent} ${card.querySelector('.badge')?.textContent}`),
  );

export default {
  title: 'The task list redraws only what has changed, plays its videos, and sends changed prompts again',
  async run({ start, tell }) {
    const app = await start({ as: 'demo' });
    const { keyboard } = app.page;
    await app.request('POST', '/api/library/projects', { id: 'tea-house', name: '临江客栈' });
    // Runs at the start and again after the restart. The helpers below read the variable `page`
    // when they are called, so assigning the new frame to it is enough to make them work there.
    const enter = async () => {
      const frame = await app.open('/?project=tea-house#generate');
      await frame.waitForSelector('.model-trigger:enabled');
      return frame;
    };
    let page = await enter();
    const press = async (text: string, within = '#taskList') =>
      (await page.waitForSelector(`${within} ::-p-text(${text})`))?.click();

    // A video format that many browsers can't play.
    const clip = join(app.home, '推镜.mp4');
    // One second of HEVC video at 10 frames per second. The string is split at spaces, so the path
    // of the clip is passed as a separate argument and may itself contain spaces.
    const form = '-f lavfi -i testsrc2=s=320x180:r=10:d=1 -c:v libx265 -preset ultrafast -pix_fmt yuv420p -tag:v hvc1';
    execFileSync(ffmpeg.path, [...form.split(' '), clip], { stdio: 'ignore' });
    await page.click('.model-trigger');
    await (await page.waitForSelector('.model-picker:popover-open .models button:enabled'))?.click();
    await ((await page.$('#videoFileInput')) as ElementHandle<HTMLInputElement>).uploadFile(clip);
    // The clip must be accepted before the order is sent, because the prompt checked further down
    // names it as a reference.
    await page.waitForSelector('#referenceMediaList .clip.ok');
    await page.click('#editor');
    await keyboard.type('雨后的临江客栈，檐下灯火在积水里晃动');
    await page.select('#count', '3');
    // Armed before the click, so that one of the three videos ordered here fails: 3 ordered, 1
    // failed, 2 finished.
    app.cloud.arm('video.fail', { error: '参考图片与提示词的人物数量不一致，请调整后重试。' });
    await page.waitForSelector('#generateBtn:enabled');
    await page.click('#generateBtn');
    // The count must match exactly. A button counts with a poster or with a video, so this can
    // pass before the videos are saved.
    const finished = (count: number) =>
      page.waitForFunction(
        count => document.querySelectorAll('#taskList button:is(.has-poster, .has-video)').length === count,
        {},
        count,
      );
    await finished(2);
    await page.waitForSelector('#taskList .badge.fail');
    tell(`three tasks ended: ${(await cards(page)).join(', ')}`);

    // The button is enabled again and shows its usual label when a sync is over. Waiting for both
    // keeps repeated calls from overlapping.
    const sync = async () => {
      await page.click('#refreshTaskHistoryBtn');
      await page.waitForSelector('#refreshTaskHistoryBtn:enabled ::-p-text(同步记录)');
    };
    // Saving runs by itself after the videos finish. The list is synced only when the program
    // reports two saved results, since the next check expects a video on both buttons.
    await app.until(async () => {
      const { body } = await app.request('GET', '/api/desktop-local/project-results', undefined, { 'X-Workspace-Owner': 'demo' });
      return body.results.filter((result: { state: string }) => result.state === 'saved').length === 2;
    });
    await sync();
    await page.waitForFunction(() => document.querySelectorAll('#taskList button.has-video').length === 2);
    tell(`the videos were saved automatically: ${(await cards(page)).join(', ')}`);

    // Keeps the present card elements and counts every later change below the list, including
    // attributes and text. The object stays on the window, so later calls can read what the
    // observer has counted.
    await page.evaluate(() => {
      const list = document.querySelector('#taskList');
      const seen = { touched: 0, cards: [...(list?.children ?? [])] };
      Object.assign(window, { seen });
      if (list)
        new MutationObserver(changes => {
          seen.touched += changes.length;
        }).observe(list, { childList: true, subtree: true, attributes: true, characterData: true });
    });
    // The function is sent to the page as source text. It may use its argument and what the page
    // offers, but no variable of this test.
    const seen = <T>(ask: (seen: { touched: number; cards: Element[] }) => T) =>
      page.evaluate(`(${ask})(window.seen)`) as Promise<T>;
    for (let turn = 0; turn < 3; turn++) await sync();
    // A list that is rebuilt with equal content would look the same to the user but would raise
    // this count.
    assert.equal(await seen(({ touched }) => touched), 0);
    await press('重新抽卡');
    // Exactly one card must show this text. After the first new attempt it is "视频版本 2", so the
    // attempt joined an existing card as a further version.
    const versions = (count: number) =>
      page.waitForFunction(
        text => [...document.querySelectorAll('.task-versions')].filter(({ textContent }) => textContent === text).length === 1,
        {},
        `视频版本 ${count}`,
      );
    await versions(2);
    // A card that was replaced by a new element would no longer be connected to the document, even
    // if its copy looks identical.
    assert(await seen(({ cards }) => cards.every(card => card.isConnected)));
    tell('three syncs changed nothing in the list, and a new attempt kept all other cards');

    await (await page.waitForSelector('.task-preview-button'))?.click();
    // A position beyond 0.1 seconds proves that playback moves on. An open player that can't
    // decode its file would stay at 0.
    const plays = () =>
      page.waitForFunction(() => (document.querySelector<HTMLVideoElement>('#previewVideo')?.currentTime ?? 0) > 0.1);
    await plays();
    await keyboard.press('Escape');
    // The same player is used again below, so it must be closed before the next preview is
    // checked.
    await page.waitForSelector('#videoModal:not([open])');

    await press('修改提示词');
    await page.waitForSelector('#editPromptModal[open]');
    await press('预览', '#editPromptModal');
    await plays();
    // The answer is an empty string when the browser can't play HEVC. It only chooses the wording
    // of the report; the clip has to play in both cases.
    const native = await page.evaluate(() => document.createElement('video').canPlayType('video/mp4; codecs="hvc1.1.6.L93.B0"'));
    await keyboard.press('Escape');
    await page.waitForSelector('#videoModal:not([open])');
    tell(`a finished video plays, and so does the task's own HEVC clip, ${native ? 'as it is' : 'converted on the way'}`);

    await page.click('#editEditor');
    // Moves the caret to the end, so that the typed words are appended and the old prompt stays in
    // front of them.
    await keyboard.press('End');
    await keyboard.type('，镜头缓缓推近');
    const orders = () => app.cloud.log.find({ method: 'POST', path: '/api/derodo/v1/videos' }).map(({ body }) => body as Order);
    // Counted before sending, so that the wait below ends with the new order and `at(-1)` can't
    // return an older one.
    const before = orders().length;
    await page.click('#sendEditedPromptBtn');
    await page.waitForSelector('#editPromptModal:not([open])');
    await app.until(() => orders().length === before + 1);
    const { input } = orders().at(-1) as Order;
    tell(`sent again with ${input.media.length} reference: ${input.prompt.replaceAll('\n', ' / ')}`);
    assert.match(input.prompt, /^视频参考：推镜\.mp4=@视频1\n雨后的临江客栈.*，镜头缓缓推近$/);

    await page.click('[data-studio-task-filter="failed"]');
    assert.equal((await cards(page)).length, 1);
    // Selecting all happens under the filter for failed tasks. The two finished videos checked
    // below show that the hidden cards were not cleared with it.
    await page.click('#selectAllTasksBtn');
    await page.click('#clearSelectedTasksBtn');
    const confirm = await page.waitForSelector('dialog[open] .btn.danger');
    // Click without the mouse, because the dialog is still moving into place.
    await confirm?.evaluate(button => (button as HTMLElement).click());
    await page.waitForSelector('#studioTaskFilterEmpty:not([hidden])');
    await page.click('[data-studio-task-filter="all"]');
    // The changed prompt became the third version on the same card, after the first order and the
    // new attempt.
    await versions(3);
    await finished(2);
    const ids = () => page.$$eval('#taskList .task-id code', all => all.map(({ textContent }) => textContent));
    // Remembered in the order of the list. The comparison after the restart therefore notices a
    // cleared task that returns as well as cards that change places.
    const left = await ids();
    tell(`the failed task was cleared; still listed: ${(await cards(page)).join(', ')}`);

    await app.quit();
    await app.start();
    page = await enter();
    await versions(3);
    await finished(2);
    assert.deepEqual(await ids(), left);
    tell('after a restart the same cards are there in the same order');
  },
} satisfies Journey;
