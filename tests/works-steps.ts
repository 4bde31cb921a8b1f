// Steps shared by the journeys through the works center, the versions and the Skills.
import assert from 'node:assert/strict';
import { randomUUID } from 'node:crypto';
import type { Frame } from 'puppeteer-core';
import sharp from 'sharp';
import { PROJECT, press } from './finished-videos.ts';
import type { App } from './harness.ts';

export { enterAndLeave as enter } from './fields.ts';

export const CENTER = '#worksCenter[open]:not(.is-closing)';
export const QUESTION = '.site-confirm[open]:not(.is-closing)';

/** A picture of one colour, as a data address. */
export async function picture(background: string): Promise<string> {
  const png = await sharp({ create: { width: 640, height: 360, channels: 3, background } })
    .png()
    .toBuffer();
  return `data:image/png;base64,${png.toString('base64')}`;
}

/** Presses the usable button with exactly these words or this name. */
export async function pressNamed(page: Frame, within: string, name: string): Promise<void> {
  await page.waitForFunction(
    (within, name) => {
      const buttons = [...document.querySelectorAll<HTMLElement>(`${within} button:enabled`)];
      const button = buttons.find(({ textContent, ariaLabel }) => textContent?.trim() === name || ariaLabel === name);
      button?.click();
      return button !== undefined;
    },
    { polling: 50 },
    within,
    name,
  );
}

/** Waits until the elements say exactly these texts. */
export async function lists(page: Frame, selector: string, texts: string[]): Promise<void> {
  await page
    .waitForFunction(
      (selector, wanted) => [...document.querySelectorAll(selector)].map(({ textContent }) => textContent).join('|') === wanted,
      { polling: 50 },
      selector,
      texts.join('|'),
    )
    .catch(async () => assert.deepEqual(await page.$$eval(selector, all => all.map(({ textContent }) => textContent)), texts));
}

/** Opens the center with a button of a page. Returns the host page when the center has read its list. */
export async function openCenter(app: App, page: Frame, button = '#projectWorksEntry'): Promise<Frame> {
  const host = app.page.mainFrame();
  await press(page, button);
  await host.waitForSelector(`${CENTER}[aria-busy="false"]`);
  return host;
}

export async function closeCenter(app: App): Promise<void> {
  await pressNamed(app.page.mainFrame(), CENTER, '关闭');
  await app.page.waitForSelector('#worksCenter', { hidden: true });
}

/** Orders a video without using the composer, and returns its task's id. */
export async function orderVideo(app: App, taskNo: string, projectId = PROJECT): Promise<string> {
  const video = {
    model: 'yunjing-2-pro',
    prompt: '雨后的长街',
    duration: 5,
    ratio: '16:9',
    resolution: '720p',
    projectId,
    taskNo,
  };
  const key = { 'Idempotency-Key': `web:j2:${Date.now()}:${randomUUID()}` };
  return (await app.request('POST', '/api/derodo/v1/videos', video, key)).body.task_id;
}
