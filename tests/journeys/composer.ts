// Drops material of every kind into the composer, names one picture in the prompt, switches between two projects while an upload
// is still running, restarts the program, and makes a video from all the material.
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { copyFileSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import ffmpeg from '@ffmpeg-installer/ffmpeg';
import type { Frame, KeyInput } from 'puppeteer-core';
import { dropFiles } from '../drop-files.ts';
import { enter as fill } from '../fields.ts';
import type { Journey } from '../journey.ts';

/**
 * The journey fills one project, keeps a second beside it as a contrast, and compares snapshots of
 * the composer after each switch and after the restart. `first` is the reference: later snapshots
 * and the order itself are checked against it. `enter` loads a project's page and returns its
 * frame, so `page` must be assigned anew whenever the project changes. The later part reuses the
 * finished task's card to take over its prompt, change it and send it again.
 */
const samples = join(import.meta.dirname, '../../cloud/media');

function materialIn(home: string): string {
  const folder = join(home, '素材');
  mkdirSync(folder);
  for (const [name, sample] of [
    ['斗笠客', 'hat'],
    ['红灯笼', 'lamp'],
    ['沈青梧', 'lady'],
  ])
    copyFileSync(join(samples, `${sample}.jpg`), join(folder, `${name}.jpg`));
  // The arguments are split at spaces, so none of them may contain one. The file's path is added
  // after the split and may.
  const make = (name: string, args: string) =>
    execFileSync(ffmpeg.path, [...`-f lavfi -i ${args}`.split(' '), join(folder, name)], { stdio: 'ignore' });
  make('雨夜琵琶.mp3', 'sine=duration=3');
  make('推镜.mp4', 'testsrc=size=320x180:rate=12:duration=2 -pix_fmt yuv420p');
  // The Windows line break tests the conversion: the editor's text content shows no break, while
  // the ordered prompt must contain a single \n.
  writeFileSync(join(folder, '开场.txt'), '清晨薄雾里的临江客栈，\r\n檐下灯火未熄。');
  return folder;
}

/**
 * These are the parts of the page's own state that the test waits for. They are optional because a
 * page that is still loading may not have set them.
 */
interface PageState {
  state: {
    projectEditorScope?: { projectId: string };
    projectEditorRestoring?: boolean;
    projectEditorSaveTimer?: unknown;
    projectDraftWrites?: Promise<unknown>;
  };
}
interface Order {
  input: { prompt: string; media: { name: string }[] };
}

/** What the composer holds, as the user sees it. */
const shown = (frame: Frame) =>
  frame.evaluate(() => {
    // Runs inside the page, so it can use only what is defined within this callback.
    const texts = (selector: string) => [...document.querySelectorAll(selector)].map(({ textContent }) => textContent);
    return {
      words: document.querySelector('#editor')?.textContent,
      tags: texts('#editor .ref-tag'),
      pictures: texts('#imageList figcaption'),
      names: [...document.querySelectorAll<HTMLImageElement>('#imageList img')].map(({ alt }) => alt),
      clips: texts('#referenceMediaList .name'),
      waiting: texts('#imageList .state, #referenceMediaList .status:not(.unplayable)').filter(Boolean),
    };
  });

export default {
  title: 'Material dropped into the composer stays with its project when the user switches projects or restarts the program',
  async run({ start, tell }) {
    const app = await start({ as: 'demo' });
    await app.request('POST', '/api/library/projects', { id: 'tea-house', name: '临江客栈' });
    await app.request('POST', '/api/library/projects', { id: 'snow', name: '雪山' });
    // Waits until the page belongs to this project and has finished restoring its draft. Typing
    // earlier could mix with the restored text or be overwritten by it.
    const enter = async (project: string) => {
      const frame = await app.open(`/?project=${project}#generate`);
      await frame.waitForFunction(
        id => {
          const { state } = window as unknown as PageState;
          return state.projectEditorScope?.projectId === id && !state.projectEditorRestoring;
        },
        {},
        project,
      );
      return frame;
    };

    let page = await enter('tea-house');
    const type = (text: string) => app.page.keyboard.type(text);
    const press = (key: KeyInput) => app.page.keyboard.press(key);
    await page.waitForSelector('.model-trigger:enabled');
    await page.click('.model-trigger');
    await (await page.waitForSelector('.model-picker:popover-open .models button:enabled'))?.click();
    // Remembers the chosen model's label, to be compared after the switch and after the restart.
    const model = await page.$eval('.model-trigger', button => button.textContent);

    // One picture is still being uploaded when the project changes.
    const late = app.cloud.arm('hold', { match: { path: '/api/upload-image' } });
    await dropFiles(app.page, page, '#editor', [materialIn(app.home)]);
    // Two of the three pictures are enough here, because the third upload is being held. The sound
    // and the clip must be ready as well.
    await page.waitForFunction(() => {
      const ready = (selector: string) => document.querySelectorAll(selector).length;
      return ready('#imageList .ok') === 2 && ready('#referenceMediaList .btn:enabled') === 1 && ready('.clip.ok') === 1;
    });
    await page.click('#editor');
    // The click can put the caret anywhere in the text. Control and End move it behind the last
    // word, so the mention and the words after it come last.
    await app.page.keyboard.down('Control');
    await press('End');
    await app.page.keyboard.up('Control');
    await type('@');
    await (await page.waitForSelector('#mentionPopup:not(.hidden) button'))?.click();
    await type('走近');
    const first = await shown(page);
    assert.equal(first.pictures.length, 3);
    assert.deepEqual(first.clips, ['推镜.mp4', '雨夜琵琶.mp3']);
    // Any of the three names will do, since the test takes whichever picture the popup offers
    // first.
    assert.match(first.words ?? '', /^清晨薄雾里的临江客栈，檐下灯火未熄。 @(斗笠客|沈青梧|红灯笼) 走近$/);
    tell(`dropped a folder: ${first.pictures.join('、')}, ${first.clips.join('、')} and a text, and named ${first.tags}`);

    page = await enter('snow');
    await page.click('#editor');
    await type('雪落无声');
    const other = await shown(page);
    // Comparing the whole snapshot also shows that no picture, clip or upload state leaked over
    // from the first project.
    assert.deepEqual(other, { words: '雪落无声', tags: [], pictures: [], names: [], clips: [], waiting: [] });
    tell('the other project opened empty');

    page = await enter('tea-house');
    const back = await shown(page);
    assert.deepEqual([back.words, back.tags, back.clips], [first.words, first.tags, first.clips]);
    assert.equal(back.pictures.length, 3);
    assert.equal(await page.$eval('.model-trigger', button => button.textContent), model);
    // Leaving the page broke off the held upload, so its picture now offers a retry. The old
    // request is still held at this point, so the third finished picture must come from the new
    // upload.
    await (await page.waitForSelector('#imageList .failed .state button'))?.click();
    await page.waitForFunction(() => document.querySelectorAll('#imageList .reference.ok').length === 3);
    tell('back in the first project everything was there; a click uploaded the picture whose upload had been interrupted');

    late.release();

    // A draft is saved after a delay. The timer has to be gone before the chain of writes is
    // awaited, or the program could quit with the last change unsaved.
    await page.waitForFunction(() => !(window as unknown as PageState).state.projectEditorSaveTimer);
    await page.evaluate(() => (window as unknown as PageState).state.projectDraftWrites);
    await app.quit();
    await app.start();
    page = await enter('tea-house');
    await page.waitForFunction(() => document.querySelectorAll('#imageList .reference.ok').length === 3);
    const again = await shown(page);
    assert.deepEqual([again.words, again.tags, again.clips], [first.words, first.tags, first.clips]);
    assert.equal(await page.$eval('.model-trigger', button => button.textContent), model);
    page = await enter('snow');
    assert.equal((await shown(page)).words, '雪落无声');
    tell('after a restart everything was still there, in both projects');

    page = await enter('tea-house');
    await page.waitForSelector('#generateBtn:enabled');
    await page.click('#generateBtn');
    await page.waitForSelector('#taskList .task .badge');
    await app.until(() => app.cloud.log.find({ method: 'POST', path: '/api/derodo/v1/videos' }).length === 1);
    const orders = () => app.cloud.log.find({ method: 'POST', path: '/api/derodo/v1/videos' }).map(({ body }) => body as Order);
    assert.match(orders()[0]?.input.prompt ?? '', /^清晨薄雾里的临江客栈，\n檐下灯火未熄。 @\S+ 走近$/);
    // The order lists pictures before clips and sounds, five references here, in the order in
    // which the composer showed them.
    assert.deepEqual(
      orders()[0]?.input.media.map(({ name }) => name),
      [...first.names, ...first.clips],
    );
    assert.equal((await shown(page)).words, '');
    await (await page.waitForSelector('.task-preview-button'))?.click();
    // A position beyond 0.1 seconds shows that the video is really playing and hasn't merely been
    // loaded.
    await page.waitForFunction(() => (document.querySelector<HTMLVideoElement>('#videoModal video')?.currentTime ?? 0) > 0.1);
    await press('Escape');
    await page.waitForSelector('#videoModal:not([open])');
    tell(`one order with ${orders()[0]?.input.media.length} references; the video plays, and the composer is empty again`);

    await page.click('.prompt summary');
    await fill(page, '#fixedPromptInput', '胶片颗粒');
    // The editor is empty after the order, so only the fixed text is left to send. Escape
    // declines, and the later wait for exactly two orders would fail if this press had made one.
    await page.click('#generateBtn:enabled');
    await page.waitForSelector('#siteConfirmDialog[open] ::-p-text(只用固定内容生成？)');
    await press('Escape');
    await page.waitForSelector('#siteConfirmDialog:not([open])');
    // Emptied so that the fixed text doesn't become part of the next order.
    await fill(page, '#fixedPromptInput', '');
    tell('another press asked before it ordered a video of the fixed text alone');

    await (await page.waitForSelector('.task-actions ::-p-text(使用提示词)'))?.click();
    await page.waitForSelector('#editor .ref-tag');
    const taken = await shown(page);
    // The fallback is a dash because every string ends with an empty one, which would let the
    // check pass without any words.
    assert(taken.words?.endsWith(first.words?.trim() ?? '-'), taken.words);
    assert.deepEqual([taken.names, taken.clips], [first.names, first.clips]);

    await (await page.waitForSelector('.task-actions ::-p-text(修改提示词)'))?.click();
    await page.waitForSelector('#editPromptModal[open]');
    // Typed without a click first, so the dialog must open with the caret at the end. The check on
    // the prompt's ending depends on that.
    await type('，回头');
    await page.click('#sendEditedPromptBtn');
    await app.until(() => orders().length === 2);
    const changed = orders()[1]?.input;
    assert.match(changed?.prompt ?? '', /@图\d 走近，回头$/);
    assert.equal(changed?.media.length, orders()[0]?.input.media.length);
    tell('a changed prompt was sent as a new order, with the same references named by their numbers');

    await (await page.waitForSelector('.task-actions ::-p-text(修改提示词)'))?.click();
    await page.waitForSelector('#editPromptModal[open]');
    await type('，停步');
    // Going to another page closes the dialog without a question. The unsent text must then
    // survive a visit to the other project.
    await app.open('/#services');
    await page.waitForSelector('#editPromptModal:not([open])');
    await enter('snow');
    page = await enter('tea-house');
    // Opens the dialog, returns its text and leaves it open, so the dialog must be closed before
    // the next call.
    const change = async () => {
      await (await page.waitForSelector('.task-actions ::-p-text(修改提示词)'))?.click();
      await page.waitForSelector('#editPromptModal[open]');
      return page.$eval('#editEditor', ({ textContent }) => textContent);
    };
    assert.match((await change()) ?? '', /，停步$/);
    await page.click('#closeEditPromptBtn');
    await (await page.waitForSelector('dialog[open] ::-p-text(放弃修改)'))?.click();
    await page.waitForSelector('#editPromptModal:not([open])');
    // Once the change was discarded, the dialog starts from the task's own prompt again.
    assert.doesNotMatch((await change()) ?? '', /停步/);
    await page.click('#closeEditPromptBtn');
    await page.waitForSelector('#editPromptModal:not([open])');
    tell('a changed prompt was kept while the user looked at other pages, and went only after a question');

    // Setting a value from code fires no event, so the change event that the page listens for is
    // sent by hand.
    const choose = (id: string, value: string) =>
      page.$eval(
        id,
        (select, value) => Object.assign(select, { value }).dispatchEvent(new Event('change', { bubbles: true })),
        value,
      );
    const status = () => page.$eval('#statusLine', line => line.textContent);
    page = await enter('tea-house');
    await choose('#derodoModel', 'rozudovu-2-pro');
    await choose('#ratioGroup', 'adaptive');
    page = await enter('snow');
    // The choices made in the first project must not leave a message in this one.
    assert.equal(await status(), '');
    await choose('#derodoModel', 'yunjing-2-lite');
    const drawing = join(app.home, '标志.svg');
    // The drawing states no width or height, only a view box of 4 by 3, and contains HTML, so the
    // upload has to cope with both.
    const caption = '<foreignObject width="4" height="3"><p xmlns="http://www.w3.org/1999/xhtml">标志</p></foreignObject>';
    writeFileSync(drawing, `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 4 3">${caption}</svg>`);
    await dropFiles(app.page, page, '#editor', [drawing, join(app.home, '素材/雨夜琵琶.mp3')]);
    await page.waitForSelector('#imageList .reference.ok');
    // Read only after the drawing has finished uploading, because that success must not replace
    // the message about the refused sound.
    assert.equal(await status(), '当前模型最多选择 0 个参考音频');
    page = await enter('tea-house');
    // The other project's model was changed in between, which must not touch the ratio stored
    // here.
    assert.equal(await page.$eval('#ratioGroup', select => (select as HTMLSelectElement).value), 'adaptive');
    tell('an SVG was uploaded; the message about a refused sound stayed in view; the first project got its own ratio back');
  },
} satisfies Journey;
