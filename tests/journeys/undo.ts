// Orders a video, undoes the emptying of the composer, and orders again: each undo brings the references back with their words.
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { dropFiles } from '../drop-files.ts';
import type { Journey } from '../journey.ts';

const samples = join(import.meta.dirname, '../../cloud/media');

/**
 * Holds the address of each picture as well as its name, so comparing two orders also shows
 * whether the same files were sent.
 */
interface Order {
  input: { prompt: string; media: { name: string; url: string }[] };
}

export default {
  title: 'Undo after an order, a removed picture and an emptied composer brings back the references with their words',
  async run({ start, tell }) {
    const app = await start({ as: 'demo' });
    await app.request('POST', '/api/library/projects', { id: 'tea-house', name: '临江客栈' });
    const page = await app.open('/?project=tea-house#generate');
    const { keyboard } = app.page;
    // Control is released at the end. If it stayed down, text typed later would act as shortcuts.
    const withControl = async (key: 'z' | 'y') => {
      await keyboard.down('Control');
      await keyboard.press(key);
      await keyboard.up('Control');
    };
    const orders = () => app.cloud.log.find({ method: 'POST', path: '/api/derodo/v1/videos' }).map(({ body }) => body as Order);
    // Works out the expected number before the click and waits for exactly that many, so the
    // returned input belongs to this order.
    const order = async () => {
      const number = orders().length + 1;
      await page.waitForSelector('#generateBtn:enabled');
      await page.click('#generateBtn');
      await app.until(() => orders().length === number);
      return orders().at(-1)?.input;
    };
    // Takes words and pictures in one step, so both come from the same moment. The trim drops the
    // space that a mention leaves at the end.
    const shown = () =>
      page.evaluate(() => ({
        words: document.querySelector('#editor')?.textContent?.trim(),
        pictures: [...document.querySelectorAll<HTMLImageElement>('#imageList img')].map(({ alt }) => alt),
      }));

    await page.waitForSelector('.model-trigger:enabled');
    await page.click('.model-trigger');
    await (await page.waitForSelector('.model-picker:popover-open .models button:enabled'))?.click();
    await dropFiles(app.page, page, '#editor', [join(samples, 'hat.jpg'), join(samples, 'lamp.jpg')]);
    // Both pictures must be ready before the mention, because the popup is searched for one of
    // them by name.
    await page.waitForFunction(() => document.querySelectorAll('#imageList .ok').length === 2);
    await page.click('#editor');
    await keyboard.type('@');
    await (await page.waitForSelector('#mentionPopup:not(.hidden) ::-p-text(hat)'))?.click();
    await keyboard.type('走过长街');
    const written = await shown();
    // The starting point for the later comparisons. Only "hat" is mentioned, while "lamp" is
    // attached without a word in the prompt.
    assert.deepEqual(written, { words: '@hat 走过长街', pictures: ['hat', 'lamp'] });

    const first = await order();
    assert.equal(first?.media.length, 2);
    const empty = { words: '', pictures: [] };
    // Ordering empties the composer, and this emptying is what the following undo has to take
    // back.
    assert.deepEqual(await shown(), empty);
    await withControl('z');
    assert.deepEqual(await shown(), written);
    // The new order must be seen although this filter hides it. The wait for two visible cards
    // succeeds only if ordering leaves the filter.
    await page.click('[data-studio-task-filter="failed"]');
    assert.deepEqual(await order(), first);
    await page.waitForFunction(() => document.querySelectorAll('#taskList > .task:not([hidden])').length === 2);
    tell(`the order after the undo has the same prompt and the same ${first?.media.length} pictures, and its card is in view`);

    await withControl('z');
    await page.click('#imageList [aria-label="删除 hat"]');
    // Removing the picture also takes its mention out of the prompt, so the undo has to restore
    // two things in one step.
    assert.deepEqual(await shown(), { words: '走过长街', pictures: ['lamp'] });
    await withControl('z');
    assert.deepEqual(await shown(), written);
    // Redo leaves the composer without "hat". The next two steps start from this state and must
    // return to it.
    await withControl('y');
    assert.deepEqual(await shown(), { words: '走过长街', pictures: ['lamp'] });
    tell('a removed picture came back with its name in the prompt, and redo removed both again');

    await (await page.waitForSelector('.task-actions ::-p-text(使用提示词)'))?.click();
    // The task's prompt and pictures replace what was in the composer, instead of being added to
    // it.
    assert.deepEqual(await shown(), written);
    await withControl('z');
    assert.deepEqual(await shown(), { words: '走过长街', pictures: ['lamp'] });
    await page.click('#clearAllBtn');
    assert.deepEqual(await shown(), empty);
    await withControl('z');
    assert.deepEqual(await shown(), { words: '走过长街', pictures: ['lamp'] });
    tell('one undo returned the user’s own prompt and pictures after 使用提示词, and one after 清空内容');

    await app.request('POST', '/api/library/projects', { id: 'ferry', name: '渡口' });
    // A click could miss the folded field while the page still moves.
    await page.$eval('.prompt details', one => one.setAttribute('open', ''));
    // The same check for a field on each of two pages. The addresses differ in form, but both name
    // the project.
    for (const [addressOf, field] of [
      [(id: string) => `/?project=${id}#generate`, '#fixedPromptInput'],
      [(id: string) => `/image.html?project=${id}`, '#imagePrompt'],
    ] as const) {
      // Opens the project and waits until the field has exactly this text. Typing sooner could mix
      // with a text that is still being loaded.
      const holds = async (id: string, text: string) => {
        const frame = await app.open(addressOf(id));
        await app.until(async () => (await frame.$eval(field, one => (one as HTMLTextAreaElement).value)) === text);
        return frame;
      };
      // The field keeps the focus in the other projects.
      await (await holds('tea-house', '')).focus(field);
      await keyboard.type('胶片颗粒');
      await holds('ferry', '');
      await keyboard.type('竖屏');
      await holds('tea-house', '胶片颗粒');
      // Two undos would reach the other project's "竖屏" if the history were shared. Two redos then
      // have to bring back this project's own text, which the next lines check in both projects.
      for (const key of ['z', 'z', 'y', 'y'] as const) await withControl(key);
      await holds('ferry', '竖屏');
      await holds('tea-house', '胶片颗粒');
    }
    tell('undo and redo in the texts of one project brought nothing from another project');
  },
} satisfies Journey;
