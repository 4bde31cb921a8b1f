/** Writes one media file, from the cloud or from a data URL, to a temporary file and checks that it is complete. */
import { replyJson } from '../../road/whole-response.ts';
import type { Fetch } from '../../road/fetch.ts';
import { inClass } from '../../rules/cloud-paths.ts';
import { deadline } from '../../rules/deadline.ts';
import { Failure } from '../../rules/failure.ts';
import { objectOf } from '../../rules/records.ts';
import { waitMs } from '../../rules/waits.ts';
import { validateMp4File } from '../mp4.ts';
import { hashFile, ProvedFile } from '../proved-file.ts';
import { pieces } from './pieces.ts';
import type { TransferBudgets } from './policy.ts';

interface StageOptions {
  /** Path of the temporary file, which must not exist yet. The caller deletes the file later. */
  file: string;
  /**
   * Inline data wins over the other sources, and a task id counts only for a video. The expected
   * hash, if given, is compared with the SHA-256 of the written bytes as lower-case hex.
   */
  input: { dataUrl?: string; taskId?: string; _expectedHash?: string };
  kind: string;
  /** Its origin, headers and signal are used for the download. */
  request: Request;
  fetch: Fetch;
  /** Throws when the file is no longer wanted, for example because another account has signed in. */
  assertActive: () => void;
  format: (head: Uint8Array) => { mimeType: string; ext: string };
  policy: Readonly<TransferBudgets>;
}

interface StagedMedia {
  file: string;
  size: number;
  mimeType: string;
  ext: string;
  contentHash: string;
}

export const LARGEST_VIDEO = 8 * 1024 ** 3;
const LARGEST_PICTURE = 50 * 1024 ** 2;
/**
 * Counts characters of the data URL, not bytes. Base64 turns 3 bytes into 4 characters, so about
 * 60 MiB of media fit, and a picture still has to pass its own limit of 50 MiB.
 */
const LARGEST_INLINE = 80 * 1024 ** 2;

const refused = (message: string, status: number) => new Failure(message, { status });

/**
 * Returns a function, so the error is created only when the limit is reached. The image reader
 * looks for this code to tell a stall from a refusal.
 */
export const idleFailure = (message: string) => () => new Failure(message, { status: 504, code: 'MEDIA_IDLE_TIMEOUT' });

function inlineBytes(dataUrl: string): Uint8Array {
  const comma = dataUrl.indexOf(',');
  // Without a comma the part before it is taken as empty, which fails the first pattern. Both
  // patterns run before decoding because Buffer skips invalid base64 characters instead of
  // failing.
  const valid =
    dataUrl.length <= LARGEST_INLINE &&
    /^data:(?:image|audio|video)\/[\w.+-]+;base64$/.test(dataUrl.slice(0, Math.max(0, comma))) &&
    /^[A-Za-z0-9+/=]*$/.test(dataUrl.slice(comma + 1));
  if (!valid) throw refused('素材文件编码无效或过大', 400);
  return Buffer.from(dataUrl.slice(comma + 1), 'base64');
}

/** Returns the path to read on the cloud's origin. A video is read by its task id. Addresses of other servers are refused. */
function sourcePath({ dataUrl = '', taskId }: StageOptions['input'], kind: string, origin: string): string {
  if (taskId && kind === 'video') return `/api/user/tasks/${encodeURIComponent(taskId)}/content`;
  // The pattern tests the raw text first, allowing no dots, no percent signs and no query except a
  // numeric version. Only then is the address built and its path class checked.
  const known = /^\/[\w/-]+(?:\?version=\d+)?$/.test(dataUrl) && inClass(new Request(origin + dataUrl), 'stagedSource');
  if (!known) throw refused('请提供完整素材文件', 400);
  return dataUrl;
}

