import { Failure } from './failure.ts';

/** The largest number of employee accounts that can be created in one step. */
export const MAX_EMPLOYEE_BATCH = 50;

const LONGEST = 64;

/** Returns a series of login names, such as "amy01" and "amy02". The page's preview and the cloud both use this rule. */
export function employeeLoginNames(value: unknown, count = 1): string[] {
  const start = String(value ?? '')
    .trim()
    .toLowerCase();
  if (!Number.isInteger(count) || count < 1 || count > MAX_EMPLOYEE_BATCH) throw new Failure('创建数量需为 1-50 的整数');
  if (!/^[a-z0-9][a-z0-9_.-]{2,63}$/.test(start)) throw new Failure('员工账号需为 3-64 位字母、数字或 _.-');
  if (count === 1) return [start];
  const digits = /\d*$/.exec(start)?.[0] ?? '';
  const prefix = start.slice(0, start.length - digits.length);
  // BigInt, because a name may have more digits than a number can hold exactly.
  const first = BigInt(digits || '1');
  const names = Array.from({ length: count }, (_, n) => prefix + String(first + BigInt(n)).padStart(digits.length, '0'));
  if (names.some(name => name.length > LONGEST)) throw new Failure('递增后的账号超过 64 位，请缩短起始账号');
  return names;
}
