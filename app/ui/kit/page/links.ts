/**
 * Returns the link that this click opens in the same window. Returns null for downloads, for a click that was already handled,
 * and for a click with another mouse button or a modifier key.
 */
export function plainClick(event: MouseEvent): HTMLAnchorElement | null {
  if (event.defaultPrevented || event.button !== 0 || event.ctrlKey || event.metaKey || event.shiftKey || event.altKey)
    return null;
  // Not `instanceof`: the click may be in an embedded page, whose elements belong to other classes.
  const link = (event.target as Partial<Element> | null)?.closest?.<HTMLAnchorElement>('a[href]');
  if (!link || link.hasAttribute('download')) return null;
  return !link.target || link.target === '_self' ? link : null;
}
