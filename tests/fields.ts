import type { Frame, Page } from 'puppeteer-core';

/** Sets the whole text of a field in one step, as pasting does. A redraw could interrupt typing. */
export async function enter(page: Frame | Page, selector: string, text: string, events = ['input']): Promise<void> {
  const type = (selector: string, value: string, events: string[]) => {
    const field = [...document.querySelectorAll(selector)].find(one => !one.matches(':disabled'));
    if (!field) return false;
    Object.assign(field, { value });
    for (const name of events) field.dispatchEvent(new Event(name, { bubbles: true }));
    return true;
  };
  await page.waitForFunction(type, { polling: 30 }, selector, text, events);
}

/** Like `enter`, and then leaves the field: some fields accept their text only then. */
export const enterAndLeave = (page: Frame | Page, selector: string, text: string): Promise<void> =>
  enter(page, selector, text, ['input', 'change']);
