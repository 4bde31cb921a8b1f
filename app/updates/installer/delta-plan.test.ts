/*
 * Checks the two gates a delta passes before it is used: verifyDelta for its signed description,
 * and validatePlan for its operations. The cases share two made-up installers of 1000 bytes, so
 * the lengths in a valid plan must add up to 1000. Refusals are told apart by their messages,
 * which show the rule that caught them.
 */
import { expect, it } from 'vitest';
import type { InstallerRelease } from './app-release.ts';
import { type DeltaOperation, MAX_RANGES, validatePlan, verifyDelta } from './delta-plan.ts';
import { deltaOf, releaseOf, TEST_KEY } from './test-releases.ts';

const base = releaseOf(Buffer.alloc(1000, 1), '1.2.0');
const release = releaseOf(Buffer.alloc(1000, 2), '1.3.0');
const copy = (offset: number, bytes: number): DeltaOperation => ({ kind: 'copy', offset, bytes });
const fetched = (offset: number, bytes: number): DeltaOperation => ({ kind: 'download', offset, bytes });

it.each<[string, DeltaOperation[], string]>([
  ['a whole copy', [copy(0, 1000)], ''],
  ['copies in any order', [copy(500, 500), fetched(500, 100), copy(0, 400)], ''],
  ['the most ranges', [...ranges(MAX_RANGES), copy(0, 1000 - MAX_RANGES)], ''],
  ['one range too many', [...ranges(MAX_RANGES + 1), copy(0, 999 - MAX_RANGES)], '差分清单长度不符'],
  ['nothing', [], '差分更新清单无效'],
  ['a gap at the end', [copy(0, 999)], '差分清单长度不符'],
  ['an operation beyond the end', [copy(0, 600), copy(0, 401)], '差分区段无效'],
  ['an unknown operation', [{ ...copy(0, 1000), kind: 'run' as 'copy' }], '差分区段无效'],
  ['a copy from beyond the old installer', [copy(1, 1000)], '差分来源越界'],
  ['a download of other bytes', [copy(0, 500), fetched(499, 500)], '差分下载区段不连续'],
])('accepts or refuses a plan with %s', (_name, operations, message) => {
  const { plan, delta } = deltaOf(base, release, operations);
  const judge = () => validatePlan(plan, delta, release);
  // An empty message stands for acceptance, which must return the very object that was passed in.
  if (message) expect(judge).toThrow(message);
  else expect(judge()).toBe(plan);
});
/**
 * One-byte downloads, each at its own position as a plan demands. 129 of them and a copy of 871
 * bytes still make 1000, so only the number of ranges is wrong.
 */
function ranges(count: number) {
  return Array.from({ length: count }, (_, at) => fetched(at, 1));
}

it('accepts a delta only for its own installer, and only if it saves more than a fifth', () => {
  const saving = (downloadBytes: number, bytes: number) =>
    deltaOf(base, release, [copy(0, 1000)], { downloadBytes, bytes }).delta;
  // 699 + 100 is 799, and 799 * 5 = 3995 stays below 1000 * 4. One byte more reaches 4000 and is
  // refused.
  const good = saving(699, 100);
  const { signature, ...descriptor } = good;
  expect(verifyDelta(release, good, TEST_KEY)).toEqual(descriptor);
  expect(() => verifyDelta(release, saving(700, 100), TEST_KEY)).toThrow('差分更新节省不足');
  // The version is among the signed bytes, so changing it alone breaks the signature.
  const other: InstallerRelease = { ...release, version: '1.3.1' };
  expect(() => verifyDelta(other, good, TEST_KEY)).toThrow('差分更新签名无效');
  expect(() => verifyDelta(release, { ...good, signature: { ...signature, issuedAt: 0 } }, TEST_KEY)).toThrow('差分签名时间无效');
  expect(() => verifyDelta(release, { ...good, baseBytes: 0 }, TEST_KEY)).toThrow('差分更新说明无效');
});
