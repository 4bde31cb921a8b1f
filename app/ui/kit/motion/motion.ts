// The motion layer: small animations that all pages share. It reacts to events and never polls. All its animations stop when the
// page is hidden or the system asks for reduced motion.
import { onPageEvent } from '../../../rules/events.ts';
import { publish } from '../publish.ts';
import type { StudioMotion } from '../contracts/page.ts';
import { installFeedback } from './motion-feedback.ts';
import { installSurfaces } from './motion-surfaces.ts';

const EASING = 'cubic-bezier(.16,1,.3,1)';
const AMBIENT_IDLE_MS = 8000;

/** Shared by the parts of the layer: it tells whether anything may move, and plays their animations. */
export interface Stage {
  /** The page is shown: its frame is the active one and the document is visible. */
  shown(): boolean;
  /** The page is shown, and the system doesn't ask for reduced motion. */
  moving(): boolean;
  /** Returns null if nothing may move. After the animation the element looks as before. */
  play(element: Element, frames: Keyframe[], timing: KeyframeAnimationOptions): Animation | null;
}

const asksStill = matchMedia('(prefers-reduced-motion: reduce)');

function createStage() {
  const running = new Set<Animation>();
  let active = true;
  const stage: Stage = {
    shown: () => active && document.visibilityState !== 'hidden',
    moving: () => stage.shown() && !asksStill.matches,
    play(element, frames, timing) {
      if (!stage.moving()) return null;
      const animation = element.animate(frames, { easing: EASING, ...timing, fill: 'none' });
      const over = () => running.delete(animation);
      animation.addEventListener('finish', over);
      animation.addEventListener('cancel', over);
      running.add(animation);
      return animation;
    },
  };
  return {
    stage,
    cancelAll() {
      for (const animation of running) animation.cancel();
    },
    get active() {
      return active;
    },
    set active(value: boolean) {
      active = value;
    },
  };
}

/** Decorative loops run only while the user is active. Each activity stores its time and doesn't restart the timer. */
function createAmbient(stage: Stage) {
  const { dataset } = document.documentElement;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let lastActivity = 0;
  const pause = () => {
    clearTimeout(timer);
    timer = undefined;
    dataset.ambientPaused = 'true';
  };
  const due = () => {
    timer = undefined;
    const left = AMBIENT_IDLE_MS - (performance.now() - lastActivity);
    if (left > 0 && stage.moving()) timer = setTimeout(due, left);
    else pause();
  };
  const wake = () => {
    if (!stage.moving()) return pause();
    lastActivity = performance.now();
    if (dataset.ambientPaused !== 'false') dataset.ambientPaused = 'false';
    timer ??= setTimeout(due, AMBIENT_IDLE_MS);
  };
  return { pause, wake };
}

/** Where a theme spreads from: the pointer, else the middle of the pressed button, else the top of the window. */
function revealPoint(event: Event | undefined): { x: number; y: number } {
  const target = event?.target ?? event?.currentTarget;
  const button = target instanceof Element ? target.closest('button, [role="button"]') : null;
  const box = button?.getBoundingClientRect();
  const pointer = event instanceof MouseEvent ? event : undefined;
  return {
    x: pointer?.clientX || (box ? box.left + box.width / 2 : innerWidth / 2),
    y: pointer?.clientY || (box ? box.top + box.height / 2 : 0),
  };
}

function createThemeChange(stage: Stage) {
  let current: ViewTransition | null = null;
  const changeTheme: StudioMotion['changeTheme'] = (update, event) => {
    if (!document.startViewTransition || !stage.moving()) return update();
    current?.skipTransition();
    const { x, y } = revealPoint(event);
    const radius = Math.hypot(Math.max(x, innerWidth - x), Math.max(y, innerHeight - y));
    const transition = document.startViewTransition(update);
    current = transition;
    const reveal = () =>
      document.documentElement.animate(
        { clipPath: [`circle(0 at ${x}px ${y}px)`, `circle(${radius}px at ${x}px ${y}px)`] },
        { duration: 360, easing: EASING, pseudoElement: '::view-transition-new(root)', id: 'studio-theme-reveal' },
      );
    // A skipped transition rejects; the theme has changed regardless.
    transition.ready.then(reveal, () => undefined);
    const over = () => {
      if (current === transition) current = null;
    };
    transition.finished.then(over, over);
  };
  return { changeTheme, skip: () => current?.skipTransition() };
}

export function installMotion(): void {
  if (window.__studioMotionReady) return;
  window.__studioMotionReady = true;
  const control = createStage();
  const { stage } = control;
  const theme = createThemeChange(stage);
  publish('StudioMotion', Object.freeze<StudioMotion>({ changeTheme: theme.changeTheme }));

  const start = () => {
    const { dataset } = document.documentElement;
    dataset.daveduDesign = 'ink-paper';
    const ambient = createAmbient(stage);
    for (const name of ['pointerdown', 'pointermove', 'keydown', 'wheel'])
      document.addEventListener(name, ambient.wake, { capture: true, passive: true });

    const surfaces = installSurfaces(stage);
    const synchronise = () => {
      dataset.motionPaused = String(!stage.shown());
      if (stage.moving()) ambient.wake();
      else {
        control.cancelAll();
        theme.skip();
        ambient.pause();
        surfaces.cancelScan();
      }
      if (stage.shown()) surfaces.schedule();
    };
    synchronise();
    installFeedback(stage);

    window.addEventListener('pagehide', ambient.pause);
    window.addEventListener('pageshow', synchronise);
    document.addEventListener('visibilitychange', synchronise);
    asksStill.addEventListener('change', synchronise);
    onPageEvent(window, 'workspace:visibility', detail => {
      const was = control.active;
      control.active = detail?.active !== false;
      synchronise();
      if (!was && control.active) surfaces.enterPage();
    });
  };
  if (document.readyState === 'loading') document.addEventListener('DOMContentLoaded', start, { once: true });
  else start();
}
