import type { Browser } from './browser.ts';
import type { Page } from './page.ts';
import type { ProcessGone } from './types.ts';

const pingEveryMs = 3000;
const hungAfterMs = 5000;
const forgetConsoleMs = 60_000;

/** The browser's words for an end, in those of the health log. */
const reasons: Record<string, string> = {
  normal: 'clean-exit',
  abnormal: 'abnormal-exit',
  killed: 'killed',
  crashed: 'crashed',
  oom: 'oom',
};

/** Notices when the page's process ends, and when the page no longer answers. */
export function watchPage(
  { protocol, ended }: Browser,
  page: Page,
  tell: { gone(gone: ProcessGone): void; responsive(value: boolean): void },
): void {
  let asked: { late: ReturnType<typeof setTimeout> } | null = null;
  const answered = () => {
    clearTimeout(asked?.late);
    asked = null;
  };
  protocol.on('Target.targetCrashed', ({ targetId, status, errorCode }) => {
    if (targetId !== page.targetId) return;
    // The question that is on its way will never be answered.
    answered();
    tell.gone({ reason: reasons[status] ?? status, exitCode: errorCode });
  });
  protocol.send('Target.setDiscoverTargets', { discover: true }).catch(() => {});

  const ping = setInterval(async () => {
    if (asked) return;
    const mine = { late: setTimeout(() => tell.responsive(false), hungAfterMs) };
    asked = mine;
    await page.send('Runtime.evaluate', { expression: '0' }).catch(() => {});
    if (asked !== mine) return;
    answered();
    tell.responsive(true);
  }, pingEveryMs);
  // Objects that pages log stay in memory for as long as their entries do.
  const forget = setInterval(() => void page.send('Runtime.discardConsoleEntries').catch(() => {}), forgetConsoleMs);
  ended.then(() => {
    clearInterval(ping);
    clearInterval(forget);
  });
}
