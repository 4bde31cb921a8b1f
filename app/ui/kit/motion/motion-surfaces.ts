// Surfaces (pages, panels, dialogs) fade or rise in when they appear. A light follows the selected entry of a navigation list.
import type { Stage } from './motion.ts';

const SURFACE_LIST = [
  '.workspace-view, .modal, .password-modal, .image-preview-overlay, .studio-view, .edit-page, .admin-page, .admin-tab-panel',
  '.page-scroll, .novel-shell, .studio-project-main, .studio-intake-ai, .studio-intake-manual, .studio-project-video',
  '.toolbox-layout, .api-settings-shell, dialog',
  '#projectsView, #projectView, #stylePanel, #libraryPanel, #videoPanel, #editingPanel',
].join(', ');

/** Parts of a page that are animated only if they are there from the start. */
const INITIAL_LIST = [
  '.studio-sidebar, .creative-desk, .desk-starts, .chat-main, .chat-sidebar, .canvas-header, .topbar, .image-topbar',
  '.workflow-heading, .workflow-nav, .workbench-header, .workbench-nav, .workbench-main, .edit-topbar, .workspace-heading',
  '.step-nav, .billing-layout, #workspace, #studioGenerateView > .panel, .image-layout > .panel',
].join(', ');

const NAV_LIST = '.studio-nav, .step-nav, .workflow-nav, .workbench-nav';
const CARD_LIST =
  '.studio-home-tile, .desk-entry, .project-shared-entry, .studio-model-card, .project-entry, .route-card, .stat-card';
const MODAL_LIST = '.modal, .password-modal, .image-preview-overlay';
const MODAL_CARDS = ':scope > :is(.modal-card, .password-card, .image-preview-dialog)';
/** These cards have a position of their own, which a moving animation would change. They only fade. */
const STILL_CARDS = '.video-card, .preview-card, .asset-preview-card, .image-preview-dialog';
/** Containers whose classes show or hide surfaces, but that aren't surfaces themselves. */
const SHELL_LIST = '#adminView, .app-shell, .route-workspace, .auth-content';

const CARDS_AT_ONCE = 10;

/**
 * The selector covers ancestors too, and checkVisibility adds display and visibility from the
 * style sheet. Opacity isn't considered, so a surface in the middle of a fade counts as visible.
 */
export const isVisible = (element: Element): boolean =>
  element.isConnected &&
  !element.closest('[hidden], .hidden, [aria-hidden="true"]') &&
  element.checkVisibility({ visibilityProperty: true });

/**
 * Measured from the inner edge of the list's border, in its scrolled content.
 */
type Box = [x: number, y: number, width: number, height: number];
/**
 * What is kept for each navigation list. `at` is the box where the indicator was last placed, or
 * null while no entry is selected.
 */
interface NavList {
  indicator: HTMLElement;
  at: Box | null;
  glide: Animation | null;
}

/**
 * The mutation observer registers new surfaces and lists and asks for a scan. The scan, at most
 * one per frame, compares each surface's visibility with the last one and animates those that have
 * just appeared. It also moves the indicators.
 */
