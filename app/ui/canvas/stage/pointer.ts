// What the pointer and the wheel do on the board. There is one gesture at a time, from a press to its release.
import type { Point } from '../board/document.ts';
import { boxBetween, overlaps } from '../board/geometry.ts';
import { elements } from '../page/elements.ts';
import { closest, type InputHost, pointOf, targetOf } from './input.ts';

/**
 * Distances in window pixels below which a press still counts as a click.
 */
const LINK_SLACK = 5;
const MOVE_SLACK = 3;
const WHEEL = { lineHeight: 16, zoomRate: 0.0015 };
/**
 * Controls that use presses and the wheel themselves.
 */
const SCROLLING_CONTROLS = 'textarea, input, select, video, audio';

interface Gesture {
  move(pointer: Point): void;
  /** Called without a pointer if the gesture was cancelled or the window has lost the focus. */
  end(pointer?: Point): void;
}

export interface PointerInput {
  /** While the space bar is held, every press pans the view. */
  holdSpace(held: boolean): void;
  readonly inGesture: boolean;
  cancel(): void;
}

const distance = (a: Point, b: Point) => Math.hypot(a.x - b.x, a.y - b.y);
/**
 * The topmost element at a point in window coordinates.
 */
const under = ({ x, y }: Point) => document.elementFromPoint(x, y);

