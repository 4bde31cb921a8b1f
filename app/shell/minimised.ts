import type { Browser } from './browser.ts';
import type { Page } from './page.ts';

/** The browser sends no event when a minimised window is restored, so ask for the window's state. */
const ASK_EVERY_MS = 1000;

export interface MinimisedWatch {
  /** Call this with true when the page becomes hidden, and with false when it is visible again. */
  hidden(value: boolean): void;
  /** Call this right before the program minimises the window. The page then isn't treated as hidden. */
  expect(): void;
}

/** Keeps work going in a minimised window: the browser treats its page as visible until the window is restored. */
export function watchMinimised({ protocol, ended }: Browser, page: Page, tell: (minimised: boolean) => void): MinimisedWatch {
  let isHidden = false;
  let isMinimised = false;
  let asking: ReturnType<typeof setInterval> | undefined;

  // Don't wait for an answer: a page that hangs gives none, and the change must be reported anyway.
  const set = (value: boolean) => {
    if (value === isMinimised) return;
    isMinimised = value;
    page.send('Emulation.setFocusEmulationEnabled', { enabled: value }).catch(() => {});
    tell(value);
  };
  const ask = async () => {
    const { bounds } = await protocol.send('Browser.getWindowForTarget', { targetId: page.targetId });
    set(bounds.windowState === 'minimized');
    if (!isHidden && !isMinimised) clearInterval(asking);
  };
  const keepAsking = () => {
    clearInterval(asking);
    asking = setInterval(() => ask().catch(() => {}), ASK_EVERY_MS);
  };
  ended.then(() => clearInterval(asking));

  return {
    hidden(value) {
      isHidden = value;
      if (!value) return;
      keepAsking();
      ask().catch(() => {});
    },
    expect() {
      keepAsking();
      set(true);
    },
  };
}
