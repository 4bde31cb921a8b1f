import { Failure } from '../rules/failure.ts';
import { parsePieces, readPieces } from '../rules/long-json.ts';
import { type JsonObject, objectOf } from '../rules/records.ts';

/** Parses a page's request. For a malformed body the page gets a message of our own: the engine's text would help nobody. */
export function parseRequest(pieces: readonly string[]): JsonObject {
  try {
    return objectOf(parsePieces(pieces));
  } catch (cause) {
    throw new Failure('请求内容格式无效', { status: 400, cause });
  }
}

export const requestJson = async (request: Request): Promise<JsonObject> => parseRequest(await readPieces(request.body));
