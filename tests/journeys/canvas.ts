// Builds a board, exports it and imports it again, with real pointer and key events.
import assert from 'node:assert/strict';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Frame, KeyInput } from 'puppeteer-core';
import { PAGE_FILE_PATH } from '../../app/rules/manual-downloads.ts';
import { objectOf } from '../../app/rules/records.ts';
import type { CanvasBoard, Point } from '../../app/ui/canvas/board/document.ts';
import { act, chooseVideoModel, middleOf, ORDER_VIDEO, openCanvas, saved, storedBoard, storedBoards } from '../canvas-page.ts';
import { agree, downloadFolder, says } from '../finished-videos.ts';
import { enter } from '../fields.ts';
import type { App } from '../harness.ts';
import { CREATE, picturesMade, sha256 } from '../image-page.ts';
import type { Journey } from '../journey.ts';

const TEXT = '千盏河灯顺流而下，雨刚停。';
const REVERSE = { method: 'POST', path: '/api/script-assets/storyboard' };
const [WORDS, PICTURE, VIDEO] = ['[data-type="text"]', '[data-type="image"]', '[data-type="video"]'];

const shifted = ({ x, y }: Point, right: number, down: number) => ({ x: x + right, y: y + down });
const cardCount = (page: Frame, count: number) =>
  page.waitForFunction(n => document.querySelectorAll('.node').length === n, {}, count);

/**
 * Compares the field's value, because typed text doesn't show in a textarea's textContent.
 */
const holds = (page: Frame, selector: string, text: string) =>
  page.waitForFunction((where, what) => document.querySelector<HTMLTextAreaElement>(where)?.value === what, {}, selector, text);

async function holding(app: App, key: KeyInput, work: () => Promise<unknown>): Promise<void> {
  await app.page.keyboard.down(key);
  await work();
  await app.page.keyboard.up(key);
}

const control = (app: App, key: KeyInput) => holding(app, 'Control', () => app.page.keyboard.press(key));

/**
 * The steps give the board several pointer moves, as a hand would. The optional work runs while
 * the button is still down, which lets a caller watch the board in the middle of a drag.
 */
async function drag({ page: { mouse } }: App, from: Point, to: Point, meanwhile?: () => Promise<void>): Promise<void> {
  await mouse.move(from.x, from.y);
  await mouse.down();
  await mouse.move(to.x, to.y, { steps: 3 });
  await meanwhile?.();
  await mouse.up();
}

async function clickAt(app: App, page: Frame, selector: string): Promise<void> {
  const { x, y } = await middleOf(page, selector);
  await app.page.mouse.click(x, y);
}

/** Shows the whole board, with no panel over it. */
async function overview(app: App, page: Frame): Promise<void> {
  await act(page, 'fit');
  await app.page.keyboard.press('Escape');
  await page.waitForSelector('#nodeActions', { hidden: true });
}

/**
 * The overview comes first because both ends are found as points on the screen and must be
 * visible. The last click selects the target card, so callers can go on with its settings.
 */
async function link(app: App, page: Frame, from: string, to: string): Promise<void> {
  await overview(app, page);
  await drag(app, await middleOf(page, `${from} [data-port="out"]`), await middleOf(page, `${to} header`));
  await clickAt(app, page, `${to} header`);
}

/**
 * Expects an empty board with the keyboard on it, and leaves three linked cards in the order text,
 * picture, video. Later steps rely on this order when they use indexes.
 */
