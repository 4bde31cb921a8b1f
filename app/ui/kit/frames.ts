// Pages inside pages.
import { pause } from '../../rules/waits.ts';

/** The window of a frame; null while the page in it can't be read, for example one of another origin. */
export const windowOfFrame = (frame: HTMLIFrameElement): Window | null => frame.contentDocument?.defaultView ?? null;

/** Visits `root` and then its frames, depth first. Skips a frame that can't be read, unless `unreachable` throws to stop. */
export function eachFrame(root: Window, visit: (page: Window) => void, unreachable?: () => void): void {
  visit(root);
  for (const frame of root.document.querySelectorAll('iframe')) {
    const page = windowOfFrame(frame);
    if (page) eachFrame(page, visit, unreachable);
    else unreachable?.();
  }
}

interface EmbeddedWait {
  ms: number;
  everyMs?: number;
  /** What the user reads when the time is up. */
  late: string;
  signal?: AbortSignal;
}

/** Waits until the page in a frame offers what `ready` looks for. */
export async function embedded<T>(
  frame: () => HTMLIFrameElement | null | undefined,
  ready: (page: Window) => T | undefined | null | false,
  { ms, everyMs = 100, late, signal }: EmbeddedWait,
): Promise<T> {
  const until = performance.now() + ms;
  for (;;) {
    signal?.throwIfAborted();
    const element = frame();
    const page = element && windowOfFrame(element);
    const offered = page && ready(page);
    if (offered) return offered;
    if (performance.now() >= until) throw new Error(late);
    await pause(everyMs, signal);
  }
}
