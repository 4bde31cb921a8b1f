// Which tab each tool dock shows. A pane's `data-edit-dock` and `data-edit-tool` say to which dock and tab it belongs.

export type Layout = ReturnType<typeof createLayout>;

export function createLayout(draw: () => void) {
  const selected = new Map<string, string>();

  function select(dock: string, tab: string): void {
    selected.set(dock, tab);
    draw();
  }

  /** Selects the tab of every pane that holds the node. */
  function reveal(node: Element | null): void {
    const pane = node?.closest<HTMLElement>('[data-edit-dock]');
    if (!pane) return;
    select(pane.dataset.editDock ?? '', pane.dataset.editTool ?? '');
    reveal(pane.parentElement);
  }

  /** Shows a control of the current view: selects its tabs and scrolls to it. */
  function bringIntoView(id: string): HTMLElement | null {
    const node = document.getElementById(id);
    reveal(node);
    node?.scrollIntoView({ block: 'nearest' });
    return node;
  }

  return { tabOf: (dock: string) => selected.get(dock), select, reveal, bringIntoView };
}
