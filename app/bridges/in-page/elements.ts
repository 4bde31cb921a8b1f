/** Creates an HTML element, for the few parts that the desktop program adds to the host page. */
export function element<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  attributes: Record<string, string | boolean> = {},
  ...content: (Node | string)[]
): HTMLElementTagNameMap[Tag] {
  const made = document.createElement(tag);
  for (const [name, value] of Object.entries(attributes)) {
    if (value !== false) made.setAttribute(name, value === true ? '' : value);
  }
  made.append(...content);
  return made;
}

/**
 * Returns the focused element, even if it is inside a frame. Menus and dialogs focus it again when they close. If they focused
 * only the frame, a text field in it would have no cursor.
 */
export function focusedElement(): HTMLElement | null {
  let focused = document.activeElement;
  while (focused instanceof HTMLIFrameElement && focused.contentDocument?.activeElement) {
    const inner = focused.contentDocument.activeElement;
    if (inner === focused.contentDocument.body) break;
    focused = inner;
  }
  return focused as HTMLElement | null;
}
