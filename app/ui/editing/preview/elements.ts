// Players and canvases that a page creates once and keeps. New ones at each redraw would interrupt playing.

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
