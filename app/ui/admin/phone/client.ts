// The phone console's requests to the cloud. Network and storage are passed in, so that the demonstration can replace them.
import { Failure } from '../../../rules/failure.ts';
import { money, parseMoney } from '../../../rules/prices.ts';
import { isObject, type JsonObject, objectOf } from '../../../rules/records.ts';
import { isFilled } from '../../../rules/text.ts';
import { type Journal, sendOnce } from '../../kit/one-time.ts';
import type { LedgerEntry, UserAccount } from '../frame/records.ts';
import type { AdminTaskRow } from '../tasks/rows.ts';

/**
 * One change of balance, kept unchanged from `prepare` until its result is known. `submit`
 * compares operations as JSON text, so altering a field in between would make a retry look like a
 * different operation.
 */
export interface PendingBalanceOperation {
  id: string;
  /** The administrator who began the operation. */
  actor: string;
  username: string;
  displayName: string;
  mode: 'add' | 'deduct';
  /**
   * Positive in both modes; `signedChange` gives a deduction its minus sign.
   */
  amount: number;
  note: string;
  /** The balance as the page last read it. */
  before: number;
  createdAt: string;
}

export interface Transport {
  /** Fails when no reply came. */
  send(path: string, method: string, body?: object): Promise<{ status: number; text: string }>;
  /** Sets the account that later requests are meant for. An empty name means no account. */
  setOwner(username: string): void;
}

/** Stores at most one unfinished operation for each administrator. */
export interface BalanceJournal extends Journal<PendingBalanceOperation> {
  /** Returns null if the administrator has no unfinished operation. */
  read(actor: string): Promise<unknown>;
}

/**
 * Status 0 marks a failure that carries no HTTP status, such as refused input or a lost
 * connection. `definitive` must stay false while the outcome is in doubt, because `submit` relies
 * on it.
 */
export class ApiError extends Failure {
  override name = 'ApiError';
  constructor(
    message: string,
    status = 0,
    /** True if the refusal means that nothing has been carried out. */
    readonly definitive = false,
  ) {
    super(message, { status });
  }
}

const MAX_AMOUNT = 1_000_000;
const MAX_NOTE = 500;
const OPERATION_ID = /^[0-9a-f-]{36}$/i;
const DEFINITIVE_STATUSES = [400, 403, 404, 422];
/**
 * Amounts have at most six decimals, so a tenth of the last place absorbs floating-point error
 * without hiding a real difference.
 */
const TOLERANCE = 0.000_000_1;

export const signedChange = ({ mode, amount }: PendingBalanceOperation): number => (mode === 'add' ? amount : -amount);
/**
 * An estimate from the last balance read: 10 with a deduction of 2.5 gives 7.5, whatever has been
 * booked since.
 */
export const projectedBalance = (operation: PendingBalanceOperation): number => money(operation.before + signedChange(operation));

export function parseAmount(text: string): number {
  // Signs, exponents and a bare decimal point stop here: `12.5` passes, while `-1`, `1e3` and `.5`
  // don't. The range is left to `parseMoney`.
  if (!/^\d+(?:\.\d{1,6})?$/.test(text.trim())) throw new ApiError('请输入大于 0 的数量，最多六位小数');
  const amount = parseMoney(text, { max: MAX_AMOUNT });
  if (amount === null) throw new ApiError('数量应大于 0，且不超过 1000000');
  return amount;
}

/**
 * Tests a journal entry before it is used as an operation, since the journal promises no type. An
 * entry begun by another administrator fails as well.
 */
function isOperationOf(actor: string, entry: unknown): entry is PendingBalanceOperation {
  const { id, mode, username, before, note, amount, actor: author } = objectOf(entry);
  const named = author === actor && OPERATION_ID.test(String(id)) && isFilled(username) && isFilled(note, MAX_NOTE);
  const counted = Number.isFinite(before) && parseMoney(String(amount), { max: MAX_AMOUNT }) !== null;
  return named && counted && (mode === 'add' || mode === 'deduct');
}

/**
 * Broken JSON and JSON that isn't an object both become null, which leaves `request` one case to
 * handle.
 */
function objectIn(text: string): JsonObject | null {
  try {
    const value: unknown = JSON.parse(text);
    return isObject(value) ? value : null;
  } catch {
    return null;
  }
}