async function generate(app: App, page: Frame): Promise<void> {
  const ownService = app.cloud.arm('image.config', { settings: { source: 'custom' } });
  // Holding the configuration back shows the time before the price is known, in which the button
  // must stay disabled.
  const slow = app.cloud.arm('hold', { match: { path: '/api/image-generation/config' } });
  await app.page.keyboard.press('t');
  await app.page.keyboard.sendCharacter(TEXT);
  const field = `${WORDS} textarea`;
  // Escape ends the typing before undo and redo are pressed. The sentence counts as one step: undo
  // leaves the field empty, and redo brings all of it back.
  await app.page.keyboard.press('Escape');
  await control(app, 'z');
  await holds(page, field, '');
  await page.click(field);
  await app.page.keyboard.press('Escape');
  await control(app, 'y');
  await holds(page, field, TEXT);
  await act(page, 'image', '#toolBar');
  await link(app, page, WORDS, PICTURE);
  await says(page, '#inspectorRefs', '文本1');
  await page.waitForSelector('[data-action="generate-image"]:disabled');
  slow.release();
  await says(page, '#generationNote', '使用已配置的生图 API');
  // The cloud now charges for pictures, while the page still shows the user's own service. The
  // first press must notice this, show the price and send nothing; only the second press orders.
  ownService.disarm();
  await act(page, 'generate-image');
  await says(page, '.toast', '尚未提交');
  await says(page, '#generationNote', '预计 ¥');
  assert.equal(app.cloud.log.find(CREATE).length, 0);

  // The answer is held back until a drag is under way.
  await page.evaluate(() => {
    // The order reaches the cloud at once, and only the page learns of it late. The first pointer
    // move with a button pressed releases the answer, and the mark on the body tells the test that
    // the page has it.
    const send = window.fetch;
    const held = new Promise(release => document.addEventListener('pointermove', event => event.buttons && release(true)));
    window.fetch = async (...call) => {
      const reply = await send(...call);
      if (call[0] !== '/api/image-generation/jobs') return reply;
      await held;
      document.body.dataset.answered = 'true';
      return reply;
    };
  });
  await act(page, 'generate-image');
  await says(page, '.node-generation-status', '正在提交');
  const title = await middleOf(page, `${WORDS} header`);
  await drag(app, title, shifted(title, 0, 60), async () => {
    await page.waitForSelector('body[data-answered]');
    // The answer has arrived, but the button is still down. After 30 more moves, from 61 to 90
    // pixels below the start, the card must still say that it is submitting. The picture may
    // appear only when the drag has ended.
    for (let step = 1; step <= 30; step++) await app.page.mouse.move(title.x, title.y + 60 + step);
    await says(page, '.node-generation-status', '正在提交');
  });
  await page.waitForSelector(`${PICTURE} > img`);
  // Nothing was typed into the picture card, so its prompt can only have come along the link from
  // the text card. The list also proves that there was one order.
  assert.deepEqual(
    app.cloud.log.find(CREATE).map(({ body }) => objectOf(body).prompt),
    [TEXT],
  );

  await act(page, 'video', '#toolBar');
  await link(app, page, PICTURE, VIDEO);
  await chooseVideoModel(page);
  await page.click('#nodePrompt');
  await app.page.keyboard.sendCharacter('镜头推近 @');
  await page.locator('#promptMentions button').click();
  await says(page, '#generationNote', '预计 ¥1.75');
  const { models } = app.cloud.inside.catalog;
  const { resolutions = [] } = models.get('yunjing-2-pro') ?? {};
  // Doubles the price after the page has shown it: ¥1.75 becomes ¥3.50. The first press must
  // report the change without ordering, and the second orders at the new price.
  models.patch('yunjing-2-pro', { resolutions: resolutions.map(tier => ({ ...tier, price: 2 * tier.price })) });
  await act(page, 'generate-video');
  await says(page, '.toast', '价格刚刚调整为 ¥3.50，尚未提交');
  await says(page, '#generationNote', '预计 ¥3.50');
  assert.equal(app.cloud.log.find(ORDER_VIDEO).length, 0);
  await act(page, 'generate-video');
  await says(page, VIDEO, '1 段视频已完成');
  // The duration is NaN until the video's data has been read, and NaN > 0 is false, so this waits
  // for a file that can really be played.
  await page.waitForFunction(() => (document.querySelector('video')?.duration ?? 0) > 0);
  assert.equal(app.cloud.log.find(ORDER_VIDEO).length, 1);
  assert.equal((await storedBoard(page)).videoJobs?.[0]?.request.prompt, '镜头推近 @参考图1');
}

