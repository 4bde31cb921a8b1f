/** The link that this click opens in the same window. Null for other buttons, modifier keys, handled clicks and downloads. */
export function plainClick(event: MouseEvent): HTMLAnchorElement | null {
  if (event.defaultPrevented || event.button !== 0 || event.ctrlKey || event.metaKey || event.shiftKey || event.altKey)
    return null;
  // Not `instanceof`: the click may be in an embedded page, whose elements belong to other classes.
  const link = (event.target as Partial<Element> | null)?.closest?.<HTMLAnchorElement>('a[href]');
  if (!link || link.hasAttribute('download')) return null;
  return !link.target || link.target === '_self' ? link : null;
}
