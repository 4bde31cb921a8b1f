/*
 * Sends a request with this page's timeout and error texts, which the caller's options can
 * override, and returns the reply if it has content.
 */
import { Failure } from '../../../rules/failure.ts';
import { isObject } from '../../../rules/records.ts';
import { messageInReply, type RequestOptions, request, withUserMessage } from '../../kit/request.ts';

const NO_DATA = '服务没有返回有效数据。';

const statusText = (status: number) => (status === 401 ? '请先返回首页登录，再使用自己的 AI 接口。' : `请求失败（${status}）`);

/** A request of this page to the cloud or the library. */
export async function api<Reply>(path: string, options: RequestOptions = {}): Promise<Reply> {
  const reply = await request<Reply>(path, {
    timeoutMs: 180_000,
    message: messageInReply,
    fallback: statusText,
    unreadableText: status => (status < 300 ? NO_DATA : statusText(status)),
    ...options,
  }).catch(error => Promise.reject(withUserMessage(error)));
  // An empty object counts as a failure too, so an endpoint used through `api` must reply with at
  // least one field.
  if (!isObject(reply) || !Object.keys(reply).length) throw new Failure(NO_DATA);
  return reply;
}
