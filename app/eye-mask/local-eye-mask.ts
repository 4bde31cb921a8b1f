// Masks faces in the pictures of a paid request if the requested model needs it, then submits the request only once. If a step
// before the submission fails, nothing was paid. If the submission itself fails, the video may have been ordered.
import type { Fetch } from '../road/fetch.ts';
import { diagnosticOf, networkFailure } from '../road/network-failure.ts';
import { userMessageOf } from '../road/user-message.ts';
import { readBounded } from '../rules/bytes.ts';
import { inClass, urlOf } from '../rules/cloud-paths.ts';
import { type EyeMaskMode, imageAddresses, INVALID_POLICY_MODE, isMaskMode, requestedModel, VERSION } from '../rules/eye-mask.ts';
import { Failure, messageOf, refuseSubmission } from '../rules/failure.ts';
import { type JsonObject, objectOf } from '../rules/records.ts';
import { abortable, nameOf, sharedWork, within } from './attempts.ts';
import { createReferenceDownloader, type DownloaderOptions, isOwnUpload } from './download.ts';
import { CREDENTIAL_HEADERS, createModelPolicyReader, MALFORMED_POLICY } from './policy.ts';
import { type ImageProcessor, processImage } from './processor.ts';
import { createReferenceUploader, type UploaderOptions } from './upload.ts';

const RECEIPT_MS = 180_000;
const MAX_RECEIPT_BYTES = 16 * 1024 * 1024;
const CACHE_BYTES = 16 * 1024 * 1024;
/** The shots of a batch often use the same pictures, so results are kept for a while. */
const KEEP_OUTCOME_MS = 10 * 60_000;
const ACCOUNT_CHANGED = '登录账号已切换，请重新提交';
const CONNECTION_LOST = /net::|fetch failed|failed to fetch|network|ECONN|signal timed out|user aborted/i;

const stageLabels = {
  policy_read: () => '读取模型挡眼设置',
  policy_sync: () => '读取本地挡眼设置',
  reference_download: (image: number) => `下载第 ${image} 张参考图`,
  reference_processing: (image: number) => `处理第 ${image} 张参考图`,
  reference_upload: (image: number) => `上传第 ${image} 张处理后的参考图`,
};

export interface LocalEyeMaskOptions {
  origin: string;
  networkFetch: Fetch;
  getRevision?: () => number;
  processor?: ImageProcessor;
  downloadOptions?: Partial<DownloaderOptions>;
  uploadOptions?: Partial<UploaderOptions>;
}

/** A request while its pictures are being masked. */
interface Preparation {
  body: JsonObject;
  addresses: string[];
  headers: Headers;
  revision: number;
  stage: keyof typeof stageLabels;
  /** The number of the current picture, from 1. It is 0 before the first picture. */
  image: number;
}

type Outcome = { url: string; status: 'processed' | 'no_face' };

/** Keeps the stage at which a picture failed, for every request that was waiting for this picture. */
class PictureFailure {
  constructor(
    readonly stage: Preparation['stage'],
    readonly cause: unknown,
  ) {}
}

function failureText(label: string, error: unknown, cancelled: boolean): string {
  const { code, category, reason } = networkFailure(error);
  // `cloudJson` gives its time-outs a code instead of a name.
  if (nameOf(error) === 'TimeoutError' || (error instanceof Failure && code === 'ETIMEDOUT')) return `${label}超时，请稍后重试`;
  if (cancelled) return `${label}已取消，请重新提交`;
  if (category === 'proxy') return `${label}失败：${reason}，请检查系统代理是否正常运行后重试`;
  if (category !== 'unknown' && category !== 'cancelled') return `${label}失败：${reason}，请检查网络后重试`;
  if (nameOf(error) === 'AbortError' || CONNECTION_LOST.test(messageOf(error))) return `${label}连接中断，请检查网络后重试`;
  return `${label}失败：${userMessageOf(error, '请稍后重试')}`;
}

const without = (headers: Headers, ...names: string[]) => new Headers([...headers].filter(([name]) => !names.includes(name)));

