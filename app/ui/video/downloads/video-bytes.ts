// Fetches the data of one video, in a page or in a worker.
import { crc32 } from '../../../rules/bytes.ts';
import { Failure } from '../../../rules/failure.ts';
import { withUserMessage } from '../../kit/request.ts';
import { nextTurn } from '../../kit/turn.ts';
import { requireVideoReply } from './errors.ts';

interface FetchProgress {
  loaded: number;
  /** Absent while the size isn't known. */
  total?: number;
}

const REPORT_MS = 100;
/** After this time, reading pauses for the page's other work. Otherwise, a video that arrives quickly would freeze the page. */
const TURN_MS = 8;

type OnProgress = (progress: FetchProgress) => void;

export interface FetchedVideo {
  parts: Uint8Array<ArrayBuffer>[];
  size: number;
  /** CRC-32, calculated while the video arrives. */
  checksum: number;
  type: string;
}

async function readBody(reply: Response, onProgress?: OnProgress): Promise<FetchedVideo> {
  const length = reply.headers.has('content-encoding') ? 0 : Number(reply.headers.get('content-length'));
  const total = length > 0 ? length : undefined;
  const reader = reply.body?.getReader();
  const parts: Uint8Array<ArrayBuffer>[] = [];
  let loaded = 0;
  let checksum = 0;
  let reportedAt = performance.now();
  let turnAt = reportedAt;
  try {
    onProgress?.({ loaded, total });
    for (let part = await reader?.read(); part && !part.done; part = await reader?.read()) {
      parts.push(part.value);
      checksum = crc32(part.value, checksum);
      loaded += part.value.length;
      if (performance.now() - turnAt >= TURN_MS) {
        await nextTurn();
        turnAt = performance.now();
      }
      if (performance.now() - reportedAt < REPORT_MS) continue;
      reportedAt = performance.now();
      onProgress?.({ loaded, total });
    }
  } catch (error) {
    reader?.cancel().catch(() => undefined);
    throw error;
  }
  if (total && loaded < total) throw new Failure('视频未完整接收，请重试');
  onProgress?.({ loaded, total: loaded });
  return { parts, size: loaded, checksum, type: reply.headers.get('content-type') || 'video/mp4' };
}

/** A failure thrown by `onProgress` ends the reading. */
export async function fetchVideo(address: string, onProgress?: OnProgress): Promise<FetchedVideo> {
  try {
    const reply = await fetch(address, { credentials: 'include', cache: 'no-store' });
    await requireVideoReply(reply);
    const video = await readBody(reply, onProgress);
    if (!video.size) throw new Failure('服务器返回了空文件');
    return video;
  } catch (error) {
    throw withUserMessage(error);
  }
}
