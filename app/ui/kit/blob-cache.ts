// Pictures and other large values that a page keeps in memory. Their number and total size can be limited: the least recently
// used is removed first. Callers that ask for the same value at the same time share one load.

interface BlobCacheOptions<Value> {
  maxEntries: number;
  maxSize?: number;
  /** Gives a value's size. By default, that is a blob's bytes, a text's length, and 0 for anything else. */
  sizeOf?(value: Value): number;
  /** A value larger than `maxSize` stays as the only entry. By default it is not kept. */
  keepsOversized?: boolean;
  /** Called with each value that is removed, to release what it holds, such as an object URL. */
  onDrop?(value: Value): void;
}

const plainSize = (value: unknown) => (value instanceof Blob ? value.size : typeof value === 'string' ? value.length : 0);

export class BlobCache<Value = Blob> {
  /** The least recently used first. */
  private readonly entries = new Map<string, { value: Value; size: number }>();
  private readonly loads = new Map<string, Promise<Value>>();
  private ended = new AbortController();
  private size = 0;

  constructor(private readonly options: BlobCacheOptions<Value>) {}

  /** Makes the entry the most recently used. */
  get(key: string): Value | undefined {
    const entry = this.entries.get(key);
    if (!entry) return undefined;
    this.entries.delete(key);
    this.entries.set(key, entry);
    return entry.value;
  }

  set(key: string, value: Value): void {
    const { maxEntries, maxSize = Infinity, sizeOf = plainSize, keepsOversized } = this.options;
    const size = sizeOf(value);
    this.delete(key);
    if (size > maxSize && !keepsOversized) return;
    this.entries.set(key, { value, size });
    this.size += size;
    for (const oldest of this.entries.keys()) {
      if (oldest === key || (this.entries.size <= maxEntries && this.size <= maxSize)) break;
      this.delete(oldest);
    }
  }

  delete(key: string): void {
    const entry = this.entries.get(key);
    if (!entry) return;
    this.entries.delete(key);
    this.size -= entry.size;
    this.options.onDrop?.(entry.value);
  }

  /**
   * Returns the kept value, the load that is running, or a new load. A failure is not kept. `clear` aborts the signal, and loads
   * that are still running then fail with the signal's reason.
   */
  load(key: string, make: (signal: AbortSignal) => Promise<Value>): Promise<Value> {
    const known = this.get(key);
    if (known !== undefined) return Promise.resolve(known);
    const running = this.loads.get(key);
    if (running) return running;
    const { signal } = this.ended;
    const load = make(signal)
      .then(value => {
        if (signal.aborted) this.options.onDrop?.(value);
        signal.throwIfAborted();
        this.set(key, value);
        return value;
      })
      .finally(() => {
        if (!signal.aborted) this.loads.delete(key);
      });
    this.loads.set(key, load);
    return load;
  }

  /** Forgets everything and ends the running loads with `reason`. The cache can be used again. */
  clear(reason?: Error): void {
    this.ended.abort(reason);
    this.ended = new AbortController();
    this.loads.clear();
    for (const key of this.entries.keys()) this.delete(key);
  }
}