async function reversePrompt(app: App, page: Frame): Promise<void> {
  await overview(app, page);
  await clickAt(app, page, `${PICTURE} header`);
  await act(page, 'reverse-prompt');
  // The button is enabled only when there is an answer to fill in, so this click also waits for
  // the analysis to end.
  await page.locator('#reverseFill:enabled').click();
  await says(page, '.toast', '已填入图片提示词');
  await page.waitForSelector('#reverseDialog', { hidden: true });
  // The second undo restores the board from before the analysis. The card must still have the answer.
  await act(page, 'undo');
  await act(page, 'undo');
  // Index 1 is the picture card, the second one added.
  assert.ok((await storedBoard(page)).nodes[1]?.reversePrompt?.result);
  await act(page, 'redo');
  await act(page, 'redo');
  assert.match((await storedBoard(page)).nodes[1]?.prompt ?? '', /电影感/);
  // Undo and redo moved over the analysis twice, and neither may order it again.
  assert.equal(app.cloud.log.find(REVERSE).length, 1);

  await clickAt(app, page, `${PICTURE} header`);
  await act(page, 'reverse-prompt');
  const answer = () => page.$eval('#reverseResult', field => (field as HTMLTextAreaElement).value);
  const paid = await answer();
  // A change that is taken back is no reason for a question.
  for (const text of [`${paid}。`, paid]) await enter(page, '#reverseResult', text);
  // The text equals the paid answer again, so this run goes ahead without a question and meets the
  // refusal. The answer must survive in the field as well as in the stored board.
  app.cloud.arm('refuse', { status: 402, match: REVERSE });
  await page.click('#reverseRun');
  await page.waitForSelector('#reverseStatus.failed');
  assert.equal(await answer(), paid);
  assert.equal((await storedBoard(page)).nodes[1]?.reversePrompt?.result, paid);
  // Now the field holds the user's own words. Running again has to ask first: cancelling keeps
  // them, and agreeing replaces them with the new answer, which is the same text as the paid one.
  await enter(page, '#reverseResult', '我的提示词');
  await page.click('#reverseRun');
  await says(page, '.site-confirm[open]', '替换你修改过的内容');
  await page.click('[data-answer="cancel"]');
  assert.equal(await answer(), '我的提示词');
  await says(page, '#reverseRun', '继续反推');
  await page.click('#reverseRun');
  await agree(page);
  await holds(page, '#reverseResult', paid);
  await page.click('#reverseDialog .close');
  await page.waitForSelector('#reverseDialog', { hidden: true });
}

/**
 * Works on the three cards left by generate and ends with five, in two groups and with three
 * links. The export and import checks use that board.
 */
async function arrange(app: App, page: Frame): Promise<void> {
  const { mouse } = app.page;
  await overview(app, page);
  await clickAt(app, page, `${WORDS} header`);
  await holding(app, 'Shift', () => clickAt(app, page, `${PICTURE} header`));
  await control(app, 'g');
  await says(page, '#selectionBar', '2 个节点 · 1 组');
  const before = await storedBoard(page);
  const title = await middleOf(page, '.group > span');
  await drag(app, title, shifted(title, 0, 40));
  // How far a card moves on the board depends on the zoom, so only the direction is compared: both
  // grouped cards go down, and the video outside the group stays.
  const moved = (await storedBoard(page)).nodes.map(({ y }, index) => Math.sign(y - (before.nodes[index]?.y ?? 0)));
  assert.deepEqual(moved, [1, 1, 0]);

  await control(app, 'd');
  await cardCount(page, 5);
  await control(app, 'z');
  await cardCount(page, 3);
  await control(app, 'y');
  const { nodes, edges, view } = await storedBoard(page);
  // Two cards are copied: 3 + 2 = 5. The two links gain a copy of the one inside the group, which
  // makes 3. The three group values are the old group, the group of the copies, and undefined for
  // the video.
  assert.deepEqual([nodes.length, edges.length, new Set(nodes.map(node => node.groupId)).size], [5, 3, 3]);

  // A point just above the tool bar, expected to be free of cards, so that the drag moves the
  // board: 30 to the right raises x, 20 upwards lowers y, and the zoom stays.
  const empty = shifted(await middleOf(page, '#toolBar'), 0, -50);
  await drag(app, empty, shifted(empty, 30, -20));
  const panned = (await storedBoard(page)).view;
  assert.ok(panned.x > view.x && panned.y < view.y && panned.z === view.z);
  // A turn of the wheel this large must end at 20%.
  await holding(app, 'Control', () => mouse.wheel({ deltaY: 5000 }));
  await says(page, '#zoomBar', '20%');
  const corner = shifted(await middleOf(page, '#viewport'), -350, -250);
  await overview(app, page);
  await act(page, 'zoom-out');
  // Draws a selection box from 470 left and 350 above the middle of the viewport to 470 right and
  // 310 below it. Zooming out once after the fit leaves room around the cards, so the box can take
  // in all five.
  await holding(app, 'Shift', () => drag(app, shifted(corner, -120, -100), shifted(corner, 820, 560)));
  await says(page, '#selectionBar', '5 个节点 · 2 组');
  await mouse.click(empty.x, empty.y, { button: 'right' });
  await says(page, '#canvasMenu', '添加到画布');
  await app.page.keyboard.press('Escape');
}

