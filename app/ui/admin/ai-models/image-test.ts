// Asks the cloud for one real picture, made with the saved settings. The picture may cost money, so the request is never
// repeated. A time limit could lose a picture that is already paid for, so there is none.
import { Failure } from '../../../rules/failure.ts';
import { messageInReply, request, RequestFailure } from '../../kit/request.ts';

interface TestReply {
  ok?: boolean;
  code?: string;
  elapsedMs?: number;
  billingNotice?: string;
  result?: { preview?: string; width?: number; height?: number; model?: string; byteLength?: number; elapsedMs?: number };
}

const timeSpent = (ms = 0) => ` · 耗时 ${Math.round(ms / 1000)}S`;

function refusalOf(reply: TestReply): Failure {
  const time = Number.isFinite(reply.elapsedMs) ? timeSpent(reply.elapsedMs) : '';
  return new Failure((messageInReply(reply) || '返回内容无效，测试未成功。') + time);
}

export async function testImageService(
  updatedAt: string | undefined,
  resolution: string,
): Promise<{ preview: string; text: string }> {
  const json = { confirmCost: true, updatedAt, resolution };
  const reply = await request<TestReply>('/api/admin/image-settings/test', { method: 'POST', json }).catch(error => {
    throw error instanceof RequestFailure
      ? refusalOf(error.reply)
      : new Failure('网络连接失败，无法确认测试结果；请先检查上游账单再重试。');
  });
  const { preview, width, height, model, byteLength, elapsedMs } = reply.result ?? {};
  if (reply.ok !== true || reply.code !== 'verified' || !preview || !width || !height) throw refusalOf(reply);
  await Object.assign(new Image(), { src: preview })
    .decode()
    .catch(() => Promise.reject(refusalOf(reply)));
  const picture = `有效图片 ${width}×${height} · ${byteLength} 字节`;
  return { preview, text: `测试成功 · 模型 ${model} · ${picture}${timeSpent(elapsedMs)} · ${reply.billingNotice ?? ''}` };
}
