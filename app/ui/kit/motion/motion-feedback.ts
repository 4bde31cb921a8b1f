// How controls react to the pointer: a light under it, a small bounce, a ripple.
import type { Stage } from './motion.ts';
import { isVisible } from './motion-surfaces.ts';

/**
 * closest() searches upwards from the event's target, so an event on an icon or text inside a
 * control finds the control.
 */
const CONTROL_LIST = [
  '.studio-home-tile, .project-shared-entry, #creativeRail a, .workbench-nav > a',
  ':is(.chat-page, .canvas-header, .studio-nav, .step-nav, .workflow-nav) a',
  'button, [role="button"], summary, label:is(.button, .file-picker)',
  'a:is(.button, .account-entry, .studio-outline-button, .route-card, .project-entry)',
].join(', ');
const HOVER_CARDS = '.project-entry, .studio-model-card, .studio-home-tile, .toolbox-card, a.route-card';
const DISABLED = ':disabled, [disabled], [aria-disabled="true"], .disabled';

const around = (event: Event, selector: string): HTMLElement | null =>
  event.target instanceof Element ? event.target.closest<HTMLElement>(selector) : null;

/**
 * A label never matches :disabled itself, so a disabled field is looked up through the label's
 * control.
 */
const answers = (control: HTMLElement): boolean =>
  isVisible(control) &&
  !control.matches(DISABLED) &&
  !control.closest('[inert]') &&
  !(control instanceof HTMLLabelElement && control.control?.matches(':disabled'));

export function installFeedback(stage: Stage): void {
  // The latest animation for each control, kept so that the next one can cancel it. The weak keys
  // don't hold removed controls in memory.
  const ripples = new WeakMap<Element, Animation>();
  const presses = new WeakMap<Element, Animation>();

  const press = (event: Event) => {
    const control = around(event, CONTROL_LIST);
    if (!control || !answers(control)) return;
    presses.get(control)?.cancel();
    const animation = stage.play(
      control,
      [{ scale: 1 }, { scale: 0.97, offset: 0.22 }, { scale: 1.012, offset: 0.62 }, { scale: 1 }],
      { duration: 280, easing: 'cubic-bezier(.22,.7,.3,1)', id: 'studio-press' },
    );
    if (animation) presses.set(control, animation);
  };

  // Asks stage.moving() before anything is built, so no spans are inserted when nothing may move.
  const ripple = (event: MouseEvent) => {
    const control = stage.moving() ? around(event, CONTROL_LIST) : null;
    if (!control || !answers(control)) return;
    // The cancel event of the old animation also removes its clip from the control.
    ripples.get(control)?.cancel();
    const box = control.getBoundingClientRect();
    // A click from the keyboard or from click() has a detail of 0 and no useful pointer position,
    // so its ripple starts in the middle.
    const byKeyboard = event.detail === 0;
    const clip = document.createElement('span');
    const circle = document.createElement('span');
    clip.className = 'studio-ripple-clip';
    clip.setAttribute('aria-hidden', 'true');
    circle.className = 'studio-ripple';
    circle.style.left = `${byKeyboard ? box.width / 2 : event.clientX - box.left}px`;
    circle.style.top = `${byKeyboard ? box.height / 2 : event.clientY - box.top}px`;
    clip.append(circle);
    control.classList.add('studio-motion-control');
    control.append(clip);
    // The end scale grows with the width: 280px gives 280 / 70 = 4, and anything up to 126px gets
    // 1.8.
    const animation = stage.play(
      circle,
      [
        { scale: 0.12, opacity: 0.55 },
        { scale: Math.max(1.8, box.width / 70), opacity: 0 },
      ],
      { duration: 520, id: 'studio-button-feedback' },
    );
    const remove = () => clip.remove();
    // Without an animation no event would come to remove the clip.
    if (!animation) return remove();
    animation.addEventListener('finish', remove);
    // The stage cancels running animations when the page is hidden, and then finish never fires.
    animation.addEventListener('cancel', remove);
    ripples.set(control, animation);
  };

  // In the capture phase these listeners still run when a handler further down stops the event.
  const options = { capture: true, passive: true };
  document.addEventListener(
    'pointermove',
    event => {
      if (event.pointerType !== 'mouse' || !stage.moving()) return;
      const card = around(event, HOVER_CARDS);
      if (!card || card.matches(DISABLED) || card.closest('[inert]')) return;
      const box = card.getBoundingClientRect();
      card.style.setProperty('--hover-x', `${event.clientX - box.left}px`);
      card.style.setProperty('--hover-y', `${event.clientY - box.top}px`);
    },
    options,
  );
  document.addEventListener('pointerdown', event => event.isPrimary && event.button === 0 && press(event), options);
  document.addEventListener(
    'click',
    event => {
      // A pointer press has already bounced at pointerdown, but a keyboard click had none.
      if (event.detail === 0) press(event);
      ripple(event);
    },
    options,
  );
}
