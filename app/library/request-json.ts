import { Failure } from '../rules/failure.ts';
import { type JsonObject, objectOf } from '../rules/records.ts';

/** What a page sent. A malformed body is the page's fault, and the engine's words about it help nobody. */
export function parseRequest(text: string): JsonObject {
  try {
    return objectOf(JSON.parse(text));
  } catch (cause) {
    throw new Failure('请求内容格式无效', { status: 400, cause });
  }
}

export const requestJson = async (request: Request): Promise<JsonObject> => parseRequest(await request.text());
