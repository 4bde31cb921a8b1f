/*
 * Checks how a series of login names counts up from its first name, and which starting names and
 * counts are refused.
 */
import { expect, test } from 'vitest';
import { employeeLoginNames } from './employee-names.ts';

test.each([
  ['qwer1', 3, ['qwer1', 'qwer2', 'qwer3']],
  ['abc', 3, ['abc1', 'abc2', 'abc3']],
  ['a009', 2, ['a009', 'a010']],
  ['a99', 3, ['a99', 'a100', 'a101']],
  [' Team7 ', 1, ['team7']],
  [`u${'9'.repeat(20)}`, 2, [`u${'9'.repeat(20)}`, `u1${'0'.repeat(20)}`]],
])('starting with %s, makes %i login names', (start, count, names) => expect(employeeLoginNames(start, count)).toEqual(names));

// The first name has exactly 64 characters and is valid itself, but its successor ends in 10 and
// needs 65.
test.each([
  [`${'a'.repeat(63)}9`, 2, '递增后的账号超过 64 位，请缩短起始账号'],
  ['qwer', 0, '创建数量需为 1-50 的整数'],
  ['qwer', 51, '创建数量需为 1-50 的整数'],
  ['ab', 1, '员工账号需为 3-64 位字母、数字或 _.-'],
  ['_abc', 1, '员工账号需为 3-64 位字母、数字或 _.-'],
])('starting with %s, refuses to make %i login names', (start, count, text) =>
  expect(() => employeeLoginNames(start, count)).toThrow(text),
);
