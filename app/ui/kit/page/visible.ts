// Tells whether the page and its window are visible. `poll` repeats work, usually only while the page is in view: a hidden page
// must not ask the cloud for what nobody sees.
import { pause } from '../../../rules/waits.ts';

/** True while the document is visible and, inside the workspace, its frame is the one shown. */
export const inView = (): boolean => document.visibilityState !== 'hidden' && window.RozudovuWorkspace?.isActive() !== false;

/** The element that carries the window's state. Null if the top window has another origin. */
function rootOfWindow(): Element | null {
  try {
    return window.top?.document.documentElement ?? null;
  } catch {
    return null;
  }
}

/**
 * True when the user can't see the window. In a minimised window `document.hidden` stays false, so that the pages go on working,
 * but players hardly draw anything.
 */
export const isWindowHidden = (): boolean => document.hidden || rootOfWindow()?.hasAttribute('data-minimised') === true;

export function onWindowHidden(listener: () => void): void {
  const check = () => isWindowHidden() && listener();
  document.addEventListener('visibilitychange', check);
  const root = rootOfWindow();
  if (root) new MutationObserver(check).observe(root, { attributeFilter: ['data-minimised'] });
}

/** Calls back whenever this page comes into view or leaves it. */
export function onViewChange(listener: (shown: boolean) => void): () => void {
  let last = inView();
  const check = () => {
    const now = inView();
    if (now !== last) listener((last = now));
  };
  document.addEventListener('visibilitychange', check);
  window.addEventListener('workspace:visibility', check);
  return () => {
    document.removeEventListener('visibilitychange', check);
    window.removeEventListener('workspace:visibility', check);
  };
}

interface PollOptions {
  everyMs: number;
  /** The least time between the starts of two runs. */
  gapMs?: number;
  /** A further condition, besides the page being in view. */
  when?: () => boolean;
  /** Also run while the page is out of view. */
  hidden?: boolean;
  /** Events that ask for an immediate run. Coming into view always does. */
  on?: ('focus' | 'online' | 'hash')[];
  /** The time to wait after the nth failure in a row, instead of `everyMs`. */
  backOffMs?: (failures: number) => number;
}

const EVENT_NAMES = { focus: 'focus', online: 'online', hash: 'hashchange' } as const;

/** Runs `work` again and again, one run at a time. `now` asks for an immediate run; `stop` also aborts a run under way. */
export function poll(work: (signal: AbortSignal) => Promise<void>, options: PollOptions): { now(): void; stop(): void } {
  const ended = new AbortController();
  let wake = new AbortController();
  let running = false;
  let again = false;
  let startedAt = Number.NEGATIVE_INFINITY;
  let failures = 0;

  const allowed = () => (options.hidden || inView()) && (options.when?.() ?? true);
  const now = () => {
    if (running) again = true;
    else wake.abort();
  };

  const loop = async () => {
    let wait = options.everyMs;
    while (!ended.signal.aborted) {
      wake = new AbortController();
      await pause(wait, AbortSignal.any([wake.signal, ended.signal])).catch(() => undefined);
      if (ended.signal.aborted) return;
      const early = startedAt + (options.gapMs ?? 0) - performance.now();
      if (early > 0) {
        wait = early;
        continue;
      }
      wait = options.everyMs;
      if (!allowed()) continue;
      running = true;
      again = false;
      startedAt = performance.now();
      try {
        await work(ended.signal);
        failures = 0;
      } catch {
        // The work reports its own failures. The next run tries again.
        failures += 1;
        if (options.backOffMs) wait = options.backOffMs(failures);
      }
      running = false;
      if (again) wait = 0;
    }
  };

  const shown = () => inView() && now();
  const names = (options.on ?? []).map(name => EVENT_NAMES[name]);
  for (const name of names) window.addEventListener(name, now, { signal: ended.signal });
  document.addEventListener('visibilitychange', shown, { signal: ended.signal });
  window.addEventListener('workspace:visibility', shown, { signal: ended.signal });
  void loop();
  return { now, stop: () => ended.abort() };
}
