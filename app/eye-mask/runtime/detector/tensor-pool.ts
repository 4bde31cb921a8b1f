const BUDGET_BYTES = 20 * 1024 * 1024;

/** Lends float buffers to the operators, so that a run needs little memory. Lent buffers may contain old values. */
export class TensorPool {
  private readonly owned = new Set<ArrayBufferLike>();
  private free: ArrayBufferLike[] = [];
  private heldBytes = 0;

  acquire(length: number): Float32Array {
    const bytes = 4 * length;
    this.free.sort((a, b) => a.byteLength - b.byteLength);
    const fitting = this.free.findIndex(buffer => buffer.byteLength >= bytes);
    if (fitting >= 0) return new Float32Array(this.free.splice(fitting, 1)[0]!, 0, length);
    // The budget is soft: buffers in use are never dropped.
    while (this.free.length && this.heldBytes + bytes > BUDGET_BYTES) {
      const dropped = this.free.shift()!;
      this.owned.delete(dropped);
      this.heldBytes -= dropped.byteLength;
    }
    const made = new Float32Array(length);
    this.owned.add(made.buffer);
    this.heldBytes += bytes;
    return made;
  }

  /** Takes a buffer back if it belongs to the pool and no value in use shares it. */
  release({ buffer }: Float32Array, alive: Iterable<{ data: Float32Array }>): void {
    if (!this.owned.has(buffer) || this.free.includes(buffer)) return;
    for (const { data } of alive) if (data.buffer === buffer) return;
    this.free.push(buffer);
  }

  releaseAll(): void {
    this.free = [...this.owned];
  }
}
