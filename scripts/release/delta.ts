/** Finds what a new installer has in common with an older one, so that an update fetches only the rest. */
import {
  type DeltaDescriptor,
  type DeltaOperation,
  type DeltaPlan,
  deltaSigningBytes,
  MAX_RANGES,
  validatePlan,
} from '../../app/updates/installer/delta-plan.ts';
import type { InstallerRelease } from '../../app/updates/installer/app-release.ts';
import { hash } from '../../app/updates/pages/ui-update-core.ts';
import type { AppUpdateDelta } from '../../app/rules/releases.ts';
import type { Signer } from './keys.ts';

const BLOCK = 1024;
/** Shorter common parts are downloaded again: that takes less time than one more request. */
const SHORTEST_COPY = 16 * 1024;

const FACTOR = 0x01000193;
/** In the rolling sum of a block, the byte that leaves the block has been multiplied by this. */
const OLDEST_BYTE_FACTOR = Array.from({ length: BLOCK }).reduce<number>(power => Math.imul(power, FACTOR), 1);

/** A part that both installers have, and its position in each. */
interface Copy {
  from: number;
  to: number;
  bytes: number;
}

/** Copies and downloads that make up `next`, in order and without gaps. */
export function findOperations(base: Buffer, next: Buffer, mostRanges = MAX_RANGES): DeltaOperation[] {
  const bits = 20;
  const slotOf = (sum: number) => Math.imul(sum, 0x9e3779b1) >>> (32 - bits);
  const places = new Int32Array(1 << bits).fill(-1);
  for (let at = 0; at + BLOCK <= base.length; at += BLOCK) {
    let sum = 0;
    for (let index = 0; index < BLOCK; index++) sum = (Math.imul(sum, FACTOR) + base[at + index]!) | 0;
    places[slotOf(sum)] = at;
  }

  const copies: Copy[] = [];
  let done = 0;
  let sum = 0;
  let filled = 0;
  for (let at = 0; at < next.length; ) {
    sum = (Math.imul(sum, FACTOR) + next[at]!) | 0;
    if (filled === BLOCK) sum = (sum - Math.imul(OLDEST_BYTE_FACTOR, next[at - BLOCK]!)) | 0;
    else filled++;
    at++;
    if (filled < BLOCK) continue;
    let from = places[slotOf(sum)]!;
    let to = at - BLOCK;
    if (from < 0 || next.compare(base, from, from + BLOCK, to, at) !== 0) continue;
    let end = from + BLOCK;
    while (end < base.length && at < next.length && base[end] === next[at]) {
      end++;
      at++;
    }
    while (from > 0 && to > done && base[from - 1] === next[to - 1]) {
      from--;
      to--;
    }
    copies.push({ from, to, bytes: at - to });
    done = at;
    sum = 0;
    filled = 0;
  }

  const kept = copies.filter(({ bytes }) => bytes >= SHORTEST_COPY);
  for (;;) {
    const operations = operationsOf(kept, next.length);
    if (operations.filter(({ kind }) => kind === 'download').length <= mostRanges) return operations;
    const smallest = kept.reduce((least, copy) => (copy.bytes < least.bytes ? copy : least));
    kept.splice(kept.indexOf(smallest), 1);
  }
}

function operationsOf(copies: Copy[], length: number): DeltaOperation[] {
  const operations: DeltaOperation[] = [];
  let position = 0;
  const download = (until: number) => {
    if (until > position) operations.push({ kind: 'download', offset: position, bytes: until - position });
    position = until;
  };
  for (const { from, to, bytes } of copies) {
    download(to);
    operations.push({ kind: 'copy', offset: from, bytes });
    position = to + bytes;
  }
  download(length);
  return operations;
}

/** The plan's file and its signed description in the release. */
export function makeDelta(
  base: { version: string; installer: Buffer },
  release: InstallerRelease,
  installer: Buffer,
  key: Signer,
): { file: Buffer; delta: AppUpdateDelta } {
  const operations = findOperations(base.installer, installer);
  const from = { baseSha256: hash(base.installer), baseBytes: base.installer.length };
  const plan: DeltaPlan = { schema: 1, ...from, sha256: release.sha256, bytes: release.bytes, operations };
  const file = Buffer.from(JSON.stringify(plan));
  const fetched = operations.filter(({ kind }) => kind === 'download').reduce((sum, { bytes }) => sum + bytes, 0);
  const delta: DeltaDescriptor = {
    schema: 1,
    baseVersion: base.version,
    ...from,
    sha256: hash(file),
    bytes: file.length,
    downloadBytes: fetched,
  };
  validatePlan(plan, delta, release);
  return { file, delta: { ...delta, signature: key.sign(issuedAt => deltaSigningBytes(release, delta, issuedAt)) } };
}
