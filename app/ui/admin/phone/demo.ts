// The offline demonstration: answers the phone console's requests from the page's memory.
import { money } from '../../../rules/prices.ts';
import { type JsonObject, objectOf } from '../../../rules/records.ts';
import type { LedgerEntry } from '../frame/records.ts';
import type { BalanceJournal, PendingBalanceOperation, Transport } from './client.ts';

export const DEMO_ADMIN = 'demo-admin';

const MODEL = { modelId: 'yunjing-2-pro', modelName: '云境视频 2.0 专业版', chargeStatus: 'charged' };
const TASKS = [
  { ...MODEL, taskId: 'demo-1003', username: 'linxi', status: 'running', prompt: '雨后的临江客栈，斗笠客收伞进门。' },
  { ...MODEL, taskId: 'demo-1002', username: 'chenmo', status: 'succeeded', prompt: '群峰之间一叶扁舟，雾气贴着江面流动。' },
  {
    ...{ ...MODEL, taskId: 'demo-1001', username: 'shahai', status: 'failed', prompt: '大漠落日，三名旅人沿沙脊前行。' },
    ...{ error: '服务繁忙，任务未完成，费用已退回。', chargeStatus: 'refunded' },
  },
];

type Answer = [status: number, body: JsonObject];

const refusal = (status: number, error: string): Answer => [status, { ok: false, error }];
const success = (body: JsonObject): Answer => [200, { ok: true, ...body }];

/**
 * Answers in the form that `AdminClient` checks. Balances, receipts and ledger belong to the
 * instance, so a new one starts again from the opening figures.
 */
export class DemoTransport implements Transport {
  private signedIn = false;
  /**
   * What was asked under each operation id, and the change booked for it; this lets a repeated
   * request be recognised.
   */
  private readonly receipts = new Map<unknown, { asked: string; change: number }>();
  private readonly users = [
    { username: 'linxi', loginName: '林溪', email: 'linxi@davedu.example', role: 'user', credits: 128.5 },
    { username: 'chenmo', loginName: '陈墨', email: 'chenmo@davedu.example', role: 'user', credits: 36 },
    { username: 'shahai', loginName: '沙海旅人剧组', email: 'shahai@davedu.example', role: 'user', credits: 860 },
  ];
  private readonly ledger: LedgerEntry[] = [
    { username: 'linxi', kind: 'adjust', amount: 20, note: '补充额度', actor: DEMO_ADMIN, created_at: new Date().toISOString() },
  ];

  setOwner(username: string): void {
    // A name doesn't sign anyone in, as `/auth/login` does that; an empty name ends the session.
    if (!username) this.signedIn = false;
  }

  async send(path: string, method: string, body?: object) {
    // The host merely lets `URL` parse a relative path; nothing is fetched.
    const [status, reply] = this.answer(new URL(path, 'https://demo.invalid'), method, objectOf(body));
    // Passing text makes the client parse it like a network reply, and gives it copies instead of
    // the live `users` objects.
    return { status, text: JSON.stringify(reply) };
  }

  private answer({ pathname, searchParams }: URL, method: string, body: JsonObject): Answer {
    if (pathname === '/auth/login') {
      // Another name is answered with the role `user`, which `AdminClient.enter` turns away.
      this.signedIn = body.username === DEMO_ADMIN;
      return success({
        authenticated: true,
        user: { username: body.username, loginName: '体验管理员', role: this.signedIn ? 'admin' : 'user' },
      });
    }
    if (!this.signedIn) return refusal(401, '请先登录');
    // Searches the joined texts without regard to case. A missing or empty `q` matches everything.
    const found = (...texts: string[]) =>
      texts
        .join(' ')
        .toLowerCase()
        .includes((searchParams.get('q') ?? '').toLowerCase());
    if (pathname === '/api/admin/users') return success({ users: this.users });
    if (pathname === '/api/admin/tasks') {
      // The page's filter says `processing` where these tasks say `running`. An empty status keeps
      // all tasks.
      const status = searchParams.get('status')?.replace('processing', 'running');
      const tasks = TASKS.filter(
        task => found(task.taskId, task.username, task.modelName) && (!status || task.status === status),
      );
      return success({ tasks, total: tasks.length, page: 1, pages: 1 });
    }
    if (pathname === '/api/admin/ledger') {
      const rows = this.ledger.filter(row => found(row.username));
      const page = Number(searchParams.get('page')) || 1;
      // Page 2 takes the rows from index 25 to 49. The size must equal `ENTRIES_A_PAGE` in the
      // console, which works out the number of pages.
      return success({ rows: rows.slice((page - 1) * 25, page * 25), total: rows.length });
    }
    const adjusted = /^\/api\/admin\/users\/([^/]+)\/adjust$/.exec(pathname)?.[1];
    return adjusted && method === 'POST' ? this.adjust(decodeURIComponent(adjusted), body) : refusal(404, '体验接口不存在');
  }

  private adjust(username: string, body: JsonObject): Answer {
    const { id } = body;
    const user = this.users.find(one => one.username === username);
    if (!user) return refusal(404, '用户不存在');
    // Covers the user and the whole body, so the same id with another amount or note counts as a
    // different request.
    const asked = JSON.stringify([username, body]);
    const receipt = this.receipts.get(id);
    // A repeat books nothing: it returns the first change together with the present balance.
    if (receipt?.asked === asked) return success({ id, credits: user.credits, change: receipt.change, replayed: true });
    // The client doesn't treat 409 as definitive, so its operation stays pending.
    if (receipt) return refusal(409, '操作编号冲突');
    const change = Number(body.amount) * (body.mode === 'deduct' ? -1 : 1);
    // From 36, deducting 40 gives −4 and is refused, while deducting 36 leaves 0 and passes. The
    // test precedes every write, so a refusal leaves no receipt or ledger entry.
    if (money(user.credits + change) < 0) return refusal(400, '扣减数量超过当前余额');
    user.credits = money(user.credits + change);
    this.receipts.set(id, { asked, change });
    const created_at = new Date().toISOString();
    // Added at the front, so that page 1 shows the newest entry.
    this.ledger.unshift({ username, kind: 'adjust', amount: change, note: String(body.note), actor: DEMO_ADMIN, created_at });
    return success({ id, credits: user.credits, change });
  }
}

/**
 * Keyed by administrator, so a second write replaces the first. The entries last as long as this
 * object.
 */
export class MemoryStore implements BalanceJournal {
  private readonly open = new Map<string, PendingBalanceOperation>();

  async read(actor: string) {
    // Must be null, not `undefined`: `restorePending` takes `undefined` for an unreadable journal
    // and signs out.
    return this.open.get(actor) ?? null;
  }

  write(operation: PendingBalanceOperation): void {
    this.open.set(operation.actor, operation);
  }

  clear(operation: PendingBalanceOperation): void {
    this.open.delete(operation.actor);
  }
}
