/** Puts a release's installer into the cache: built from a delta if one fits, otherwise downloaded. Continues earlier tries. */
import { open, rm } from 'node:fs/promises';
import { hashFile } from '../../library/proved-file.ts';
import { Failure } from '../../rules/failure.ts';
import { tries } from '../../rules/waits.ts';
import { withReply } from '../with-reply.ts';
import { downloadDelta } from './delta-download.ts';
import {
  hasOtherLength,
  hasRoomFor,
  isCompressed,
  RateLimiter,
  packageResponse,
  piecesOf,
  type Transfer,
  waitWhileBusy,
} from './transfer.ts';
import { isDiskFull, diskFullError, UpdateFailure, updateError } from './update-error.ts';

export async function download(transfer: Transfer): Promise<void> {
  const { cache, release, base, signal, progress } = transfer;
  await cache.ensureDirectory();
  await cache.clean(release, base);
  // Don't use a delta if a download of the whole installer has already begun. Continue that download.
  if (!(await cache.partialBytes(release).catch(() => 0))) {
    try {
      if (await downloadDelta(transfer)) return;
    } catch {
      // A delta only saves time. If anything is wrong with it, download the whole installer.
      signal.throwIfAborted();
    }
  }
  // Clears what a failed delta has counted. downloadedBytes is missing here because downloadFull
  // sets it itself.
  Object.assign(progress, { downloadMethod: 'full', transferredBytes: 0, transferTotalBytes: 0, reusedBytes: 0 });
  progress.status = 'downloading';
  await tries(
    {
      count: 2,
      pauseMs: () => 1000,
      // A second try helps after a cut, since it continues the partial file. It is pointless if
      // the reply was wrong in itself or the disk is full.
      again: error => !(error instanceof UpdateFailure && error.reset) && !isDiskFull(error),
      signal,
    },
    () => downloadFull(transfer),
  );
}

async function downloadFull(transfer: Transfer): Promise<void> {
  const { cache, release, signal, progress, idleMs } = transfer;
  const { sha256, bytes } = release;
  const part = cache.file(sha256, true);
  const drop = () => rm(part, { force: true });
  // Hashes the whole file and not just the new bytes, because its beginning may come from an
  // earlier try.
  const isComplete = async () => {
    progress.status = 'verifying';
    return (await hashFile(part, { signal })).sha256 === sha256;
  };

  await waitWhileBusy(transfer);
  let offset = await cache.partialBytes(release);
  if (offset === bytes && (await isComplete())) {
    progress.downloadedBytes = bytes;
    return cache.adopt(part, release, signal);
  }
  // Reached with the right length but a wrong hash, or with too many bytes, such as 1001 of 1000.
  // Neither can be continued.
  if (offset >= bytes) {
    await drop();
    offset = 0;
  }
  // isComplete may have left the status at 'verifying'.
  progress.status = 'downloading';

  try {
    await withReply(
      { signal, idleMs, idle: () => new Failure('更新下载连接超时') },
      signal => packageResponse(transfer, { offset, signal }),
      async (reply, limit) => {
        const { status, headers, body } = reply;
        if ((status !== 200 && status !== 206) || !body) throw updateError('更新下载暂时不可用，稍后会重试');
        // A server without ranges sends the file from the beginning.
        if (status === 200) offset = 0;
        if (isCompressed(reply)) throw updateError('更新文件传输格式不正确', { reset: true });
        // When continuing at 10 of 1000 bytes, only 'bytes 10-999/1000' fits. Appending any other
        // range would spoil the file.
        if (status === 206 && headers.get('content-range') !== `bytes ${offset}-${bytes - 1}/${bytes}`) {
          throw updateError('更新续传校验失败，请重新下载', { reset: true });
        }
        // After a 200 the offset is 0, so this expects the whole length, and otherwise only the
        // rest.
        if (hasOtherLength(reply, bytes - offset)) throw updateError('更新文件长度不一致', { reset: true });
        // Waits until the reply has passed the checks above, so a 503 doesn't cost the bytes that
        // are already there. The 'wx' below needs the file to be gone.
        if (!offset) await drop();
        if (!(await hasRoomFor(bytes - offset, transfer))) throw diskFullError();
        const file = await open(part, offset ? 'a' : 'wx');
        try {
          progress.downloadedBytes = offset;
          const pace = new RateLimiter(transfer);
          for await (const piece of piecesOf(body, limit)) {
            signal.throwIfAborted();
            // Compared before writing, so the file never grows beyond the release's length.
            if (progress.downloadedBytes + piece.length > bytes) throw updateError('更新文件大小超出预期', { reset: true });
            await file.writeFile(piece);
            progress.downloadedBytes += piece.length;
            await pace.slowDown(piece.length, limit);
          }
          await file.sync();
        } finally {
          await file.close();
        }
      },
    );
    // Has no reset, so the partial file stays and the next try asks only for the rest.
    if (progress.downloadedBytes !== bytes) throw updateError('更新下载中断，稍后将继续下载');
    if (!(await isComplete())) throw updateError('更新文件校验失败，已停止安装', { reset: true });
    await cache.adopt(part, release, signal);
  } catch (error) {
    // reset marks errors after which the received bytes are of no use. After any other error, such
    // as a cut or an abort, they stay for a later try.
    if (error instanceof UpdateFailure && error.reset) await drop();
    throw error;
  }
}
