// State that one feature owns. All files may read it. Change it through `set`, which also tells the views that show it.

export class Store {
  #watchers = new Set<() => void>();
  #isDue = false;

  /** Calls `watcher` after changes. Returns a function that stops this. */
  onChange(watcher: () => void): () => void {
    this.#watchers.add(watcher);
    return () => void this.#watchers.delete(watcher);
  }

  /** Call this after changing an object in place. Watchers run a moment later, once for all changes until then. */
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
