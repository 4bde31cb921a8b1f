/**
 * Masks faces in reference pictures before a paid submission. This build can't process pictures yet, and it never sends one whose
 * model demands it: such a submission is refused before anything leaves, everything else passes.
 */
import { cloudJson } from '../road/cloud-json.ts';
import type { Fetch } from '../road/fetch.ts';
import { diagnosticOf, networkFailure } from '../road/network-failure.ts';
import { inClass, urlOf } from '../rules/cloud-paths.ts';
import { Failure, messageOf, refuse, refuseSubmission } from '../rules/failure.ts';

export { createEyeMaskPreferences } from './preferences.ts';

export const VERSION = 'desktop-yunet-eye-cover-v1';
const UNAVAILABLE = '当前版本暂不能在本机处理参考图';

export interface LocalEyeMaskOptions {
  origin: string;
  networkFetch: Fetch;
  getRevision?: () => number;
}

interface Submission {
  model?: unknown;
  model_id?: unknown;
  modelId?: unknown;
  input?: { media?: unknown };
}

interface Policy {
  version?: unknown;
  location?: unknown;
  enabled?: unknown;
}

const PICTURE_TYPES = new Set(['reference_image', 'first_frame', 'last_frame']);

async function modelOfPictures(request: Request): Promise<string | undefined> {
  const body = (await request
    .clone()
    .json()
    .catch(() => null)) as Submission | null;
  const media = body?.input?.media;
  if (!Array.isArray(media)) return undefined;
  const pictures = media.some(item => PICTURE_TYPES.has(String((item as { type?: unknown } | null)?.type).toLowerCase()));
  return pictures ? String(body?.model ?? body?.model_id ?? body?.modelId ?? '') : undefined;
}

/** Undefined lets the request pass as it is. */
export function createLocalEyeMask({ origin, networkFetch, getRevision = () => 0 }: LocalEyeMaskOptions) {
  return async (request: Request): Promise<Response | undefined> => {
    if (urlOf(request).origin !== origin || !inClass(request, 'paidSubmission')) return undefined;
    const revision = getRevision();
    const model = await modelOfPictures(request);
    if (model === undefined) return undefined;

    const started = performance.now();
    let stage = 'policy_read';
    let label = '读取模型挡眼设置';
    try {
      const headers = new Headers({ 'X-Davedu-Client': 'desktop' });
      for (const name of ['Authorization', 'X-Workspace-Owner']) {
        const value = request.headers.get(name);
        if (value !== null) headers.set(name, value);
      }
      const list = await cloudJson<{ data?: unknown }>(
        networkFetch,
        new Request(`${origin}/api/derodo/pricing`, { headers, signal: request.signal }),
        {
          ms: 30_000,
          failure: reply =>
            new Failure([401, 403].includes(reply.status) ? '登录已失效，请重新登录' : '无法读取模型挡眼设置，请稍后重试'),
        },
      );
      if (getRevision() !== revision) throw new Failure('登录账号已切换，请重新提交');
      if (!Array.isArray(list.data)) throw new Failure('模型挡眼设置返回格式异常');
      const found = list.data.find((entry: { id?: unknown } | null) => entry?.id === model) as
        | { referenceProcessing?: Policy }
        | undefined;
      if (!found) throw new Failure('当前模型不可用，请刷新模型列表');
      const policy = found.referenceProcessing;
      if (policy?.version !== VERSION || policy.location !== 'desktop') {
        throw new Failure('云端尚未更新本地挡眼协议，请先更新配套后端后再提交参考图片');
      }
      if (typeof policy.enabled !== 'boolean') throw new Failure('模型挡眼设置返回格式异常');
      if (!policy.enabled) return undefined;
      stage = 'reference_processing';
      label = '处理第 1 张参考图';
      throw new Failure(UNAVAILABLE);
    } catch (error) {
      if (request.signal.aborted) throw error;
      const { code, category, reason } = networkFailure(error);
      const text = category === 'unknown' ? messageOf(error, '请稍后重试') : `${reason}，请检查网络后重试`;
      return refuseSubmission(422, 'local_reference_processing_failed', `${label}失败：${text}；视频尚未提交`, {
        retryable: false,
        stage,
        reference_index: stage === 'policy_read' ? null : 1,
        elapsed_ms: Math.round(performance.now() - started),
        ...(code !== 'UNKNOWN' && { networkCode: code }),
        diagnosticId: diagnosticOf(error)?.id,
      });
    }
  };
}

/** Tells which modes this build can run: none yet. */
export async function localEyeMaskPreview(request: Request, origin: string): Promise<Response | undefined> {
  const url = urlOf(request);
  if (url.origin !== origin || url.pathname !== '/api/desktop/eye-mask-preview') return undefined;
  if (request.method === 'GET') return Response.json({ ok: true, localOnly: true, version: VERSION, modes: [] });
  return request.method === 'POST' ? refuse(422, UNAVAILABLE) : new Response(null, { status: 405 });
}
