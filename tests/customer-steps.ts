// Steps limited to what a user at the screen can do: click controls that are visible and not covered, type, and choose files.
import type { ElementHandle, Frame } from 'puppeteer-core';
import type { App } from './harness.ts';

/** Waits until a control with this text or name is enabled, doesn't move, and isn't covered by anything. */
async function findControl(page: Frame, words: string, within: string) {
  const found = await page
    .waitForFunction(
      async (words, within) => {
        const textOf = (control: Element) => control.textContent?.trim() ?? '';
        const named = [...document.querySelectorAll<HTMLElement>(`${within} :is(button, a, summary, label)`)]
          .filter(control => control.ariaLabel === words || textOf(control).includes(words))
          .filter(control => control.checkVisibility({ visibilityProperty: true }))
          .sort((one, other) => textOf(one).length - textOf(other).length);
        const closest = named.find(control => [control.ariaLabel, textOf(control)].includes(words)) ?? named[0];
        // Several controls may have the same text. If a dialog is open, only those in the dialog can be clicked.
        for (const control of named.filter(one => closest && textOf(one) === textOf(closest) && !one.matches(':disabled'))) {
          control.scrollIntoView({ block: 'nearest' });
          const before = JSON.stringify(control.getBoundingClientRect());
          await new Promise(done => requestAnimationFrame(() => requestAnimationFrame(done)));
          const place = control.getBoundingClientRect();
          const front = document.elementFromPoint(place.x + place.width / 2, place.y + place.height / 2);
          if (JSON.stringify(place) === before && control.contains(front)) return control;
        }
        return null;
      },
      { polling: 50 },
      words,
      within,
    )
    .catch(cause => {
      throw new Error(`Nobody could press “${words}” in ${page.url()}`, { cause });
    });
  return found.asElement() as ElementHandle<HTMLElement> | null;
}

export function customerSteps(app: App) {
  const { keyboard } = app.page;
  async function press(page: Frame, words: string, within = 'body'): Promise<void> {
    const control = await findControl(page, words, within);
    // The workspace's own dialogs cover its pages, even while they fade out.
    if (page !== app.page.mainFrame()) await app.page.waitForFunction(() => !document.querySelector('dialog[open]'));
    await control?.click();
  }
  return {
    press,
    /** Types texts at the caret. The name of a key, such as Tab, presses that key. */
    async type(...texts: string[]): Promise<void> {
      for (const text of texts)
        await (/^(?:Tab|Enter|Escape|ArrowDown)$/.test(text) ? keyboard.press(text as 'Tab') : keyboard.sendCharacter(text));
    },
    /** Clicks the control that opens a file chooser, and chooses the files. */
    async choose(page: Frame, words: string, ...files: string[]): Promise<void> {
      const [chooser] = await Promise.all([app.page.waitForFileChooser(), press(page, words)]);
      await chooser.accept(files);
    },
  };
}