/** The handler returns undefined if the request can be sent unchanged. */
export function createLocalEyeMask(options: LocalEyeMaskOptions) {
  const { origin, networkFetch, getRevision = () => 0, processor = processImage } = options;
  const policy = createModelPolicyReader({ origin, networkFetch });
  const download = createReferenceDownloader({
    cacheBytes: CACHE_BYTES,
    ...options.downloadOptions,
    origin,
    networkFetch,
    getRevision,
  });
  const upload = createReferenceUploader({ ...options.uploadOptions, origin, networkFetch });
  const share = sharedWork<Outcome>(KEEP_OUTCOME_MS);

  /** Returns undefined if the model's pictures are sent unchanged. */
  function modeOf(work: Preparation, models: unknown[]): EyeMaskMode | undefined {
    const model = requestedModel(work.body, models);
    if (!model) throw new Failure('当前模型不可用，请刷新模型列表');
    const { version, location, enabled, mode } = objectOf(model.referenceProcessing);
    if (version !== VERSION || location !== 'desktop')
      throw new Failure('云端尚未更新本地挡眼协议，请先更新配套后端后再提交参考图片');
    if (typeof enabled !== 'boolean') throw new Failure(MALFORMED_POLICY);
    if (!enabled) return undefined;
    work.stage = 'policy_sync';
    const chosen = mode || 'classic';
    if (!isMaskMode(chosen)) throw new Failure(INVALID_POLICY_MODE);
    return chosen;
  }

  const checkOf = (revision: number, signal: AbortSignal) => () => {
    if (getRevision() !== revision) throw new Failure(ACCOUNT_CHANGED);
    signal.throwIfAborted();
  };

  /** Each try of a step has its own time limit. The time that a picture waits for its turn doesn't count. */
  async function maskPicture(address: string, mode: EyeMaskMode, work: Preparation, signal: AbortSignal): Promise<Outcome> {
    const { headers, revision } = work;
    const current = checkOf(revision, signal);
    let stage: Preparation['stage'] = 'reference_download';
    try {
      const bytes = await download(address, headers, signal, current);
      stage = 'reference_processing';
      const result = await processor(bytes, signal, mode).finally(current);
      if (!result.changed) return { url: address, status: 'no_face' };
      stage = 'reference_upload';
      return { url: await upload(result, headers, signal, current), status: 'processed' };
    } catch (error) {
      throw new PictureFailure(stage, error);
    }
  }

  /** Returns the value for the request's `localReferenceProcessing`. */
  async function prepare(work: Preparation, signal: AbortSignal): Promise<object | undefined> {
    const current = checkOf(work.revision, signal);
    const { data } = await policy(work.headers, work.revision, signal).finally(current);
    const mode = modeOf(work, data);
    if (!mode) return undefined;

    const mask = async (address: string): Promise<Outcome> => {
      const begin = (own: AbortSignal) => maskPicture(address, mode, work, own);
      const isKept = URL.canParse(address) && isOwnUpload(new URL(address), origin);
      work.stage = 'reference_processing';
      const outcome = isKept ? share(JSON.stringify([work.revision, address, VERSION, mode]), signal, begin) : begin(signal);
      return outcome.catch(error => {
        if (!(error instanceof PictureFailure)) throw error;
        work.stage = error.stage;
        throw error.cause;
      });
    };
    const outcomes = new Map<string, Outcome>();
    for (const address of work.addresses) {
      work.image++;
      if (!outcomes.has(address)) outcomes.set(address, await mask(address));
    }
    current();
    const references = work.addresses.map((originalUrl, index) => ({ index, originalUrl, ...outcomes.get(originalUrl) }));
    return { version: VERSION, mode, references };
  }

  /** If this fails, the video may have been ordered. So the caller gets the error, and the page asks the cloud by task key. */
  const submit = (request: Request, body: object): Promise<Response> =>
    within(RECEIPT_MS, request.signal, async signal => {
      const init = { method: request.method, headers: without(request.headers, 'content-length'), redirect: request.redirect };
      const reply = await networkFetch(new Request(request.url, { ...init, body: JSON.stringify(body), signal }));
      const bytes = reply.body && (await readBounded(reply.body, MAX_RECEIPT_BYTES, () => new Failure('云端返回内容过大')));
      const { status, statusText } = reply;
      const headers = without(reply.headers, 'content-length', 'content-encoding');
      return new Response([204, 205, 304].includes(status) ? null : bytes, { status, statusText, headers });
    });

  return async (request: Request): Promise<Response | undefined> => {
    if (urlOf(request).origin !== origin || !inClass(request, 'paidSubmission')) return undefined;
    const revision = getRevision();
    const body = objectOf(
      await request
        .clone()
        .json()
        .catch(() => null),
    );
    const addresses = imageAddresses(body);
    if (!addresses.length) return undefined;

    const started = performance.now();
    const headers = new Headers({ 'X-Davedu-Client': 'desktop' });
    for (const name of CREDENTIAL_HEADERS) if (request.headers.has(name)) headers.set(name, request.headers.get(name)!);
    const work: Preparation = { body, addresses, headers, revision, stage: 'policy_read', image: 0 };
    let localReferenceProcessing: object | undefined;
    try {
      localReferenceProcessing = await abortable(prepare(work, request.signal), request.signal);
    } catch (error) {
      const label = stageLabels[work.stage](work.image);
      const text = getRevision() === revision ? failureText(label, error, request.signal.aborted) : ACCOUNT_CHANGED;
      const { code } = networkFailure(error);
      return refuseSubmission(422, 'local_reference_processing_failed', `${text}；视频尚未提交`, {
        retryable: false,
        stage: work.stage,
        reference_index: work.image || null,
        elapsed_ms: Math.round(performance.now() - started),
        networkCode: code === 'UNKNOWN' ? undefined : code,
        preparationStatus: error instanceof Failure ? error.status : undefined,
        diagnosticId: diagnosticOf(error)?.id,
      });
    }
    return localReferenceProcessing && submit(request, { ...body, localReferenceProcessing });
  };
}