export class AdminClient {
  user: UserAccount | null = null;
  /**
   * Set after the journal has been written or read. While it is set, `prepare` refuses to build
   * another operation.
   */
  pending: PendingBalanceOperation | null = null;
  /** Goes up at every sign-out. Replies to older requests are then ignored. */
  private revision = 0;
  /**
   * True while `submit` runs. It blocks a second submission and also a login, which would raise
   * the revision under the running one.
   */
  private sending = false;

  constructor(
    readonly transport: Transport,
    private readonly store: BalanceJournal,
  ) {}

  /**
   * Success needs a 2xx status and `ok: true` together. A 200 with `ok: false` therefore throws,
   * and isn't definitive because 200 isn't in the list.
   */
  async request(path: string, method = 'GET', body?: object): Promise<JsonObject> {
    const { revision } = this;
    const { status, text } = await this.transport.send(path, method, body).catch(() => {
      throw new ApiError('网络未确认结果，请检查连接。余额操作请使用「核对原操作」，不要另开一笔。');
    });
    // This must come before the 401 branch, or a late 401 from an earlier sign-in would sign out
    // the present one.
    if (revision !== this.revision) throw new ApiError('账号已切换，本次响应已忽略');
    if (status === 401) {
      // Clears the operation from memory but not from the journal, so the next sign-in can restore
      // it.
      this.logout();
      throw new ApiError(path === '/auth/login' ? '账号或密码错误' : '登录已过期，请重新登录后核对原操作', status);
    }
    const reply = objectIn(text);
    if (!reply) throw new ApiError('服务器返回异常，请稍后核对', status);
    if (status >= 200 && status < 300 && reply.ok === true) return reply;
    const message = isFilled(reply.error) ? reply.error : '请求未完成，请稍后核对';
    // Status and body must agree before a refusal is definitive: 400 with `ok: false` is, while
    // 409, 500 or a 400 without that field leaves the outcome open.
    throw new ApiError(message, status, reply.ok === false && DEFINITIVE_STATUSES.includes(status));
  }

  async login(username: string, password: string): Promise<void> {
    if (this.sending) throw new ApiError('余额操作正在处理，请稍候');
    // Signing out first raises the revision, so replies meant for the previous account can't reach
    // the new one.
    this.logout();
    await this.enter(await this.request('/auth/login', 'POST', { username: username.trim(), password }));
  }

  async resume(): Promise<void> {
    await this.enter(await this.request('/auth/me'));
  }

  async restorePending(): Promise<void> {
    const actor = this.actor();
    // A failed read becomes `undefined`, because null already means that nothing is unfinished.
    const entry = await this.store.read(actor).catch(() => undefined);
    if (entry === null || isOperationOf(actor, entry)) {
      this.pending = entry;
      return;
    }
    // Without a readable journal nobody can tell whether an operation is still open, so the
    // sign-in ends before another can be started.
    this.logout();
    throw new ApiError('未能读取待核对余额记录，请保留应用数据并联系维护人员');
  }

  /**
   * Works locally: it sends no request and leaves the journal as it is.
   */
  logout(): void {
    this.revision += 1;
    this.user = null;
    this.pending = null;
    this.transport.setOwner('');
  }

  actor(): string {
    if (!this.user) throw new ApiError('请先登录管理员账号', 401);
    return this.user.username;
  }

  async users(): Promise<UserAccount[]> {
    const { users } = await this.request('/api/admin/users');
    if (!Array.isArray(users)) throw new ApiError('用户列表格式异常');
    return (users as UserAccount[]).filter(user => user.role === 'user');
  }

  async tasks(q: string, status: string, page: number) {
    const reply = await this.request(
      `/api/admin/tasks?${new URLSearchParams({ limit: '20', page: String(page), q: q.trim(), status })}`,
    );
    if (!Array.isArray(reply.tasks)) throw new ApiError('任务列表格式异常');
    return reply as { tasks: AdminTaskRow[]; total?: number; page?: number; pages?: number };
  }