/** A board without its ids, to compare it with a copy. */
function shapeOf({ nodes, edges }: CanvasBoard) {
  // A copy has new ids, so each id is replaced by the index of the first card that has it. Cards 0
  // and 1 in one group both give 0, and a card without a group gives -1. Equal boards then compare
  // as equal, whatever their ids are.
  const first = (field: 'id' | 'groupId' | 'asset', id?: string) => nodes.findIndex(node => id && node[field] === id);
  return {
    cards: nodes.map(({ type, name, x, y, text, groupId, asset }) => [
      type,
      name,
      x,
      y,
      text,
      first('groupId', groupId),
      first('asset', asset),
    ]),
    links: edges.map(({ from, to }) => [first('id', from), first('id', to)]),
  };
}

async function importFile(app: App, page: Frame, content: string, answer: string): Promise<void> {
  // Naming the file after its content keeps the damaged and the sound export apart.
  const file = join(app.home, `${sha256(Buffer.from(content))}.json`);
  writeFileSync(file, content);
  // An old message would be taken for the answer to this import, so it is removed first.
  await page.evaluate(() => document.querySelector('.toast')?.remove());
  const [chooser] = await Promise.all([app.page.waitForFileChooser(), act(page, 'import')]);
  await chooser.accept([file]);
  const said = await page.waitForFunction(() => document.querySelector('.toast')?.textContent);
  assert.equal(await said.jsonValue(), answer);
}

/**
 * The bytes are spread into a plain array, because a result crosses from the page to the test as
 * JSON, which would not keep a typed array.
 */
const pictureShown = async (page: Frame) =>
  sha256(
    Uint8Array.from(
      await page.$eval(`${PICTURE} > img`, async img => [...(await (await fetch(img.getAttribute('src') ?? '')).bytes())]),
    ),
  );

