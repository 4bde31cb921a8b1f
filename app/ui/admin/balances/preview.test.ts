/*
 * Pins which typed amounts are accepted and how a recharge is previewed.
 */
import { expect, test } from 'vitest';
import { previewOf, typedAmount } from './preview.ts';

// Zero passes only with 'set', while a seventh decimal place or anything above 1000000 gives null.
test.each([
  ['1024.07', 'add', 1024.07],
  ['999999.999999', 'add', 999_999.999999],
  ['1000000', 'recharge', 1_000_000],
  ['0', 'set', 0],
  ['0', 'add', null],
  ['0.0000001', 'set', null],
  ['1000000.000001', 'add', null],
] as const)('the text %s for "%s" gives the amount %s', (text, change, amount) => {
  expect(typedAmount(text, change)).toBe(amount);
});

test('the preview of a recharge uses the exchange rate', () => {
  // 10 × 2.5 = 25 credits are added to the balance of 1, giving 26.
  expect(previewOf('10', 'recharge', 1, 2.5).text).toContain('本次增加 25 余额，预计余额 26 余额');
});
