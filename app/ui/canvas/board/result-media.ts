// A generated card holds only the address of its result. Small previews are cached. The full file is read whenever an action
// needs it.
import { readBounded } from '../../../rules/bytes.ts';
import { HEADER_NAMES, resourceOf, resourcePath } from '../../../rules/cloud-paths.ts';
import { Failure } from '../../../rules/failure.ts';
import { pool } from '../../../rules/queue.ts';
import { isId } from '../../../rules/records.ts';
import { BlobCache } from '../../kit/blob-cache.ts';
import type { CanvasNode } from './document.ts';

const FULL_FILE_MS = 600_000;
const PREVIEWS = { count: 64, bytes: 16 * 1024 * 1024, bytesEach: 2 * 1024 * 1024, atOnce: 2, ms: 30_000 };

type ResultNode = Pick<CanvasNode, 'type' | 'resultUrl'>;

/** Returns an empty string unless the address is an image job's picture or a task's video on this origin. */
export function resultPreviewUrl({ type, resultUrl }: ResultNode, origin = location.origin, full = false): string {
  if (!resultUrl || !URL.canParse(resultUrl, origin)) return '';
  const url = new URL(resultUrl, origin);
  const found = url.username || url.password ? null : resourceOf(url, origin);
  if (!found || !isId(found.id)) return '';
  if (type === 'video' && found.kind === 'userVideo') return resourcePath(found);
  if (type !== 'image' || found.kind !== 'jobImage' || (found.index ?? 0) > 3) return '';
  return resourcePath(found) + (full ? '' : '?preview=1');
}

const within = (ms: number, signal?: AbortSignal) => AbortSignal.any([AbortSignal.timeout(ms), ...(signal ? [signal] : [])]);

function discard(reply: Response, message: string): never {
  reply.body?.cancel().catch(() => {});
  throw new Failure(message);
}

interface LoadOptions {
  owner?: string;
  signal?: AbortSignal;
  /** Returns false when the account, the board or the card has changed since the load began. */
  current?: () => boolean;
}

export async function loadResultMedia(
  node: ResultNode,
  { owner, signal, current = () => true }: LoadOptions = {},
): Promise<Blob> {
  const CHANGED = '登录或画布已变化，请重新打开素材';
  const address = resultPreviewUrl(node, location.origin, true);
  if (!address) throw new Failure('素材尚未就绪，请生成或上传后重试');
  const headers: HeadersInit = owner ? { [HEADER_NAMES.owner]: encodeURIComponent(owner) } : {};
  const reply = await fetch(address, { cache: 'no-store', headers, signal: within(FULL_FILE_MS, signal) });
  if (!current()) discard(reply, CHANGED);
  if (reply.status === 404 || reply.status === 410) discard(reply, '生成结果已过期或不存在，请使用已下载的文件重新导入');
  if (!reply.ok) discard(reply, '素材读取失败，请稍后重试');
  const file = await reply.blob();
  if (!current()) throw new Failure(CHANGED);
  if (!file.size || !file.type.startsWith(`${node.type}/`)) throw new Failure('返回的素材文件格式无效，请稍后重试');
  return file;
}

async function readPreview(address: string, signal: AbortSignal): Promise<Blob> {
  const reply = await fetch(address, { cache: 'no-store', signal: within(PREVIEWS.ms, signal) });
  if (!reply.ok || !reply.body || Number(reply.headers.get('Content-Length')) > PREVIEWS.bytesEach)
    discard(reply, '预览暂未就绪');
  const bytes = await readBounded(reply.body, PREVIEWS.bytesEach, () => new Failure('预览过大'));
  const picture = new Blob([bytes], { type: reply.headers.get('Content-Type') ?? '' });
  if (!picture.type.startsWith('image/')) throw new Failure('预览格式无效');
  // Fails for a picture that can't be decoded, so that it isn't cached.
  (await createImageBitmap(picture)).close();
  return picture;
}

export interface ImagePreviews {
  /** A local address of the preview. */
  get(address: string): Promise<string>;
  reset(): void;
}

export function createCanvasImagePreviews(): ImagePreviews {
  const loads = pool(PREVIEWS.atOnce);
  const cache = new BlobCache<{ url: string; size: number }>({
    maxEntries: PREVIEWS.count,
    maxSize: PREVIEWS.bytes,
    sizeOf: ({ size }) => size,
    onDrop: ({ url }) => URL.revokeObjectURL(url),
  });
  return {
    async get(address) {
      const { url } = await cache.load(address, async signal => {
        const picture = await loads.run(signal, () => readPreview(address, signal));
        return { url: URL.createObjectURL(picture), size: picture.size };
      });
      return url;
    },
    reset: () => cache.clear(new Failure('画布已切换')),
  };
}
