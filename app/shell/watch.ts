import type { Browser } from './browser.ts';
import type { Page } from './page.ts';
import type { ProcessGone } from './types.ts';

const PING_EVERY_MS = 3000;
/** Ping intervals without an answer after which the page counts as unresponsive. */
const HUNG_AFTER_PINGS = 2;
/** Ping intervals without an answer before the first call of `stuck`, and between later calls. */
const STUCK_AFTER_PINGS = 20;
const STUCK_REPEAT_PINGS = 40;
const FORGET_CONSOLE_MS = 60_000;

/** The browser's names for the ways in which a process ends, and those of the health log. */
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
  /** The page has hung for so long that the user must be able to exit. */
  stuck(): void;
}

/** Notices when the page's process ends, and when the page no longer answers. */
export function watchPage({ protocol, ended }: Browser, page: Page, tell: Watcher): void {
  let question = 0;
  let answered = 0;
  let missed = 0;
  protocol.on('Target.targetCrashed', ({ targetId, status, errorCode }) => {
    if (targetId !== page.targetId) return;
    // The dead process will never answer the last ping.
    answered = question;
    tell.gone({ reason: REASONS[status] ?? status, exitCode: errorCode });
  });
  protocol.send('Target.setDiscoverTargets', { discover: true }).catch(() => {});

  // Count intervals, not time: however long the computer sleeps, only one is counted.
  const tick = setInterval(async () => {
    if (answered !== question) {
      missed++;
      if (missed === HUNG_AFTER_PINGS) tell.responsive(false);
      if (missed >= STUCK_AFTER_PINGS && (missed - STUCK_AFTER_PINGS) % STUCK_REPEAT_PINGS === 0) tell.stuck();
      return;
    }
    missed = 0;
    const mine = ++question;
    await page.send('Runtime.evaluate', { expression: '0' }).catch(() => {});
    if (mine !== question) return;
    answered = mine;
    tell.responsive(true);
  }, PING_EVERY_MS);
  // Objects that pages log stay in memory until their console entries are discarded.
  const forget = setInterval(() => void page.send('Runtime.discardConsoleEntries').catch(() => {}), FORGET_CONSOLE_MS);
  ended.then(() => {
    clearInterval(tick);
    clearInterval(forget);
  });
}
