/** The wheel would change the number in a focused field, unnoticed. The field gives up the focus instead, and the page scrolls. */
export function installNumberFields(): void {
  const release = ({ target }: Event) => {
    if (target instanceof HTMLInputElement && target.type === 'number' && target === document.activeElement) target.blur();
  };
  document.addEventListener('wheel', release, { capture: true, passive: true });
}
