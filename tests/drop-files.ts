import type { Frame, Page } from 'puppeteer-core';

/** Drops files and folders on an element, as the desktop's file manager does. */
export async function dropFiles(window: Page, frame: Frame, selector: string, files: string[]): Promise<void> {
  const box = await (await frame.waitForSelector(selector))?.boundingBox();
  if (!box) throw new Error(`Nothing can be dropped on ${selector}: it isn't shown.`);
  const session = await window.createCDPSession();
  const data = { items: [], files, dragOperationsMask: 1 };
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const)
    await session.send('Input.dispatchDragEvent', { type, x: box.x + 40, y: box.y + 20, data });
}
