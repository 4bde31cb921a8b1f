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

/** The focused element, also inside frames. Focusing only the frame again later would leave its text field without a cursor. */
export function focusedElement(): HTMLElement | null {
  let focused = document.activeElement;
  while (focused instanceof HTMLIFrameElement && focused.contentDocument?.activeElement) {
    const inner = focused.contentDocument.activeElement;
    if (inner === focused.contentDocument.body) break;
    focused = inner;
  }
  return focused as HTMLElement | null;
}
