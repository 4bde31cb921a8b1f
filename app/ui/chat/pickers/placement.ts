const GAP = 10;
const EDGE = 12;
const LEAST_HEIGHT = 100;

/** The composer is at the bottom of the window, so its pickers open upwards, from the left edge of their button. */
export const placeAbove =
  (widest: number) =>
  (popover: HTMLElement, button: HTMLElement): void => {
    const { left, top } = button.getBoundingClientRect();
    const width = Math.min(widest, innerWidth - 2 * EDGE);
    Object.assign(popover.style, {
      width: `${width}px`,
      left: `${Math.max(EDGE, Math.min(left, innerWidth - width - EDGE))}px`,
      bottom: `${Math.max(EDGE, innerHeight - top + GAP)}px`,
      maxHeight: `${Math.max(LEAST_HEIGHT, top - GAP - EDGE)}px`,
    });
  };