  async ledger(q: string, page: number) {
    const reply = await this.request(`/api/admin/ledger?${new URLSearchParams({ page: String(page), q: q.trim() })}`);
    if (!Array.isArray(reply.rows)) throw new ApiError('流水格式异常');
    return reply as { rows: LedgerEntry[]; total?: number };
  }

  /** Checks an operation and builds it; nothing is sent. */
  prepare(target: UserAccount, mode: string, amountText: string, noteText: string, id: string): PendingBalanceOperation {
    const actor = this.actor();
    // A missing balance becomes NaN, which the check for a finite number below refuses.
    const { username, credits: before = Number.NaN } = target;
    if (this.pending) throw new ApiError('请先核对上一笔余额操作');
    if (target.role !== 'user' || !username || !Number.isFinite(before)) throw new ApiError('请选择普通用户');
    if (mode !== 'add' && mode !== 'deduct') throw new ApiError('只支持增加或扣减余额');
    if (!OPERATION_ID.test(id)) throw new ApiError('操作编号无效');
    const amount = parseAmount(amountText);
    // Compares with the page's last reading: from a balance of 36, deducting 36 passes and 36.01
    // doesn't.
    if (mode === 'deduct' && amount > before) throw new ApiError('扣减数量超过当前余额');
    const note = noteText.trim();
    if (!isFilled(note, MAX_NOTE)) throw new ApiError('请填写操作备注，最多 500 字');
    const displayName = target.loginName || username;
    return { id, actor, username, displayName, mode, amount, note, before, createdAt: new Date().toISOString() };
  }

  /** Returns the new balance. While the outcome is unknown, the operation stays in the journal. */
  async submit(operation: PendingBalanceOperation): Promise<number> {
    if (operation.actor !== this.actor()) throw new ApiError('操作所属管理员不匹配');
    if (this.sending) throw new ApiError('正在核对余额，请勿重复点击');
    // A retry must repeat the pending operation exactly, id included, so that the server can
    // recognise it.
    if (this.pending && JSON.stringify(this.pending) !== JSON.stringify(operation)) throw new ApiError('请先核对原操作');
    const { revision } = this;
    const sameSignIn = () => revision === this.revision;
    const journal: Journal<PendingBalanceOperation> = {
      write: async () => {
        await this.store.write(operation);
        // The sign-in may have ended during the write. Throwing here keeps the operation out of
        // the memory of a later sign-in.
        if (!sameSignIn()) throw new ApiError('登录状态已变化，尚未提交');
        this.pending = operation;
      },
      clear: async () => {
        await this.store.clear(operation);
        // After a sign-out, `pending` may belong to a later sign-in, so a late clear touches the
        // store alone.
        if (sameSignIn()) this.pending = null;
      },
    };
    this.sending = true;
    try {
      return await sendOnce(operation, {
        journal,
        send: () => this.adjust(operation),
        // A lost connection, an unclear reply or a changed sign-in doesn't settle the operation;
        // it has to be checked again under the same id.
        settles: error => error instanceof ApiError && error.definitive && sameSignIn(),
      });
    } finally {
      this.sending = false;
    }
  }

  private async adjust(operation: PendingBalanceOperation): Promise<number> {
    const { id, mode, amount, note, username } = operation;
    const reply = await this.request(`/api/admin/users/${encodeURIComponent(username)}/adjust`, 'POST', {
      id,
      mode,
      amount,
      note,
    });
    // The sign counts too: for a deduction of 5 the reply must report −5, and +5 is refused.
    const exact = Number.isFinite(reply.change) && Math.abs(Number(reply.change) - signedChange(operation)) <= TOLERANCE;
    // This error isn't definitive, so an incomplete confirmation leaves the operation pending.
    if (reply.id !== id || !exact || !Number.isFinite(reply.credits))
      throw new ApiError('服务器未确认完整入账结果，请核对原操作');
    return Number(reply.credits);
  }

  private async enter({ authenticated, user }: JsonObject): Promise<void> {
    const { role, username } = objectOf(user);
    if (!authenticated || role !== 'admin' || !isFilled(username)) {
      this.logout();
      throw new ApiError('请使用管理员账号登录');
    }
    // The user must be set before `restorePending`, which asks `actor()` whose journal entry to
    // read.
    this.user = { ...objectOf(user), username };
    this.transport.setOwner(username);
    await this.restorePending();
  }
}
