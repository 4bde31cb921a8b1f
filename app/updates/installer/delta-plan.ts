/**
 * A delta builds a new installer mostly from the last one. Its plan only says which parts to copy from the old installer and
 * which to download from the new one. It holds no address and no command, and the result must have the signed hash.
 */
import { Failure } from '../../rules/failure.ts';
import {
  type AppUpdateDelta,
  isHash,
  isSigningTime,
  isVersion,
  MAX_INSTALLER,
  MAX_MANIFEST,
  SIGNING_CONTEXTS,
} from '../../rules/releases.ts';
import { verifySigned } from '../signature.ts';
import type { InstallerRelease } from './app-release.ts';

export const MAX_OPERATIONS = 50_000;
/** Each range is a request of its own. */
export const MAX_RANGES = 128;

export type DeltaDescriptor = Omit<AppUpdateDelta, 'signature'>;
type Target = Pick<InstallerRelease, 'version' | 'sha256' | 'bytes'>;

export interface DeltaOperation {
  kind: 'copy' | 'download';
  /** The position of the bytes in the old installer, or for a download, in the new one. */
  offset: number;
  bytes: number;
}

/** The operations make up the new installer from its first byte to its last. */
export interface DeltaPlan {
  schema: 1;
  baseSha256: string;
  baseBytes: number;
  sha256: string;
  bytes: number;
  operations: DeltaOperation[];
}

const within = (value: unknown, least: number, most: number): value is number =>
  Number.isSafeInteger(value) && (value as number) >= least && (value as number) <= most;

export function normalizeDelta(value: unknown): DeltaDescriptor {
  const { schema, baseVersion, baseSha256, baseBytes, sha256, bytes, downloadBytes } = (value ?? {}) as DeltaDescriptor;
  const sound =
    schema === 1 &&
    isVersion(baseVersion) &&
    isHash(baseSha256) &&
    within(baseBytes, 1, MAX_INSTALLER) &&
    isHash(sha256) &&
    within(bytes, 1, MAX_MANIFEST) &&
    within(downloadBytes, 0, MAX_INSTALLER);
  if (!sound) throw new Failure('差分更新说明无效');
  return { schema, baseVersion, baseSha256, baseBytes, sha256, bytes, downloadBytes };
}

/** Returns the bytes that are signed. They include the new installer's hash, so the signature doesn't fit another installer. */
export function deltaSigningBytes(
  { version, sha256, bytes }: Target,
  value: unknown,
  issuedAt: unknown = (value as Partial<AppUpdateDelta> | null)?.signature?.issuedAt,
): Buffer {
  const delta = normalizeDelta(value);
  if (!isSigningTime(issuedAt)) throw new Failure('差分签名时间无效');
  return Buffer.from(JSON.stringify({ context: SIGNING_CONTEXTS.delta, version, sha256, bytes, delta, issuedAt }));
}

export function verifyDelta(release: Target, value: unknown, publicKey: string): DeltaDescriptor {
  const delta = normalizeDelta(value);
  const { signature } = value as Partial<AppUpdateDelta>;
  if (!isSigningTime(signature?.issuedAt)) throw new Failure('差分签名时间无效');
  if (!verifySigned(signature, publicKey, issuedAt => deltaSigningBytes(release, delta, issuedAt))) {
    throw new Failure('差分更新签名无效');
  }
  // A delta reads the old installer twice: to verify it, and to copy from it. Saving less than a fifth isn't worth that.
  if ((delta.downloadBytes + delta.bytes) * 5 >= release.bytes * 4) throw new Failure('差分更新节省不足');
  return delta;
}

export function validatePlan(value: unknown, delta: DeltaDescriptor, release: Target): DeltaPlan {
  const plan = (value ?? {}) as DeltaPlan;
  const fits =
    plan.schema === 1 &&
    plan.baseSha256 === delta.baseSha256 &&
    plan.baseBytes === delta.baseBytes &&
    plan.sha256 === release.sha256 &&
    plan.bytes === release.bytes &&
    Array.isArray(plan.operations) &&
    within(plan.operations.length, 1, MAX_OPERATIONS);
  if (!fits) throw new Failure('差分更新清单无效');
  let position = 0;
  let downloaded = 0;
  let ranges = 0;
  for (const operation of plan.operations) {
    const { kind, offset, bytes } = (operation ?? {}) as DeltaOperation;
    const sound = (kind === 'copy' || kind === 'download') && within(offset, 0, MAX_INSTALLER) && within(bytes, 1, MAX_INSTALLER);
    if (!sound || position + bytes > release.bytes) throw new Failure('差分区段无效');
    if (kind === 'copy') {
      if (offset + bytes > delta.baseBytes) throw new Failure('差分来源越界');
    } else {
      if (offset !== position) throw new Failure('差分下载区段不连续');
      downloaded += bytes;
      ranges++;
    }
    position += bytes;
  }
  if (position !== release.bytes || downloaded !== delta.downloadBytes || ranges > MAX_RANGES) {
    throw new Failure('差分清单长度不符');
  }
  return plan;
}
