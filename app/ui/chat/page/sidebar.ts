// Decides whether the history is shown. A wide window shows it unless the user hides it; in a narrow one it opens over the log.

export interface Sidebar {
  readonly visible: boolean;
  toggle(): void;
  closeOverlay(): void;
}

export function createSidebar(topbar: HTMLElement, onChange: () => void): Sidebar {
  const narrow = matchMedia('(max-width: 1100px)');
  let hiddenByUser = false;
  let overlay = false;
  const sidebar: Sidebar = {
    get visible() {
      return narrow.matches ? overlay : !hiddenByUser;
    },
    toggle() {
      if (narrow.matches) overlay = !overlay;
      else hiddenByUser = !hiddenByUser;
      onChange();
    },
    closeOverlay() {
      overlay = false;
      onChange();
    },
  };
  narrow.addEventListener('change', sidebar.closeOverlay);
  document.addEventListener('keydown', event => {
    if (event.key !== 'Escape' || !overlay) return;
    sidebar.closeOverlay();
    document.getElementById('historyToggle')?.focus();
  });
  new ResizeObserver(() =>
    document.body.style.setProperty('--chat-header-bottom', `${topbar.getBoundingClientRect().bottom}px`),
  ).observe(topbar);
  return sidebar;
}