export function installPointer(host: InputHost): PointerInput {
  const { store, editor, view, drawing, cards } = host;
  const { viewport, selectionBox } = elements;
  let gesture: Gesture | null = null;
  let pointerId = 0;
  let spaceHeld = false;

  // Links in two ways: by dragging from the source and releasing over a card, or by clicking the
  // source and then pressing the other card.
  function linking(source: string, start: Point): Gesture {
    let moved = false;
    let marked: Element | undefined;
    // Gives an empty id over the source itself, so a card can't be linked to itself.
    const targetAt = (pointer: Point) => {
      const id = targetOf(under(pointer), editor).node;
      return id === source ? '' : id;
    };
    const mark = (id: string) => {
      marked?.classList.remove('link-target');
      marked = cards.elementOf(id);
      marked?.classList.add('link-target');
    };
    editor.setLinkSource(source);
    drawing.drawPendingLink(view.world(start));
    return {
      move(pointer) {
        // Stays true once set. Dragging away and back to the source therefore ends the link,
        // instead of counting as a click.
        moved ||= distance(start, pointer) > LINK_SLACK;
        mark(targetAt(pointer));
      },
      end(pointer) {
        mark('');
        // After a click without movement, the next pressed card becomes the target.
        if (pointer && !moved) return;
        const target = pointer && targetAt(pointer);
        if (target) editor.connect(target);
        else editor.setLinkSource('');
      },
    };
  }

  function moving(pressed: readonly string[], start: Point, adds: boolean): Gesture {
    // Must be read before the next line, which selects the pressed cards and would make this true
    // for every Shift press.
    const deselects = adds && pressed.every(id => editor.selected.has(id));
    editor.choose(adds ? [...editor.selected, ...pressed] : pressed);
    // Each step starts from these places and not from the last step, so rounding errors don't add
    // up.
    const origins = editor.selectedNodes.map(node => ({ node, x: node.x, y: node.y }));
    let drawStep: (() => void) | undefined;
    return {
      move(pointer) {
        if (!drawStep && distance(start, pointer) < MOVE_SLACK) return;
        // Once per drag, and before any card has moved, so that the checkpoint holds the old
        // places. `lift` also needs them, as the start for shifting the carried links.
        if (!drawStep) editor.checkpoint();
        drawStep ??= drawing.lift(origins.map(({ node }) => node));
        // The pointer moves in window pixels, the cards in board units: at zoom 2, 30 pixels move
        // a card by 15.
        const { z } = view.current;
        for (const { node, x, y } of origins)
          Object.assign(node, { x: x + (pointer.x - start.x) / z, y: y + (pointer.y - start.y) / z });
        drawStep();
        host.placePanels();
      },
      // A cancelled drag leaves the cards where they are. Without a drag, releasing a Shift press
      // on cards that were all selected takes them out of the selection.
      end(pointer) {
        if (drawStep) {
          drawing.drop();
          store.markChanged();
        } else if (pointer && deselects) editor.select([...editor.selected].filter(id => !pressed.includes(id)));
      },
    };
  }

  function boxing(start: Point): Gesture {
    editor.select([]);
    return {
      move(pointer) {
        // The drawn box is placed relative to the viewport, while the pointer is given relative to
        // the window.
        const { left, top } = viewport.getBoundingClientRect();
        const { x, y, width, height } = boxBetween(start, pointer);
        selectionBox.style.cssText = `translate: ${x - left}px ${y - top}px; width: ${width}px; height: ${height}px`;
        selectionBox.hidden = false;
        // Cards are compared in board coordinates, so the selection is right at any zoom.
        const area = boxBetween(view.world(start), view.world(pointer));
        const inside = editor.groupedSelection(
          editor.nodes.filter(node => overlaps(area, cards.boxOf(node))).map(({ id }) => id),
        );
        // Selects only when the result differs, not at every movement of the pointer.
        if (inside.join() !== [...editor.selected].join()) editor.select(inside);
      },
      end() {
        selectionBox.hidden = true;
      },
    };
  }

  // The view's offset is in window pixels, so unlike a card's movement it isn't divided by the
  // zoom.
  function panning(start: Point, keepsSelection: boolean): Gesture {
    const { x, y, z } = view.current;
    if (!keepsSelection) editor.select([]);
    viewport.classList.add('panning');
    return {
      move: pointer => view.moveTo({ x: x + pointer.x - start.x, y: y + pointer.y - start.y, z }),
      end() {
        viewport.classList.remove('panning');
        store.markChanged();
      },
    };
  }

  /** Handles a press, and returns the gesture that it begins, if any. */
  function press(event: PointerEvent): Gesture | undefined {
    const { node, edge, members } = targetOf(event.target, editor);
    const { tool, linkSource } = editor;
    const start = pointOf(event);
    // With the space bar held no press is primary, so it passes all the cases for cards and links
    // and ends in panning.
    const isPrimary = event.button === 0 && !spaceHeld;
    if (isPrimary && node && (closest(event.target, '.port') || linkSource || tool === 'link')) {
      // Without a waiting source, or on the source itself, a new link begins. Any other card
      // completes the waiting one, and no gesture follows.
      if (!linkSource || linkSource === node) return linking(node, start);
      event.preventDefault();
      editor.connect(node);
    } else if (isPrimary && closest(event.target, `${SCROLLING_CONTROLS}, button`)) {
      // No gesture begins, so the press keeps its normal effect on the button or field.
      if (node) editor.choose([node]);
    } else if (node && tool === 'link' && !spaceHeld) editor.connect(node);
    else if (isPrimary && edge && tool !== 'hand') {
      // Removal works on the selection, so the link has to be selected first.
      editor.select([], edge);
      editor.removeSelection();
      host.toast('连线已剪断 · Ctrl+Z 可撤销');
    } else if (isPrimary && members.length) return moving(members, start, event.shiftKey);
    else return isPrimary && event.shiftKey && tool === 'select' ? boxing(start) : panning(start, event.shiftKey);
  }

  // The gesture is cleared before its own end runs, so a nested call finds nothing to end. If the
  // board is gone, the gesture is dropped without acting on it.
  function end(pointer?: Point): void {
    const ended = gesture;
    if (!ended) return;
    gesture = null;
    if (viewport.hasPointerCapture(pointerId)) viewport.releasePointerCapture(pointerId);
    if (store.board) ended.end(pointer);
    host.redraw();
  }

  // Read only when a press begins, so a running gesture isn't affected.
  function holdSpace(held: boolean): void {
    spaceHeld = held;
    viewport.classList.toggle('space-held', held);
  }

  viewport.addEventListener('pointerdown', event => {
    // On macOS, Ctrl and the left button open the menu, like the right button.
    const opensMenu = event.button > 1 || (event.ctrlKey && navigator.platform.startsWith('Mac'));
    // A second pointer is ignored while a gesture runs. The middle button passes, and pans unless
    // it meets a card with the link tool.
    if (opensMenu || gesture || !host.takesInput()) return;
    gesture = press(event) ?? null;
    if (!gesture) return;
    event.preventDefault();
    viewport.focus({ preventScroll: true });
    pointerId = event.pointerId;
    // Moves and the release now arrive even from outside the viewport. Their target is the
    // viewport, so gestures look up what lies under the pointer.
    viewport.setPointerCapture(pointerId);
  });
  viewport.addEventListener('pointermove', event => {
    if (!store.board) return;
    gesture?.move(pointOf(event));
    // Also runs without a gesture: after a click on the source, the line follows the pointer until
    // a card is pressed.
    if (editor.linkSource) drawing.drawPendingLink(view.world(pointOf(event)));
  });
  viewport.addEventListener('pointerup', event => end(pointOf(event)));
  viewport.addEventListener('pointercancel', () => end());
  window.addEventListener('blur', () => {
    // The release of the space bar goes to another window, so it would stay held.
    holdSpace(false);
    end();
  });

  viewport.addEventListener('dblclick', event => {
    if (editor.tool !== 'select' || !host.takesInput()) return;
    // The viewport has captured the pointer and is the event's target, so look for the element under the pointer.
    const element = under(pointOf(event));
    const { node, members } = targetOf(element, editor);
    // On an empty spot this adds text. On a grouped card it selects that card alone, as a single
    // press takes the whole group.
    if (!members.length) host.run(() => editor.addText(view.world(pointOf(event))));
    else if (node && members.length > 1 && !closest(element, '.port')) editor.choose([node]);
  });

  function wheel(event: WheelEvent): void {
    if (!host.takesInput() || (!event.ctrlKey && closest(event.target, SCROLLING_CONTROLS))) return;
    event.preventDefault();
    // Placed after the default is prevented, so the page doesn't scroll either. A gesture counts
    // on the view staying as it was at the press.
    if (gesture) return;
    // Converts to pixels: three lines become 3 * 16 = 48, and a page is the height of the
    // viewport.
    const unit = event.deltaMode === WheelEvent.DOM_DELTA_PAGE ? viewport.clientHeight : event.deltaMode ? WHEEL.lineHeight : 1;
    const [across, down] = [event.deltaX * unit, event.deltaY * unit];
    // The exponent makes equal steps cancel out: 100 pixels down multiply the zoom by about 0.86,
    // and 100 up by 1.16.
    if (event.ctrlKey) view.zoom(view.current.z * Math.exp(-WHEEL.zoomRate * down), pointOf(event));
    // Some systems already report the wheel as sideways movement while Shift is held.
    else if (event.shiftKey) view.panBy(-(down || across), 0);
    else view.panBy(-across, -down);
  }
  // A passive listener couldn't prevent the browser's own scrolling and zooming.
  viewport.addEventListener('wheel', wheel, { passive: false });

  return {
    holdSpace,
    // Passes no pointer, which tells the gesture that it wasn't released normally.
    cancel: () => end(),
    get inGesture() {
      return gesture !== null;
    },
  };
}
