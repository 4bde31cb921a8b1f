// The tasks that the account made through the public API. The cloud's list may also contain other tasks, so reading continues
// until there are enough to show.
import { Failure, messageOf } from '../../../../rules/failure.ts';
import { type JsonObject, objectOf, stringOf } from '../../../../rules/records.ts';
import { capture } from '../../../kit/scope.ts';
import { authRequest } from '../../account/request.ts';
import { signedInName } from '../../account/state.ts';
import { isAmount } from '../numbers.ts';

const PAGE = 100;

export const apiRowId = (row: JsonObject): string => stringOf(row.taskId || row.id);
const isApiRow = (row: JsonObject): boolean => stringOf(row.source).toLowerCase() === 'api';

const nothingRead = () => ({
  /** By task id, in the cloud's order. */
  rows: new Map<string, JsonObject>(),
  cursor: '',
  total: null as number | null,
  loaded: false,
  loading: false,
  /** True while the running read is an automatic refresh. */
  background: false,
  error: '',
  refreshedAt: 0,
});

export class ApiRecords {
  /** Each account gets a new object, so that a running read notices when another account has signed in. */
  state = nothingRead();

  constructor(private readonly changed: () => void) {}

  apiRows(): JsonObject[] {
    return [...this.state.rows.values()].filter(isApiRow);
  }

  forget(): void {
    this.state = nothingRead();
  }

  /** With `reset`, reads the list from its start, at least as far as the last row that was loaded before. */
  async loadApiTasks(reset: boolean, background = false): Promise<void> {
    const { state } = this;
    if (!signedInName() || state.loading || (!reset && state.loaded && !state.cursor)) return;
    const scope = capture(signedInName, () => this.state);
    Object.assign(state, { loading: true, background, refreshedAt: Date.now(), error: '' });
    this.changed();

    const rows = new Map(reset ? [] : state.rows);
    const tail = reset ? [...state.rows.keys()].at(-1) : undefined;
    const used = new Set<string>();
    let { total } = state;
    let cursor = reset ? '' : state.cursor;
    let found = 0;
    try {
      do {
        used.add(cursor);
        const query = new URLSearchParams({ limit: String(PAGE), source: 'api', ...(cursor && { cursor }) });
        const reply = await authRequest(`/api/user/tasks?${query}`);
        if (!scope.current()) return;
        if (!Array.isArray(reply.tasks)) throw new Failure('任务记录返回格式不正确');
        for (const row of reply.tasks.map(objectOf).filter(apiRowId)) {
          if (!rows.has(apiRowId(row)) && isApiRow(row)) found += 1;
          rows.set(apiRowId(row), row);
        }
        total = isAmount(reply.total) ? reply.total : null;
        cursor = (reply.hasMore ?? reply.has_more) === false ? '' : stringOf(reply.nextCursor ?? reply.next_cursor);
        if (cursor && used.has(cursor)) throw new Failure('任务分页暂时异常，请刷新重试');
      } while (cursor && (found < PAGE || (tail !== undefined && !rows.has(tail))));
      Object.assign(state, { rows, cursor, total, loaded: true });
    } catch (error) {
      if (scope.current()) state.error = messageOf(error, '无法读取 API 调用记录');
    } finally {
      Object.assign(state, { loading: false, background: false });
      this.changed();
    }
  }
}
