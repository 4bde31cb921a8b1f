/** Signed releases for tests, with a key that is generated here. */
import { createHash, generateKeyPairSync, sign } from 'node:crypto';
import { type AppRelease, type AppUpdateDelta, packagePath } from '../../rules/releases.ts';
import { type InstallerRelease, signingBytes, type VerifiedRelease } from './app-release.ts';
import { type DeltaOperation, deltaSigningBytes } from './delta-plan.ts';

/**
 * The pair is made once, when this module loads. All releases and deltas signed here therefore
 * verify with the same `TEST_KEY`, but only within that one load of the module.
 */
const pair = generateKeyPairSync('ed25519');
export const TEST_KEY = pair.publicKey.export({ type: 'spki', format: 'pem' }) as string;
export const ORIGIN = 'https://cloud.test';

export const sha256 = (data: Uint8Array | string) => createHash('sha256').update(data).digest('hex');
/**
 * Ed25519 hashes the message itself, so `sign` gets null in place of a digest name.
 */
const seal = (bytes: Uint8Array) => sign(null, bytes, pair.privateKey).toString('base64');

export function signed(release: object, issuedAt = 1000): VerifiedRelease {
  const signature = { algorithm: 'Ed25519', issuedAt, value: seal(signingBytes(release, issuedAt)) };
  return { ...release, signature } as VerifiedRelease;
}

/**
 * `more` is merged in before signing, so a release with an overridden hash or size still carries a
 * matching signature. `downloadUrl` comes from the real facts unless `more` replaces it too.
 */
export function releaseOf(installer: Uint8Array, version: string, more: Partial<AppRelease> = {}, issuedAt?: number) {
  const facts = { version, sha256: sha256(installer), bytes: installer.length };
  const downloadUrl = ORIGIN + packagePath(facts);
  return signed({ ...facts, downloadUrl, notes: 'Better', size: '1 MB', updateMode: 'optional', ...more }, issuedAt);
}

/** A plan file and its signed descriptor. */
export function deltaOf(base: InstallerRelease, release: InstallerRelease, operations: DeltaOperation[], facts: object = {}) {
  const { sha256: hash, bytes } = release;
  const plan = { schema: 1, baseSha256: base.sha256, baseBytes: base.bytes, sha256: hash, bytes, operations };
  const file = Buffer.from(JSON.stringify(plan));
  const downloads = operations.filter(one => one.kind === 'download');
  // Here `sha256` and `bytes` describe the plan file; those of the new installer are inside the
  // plan. Only downloads count for `downloadBytes`: downloads of 10 and 5 bytes beside a copy of
  // 100 give 15. `facts` comes last, so it can replace a value and is still signed.
  const descriptor = {
    schema: 1,
    baseVersion: base.version,
    baseSha256: base.sha256,
    baseBytes: base.bytes,
    sha256: sha256(file),
    bytes: file.length,
    downloadBytes: downloads.reduce((sum, one) => sum + one.bytes, 0),
    ...facts,
  };
  const value = seal(deltaSigningBytes(release, descriptor, 7));
  return { plan, file, delta: { ...descriptor, signature: { algorithm: 'Ed25519', issuedAt: 7, value } } as AppUpdateDelta };
}
