/** Builds a new installer from the last one and downloads only the parts that have changed. */
import { hash } from 'node:crypto';
import { type FileHandle, open, rm } from 'node:fs/promises';
import { hashFile } from '../../library/proved-file.ts';
import { Failure } from '../../rules/failure.ts';
import { MAX_DELTAS, UPDATE_PATHS } from '../../rules/releases.ts';
import { withReply } from '../with-reply.ts';
import { type DeltaDescriptor, type DeltaOperation, type DeltaPlan, validatePlan, verifyDelta } from './delta-plan.ts';
import {
  type SharedRedirect,
  hasOtherLength,
  hasRoomFor,
  isCompressed,
  RateLimiter,
  packageResponse,
  piecesOf,
  type Transfer,
  waitWhileBusy,
} from './transfer.ts';

/**
 * The buffer size for copying. A copy of 2.5 MiB takes three reads, of 1, 1 and 0.5 MiB, and can
 * be aborted before each of them.
 */
const COPY_BYTES = 1024 * 1024;
const silence = ({ signal, idleMs }: Transfer) => ({ signal, idleMs, idle: () => new Failure('差分下载超时') });

/** Returns false if no delta fits. The cache gets either the complete and verified installer or nothing. */
export async function downloadDelta(transfer: Transfer): Promise<boolean> {
  const { cache, release, base, signal, progress } = transfer;
  // The choice comes before any waiting, reading or change to the progress, so a false leaves all
  // of that untouched.
  const delta = chooseDelta(transfer);
  if (!base || !delta) return false;
  await waitWhileBusy(transfer);
  const source = await cache.verify(base, { signal });
  Object.assign(progress, { downloadMethod: 'delta', transferredBytes: 0, reusedBytes: 0, downloadedBytes: 0 });
  // Only the plan and the downloaded ranges count as transferred. A plan of 100 bytes with 699
  // bytes to download gives 799. Copied bytes go to reusedBytes.
  progress.transferTotalBytes = delta.bytes + delta.downloadBytes;
  progress.status = 'downloading';
  const plan = await readPlan(transfer, delta);
  // Asks for the whole length, because copied bytes take up disk space just like downloaded ones.
  if (!(await hasRoomFor(release.bytes, transfer))) throw new Failure('差分缓存空间不足');

  const target = `${cache.file(release.sha256)}.delta-part`;
  try {
    // rebuild opens the target with 'wx', which fails if the file exists, so a leftover must go
    // first.
    await rm(target, { force: true });
    await rebuild(transfer, plan, source, target);
    signal.throwIfAborted();
    progress.status = 'verifying';
    // validatePlan only proves that the operations add up. A copy from a wrong offset within the
    // old installer shows up here.
    if ((await hashFile(target, { signal })).sha256 !== release.sha256) throw new Failure('差分结果校验失败');
    await cache.adopt(target, release, signal);
    return true;
  } finally {
    await rm(target, { force: true });
  }
}

/**
 * Takes the first delta made from exactly this base: version, hash and length must all agree. A
 * list longer than MAX_DELTAS is ignored as a whole.
 */
function chooseDelta({ release, base, verificationKey }: Transfer): DeltaDescriptor | undefined {
  const { deltas } = release;
  if (!base || !Array.isArray(deltas) || deltas.length > MAX_DELTAS) return undefined;
  for (const one of deltas) {
    try {
      const delta = verifyDelta(release, one, verificationKey);
      if (delta.baseVersion === base.version && delta.baseSha256 === base.sha256 && delta.baseBytes === base.bytes) return delta;
    } catch {
      // Another delta may still fit.
    }
  }
  return undefined;
}

