// The answer to a studio request: one JSON document, or lines of progress that end in exactly one result. After a damaged stream
// the outcome is unknown, and the request is read again by its id.
import { readBounded } from '../../../rules/bytes.ts';
import { isRequestMissing, type RequestProgress, StudioRequestError } from '../../kit/durable-request.ts';

/**
 * Limits a whole stream of lines, progress included, not a single line.
 */
const MAX_BYTES = 8 * 1024 * 1024;
/** The style catalog comes as one document, with all its pictures. */
const MAX_DOCUMENT = 64 * 1024 * 1024;
const PHASES = ['waiting', 'receiving', 'validating'] as const;

const unconfirmed = (cause?: unknown) =>
  new StudioRequestError('结果接收中断，正在核对原请求', { code: 'request_unconfirmed', cause });

/**
 * Only an oversized body becomes `request_unconfirmed` here. A parsing error reaches the caller as
 * it is, because the `try` in `readStudioResponse` doesn't cover this path.
 */
async function documentOf({ body }: Response): Promise<unknown> {
  const bytes = body ? await readBounded(body, MAX_DOCUMENT, unconfirmed) : undefined;
  return JSON.parse(new TextDecoder().decode(bytes));
}

async function* linesOf(body: ReadableStream<Uint8Array>, signal?: AbortSignal): AsyncGenerator<string> {
  const reader = body.getReader();
  const cancel = () => void reader.cancel().catch(() => {});
  const decoder = new TextDecoder('utf-8', { fatal: true });
  let bytes = 0;
  let unfinished = '';
  signal?.addEventListener('abort', cancel);
  try {
    for (;;) {
      signal?.throwIfAborted();
      const { done, value } = await reader.read();
      // Cancelling makes a waiting `read` resolve as done. Without this second check, a stop would
      // look like the normal end of the stream.
      signal?.throwIfAborted();
      if (done) break;
      bytes += value.byteLength;
      if (bytes > MAX_BYTES) throw unconfirmed();
      const lines = decoder.decode(value, { stream: true }).split('\n');
      // The last piece of a chunk has no line feed yet and waits for the next one. The chunks
      // `{"a"` and `:1}\n{` yield nothing at first, then `{"a":1}`, and leave `{` waiting.
      lines[0] = unfinished + lines[0];
      unfinished = lines.pop() ?? '';
      yield* lines;
    }
    // Text after the last line feed means that the stream was cut off. The final `decode()` throws
    // if the bytes end within a character.
    if ((unfinished + decoder.decode()).trim()) throw unconfirmed();
  } finally {
    signal?.removeEventListener('abort', cancel);
    // Also runs when the consumer leaves its loop early. It must come before `releaseLock`,
    // because a released reader can no longer cancel the stream.
    cancel();
    reader.releaseLock();
  }
}

export async function readStudioResponse(
  response: Response,
  { signal, onProgress }: { signal?: AbortSignal; onProgress?: (progress: RequestProgress) => void } = {},
): Promise<unknown> {
  if (!/^application\/x-ndjson\s*(;|$)/i.test(response.headers.get('content-type') ?? '')) return documentOf(response);
  try {
    if (!response.body) throw unconfirmed();
    let result: object | undefined;
    for await (const line of linesOf(response.body, signal)) {
      if (!line.trim()) continue;
      // Nothing but blank lines may follow the result, so reading goes on to the end of the stream
      // before it is returned.
      if (result) throw unconfirmed();
      const { type, value, phase: named, characters }: Record<string, unknown> = JSON.parse(line.trim());
      const phase = PHASES.find(known => known === named);
      // A bad count doesn't spoil the stream: the phase is reported without it. An unknown phase
      // or type does.
      const counted = typeof characters === 'number' && Number.isSafeInteger(characters) && characters >= 0;
      if (type === 'result' && typeof value === 'object' && value !== null) result = value;
      else if (type === 'progress' && phase) onProgress?.(counted ? { phase, characters } : { phase });
      else throw unconfirmed();
    }
    if (!result) throw unconfirmed();
    return result;
  } catch (error) {
    // A stop by the caller takes precedence and is thrown with its own reason. Any other error
    // means that the outcome is unknown.
    signal?.throwIfAborted();
    throw unconfirmed(error);
  }
}

/**
 * A count of 0 is left out, like a missing one.
 */
export function studioProgressText({ phase, characters }: RequestProgress): string {
  if (phase === 'validating') return '结果已接收，正在校验完整性并保存…';
  if (phase !== 'receiving') return '正在等待模型开始返回，可切换其他页面…';
  const written = characters ? ` · 模型已输出 ${characters.toLocaleString()} 字符` : '';
  return `正在接收生成结果${written}，完成后自动校验保存…`;
}

/** The badge of a task that reads its request again. */
export const waitingBadge = (error: unknown): string => (isRequestMissing(error) ? '正在核对原请求' : '任务处理中 · 自动查询');
