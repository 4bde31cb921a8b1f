// The batch dialog floats over the video page, which can still be used. Minimised, the dialog becomes a small button, the dock.
import { BATCH_PANEL } from '../../../kit/contracts/batch.ts';

interface Box {
  x: number;
  y: number;
  width: number;
  height: number;
}

/**
 * Free space in pixels that boxes keep from the window's edges. inWindow applies it to the
 * position, and place takes it off twice, once for each side, when it limits the size.
 */
const EDGE = 8;
const KEY_STEP = 24;
/**
 * A press on the dock becomes a drag only beyond this distance in pixels. A move of 3 across and 4
 * down is exactly 5, so it still counts as a click.
 */
const DRAG_FROM = 5;
const SMALLEST = { width: 340, height: 380 };
const INITIAL_PLACE = { right: 24, top: 40, width: 520, height: 580 };
const ARROWS: Record<string, [x: number, y: number]> = {
  ArrowLeft: [-1, 0],
  ArrowRight: [1, 0],
  ArrowUp: [0, -1],
  ArrowDown: [0, 1],
};

/** Keeps the box inside the window. If the window is too small, the left and the top edge stay visible. */
const inWindow = ({ x, y, width, height }: Box): Box => ({
  x: Math.max(EDGE, Math.min(x, innerWidth - width - EDGE)),
  y: Math.max(EDGE, Math.min(y, innerHeight - height - EDGE)),
  width,
  height,
});

const boxOf = (element: Element): Box => {
  const { x, y, width, height } = element.getBoundingClientRect();
  return { x, y, width, height };
};

/** Reports how far the pointer has moved since the press, until it is released. */
function followPointer(press: PointerEvent, moved: (x: number, y: number) => void): void {
  const handle = press.currentTarget as HTMLElement;
  // The controller itself serves as the listeners' options, because it has a `signal` property.
  // Aborting it removes both listeners at once.
  const drag = new AbortController();
  // With the capture, the moves keep arriving when the pointer leaves the handle. The browser
  // drops the capture on release and on cancel, so lostpointercapture ends the drag in both cases.
  handle.setPointerCapture(press.pointerId);
  // The distance counts from the press, not from the last move. Callers therefore add it to the
  // box they saved at the press, and a box stopped at the window's edge doesn't drift away from
  // the pointer.
  handle.addEventListener('pointermove', move => moved(move.clientX - press.clientX, move.clientY - press.clientY), drag);
  handle.addEventListener('lostpointercapture', () => drag.abort(), drag);
}

interface PanelHost {
  onRestore(): void;
  /** Called before the panel is minimised or hidden. */
  onLeave(): void;
}

export class BatchFloatingPanel {
  readonly dialog = Object.assign(document.createElement('dialog'), { id: BATCH_PANEL.id, className: 'batch' });
  readonly dock = Object.assign(document.createElement('button'), { type: 'button', className: 'batch-dock', hidden: true });
  minimized = false;
  /**
   * The last place given to the dialog, already moved into the window. It is undefined before the
   * first show() and after a reset, and then INITIAL_PLACE applies.
   */
  private geometry: Box | undefined;
  /** Until the user has set a size, the height follows the content. */
  private userSized = false;
  private dockPosition: Box | undefined;
  private dockWasDragged = false;

  constructor(private readonly host: PanelHost) {
    const { dialog, dock } = this;
    dialog.ariaLabel = '批量挂机';
    dock.ariaLabel = '展开批量挂机';
    document.body.append(dialog, dock);
    this.bindDock();
    // Content that grows can push the lower edge out of the window without any resize of the
    // window itself.
    new ResizeObserver(() => this.keepInView()).observe(dialog);
    window.addEventListener('resize', () => {
      if (this.geometry) this.place(this.geometry);
      if (this.dockPosition && this.minimized) this.placeDock(this.dockPosition);
    });
  }

  get open(): boolean {
    return this.dialog.open;
  }

  show(): void {
    this.minimized = false;
    this.dock.hidden = true;
    // The dialog has to be open before place() runs, because place() measures the real height only
    // of an open dialog. In a window 1280 wide, the first x is 1280 - 520 - 24 = 736.
    if (!this.open) this.dialog.show();
    const { right, top, width, height } = INITIAL_PLACE;
    this.place(
      this.geometry ?? { x: innerWidth - width - right, y: top, width, height: Math.min(height, innerHeight - top - right) },
    );
  }

