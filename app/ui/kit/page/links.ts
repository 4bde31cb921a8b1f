/** The link that a click follows in this very window: primary button, no modifier, nobody has handled it, no download. */
export function plainClick(event: MouseEvent): HTMLAnchorElement | null {
  if (event.defaultPrevented || event.button !== 0 || event.ctrlKey || event.metaKey || event.shiftKey || event.altKey)
    return null;
  // Not `instanceof`: the click may be one in an embedded page, whose elements are of other classes.
  const link = (event.target as Partial<Element> | null)?.closest?.<HTMLAnchorElement>('a[href]');
  if (!link || link.hasAttribute('download')) return null;
  return !link.target || link.target === '_self' ? link : null;
}
