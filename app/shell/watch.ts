import type { Browser } from './browser.ts';
import type { Page } from './page.ts';
import type { ProcessGone } from './types.ts';

const PING_EVERY_MS = 3000;
/** Unanswered pings until the page counts as hung, and until no mere work explains it; then again and again. */
const HUNG_AFTER = 2;
const STUCK_AFTER = 20;
const STUCK_AGAIN = 40;
const FORGET_CONSOLE_MS = 60_000;

/** The browser's words for an end, in those of the health log. */
const REASONS: Record<string, string> = {
  normal: 'clean-exit',
  abnormal: 'abnormal-exit',
  killed: 'killed',
  crashed: 'crashed',
  oom: 'oom',
};

interface Watcher {
  gone(gone: ProcessGone): void;
  responsive(value: boolean): void;
  /** The page hangs for so long that its user must be able to leave it. */
  stuck(): void;
}

/** Notices when the page's process ends, and when the page no longer answers. */
export function watchPage({ protocol, ended }: Browser, page: Page, tell: Watcher): void {
  let question = 0;
  let answered = 0;
  let missed = 0;
  protocol.on('Target.targetCrashed', ({ targetId, status, errorCode }) => {
    if (targetId !== page.targetId) return;
    // The question that is on its way will never be answered.
    answered = question;
    tell.gone({ reason: REASONS[status] ?? status, exitCode: errorCode });
  });
  protocol.send('Target.setDiscoverTargets', { discover: true }).catch(() => {});

  // Missed ticks are counted, not time: a computer that slept misses one.
  const tick = setInterval(async () => {
    if (answered !== question) {
      missed++;
      if (missed === HUNG_AFTER) tell.responsive(false);
      if (missed >= STUCK_AFTER && (missed - STUCK_AFTER) % STUCK_AGAIN === 0) tell.stuck();
      return;
    }
    missed = 0;
    const mine = ++question;
    await page.send('Runtime.evaluate', { expression: '0' }).catch(() => {});
    if (mine !== question) return;
    answered = mine;
    tell.responsive(true);
  }, PING_EVERY_MS);
  // Objects that pages log stay in memory for as long as their entries do.
  const forget = setInterval(() => void page.send('Runtime.discardConsoleEntries').catch(() => {}), FORGET_CONSOLE_MS);
  ended.then(() => {
    clearInterval(tick);
    clearInterval(forget);
  });
}