export function installSurfaces(stage: Stage) {
  /** All known surfaces, oldest first, and whether each was visible at the last scan. Undefined before its first scan. */
  const surfaces = new Map<Element, boolean | undefined>();
  const lists = new Map<Element, NavList>();
  // The id of the requested frame, or 0 if no scan is waiting.
  let pending = 0;

  // Ends at the element's own opacity. With a fixed 1, an element styled at 0.8 would jump back at
  // the end.
  const fade = (element: Element, delay: number, duration = 240) =>
    stage.play(element, [{ opacity: 0.5 }, { opacity: getComputedStyle(element).opacity }], {
      duration,
      delay,
      id: 'studio-surface-entry',
    });

  const enter = (surface: Element, delay: number) => {
    // A native dialog has an opening animation of its own in the style sheet.
    if (surface instanceof HTMLDialogElement) return;
    const modal = surface.matches(MODAL_LIST);
    // A modal's card moves, not the overlay around it. Without such a card the overlay itself is
    // animated.
    const target = (modal && surface.querySelector(MODAL_CARDS)) || surface;
    // The moving frames would replace a transform that the card already has, for instance one that
    // centres it, so such a card only fades.
    const { opacity, transform } = getComputedStyle(target);
    // A transform on a layout container would also move its fixed overlays.
    if (!modal || target.matches(STILL_CARDS) || transform !== 'none') fade(target, delay, modal ? 280 : 240);
    else
      stage.play(
        target,
        [
          { opacity: 0, transform: 'translateY(10px) scale(.985)' },
          { opacity, transform: 'translateY(-1px) scale(1.002)', offset: 0.7 },
          { opacity, transform: 'none' },
        ],
        { duration: 280, delay, id: 'studio-surface-entry' },
      );
    // The limit counts hidden cards as well. The tenth card has index 9 and starts after 24 * 9 =
    // 216 ms.
    [...surface.querySelectorAll(CARD_LIST)].slice(0, CARDS_AT_ONCE).forEach((card, index) => {
      if (!isVisible(card)) return;
      stage.play(
        card,
        [
          { opacity: 0, transform: 'translateY(8px) scale(.99)' },
          { opacity: 1, transform: 'none' },
        ],
        { duration: 300, delay: 24 * index, id: 'studio-card-entry' },
      );
    });
  };

  const updateList = (list: Element, state: NavList) => {
    const selected = [...list.children].find(
      item => item.matches(':is(a, button):is(.active, [aria-current="page"])') && isVisible(item),
    );
    // Forgetting the position makes the indicator appear directly at the next selected entry
    // instead of gliding from an outdated one.
    if (!selected) {
      state.indicator.hidden = true;
      state.at = null;
      return;
    }
    const around = list.getBoundingClientRect();
    const item = selected.getBoundingClientRect();
    // Turns window coordinates into list coordinates. With the list at 20, a border of 1, a scroll
    // offset of 50 and the entry at 121, x is 121 - 20 - 1 + 50 = 150.
    const now: Box = [
      item.left - around.left - list.clientLeft + list.scrollLeft,
      item.top - around.top - list.clientTop + list.scrollTop,
      item.width,
      item.height,
    ];
    const before = state.at;
    // Most scans have other causes. Without this return, each would cancel a glide that is still
    // running.
    if (before?.every((value, index) => Math.abs(value - (now[index] ?? 0)) < 0.5)) return;
    const [x, y, width, height] = now;
    state.at = now;
    state.indicator.hidden = false;
    Object.assign(state.indicator.style, { left: `${x}px`, top: `${y}px`, width: `${width}px`, height: `${height}px` });
    state.glide?.cancel();
    // The indicator already has its new place and size, and the first frame puts it back over the
    // old box. From x 0, width 80 to x 100, width 160, that is translate -100px and scale 0.5. On
    // first placement `before` is null and nothing glides.
    state.glide =
      before &&
      stage.play(
        state.indicator,
        [
          {
            transform: `translate(${before[0] - x}px, ${before[1] - y}px) scale(${before[2] / width}, ${before[3] / height})`,
          },
          { transform: 'none' },
        ],
        { duration: 420, id: 'studio-nav-glide' },
      );
  };

  const scan = () => {
    // Reset first, so that a change from here on can request another frame.
    pending = 0;
    let fresh = 0;
    for (const [surface, before] of surfaces) {
      if (!surface.isConnected) {
        surfaces.delete(surface);
        continue;
      }
      const now = isVisible(surface);
      surfaces.set(surface, now);
      // Surfaces found since the last scan enter in steps of 0, 35, 70, 105 and then at most 140
      // ms. One that was known but hidden enters at once.
      if (now && !before) enter(surface, before === undefined ? Math.min(35 * fresh++, 140) : 0);
    }
    for (const [list, state] of lists) {
      if (list.isConnected) updateList(list, state);
      else lists.delete(list);
    }
  };
  const schedule = () => {
    // While the page isn't shown, changes request no frame. The caller schedules a scan when it is
    // shown again.
    if (!pending && stage.shown()) pending = requestAnimationFrame(scan);
  };
  const cancelScan = () => {
    cancelAnimationFrame(pending);
    // If the old id stayed here, schedule would take the scan as still waiting and never request
    // another.
    pending = 0;
  };

  // querySelectorAll leaves out the root, but an added node can be a surface itself.
  const within = (root: Element, selector: string) =>
    root.matches(selector) ? [root, ...root.querySelectorAll(selector)] : [...root.querySelectorAll(selector)];

  // Returns whether anything new was found. Known surfaces keep their stored visibility, so
  // registering them twice doesn't replay their entry.
  const register = (root: Element): boolean => {
    const known = surfaces.size + lists.size;
    for (const surface of within(root, SURFACE_LIST)) if (!surfaces.has(surface)) surfaces.set(surface, undefined);
    for (const list of within(root, NAV_LIST)) {
      if (lists.has(list)) continue;
      const indicator = document.createElement('span');
      indicator.className = 'studio-nav-indicator';
      indicator.hidden = true;
      indicator.setAttribute('aria-hidden', 'true');
      list.append(indicator);
      list.classList.add('studio-motion-nav');
      lists.set(list, { indicator, at: null, glide: null });
    }
    return surfaces.size + lists.size > known;
  };

  const matters = (change: MutationRecord): boolean => {
    const target = change.target as Element;
    // A class on the body or a shell can show or hide surfaces below it. The indicator is excluded
    // because updateList toggles its hidden attribute, which would otherwise cause another scan.
    if (change.type === 'attributes')
      return (
        surfaces.has(target) ||
        target === document.body ||
        target.matches(SHELL_LIST) ||
        (!target.matches('.studio-nav-indicator') && target.closest(NAV_LIST) !== null)
      );
    const added = [...change.addedNodes].filter(node => node instanceof Element).map(register);
    // A removed surface needs a scan too, which drops it from the map. If it is added again later,
    // it counts as new.
    const removed = [...change.removedNodes].some(
      node => node instanceof Element && (surfaces.has(node) || node.querySelector(SURFACE_LIST) !== null),
    );
    return added.includes(true) || removed;
  };

  // Runs before the observer starts, so inserting the first indicators isn't reported as a change.
  register(document.body);
  for (const surface of document.querySelectorAll(INITIAL_LIST)) if (!surfaces.has(surface)) surfaces.set(surface, undefined);
  new MutationObserver(changes => {
    // Don't stop at the first match: `matters` also registers new surfaces, so it has to see every change.
    if (changes.filter(matters).length) schedule();
  }).observe(document.body, {
    childList: true,
    subtree: true,
    attributes: true,
    attributeFilter: ['class', 'hidden', 'open', 'aria-hidden', 'aria-current'],
  });
  window.addEventListener('resize', schedule);
  // A list can change its size while the window keeps its own, and no observed attribute tells of
  // it.
  const sizes = new ResizeObserver(schedule);
  for (const list of lists.keys()) sizes.observe(list);

  return { schedule, cancelScan, enterPage: () => fade(document.body, 0) };
}
