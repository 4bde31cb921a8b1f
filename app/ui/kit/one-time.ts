// Makes sure that operations that move money happen only once. An operation gets its id and is stored before it is sent. Without
// a definite answer, it stays stored, and the next attempt sends it again unchanged. The cloud applies each id at most once.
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

/** Stores one open operation, which is an operation without a definite answer. */
export interface Journal<Operation> {
  /** Fails if the operation can't be stored, or if another one is open. Then don't send anything. */
  write(operation: Operation): void | Promise<void>;
  /** Removes this operation, but never another one that a second window has written in its place. */
  clear(operation: Operation): void | Promise<void>;
}

interface Slot<Operation> extends Journal<Operation> {
  /** The open operation. */
  read(): Operation | null;
  write(operation: Operation): void;
  /** Without an argument, removes any open operation. Only for operations that cost nothing when lost, like an unpaid order. */
  clear(operation?: Operation): void;
}

export interface SlotOptions<Operation> {
  /** "page": in memory until the page is reloaded. "session": until the window closes. "lasting": across restarts. */
  lasts: 'page' | 'session' | 'lasting';
  idOf(operation: Operation): string;
  /** Whether a stored record is an operation; anything else counts as none. */
  accepts?(record: JsonObject): boolean;
  /** The error text if the operation can't be stored. If absent, the operation is kept in the page's memory instead. */
  unwritable?: string;
}

/** The code of the failure with which a slot refuses a second operation. */
const ANOTHER_IS_OPEN = 'another_operation_open';

/** Operations by key, as text: a caller that changes its object later doesn't change what will be sent again. */
const inMemory = new Map<string, string>();

/** Access to the operation under `key`. A slot has no state of its own, so make one whenever you need it. */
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
  /** Sends the operation unchanged. Must also fail when the reply doesn't confirm it. */
  send(operation: Operation): Promise<Reply>;
  /** Whether a failure proves that nothing was applied. Every other failure leaves the operation open. */
  settles(error: unknown): boolean;
  /** True for a reply after which the operation stays open, such as the reply to an order that isn't paid yet. */
  staysOpen?(reply: Reply): boolean;
}

/**
 * Stores the operation, sends it, and removes it after a definite answer. To try again, pass the operation that the user was
 * shown as open, even if the slot is empty by now. Another window may have completed it, and a new id would pay a second time.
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
