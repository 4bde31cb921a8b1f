/** Recently downloaded uploads of one account, limited in bytes and age. Keeps and returns copies, so nobody can change them. */
export class UploadCache {
  /** Least recently used first. */
  private readonly entries = new Map<string, { bytes: Uint8Array; expires: number }>();
  /**
   * The revision that the stored entries belong to. `get` adopts the number it is given and
   * empties the cache when it differs.
   */
  private revision = 0;
  private readonly maxBytes: number;
  private readonly ttlMs: number;

  constructor(maxBytes: number, ttlMs: number) {
    this.maxBytes = maxBytes;
    this.ttlMs = ttlMs;
  }

  get(address: string, revision: number): Uint8Array | undefined {
    if (revision !== this.revision) this.entries.clear();
    this.revision = revision;
    for (const [key, { expires }] of this.entries) if (expires <= Date.now()) this.entries.delete(key);
    const entry = this.entries.get(address);
    if (!entry) return undefined;
    this.entries.delete(address);
    // A `Map` iterates in insertion order, so adding the entry again makes it the last one that
    // `set` evicts. Its expiry stays the same.
    this.entries.set(address, entry);
    return new Uint8Array(entry.bytes);
  }

  set(address: string, bytes: Uint8Array, revision: number): void {
    if (revision !== this.revision || bytes.length > this.maxBytes) return;
    // Remove the old entry first, or its size would count towards the total. With a limit of 10,
    // entries of 4 and 5 and a new one of 3, the total is 12, so the 4 goes.
    this.entries.delete(address);
    let total = [...this.entries.values()].reduce((sum, entry) => sum + entry.bytes.length, bytes.length);
    for (const [key, entry] of this.entries) {
      if (total <= this.maxBytes) break;
      this.entries.delete(key);
      total -= entry.bytes.length;
    }
    this.entries.set(address, { bytes: new Uint8Array(bytes), expires: Date.now() + this.ttlMs });
  }
}
