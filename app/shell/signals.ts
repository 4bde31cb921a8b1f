import type { Unsubscribe } from './types.ts';

/** Named events with typed arguments. A listener that fails stops neither the others nor the sender. */
export class Signals<Events extends { [E in keyof Events]: unknown[] }> {
  #listeners = new Map<keyof Events, Set<(...args: unknown[]) => void>>();

  on<E extends keyof Events>(event: E, listener: (...args: Events[E]) => void): Unsubscribe {
    // A new function for each subscription, so that a listener can be added twice and each subscription ends separately.
    const entry = (...args: unknown[]) => listener(...(args as Events[E]));
    const listeners = this.#listeners.get(event) ?? new Set();
    this.#listeners.set(event, listeners.add(entry));
    return () => void listeners.delete(entry);
  }

  emit<E extends keyof Events>(event: E, ...args: Events[E]): void {
    for (const listener of [...(this.#listeners.get(event) ?? [])]) {
      try {
        listener(...args);
      } catch (error) {
        console.error(`desktop_listener_failed ${String(event)}`, error);
      }
    }
  }
}
