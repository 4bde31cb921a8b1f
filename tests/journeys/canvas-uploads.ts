// A reference can take most of a minute to upload. Only the card that waits for it is locked.
import assert from 'node:assert/strict';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { objectOf } from '../../app/rules/records.ts';
import { act, middleOf, openCanvas, saved, storedBoard } from '../canvas-page.ts';
import { says } from '../finished-videos.ts';
import { CREATE } from '../image-page.ts';
import type { Journey } from '../journey.ts';
import { picture } from '../works-steps.ts';

const UPLOAD = { method: 'POST', path: '/api/upload-image' };

export default {
  title: 'While the reference of a card is uploaded, the board takes input, and then one picture is ordered',
  async run({ start, tell }) {
    const app = await start({ as: 'demo' });
    await app.request('POST', '/api/library/projects', { id: 'inn', name: '临江客栈' });
    const page = await openCanvas(app, 'inn');
    await act(page, 'new');
    await saved(page);
    await act(page, 'image', '#toolBar');
    const file = join(app.home, '灯.png');
    // The picture comes as a data address; the part after its comma is the base64 content of the
    // file.
    writeFileSync(file, Buffer.from((await picture('#a63')).split(',')[1]!, 'base64'));
    // Waiting for the file chooser has to begin before the click that opens it, or the event could
    // be missed.
    const [chooser] = await Promise.all([app.page.waitForFileChooser(), act(page, 'node-references')]);
    await chooser.accept([file]);
    await says(page, '#inspectorRefs', '参考图1');
    await page.focus('#nodePrompt');
    await app.page.keyboard.sendCharacter('千盏河灯');

    // Everything until the release happens during the upload: the text is written, another board
    // is refused and the same board is opened again from the library.
    const upload = app.cloud.arm('hold', { match: UPLOAD });
    await act(page, 'generate-image');
    await says(page, '.node-generation-status', '正在上传参考素材…');
    await says(page, '#generateCanvasImage:disabled', '生成中…');
    await act(page, 'text', '#toolBar');
    await app.page.keyboard.sendCharacter('雨刚停');
    await act(page, 'boards', '#canvasHeader');
    await act(page, 'new');
    await says(page, '.toast', '请稍候再打开其他画布');
    await page.locator('#libraryCards .open-board').click();
    // No order may go out before the reference is there, since the order has to carry it.
    assert.equal(app.cloud.log.find(CREATE).length, 0);
    upload.release();
    await says(page, '.node-generation-status', '已生成 1 张图片');
    assert.equal((await storedBoard(page)).nodes.find(({ type }) => type === 'text')?.text, '雨刚停');
    const orders = app.cloud.log.find(CREATE).map(({ body }) => objectOf(body));
    assert.deepEqual([orders.length, typeof orders[0]?.referenceImage], [1, 'string']);
    tell(
      'a text was written and the board was left and opened again during the upload; one picture was ordered, with its reference',
    );

    const second = app.cloud.arm('hold', { match: UPLOAD });
    // The click below goes to a point on the screen, so the whole board is brought into view
    // first. The text card was the last one added; the selector picks the card with a generation
    // status, and clicking its header selects it for the next order.
    await act(page, 'fit');
    const { x, y } = await middleOf(page, '.node:has(.node-generation-status) header');
    await app.page.mouse.click(x, y);
    await act(page, 'generate-image');
    await says(page, '.node-generation-status', '正在上传参考素材…');
    await act(page, 'node-remove');
    second.release();
    // Waits until the page agrees to a restart, treating a rejection as "not yet". Counting the
    // orders right after the release could pass too early, before a wrong order had time to be
    // sent.
    await app.until(() => page.evaluate(() => window.DaveduUpdateRestartPage!({}).catch(() => false)));
    // The one order is the one from the first part of the test.
    assert.equal(app.cloud.log.find(CREATE).length, 1);
    tell('nothing was ordered for a card that was deleted during the upload');
  },
} satisfies Journey;
