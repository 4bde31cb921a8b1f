/*
 * Checks that an operation is in its journal before it is sent and leaves it only after a definite
 * answer. Most tests run sendOnce on a real slot with a fake send, then read the slot to see what
 * is still open. The last one makes browser storage fail.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { Failure } from '../../rules/failure.ts';
import { operationId, operationSlot, refusedWith, type SlotOptions, sendOnce } from './one-time.ts';

interface Payment {
  id: string;
}
/**
 * A new random key for each slot keeps the tests from seeing each other's operations.
 */
const slotOf = (options: Partial<SlotOptions<Payment>> = {}) =>
  operationSlot<Payment>(operationId(), { lasts: 'lasting', idOf: payment => payment.id, ...options });
const settles = refusedWith(400, 404);

afterEach(() => vi.restoreAllMocks());

test.each([
  ['a reply', null, false],
  ['a refusal', new Failure('no', { status: 400 }), false],
  ['a conflict', new Failure('conflict', { status: 409 }), true],
  ['a lost connection', new TypeError('Failed to fetch'), true],
])(
  'an operation is stored before it is sent, and is kept only if there is no definite answer: %s',
  async (_name, failure, staysOpen) => {
    const journal = slotOf();
    let written: Payment | null = null;
    const send = async () => {
      // Reads the slot during sending, which proves that the write came first.
      written = journal.read();
      if (failure) throw failure;
    };
    // sendOnce rethrows the failure, but only the journal matters here.
    await sendOnce({ id: 'a' }, { journal, send, settles }).catch(() => undefined);
    expect(written).toEqual({ id: 'a' });
    expect(journal.read() !== null).toBe(staysOpen);
  },
);

test('an unfinished operation is neither replaced nor removed by another', async () => {
  const journal = slotOf();
  const send = vi.fn();
  journal.write({ id: 'a' });
  await expect(sendOnce({ id: 'b' }, { journal, send, settles })).rejects.toThrow('请先核对原操作');
  // Has no effect, because the open operation has another id.
  journal.clear({ id: 'b' });
  expect(send).not.toHaveBeenCalled();
  expect(journal.read()).toEqual({ id: 'a' });
});

test('if the store cannot be written, the operation is stopped or kept in memory', async () => {
  // Replacing the prototype's method affects localStorage and sessionStorage alike.
  vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
    throw new Error('full');
  });
  const send = vi.fn().mockRejectedValue(new TypeError('lost'));
  await expect(sendOnce({ id: 'a' }, { journal: slotOf({ unwritable: '无法保存' }), send, settles })).rejects.toThrow('无法保存');
  expect(send).not.toHaveBeenCalled();
  // Without `unwritable` the write falls back to memory, so sending goes ahead.
  const journal = slotOf();
  await expect(sendOnce({ id: 'a' }, { journal, send, settles })).rejects.toThrow('lost');
  expect(journal.read()).toEqual({ id: 'a' });
});
