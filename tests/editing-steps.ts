// Steps of a user on the page of automatic editing, shared by several journeys.
import type { ElementHandle, Frame } from 'puppeteer-core';
import { enterAndLeave } from './fields.ts';

export function editingSteps(page: Frame) {
  const click = (selector: string) => page.locator(`${selector}:not(:disabled)`).click();

  /** Sets a field in one step, as a paste or a drag would. */
  const set = (selector: string, value: string | number) => enterAndLeave(page, selector, String(value));

  async function pick(fieldId: string, ...paths: string[]): Promise<void> {
    const field = (await page.waitForSelector(`#${fieldId}:enabled`)) as ElementHandle<HTMLInputElement>;
    await field.uploadFile(...paths);
  }

  const text = (selector: string) => page.$eval(selector, element => element.textContent ?? '');

  /** Waits until the element holds the words, and gives its whole text. */
  async function shows(selector: string, words: string, timeout?: number): Promise<string> {
    const holds = (where: string, what: string) => document.querySelector(where)?.textContent?.includes(what);
    await page.waitForFunction(holds, { timeout, polling: 50 }, selector, words).catch(async () => {
      throw new Error(
        `${selector} never showed “${words}”. It shows “${await text(selector)}”; the message is “${await text('#autoEditMessage')}”.`,
      );
    });
    return text(selector);
  }

  return {
    click,
    set,
    pick,
    text,
    shows,
    says: (words: string, timeout?: number) => shows('#autoEditMessage', words, timeout),
    /** Goes to a step and, if named, to one tab of its tools. */
    async go(route: string, tool?: string): Promise<void> {
      await click(`.steps [data-edit-route="${route}"]`);
      if (tool) await click(`[data-edit-page="${route}"] [role="tab"][data-value="${tool}"]`);
    },
    async importClips(...paths: string[]): Promise<string> {
      await pick('autoEditFiles', ...paths);
      return shows('#autoEditMessage', '已追加');
    },
    /** Moves the playhead to this time of the project. */
    async seek(seconds: number): Promise<void> {
      await set('#autoEditTimelineSeek', seconds);
      await page.waitForSelector('#autoEditSplitAtCursor:enabled');
    },
  };
}