export default {
  title: 'A board makes a picture and a video along its links, and keeps its content through undo, export, import and a restart',
  async run({ start, tell }) {
    const app = await start({ as: 'demo' });
    await app.request('POST', '/api/library/projects', { id: 'inn', name: '临江客栈' });
    let page = await openCanvas(app, 'inn');
    await act(page, 'new');
    await saved(page);
    // Clicks near the corner of the empty board, so that the single key pressed next reaches the
    // board as a shortcut.
    await page.click('#viewport', { offset: { x: 40, y: 40 } });
    await generate(app, page);
    tell('a picture and a video were made along links; the picture appeared only after a drag had ended');
    await reversePrompt(app, page);
    await arrange(app, page);
    tell(
      'a reverse prompt kept its answer through undo and until the next one came; cards were grouped, dragged and duplicated; the board was panned and zoomed',
    );

    await page.evaluate(() => {
      // Every store write in this frame fails as if the disk were full, until the board's name is
      // edited. Leaving the board must then be refused with its five cards still in place, and
      // typing the new name both repairs the store and causes the next save.
      const { put } = IDBObjectStore.prototype;
      IDBObjectStore.prototype.put = () => {
        throw new DOMException('full', 'QuotaExceededError');
      };
      document.querySelector('#boardName')?.addEventListener('input', () => Object.assign(IDBObjectStore.prototype, { put }));
    });
    await act(page, 'boards', '#canvasHeader');
    await says(page, '#saveStatus', '保存失败 · 请导出备份');
    await cardCount(page, 5);
    await enter(page, '#boardName', '灯会/分镜');
    // Taken after the save with the new name, as the state that the exported file and its import
    // must match.
    const original = await storedBoard(page);

    const folder = downloadFolder(app);
    // The download begins late, as if the user took a while to choose the folder.
    await page.evaluate(path => {
      const send = window.fetch;
      const chosen = new Promise(release => document.addEventListener('chosen', release));
      window.fetch = (...call) => (String(call[0]).startsWith(path) ? chosen.then(() => send(...call)) : send(...call));
    }, PAGE_FILE_PATH);
    await act(page, 'export');
    // The board is changed and changed back while its export waits. A second export of the same
    // board must be refused until the first is done.
    await act(page, 'audio', '#toolBar');
    await cardCount(page, 6);
    await act(page, 'undo');
    await act(page, 'export');
    await says(page, '.toast', '这张画布正在导出');
    await page.evaluate(() => document.dispatchEvent(new Event('chosen')));
    // The slash in the board's name can't stand in a file name and becomes an underscore.
    const file = join(folder, '灯会_分镜.davedu-canvas.json');
    await app.until(() => existsSync(file) && readFileSync(file, 'utf8').endsWith('"}}'));
    const exported = readFileSync(file, 'utf8');
    // Only the first picture address is altered, so one bad asset must be enough to refuse the
    // whole file without adding a board.
    const damaged = exported.replace('"data:image/', '"data:text/');
    await act(page, 'boards', '#canvasHeader');
    await importFile(app, page, damaged, '画布素材格式无效。');
    assert.equal((await storedBoards(page)).length, 1);
    await importFile(app, page, exported, '画布已导入为独立副本');
    const copy = await storedBoard(page);
    assert.notEqual(copy.id, original.id);
    assert.deepEqual(shapeOf(copy), shapeOf(original));
    tell('a failed save kept the board; a damaged file was refused; importing the exported file made an equal board');

    await app.quit();
    await app.start();
    page = await openCanvas(app, 'inn', copy.id);
    assert.deepEqual((await storedBoard(page)).nodes, copy.nodes);
    // The picture card and its duplicate show the same file, so the first one's hash is compared
    // with the only picture ever made.
    assert.deepEqual([await pictureShown(page)], await picturesMade(app));
    await page.waitForFunction(() => (document.querySelector('video')?.duration ?? 0) > 0);
    await act(page, 'boards', '#canvasHeader');
    await says(page, '#libraryCount', '共 2 个画布');
    await page.locator('#libraryCards .removes').click();
    await agree(page);
    await says(page, '.toast', '画布已删除');
    assert.deepEqual((await storedBoards(page)).map(shapeOf), [shapeOf(original)]);
    tell('everything was there after a restart; the copy was deleted');

    await act(page, 'new');
    await saved(page);
    await act(page, 'text', '#toolBar');
    await app.page.keyboard.sendCharacter(TEXT);
    await act(page, 'config', '#toolBar');
    await overview(app, page);
    await drag(app, await middleOf(page, `${WORDS} [data-port="out"]`), await middleOf(page, '[data-type="config"] header'));
    const { id } = await storedBoard(page);
    await app.reload();
    page = await openCanvas(app, 'inn', id);
    const ordered = () => app.cloud.log.find(CREATE).length;
    // Orders are counted from here, as earlier parts of the test have already placed some.
    const before = ordered();
    const button = '.config-body > button:last-child:enabled';
    await clickAt(app, page, button);
    await app.until(() => ordered() === before + 1);
    tell('after a reload, the first press on a configuration card’s button ordered a picture');

    // The first job has to finish before the reload, so that the next press begins a new order.
    await says(page, '.node-generation-status', '已生成 1 张图片');
    // With the configuration refused, the page opens without a price. The first press shows it and
    // the count stays at before + 1; the second press orders and raises it to before + 2.
    app.cloud.arm('refuse', { status: 503, match: { path: '/api/image-generation/config' } });
    await app.reload();
    page = await openCanvas(app, 'inn', id);
    await clickAt(app, page, button);
    await says(page, '.toast', '价格为 ¥');
    assert.equal(ordered(), before + 1);
    await clickAt(app, page, button);
    await app.until(() => ordered() === before + 2);
    tell('while the price was unknown, a press only showed it');
  },
} satisfies Journey;
