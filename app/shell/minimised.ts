import type { Browser } from './browser.ts';
import type { Page } from './page.ts';

/** Nothing tells that a minimised window is back. */
const ASK_EVERY_MS = 1000;

export interface MinimisedWatch {
  /** The page has gone out of sight, or is back. */
  hidden(value: boolean): void;
  /** The program is about to minimise the window itself: its pages then don't go out of sight at all. */
  expect(): void;
}

/** Work that nobody watches goes on in a minimised window: until it is back, its pages count as visible and are painted. */
export function watchMinimised({ protocol, ended }: Browser, page: Page, tell: (minimised: boolean) => void): MinimisedWatch {
  let isHidden = false;
  let isMinimised = false;
  let asking: ReturnType<typeof setInterval> | undefined;

  // No answer is waited for: a page that hangs gives none, and its window must still go.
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
