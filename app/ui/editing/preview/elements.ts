// Creates the page's players and canvases. Each is created only once, so that a redraw doesn't interrupt playing.

/** Creates an element that stays hidden until there is something to show. */
export function createElement<Tag extends 'video' | 'audio' | 'canvas'>(
  tag: Tag,
  id: string,
  label: string,
): HTMLElementTagNameMap[Tag] {
  const element = document.createElement(tag);
  element.id = id;
  element.ariaLabel = label;
  element.hidden = true;
  if (element instanceof HTMLMediaElement) element.controls = true;
  if (element instanceof HTMLVideoElement) element.playsInline = true;
  return element;
}
