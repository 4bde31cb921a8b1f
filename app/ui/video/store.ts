// State that one feature owns. All files may read it. It is changed through `set`, which also tells the views that show it, so
// that no change can forget to redraw them.

export class Store {
  #watchers = new Set<() => void>();
  #isDue = false;

  /** Calls `watcher` at the end of every turn in which something has changed. Returns a function that stops this. */
  onChange(watcher: () => void): () => void {
    this.#watchers.add(watcher);
    return () => void this.#watchers.delete(watcher);
  }

  /** Call this after changing an object in place. Watchers run a moment later, once for all changes of the turn. */
  changed(): void {
    if (this.#isDue) return;
    this.#isDue = true;
    queueMicrotask(() => {
      this.#isDue = false;
      for (const watcher of this.#watchers) watcher();
    });
  }

  set(change: Partial<this>): void {
    const isNew = Object.entries(change).some(([name, value]) => !Object.is(this[name as keyof this], value));
    Object.assign(this, change);
    if (isNew) this.changed();
  }
}