async function replyFailure(reply: Response): Promise<Failure> {
  const json = reply.status === 409 && reply.headers.get('content-type')?.includes('json');
  const { code, result_pending, retry_after } = objectOf(json ? await replyJson(reply) : null);
  // Both fields have to match exactly. Any other reply, even with status 409, becomes a plain 502
  // without a waiting time.
  if (code !== 'video_result_pending' || result_pending !== true)
    return refused(`原文件暂时无法下载（HTTP ${reply.status}），请重试保存`, 502);
  // The wait is kept between 1 and 120 seconds, with 20 if none is given, and is passed on in
  // seconds.
  const retryAfter = waitMs(retry_after, { minMs: 1000, maxMs: 120_000, missingMs: 20_000 }) / 1000;
  return Object.assign(refused('成片文件正在准备，稍后自动重试保存', 409), { code, retryAfter });
}

/**
 * Video and audio need their own type. Any other kind accepts whatever is neither video nor audio.
 */
const fits = (kind: string, type: string): boolean =>
  kind === 'video' || kind === 'audio' ? type.startsWith(`${kind}/`) : !/^(?:video|audio)\//.test(type);

/**
 * The bytes are hashed while they are written, then the closed file is read back and hashed again.
 * The result is returned only if both hashes agree and the file is still wanted.
 */
export async function stageMedia(options: StageOptions): Promise<StagedMedia> {
  const { file, input, kind, request, assertActive, policy } = options;
  const active = () => {
    assertActive();
    request.signal.throwIfAborted();
  };
  const limit = deadline(request.signal, {
    idleMs: policy.idleMs,
    totalMs: policy.mediaTotalMs,
    idle: idleFailure('文件传输长时间无响应，请重试保存'),
  });
  const largest = kind === 'video' ? LARGEST_VIDEO : LARGEST_PICTURE;
  const tooLarge = () => refused('文件超过本地保存上限', 400);

  let target: ProvedFile | undefined;
  try {
    active();
    if (input.dataUrl?.startsWith('data:')) {
      const bytes = inlineBytes(input.dataUrl);
      // The size is checked before the file is created, so refused data leaves no file behind.
      if (bytes.length > largest) throw tooLarge();
      target = await ProvedFile.create(file);
      await target.write(bytes);
    } else {
      const { origin } = new URL(request.url);
      const source = new Request(origin + sourcePath(input, kind, origin), { headers: request.headers, signal: limit.signal });
      const reply = await limit.wait(() => options.fetch(source));
      const { body } = reply;
      try {
        active();
        // The body of a failed reply is read under the same limits, since it could stall as well.
        if (!reply.ok || !body) throw await limit.wait(() => replyFailure(reply));
        const declared = Number(reply.headers.get('content-length')) || 0;
        if (declared > largest) throw tooLarge();
        target = await ProvedFile.create(file);
        for await (const chunk of pieces(body, limit)) {
          active();
          // The announced length may be missing or too low, so the real size is checked before
          // each write.
          if (target.size + chunk.length > largest) throw tooLarge();
          await target.write(chunk);
        }
        // With a content encoding the announced length counts encoded bytes, but decoded ones are
        // stored, so the two can't be compared.
        const known = declared > 0 && !reply.headers.has('content-encoding');
        if (known && target.size !== declared) throw refused('下载未完成，文件大小不一致，请重试', 502);
      } finally {
        if (!body?.locked) await body?.cancel().catch(() => {});
      }
    }
    // The transfer is over, so its time limits no longer apply. The checks on disk can still be
    // cancelled through the request's signal.
    limit.close();
    if (!target.size) throw refused('下载未完成，文件大小不一致，请重试', 502);

    // The type comes from the first bytes of the file, not from the reply's headers or the data
    // URL.
    const { mimeType, ext } = options.format(target.head());
    if (!fits(kind, mimeType)) throw refused('文件内容与素材类型不一致', 422);
    // The file is closed before the following checks open it by its path.
    const { size, sha256 } = await target.close();
    if (mimeType === 'video/mp4') await validateMp4File(file, size);
    const stored = await hashFile(file, { signal: request.signal, active });
    if (stored.sha256 !== sha256 || (input._expectedHash && input._expectedHash !== sha256))
      throw refused('原件或文件写入校验不一致，未确认保存，请重试', 502);
    active();
    return { file, size, mimeType, ext, contentHash: sha256 };
  } finally {
    limit.close();
    // This also runs after a failure, where the target may still be open. An error while closing
    // is dropped so that it can't replace the original one.
    await target?.close().catch(() => {});
  }
}
