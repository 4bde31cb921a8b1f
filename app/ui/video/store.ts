// State that one feature owns. Everybody may read it. It changes through `set`, which also tells whoever shows it, so that nobody
// has to remember to draw something.

export class Store {
  #watchers = new Set<() => void>();
  #isDue = false;

  /** Calls `watcher` at the end of every turn in which something has changed. Gives the function that ends this. */
  onChange(watcher: () => void): () => void {
    this.#watchers.add(watcher);
    return () => void this.#watchers.delete(watcher);
  }

  /** For what was changed in place. Watchers are called once for all changes of a turn, and never in the middle of an operation. */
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
