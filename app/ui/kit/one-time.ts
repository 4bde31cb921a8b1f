// Operations that move money happen once. An operation gets its id and is written down before it is sent; it is sent
// again unchanged until the cloud has given a definite answer; while it is open, its slot takes no other. The cloud
// applies an id at most once.
import { Failure } from '../../rules/failure.ts';
import { isObject, type JsonObject } from '../../rules/records.ts';
import { stored } from './stored.ts';

/** A random version-4 UUID. Pages outside a secure context have no `randomUUID`. */
export function operationId(): string {
  if (typeof crypto.randomUUID === 'function') return crypto.randomUUID();
  const bytes = crypto.getRandomValues(new Uint8Array(16)).map((byte, index) => {
    if (index === 6) return (byte & 0x0f) | 0x40;
    return index === 8 ? (byte & 0x3f) | 0x80 : byte;
  });
  const hex = Array.from(bytes, byte => byte.toString(16).padStart(2, '0')).join('');
  return hex.replace(/^(.{8})(.{4})(.{4})(.{4})/, '$1-$2-$3-$4-');
}

/** Where one open operation is written down. */
export interface Journal<Operation> {
  /** Fails when the operation can't be kept or another one is open; nothing may be sent then. */
  write(operation: Operation): void | Promise<void>;
  /** Removes this operation, never another that a second window has written meanwhile. */
  clear(operation: Operation): void | Promise<void>;
}

interface Slot<Operation> extends Journal<Operation> {
  /** The open operation. */
  read(): Operation | null;
  write(operation: Operation): void;
  /** Without an operation, whatever is open goes: only for what costs nothing when it is given up, like an unpaid order. */
  clear(operation?: Operation): void;
}

export interface SlotOptions<Operation> {
  /** "page": in memory until the page is loaded anew. "session": until the window closes. "lasting": across restarts. */
  lasts: 'page' | 'session' | 'lasting';
  idOf(operation: Operation): string;
  /** Whether a stored record is an operation; anything else counts as none. */
  accepts?(record: JsonObject): boolean;
  /** With this text a store that can't be written stops the operation. Without it the page's memory stands in. */
  unwritable?: string;
}

/** The code of the failure with which a slot refuses a second operation. */
const ANOTHER_IS_OPEN = 'another_operation_open';

/** By key, as text: a caller that changes its object later doesn't change what will be sent again. */
const inMemory = new Map<string, string>();

/** The one place of `key`. Slots hold nothing themselves: make one whenever it is needed. */
export function operationSlot<Operation extends object>(key: string, options: SlotOptions<Operation>): Slot<Operation> {
  const store = options.lasts === 'page' ? null : stored(key, { session: options.lasts === 'session' });

  function read(): Operation | null {
    try {
      const record: unknown = JSON.parse(inMemory.get(key) ?? store?.get() ?? '');
      return isObject(record) && (options.accepts?.(record) ?? true) ? (record as Operation) : null;
    } catch {
      return null;
    }
  }

  function holdsAnother(operation: Operation): boolean {
    const open = read();
    return open !== null && options.idOf(open) !== options.idOf(operation);
  }

  return {
    read,
    write(operation) {
      if (holdsAnother(operation)) throw new Failure('另一笔操作尚待确认，请先核对原操作', { code: ANOTHER_IS_OPEN });
      const text = JSON.stringify(operation);
      if (store?.set(text)) inMemory.delete(key);
      else if (options.unwritable) throw new Failure(options.unwritable);
      else inMemory.set(key, text);
    },
    clear(operation) {
      if (operation && holdsAnother(operation)) return;
      inMemory.delete(key);
      store?.remove();
    },
  };
}

/** For `settles`: the statuses with which the cloud says that it has applied nothing. */
export const refusedWith =
  (...statuses: number[]) =>
  (error: unknown): boolean =>
    error instanceof Failure && statuses.includes(error.status ?? 0);

export interface Sending<Operation, Reply> {
  journal: Journal<Operation>;
  /** Sends the operation as it is. Fails, too, when the reply doesn't confirm it. */
  send(operation: Operation): Promise<Reply>;
  /** Whether a failure proves that nothing was applied. Every other failure leaves the operation open. */
  settles(error: unknown): boolean;
  /** The operation stays after a reply for which this is true, like an order that is made but not yet paid. */
  staysOpen?(reply: Reply): boolean;
}

/**
 * Writes the operation down, sends it, and removes it at a definite answer. For another try pass the operation that the user
 * was shown as open, even when the slot is empty by now: another window may have settled it, and a new id would book again.
 */
export async function sendOnce<Operation, Reply>(operation: Operation, sending: Sending<Operation, Reply>): Promise<Reply> {
  const { journal, send, settles, staysOpen } = sending;
  await journal.write(operation);
  let reply: Reply;
  try {
    reply = await send(operation);
  } catch (error) {
    if (settles(error)) await journal.clear(operation);
    throw error;
  }
  if (!staysOpen?.(reply)) await journal.clear(operation);
  return reply;
}