function readPlan(transfer: Transfer, delta: DeltaDescriptor): Promise<DeltaPlan> {
  const { origin, fetcher, progress, release } = transfer;
  const address = origin + UPDATE_PATHS.deltaPlan(delta.sha256);
  const headers = { 'Accept-Encoding': 'identity' };
  const ask = (signal: AbortSignal) => fetcher(new Request(address, { headers, signal }));
  return withReply(silence(transfer), ask, async (reply, limit) => {
    if (reply.status !== 200 || !reply.body) throw new Failure('差分清单不可用');
    if (isCompressed(reply) || hasOtherLength(reply, delta.bytes)) throw new Failure('差分清单传输格式无效');
    const pieces: Uint8Array[] = [];
    let size = 0;
    for await (const piece of piecesOf(reply.body, limit)) {
      size += piece.length;
      // Stops at the first piece beyond the expected length, so an endless reply can't fill the
      // memory.
      if (size > delta.bytes) throw new Failure('差分清单超出限制');
      progress.transferredBytes += piece.length;
      pieces.push(piece);
    }
    const file = Buffer.concat(pieces);
    // Length and hash come from the signed descriptor, so the raw bytes must agree with them
    // before they are parsed.
    if (size !== delta.bytes || hash('sha256', file) !== delta.sha256) throw new Failure('差分清单校验失败');
    return validatePlan(JSON.parse(file.toString()), delta, release);
  });
}

async function rebuild(transfer: Transfer, plan: DeltaPlan, source: string, target: string): Promise<void> {
  const from = await open(source, 'r');
  try {
    const to = await open(target, 'wx');
    try {
      const copy = copier(transfer, from, to);
      const fetch = fetcherOf(transfer, to);
      // Both handlers write at the target's current position, so the operations must run one at a
      // time and in the plan's order.
      for (const operation of plan.operations) {
        await waitWhileBusy(transfer);
        await (operation.kind === 'copy' ? copy : fetch)(operation);
      }
      await to.sync();
    } finally {
      await to.close();
    }
  } finally {
    await from.close();
  }
}

/**
 * One buffer serves all copies, which works because each write is awaited before the next read.
 */
function copier({ progress, signal }: Transfer, from: FileHandle, to: FileHandle) {
  const buffer = Buffer.allocUnsafeSlow(COPY_BYTES);
  return async ({ offset, bytes }: DeltaOperation) => {
    for (let done = 0; done < bytes; ) {
      signal.throwIfAborted();
      const length = Math.min(bytes - done, buffer.length);
      const { bytesRead } = await from.read(buffer, 0, length, offset + done);
      // Without this, whatever the buffer held before would be written as if it came from the
      // source.
      if (bytesRead < length) throw new Failure('差分来源已变化');
      // On an open handle, writeFile continues from the current position and doesn't replace what
      // is already there.
      await to.writeFile(buffer.subarray(0, length));
      done += length;
      progress.downloadedBytes += length;
      progress.reusedBytes += length;
    }
  };
}

function fetcherOf(transfer: Transfer, to: FileHandle) {
  const { progress, release } = transfer;
  const pace = new RateLimiter(transfer);
  const redirect: SharedRedirect = { expires: 0 };
  return ({ offset, bytes }: DeltaOperation) => {
    // The end of a range is inclusive: 10 bytes from 450 are 450-459.
    const last = offset + bytes - 1;
    const ask = (signal: AbortSignal) => packageResponse(transfer, { offset, last, signal, redirect });
    return withReply(silence(transfer), ask, async (reply, limit) => {
      const range = `bytes ${offset}-${last}/${release.bytes}`;
      // A 200 is refused too, since its body would start at the installer's first byte and not at
      // the offset.
      const fits = reply.status === 206 && reply.headers.get('content-range') === range && !hasOtherLength(reply, bytes);
      if (!fits || isCompressed(reply) || !reply.body) throw new Failure('差分区段响应无效');
      let done = 0;
      for await (const piece of piecesOf(reply.body, limit)) {
        done += piece.length;
        if (done > bytes) throw new Failure('差分区段超长');
        await to.writeFile(piece);
        progress.downloadedBytes += piece.length;
        progress.transferredBytes += piece.length;
        await pace.slowDown(piece.length, limit);
      }
      // A short range would shift everything written after it.
      if (done < bytes) throw new Failure('差分区段下载中断');
    });
  };
}
