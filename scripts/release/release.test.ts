/*
 * Tests delta updates in two steps, with random bytes standing in for installers. The table of
 * cases checks that the operations found between two buffers rebuild the new one within limits on
 * requests and downloaded bytes. The last test publishes three versions into a temporary web root,
 * then reads the files back and checks them as an updating program would. Both share `base`, so
 * nothing may write to it.
 */
import { generateKeyPairSync, randomBytes } from 'node:crypto';
import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { packagePath, UPDATE_PATHS } from '../../app/rules/releases.ts';
import { verifyAppSignature } from '../../app/updates/installer/app-release.ts';
import { validatePlan, verifyDelta } from '../../app/updates/installer/delta-plan.ts';
import { findOperations } from './delta.ts';
import { signer } from './keys.ts';
import { publishInstaller } from './publish.ts';

/** Does what an update does: puts the new installer together from the old one and the downloaded parts. */
function rebuild(base: Buffer, next: Buffer, operations: ReturnType<typeof findOperations>) {
  // A copy's offset counts in the old installer, a download's in the new one. The parts are joined
  // in the order of the operations, so that order must be the order of the output.
  const parts = operations.map(({ kind, offset, bytes }) => (kind === 'copy' ? base : next).subarray(offset, offset + bytes));
  const fetched = operations.filter(({ kind }) => kind === 'download');
  return { made: Buffer.concat(parts), ranges: fetched.length, fetched: fetched.reduce((sum, { bytes }) => sum + bytes, 0) };
}

const base = randomBytes(4 << 20);
const change = (places: number) => {
  const next = Buffer.from(base);
  // Flips one bit in the middle of each of `places` equal sections, so that the byte surely
  // differs. With 5 places in 4,194,304 bytes, the first is at 419,430.
  for (let place = 0; place < places; place++) next[Math.floor(((place + 0.5) * next.length) / places)]! ^= 1;
  return next;
};

// The number is the most bytes that may be downloaded. 200 changes lie about 20,971 bytes apart,
// so getting down to 128 ranges means downloading at least 72 of the gaps, about 1.5 MB, which
// fits in 2 MiB.
it.each<[string, Buffer, number]>([
  ['the same', base, 0],
  ['rearranged and partly replaced', Buffer.concat([base.subarray(3e6), randomBytes(999), base.subarray(7, 2e6)]), 1000],
  ['changed in few places', change(5), 5 * 2],
  ['changed in more places than requests are allowed', change(200), 2 << 20],
  ['wholly new', randomBytes(50_000), 50_000],
  ['tiny', Buffer.from('x'), 1],
])('finds what to download for an installer that is %s', (_what, next, most) => {
  const { made, ranges, fetched } = rebuild(base, next, findOperations(base, next));
  expect(made.equals(next)).toBe(true);
  expect(ranges).toBeLessThanOrEqual(128);
  expect(fetched).toBeLessThanOrEqual(most);
});

it('publishes a release that programs accept, with deltas from earlier installers', async () => {
  const webRoot = await mkdtemp(join(tmpdir(), 'releases-'));
  try {
    const key = signer(generateKeyPairSync('ed25519').privateKey, 5);
    const cloudOrigin = 'https://cloud.test';
    const publish = (version: string, installer: Buffer) =>
      publishInstaller({
        ...{ webRoot, version, installer, notes: 'Better', updateMode: 'optional', key },
        ...{ cloudOrigin, downloadOrigin: cloudOrigin },
      });
    await publish('1.9.0', randomBytes(2 << 20)); // nothing in common, so no delta
    // The order of these calls matters, because a release gets deltas only from older versions
    // already in the web root.
    await publish('1.10.0', base);
    const next = change(3);
    const release = await publish('1.11.0', next);

    expect(verifyAppSignature(release, key.publicKey).signature.issuedAt).toBe(5);
    expect(next.equals(await readFile(join(webRoot, packagePath(release))))).toBe(true);
    expect(release.deltas?.map(({ baseVersion }) => baseVersion)).toEqual(['1.10.0']);
    const delta = verifyDelta(release, release.deltas![0], key.publicKey);
    const plan = JSON.parse(await readFile(join(webRoot, UPDATE_PATHS.deltaPlan(delta.sha256)), 'utf8'));
    // Uses the plan as it was stored, so this also covers writing it and reading it back.
    expect(next.equals(rebuild(base, next, validatePlan(plan, delta, release).operations).made)).toBe(true);
  } finally {
    await rm(webRoot, { recursive: true });
  }
});
