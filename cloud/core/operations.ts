import { createHash } from 'node:crypto';
import { type Json, Refusal } from './http.ts';
import type { State } from './state.ts';

interface Operation {
  asked: string;
  result: Json;
}

/**
 * Runs an operation only once for its id. The outcome is stored in the same step as the changes, so a repeated request gets the
 * first answer. A different request with the same id is refused.
 */
export function onceById(state: State, owner: string, id: string, body: Json, work: () => Json): Json {
  if (!/^[\w:.-]{8,100}$/.test(id)) throw new Refusal(400, '操作编号无效', { code: 'invalid_operation' });
  const operations = state.table<Operation>('operations');
  const key = `${owner}/${id}`;
  const asked = createHash('sha256').update(JSON.stringify(body)).digest('hex');
  const known = operations.get(key);
  if (known && known.asked !== asked)
    throw new Refusal(409, '操作编号已使用，不能更改原请求内容', { code: 'operation_conflict' });
  if (known) return { ...known.result, replayed: true };
  return state.together(() => {
    const result = work();
    operations.set(key, { asked, result });
    return result;
  });
}

/** The calendar day in Beijing. All daily figures use it. */
export const beijingDay = (ms: number) => new Date(ms + 8 * 3_600_000).toISOString().slice(0, 10);
