// Asks the cloud's reasoning model for the shots of a document, chunk by chunk. Each request's id is stored before it is sent. If
// the same question is asked after a reload, a cancellation or a lost answer, it gets the same id, and is paid for only once.
import { sha256 } from '../../../../rules/bytes.ts';
import { Failure } from '../../../../rules/failure.ts';
import { objectOf } from '../../../../rules/records.ts';
import { endsRequest, type PlainRequestOptions, plainStudioRequest, STORYBOARD_PATH } from '../../../kit/durable-request.ts';
import { withUserMessage } from '../../../kit/request.ts';
import type { AiRequestRecord } from '../records/batch.ts';
import { batchAiChunks, batchAiInput, type SelectedApi, validateBatchAiResult } from './ai-boundaries.ts';
import type { SplitResult, SplitShot } from './document.ts';

const GET_MS = 20_000;
const TEXTS = { fallback: 'AI 识别未完成', unreadable: 'AI 结果暂未确认，请再次点击识别以查询原请求' };

export async function requestBatchSplit(
  path: string,
  body: object | undefined,
  options: PlainRequestOptions,
): Promise<{ content?: unknown }> {
  try {
    return await plainStudioRequest(path, body, { ...TEXTS, ...options, ...(body ? {} : { timeoutMs: GET_MS }) });
  } catch (error) {
    throw error instanceof DOMException && error.name === 'TimeoutError'
      ? new Failure('请求超时，请稍后重试')
      : withUserMessage(error);
  }
}

export interface Recognition {
  selection?: SelectedApi;
  owner: string;
  projectId: string;
  /** Changed in place. */
  records: Record<string, AiRequestRecord>;
  save(): void;
  /** Throws if the batch, its text or the open project has changed since the recognition began. */
  guard(): void;
  signal?: AbortSignal;
  onProgress?(text: string): void;
  request?: typeof requestBatchSplit;
}

async function answerTo(body: object, record: AiRequestRecord, options: Recognition): Promise<{ content?: unknown }> {
  const { owner, signal, guard, save, request: send = requestBatchSplit } = options;
  let result: { content?: unknown };
  try {
    result = await send(STORYBOARD_PATH, { ...body, requestId: record.requestId }, { owner, signal });
  } catch (error) {
    guard();
    // Only some errors end the request. After all others the cloud may still answer, so the next try must use the same id.
    if (endsRequest('batchSplit', error)) {
      record.failed = true;
      save();
    }
    throw objectOf(error).code === 'not_configured'
      ? new Failure('平台尚未开通识别服务，请联系管理员；也可使用手动切分镜')
      : error;
  }
  guard();
  record.result = result;
  save();
  signal?.throwIfAborted();
  return result;
}

async function recognizeChunk(chunk: string, options: Recognition): Promise<SplitShot[]> {
  const { records, guard, save } = options;
  const body = batchAiInput(chunk, options.projectId, options.selection);
  const key = await sha256(JSON.stringify(body));
  guard();
  const known = records[key];
  const record: AiRequestRecord = known && !known.failed ? known : { requestId: crypto.randomUUID() };
  records[key] = record;
  // Save again even if the id is known: the first save may have failed.
  if (!record.result) save();
  const result = record.result ?? (await answerTo(body, record, options));
  try {
    return validateBatchAiResult(result, chunk);
  } catch (error) {
    record.failed = true;
    delete record.result;
    save();
    throw error;
  }
}

export async function recognizeBatchWithAI(source: string, options: Recognition): Promise<SplitResult> {
  const chunks = batchAiChunks(source);
  const shots: SplitShot[] = [];
  for (const [index, chunk] of chunks.entries()) {
    options.guard();
    options.signal?.throwIfAborted();
    options.onProgress?.(`AI 正在识别 ${index + 1}/${chunks.length} 批 · 使用已配置的推理接口`);
    shots.push(...(await recognizeChunk(chunk, options)));
  }
  options.guard();
  return { shots, note: `AI 已识别 ${shots.length} 个完整分镜，原文一致性检查通过。` };
}