  minimize(): void {
    this.host.onLeave();
    this.minimized = true;
    this.dock.hidden = false;
    // The dock is measured here, so it must already be visible: a hidden element has no size.
    if (this.dockPosition) this.placeDock(this.dockPosition);
    this.dialog.close();
    // Closing a dialog can give the focus back to an earlier element, so the dock takes it
    // afterwards.
    this.dock.focus({ preventScroll: true });
  }

  hide(): void {
    // A minimised dialog is already closed and onLeave has run for it, so it isn't called a second
    // time.
    if (this.open) this.host.onLeave();
    this.minimized = false;
    this.dock.hidden = true;
    this.dialog.close();
  }

  // ---- Place and size

  private place(wanted: Box): void {
    // The window's room wins over the smallest size. In a window 300 wide the room is 284, so a
    // wanted width of 520 becomes 284, although the least is 340.
    const bounded = (length: number, least: number, room: number) =>
      Math.min(Math.max(length, least), Math.max(1, room - 2 * EDGE));
    const width = bounded(wanted.width, SMALLEST.width, innerWidth);
    const height = bounded(wanted.height, SMALLEST.height, innerHeight);
    Object.assign(this.dialog.style, { width: `${width}px`, height: this.userSized ? `${height}px` : '' });
    this.moveTo({ ...wanted, width, height: this.open ? boxOf(this.dialog).height : height });
  }

  private moveTo(box: Box): void {
    this.geometry = inWindow(box);
    Object.assign(this.dialog.style, { left: `${this.geometry.x}px`, top: `${this.geometry.y}px` });
  }

  private keepInView(): void {
    const box = boxOf(this.dialog);
    // While the page's frame is hidden, the dialog has no size.
    if (this.open && box.width) this.moveTo(box);
  }

  private resize(from: Box, x: number, y: number): void {
    // Must come before place(), which otherwise leaves the height to the content.
    this.userSized = true;
    this.place({ ...from, width: from.width + x, height: from.height + y });
  }

  readonly beginMove = (press: PointerEvent): void => {
    // Presses on the header's controls must stay clicks, so they start no move.
    if (press.button !== 0 || (press.target as Element).closest('button, input, select, a')) return;
    const from = boxOf(this.dialog);
    followPointer(press, (x, y) => this.place({ ...from, x: from.x + x, y: from.y + y }));
  };

  readonly beginResize = (press: PointerEvent): void => {
    const from = boxOf(this.dialog);
    if (press.button === 0) followPointer(press, (x, y) => this.resize(from, x, y));
  };

  readonly resizeByKey = (event: KeyboardEvent): void => {
    const arrow = ARROWS[event.key];
    if (arrow) this.resize(boxOf(this.dialog), arrow[0] * KEY_STEP, arrow[1] * KEY_STEP);
    else if (event.key === 'Home') this.reset();
    else return;
    event.preventDefault();
  };

  readonly reset = (): void => {
    this.userSized = false;
    this.geometry = undefined;
    this.show();
  };

  // ---- The dock

  private placeDock(box: Box): void {
    this.dockPosition = inWindow({ ...boxOf(this.dock), x: box.x, y: box.y });
    this.dock.style.inset = `${this.dockPosition.y}px auto auto ${this.dockPosition.x}px`;
  }

  private bindDock(): void {
    const { dock } = this;
    dock.addEventListener('pointerdown', press => {
      if (press.button !== 0) return;
      const from = boxOf(dock);
      this.dockWasDragged = false;
      followPointer(press, (x, y) => {
        // Once true, it stays true for this press, even if the pointer comes back to where it
        // started.
        this.dockWasDragged ||= Math.hypot(x, y) > DRAG_FROM;
        if (this.dockWasDragged) this.placeDock({ ...from, x: from.x + x, y: from.y + y });
      });
    });
    dock.addEventListener('keydown', event => {
      const arrow = ARROWS[event.key];
      if (!arrow) return;
      event.preventDefault();
      const from = boxOf(dock);
      this.placeDock({ ...from, x: from.x + arrow[0] * KEY_STEP, y: from.y + arrow[1] * KEY_STEP });
    });
    // The browser can send a click after a drag as well, and that one must not restore the panel.
    // Clearing the flag lets the next click through, also one made with the keyboard.
    dock.addEventListener('click', () => {
      if (!this.dockWasDragged) this.host.onRestore();
      this.dockWasDragged = false;
    });
  }
}
