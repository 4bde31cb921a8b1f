// Steps and checks that several journeys of the canvas share.
import type { Frame } from 'puppeteer-core';
import { databases } from '../app/rules/databases.ts';
import type { CanvasBoard, Point } from '../app/ui/canvas/board/document.ts';
import type { App } from './harness.ts';

export const ORDER_VIDEO = { method: 'POST', path: '/api/derodo/v1/videos' };

export async function openCanvas(app: App, project: string, board = ''): Promise<Frame> {
  // Without a board, the template adds nothing after the project. With project p and board b, the
  // address is /canvas.html?project=p#board=b.
  const page = await app.open(`/canvas.html?project=${project}${board && `#board=${board}`}`);
  await page.waitForSelector('#canvasApp:not([inert])');
  if (board) await page.waitForSelector('#canvasApp:not(.library-open)');
  return page;
}

/**
 * The locator waits until the button can be clicked. `within` limits the search to one part of the
 * page when several buttons share an action.
 */
export const act = (page: Frame, action: string, within = ''): Promise<void> =>
  page.locator(`${within} [data-action="${action}"]:enabled`).click();

export const saved = (page: Frame): Promise<unknown> =>
  page.waitForFunction(() => document.querySelector('#saveStatus')?.textContent === '已保存到本机');

/**
 * The function runs inside the page and can't see this module's imports, so the database's name is
 * passed as an argument.
 */
export const storedBoards = (page: Frame): Promise<CanvasBoard[]> =>
  page.evaluate(async name => {
    // Listens for success alone, so a request that fails leaves the caller waiting.
    const settled = <T>(request: IDBRequest<T>) =>
      new Promise<T>(done => request.addEventListener('success', () => done(request.result)));
    const db = await settled(indexedDB.open(name));
    const records = await settled(db.transaction('boards').objectStore('boards').getAll());
    // An open connection would hold up a later upgrade or deletion of the database.
    db.close();
    return records.map(record => record.document);
  }, databases.creativeCanvas.name);

/** Waits until the open board is saved, and returns it as it is stored. */
export async function storedBoard(page: Frame): Promise<CanvasBoard> {
  // Saving has to finish before the read, or the database could still hold the board as it was
  // before the last change.
  await saved(page);
  const address = await page.evaluate(() => location.hash);
  const board = (await storedBoards(page)).find(({ id }) => address === `#board=${id}`);
  if (!board) throw new Error(`No board is stored for ${address}.`);
  return board;
}

/** Waits until new cards have stopped moving. Returns the middle of the element, as a point in the window. */
export async function middleOf(page: Frame, selector: string): Promise<Point> {
  await page.waitForFunction(() => !document.querySelector('.node-enter'));
  // An element that is in the page but not displayed has no box, and ends in the error below.
  const box = await (await page.waitForSelector(selector))?.boundingBox();
  if (!box) throw new Error(`${selector} isn't shown.`);
  return { x: box.x + box.width / 2, y: box.y + box.height / 2 };
}

export async function chooseVideoModel(page: Frame): Promise<void> {
  await page.waitForFunction(() => document.querySelector('#generationNote')?.textContent?.startsWith('选择模型后'));
  // The option's value is the pair of model and resolution as JSON text, so it has to match
  // character for character: ["yunjing-2-pro","720p"].
  await page.select('#nodeModel', JSON.stringify(['yunjing-2-pro', '720p']));
  await page.waitForSelector('#generateCanvasVideo:enabled');
}
