/** Takes the focus from a number field when the wheel turns, so that the page scrolls and the number doesn't change unnoticed. */
export function installNumberFields(): void {
  const release = ({ target }: Event) => {
    if (target instanceof HTMLInputElement && target.type === 'number' && target === document.activeElement) target.blur();
  };
  document.addEventListener('wheel', release, { capture: true, passive: true });
}
