// The admin client in a phone's browser. Several tabs share one sign-in and one record of the unfinished balance change.
import { HEADER_NAMES } from '../../../rules/cloud-paths.ts';
import { databases } from '../../../rules/databases.ts';
import { objectOf } from '../../../rules/records.ts';
import { database, type Tx } from '../../kit/database.ts';
import { AdminClient, ApiError, type BalanceJournal, type PendingBalanceOperation, type Transport } from './client.ts';

const LIMIT_MS = 30_000;

export class BrowserTransport implements Transport {
  private owner = '';

  setOwner(username: string): void {
    this.owner = username;
  }

  async send(path: string, method: string, body?: object) {
    // Resolved first and checked afterwards, so absolute addresses and `..` parts are judged by
    // where they lead. `/api/admin/users` passes; another origin or `/api/other` is refused before
    // anything is sent.
    const url = new URL(path, location.href);
    if (url.origin !== location.origin || !/^\/(?:auth|api\/admin)\//.test(url.pathname)) throw new ApiError('服务地址无效');
    const headers = new Headers({ Accept: 'application/json' });
    if (body) headers.set('Content-Type', 'application/json');
    // Encoded because a header can't carry characters such as Chinese ones as they are. Before an
    // owner is set, and for `/auth/` paths, the header is left out.
    if (this.owner && url.pathname.startsWith('/api/')) headers.set(HEADER_NAMES.owner, encodeURIComponent(this.owner));
    // A redirect or a timeout rejects, but an error status doesn't: the caller gets the status and
    // the text and must judge them.
    const response = await fetch(url, {
      method,
      headers,
      body: body && JSON.stringify(body),
      credentials: 'same-origin',
      cache: 'no-store',
      redirect: 'error',
      signal: AbortSignal.timeout(LIMIT_MS),
    });
    return { status: response.status, text: await response.text() };
  }
}

/**
 * One JSON text for each administrator, stored under the `actor` name.
 */
type Rows = { pending: string };

/**
 * Null means no unfinished operation. Unreadable text throws instead, because treating it as null
 * would let a new operation overwrite the record of an old one.
 */
async function entryOf(tx: Tx<Rows>, actor: string): Promise<unknown> {
  const text = await tx.get('pending', actor);
  try {
    return text ? JSON.parse(text) : null;
  } catch {
    throw new ApiError('余额核对记录损坏，请保留网站数据并联系维护人员');
  }
}

export class BrowserJournal implements BalanceJournal {
  private readonly records = database<Rows>(databases.mobileAdmin, { keepOpen: true, durable: true });

  read(actor: string): Promise<unknown> {
    return this.run('readonly', '无法读取余额核对记录', tx => entryOf(tx, actor));
  }

  /**
   * Writing again with the same id is allowed and updates the record; a different open operation
   * makes it fail.
   */
  write(operation: PendingBalanceOperation): Promise<void> {
    const refusal = '另一个页面有待核对余额操作，请刷新后核对原操作';
    return this.change(operation, refusal, tx => tx.put('pending', JSON.stringify(operation), operation.actor));
  }

  /**
   * Also succeeds if there is no record, so clearing twice does no harm. The record of a different
   * operation stays.
   */
  clear(operation: PendingBalanceOperation): Promise<void> {
    return this.change(operation, '余额记录已变化，请刷新核对', tx => tx.delete('pending', operation.actor));
  }

  /** Checks and changes the record in one transaction: an administrator has only one unfinished operation, even with two tabs. */
  private change(operation: PendingBalanceOperation, refusal: string, work: (tx: Tx<Rows>) => Promise<unknown>): Promise<void> {
    // IndexedDB runs overlapping write transactions on one store in turn. If two tabs write
    // operations A and B, the second sees A's record and is refused; with separate transactions,
    // both could find the store empty.
    return this.run('readwrite', '无法保存余额核对记录，尚未确认提交。请保留网站数据', async tx => {
      const open = await entryOf(tx, operation.actor);
      if (open !== null && objectOf(open).id !== operation.id) throw new ApiError(refusal);
      await work(tx);
    });
  }

  private async run<T>(mode: 'readonly' | 'readwrite', failure: string, work: (tx: Tx<Rows>) => Promise<T>): Promise<T> {
    // Tells a database that couldn't be opened from a failure inside the transaction, since each
    // needs different advice. An `ApiError` already has its own text and passes through unchanged.
    let opened = false;
    try {
      return await this.records.run(['pending'], mode, tx => {
        opened = true;
        return work(tx);
      });
    } catch (error) {
      if (error instanceof ApiError) throw error;
      throw new ApiError(opened ? failure : '无法打开余额核对记录，请允许网站存储');
    }
  }
}

export class BrowserAdminClient extends AdminClient {
  constructor(transport: Transport = new BrowserTransport()) {
    super(transport, new BrowserJournal());
  }

  /** Another tab may have changed the sign-in or begun an operation; both are read again before money moves. */
  override async submit(operation: PendingBalanceOperation): Promise<number> {
    // Must come before the comparison, which would otherwise use the sign-in this tab remembers.
    // If the account differs, nothing is submitted.
    await this.resume();
    if (this.actor() !== operation.actor) {
      this.logout();
      throw new ApiError('登录账号已变化，请重新登录并核对原操作');
    }
    return super.submit(operation);
  }
}
