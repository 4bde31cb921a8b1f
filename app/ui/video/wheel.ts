const boosted = new WeakSet<Element>();
const handledWheels = new WeakSet<Event>();
const LINE_PX = 16;

/** Makes an element scroll further with each step of the wheel. At the element's end, the page around it scrolls instead. */
export function bindWheelBoost(element: Element | null | undefined, factor = 1.6): void {
  if (!element || boosted.has(element)) return;
  boosted.add(element);
  const onWheel = (event: WheelEvent) => {
    const most = element.scrollHeight - element.clientHeight;
    const { deltaY, deltaMode } = event;
    if (handledWheels.has(event) || event.ctrlKey || event.shiftKey || most <= 1 || !deltaY || !Number.isFinite(deltaY)) return;
    const unit =
      deltaMode === WheelEvent.DOM_DELTA_LINE ? LINE_PX : deltaMode === WheelEvent.DOM_DELTA_PAGE ? element.clientHeight : 1;
    const before = element.scrollTop;
    element.scrollTop = Math.min(most, Math.max(0, before + deltaY * unit * factor));
    // Read the position again: at the end it may be a fraction below the calculated maximum.
    if (element.scrollTop === before) return;
    event.preventDefault();
    handledWheels.add(event);
  };
  element.addEventListener('wheel', onWheel as EventListener, { passive: false });
}
