// The team's employees, their balances and notes. Balance changes and deletions run one at a time.
import { notice } from '../../rules/notice.ts';
import { failed, type Message, NO_MESSAGE } from '../kit/account/account-page.tsx';
import { operationId } from '../kit/one-time.ts';
import { isSettledBy, pendingSlot, sendOperation, type TeamCreditOperation } from './credit-operation.ts';
import { amountText, loginOf, request, statusOf, type TeamEmployee, type TeamPage } from './team.ts';

export const LARGEST_AMOUNT = 1_000_000;

const pathOf = ({ username }: TeamEmployee) => `/api/agent/employees/${encodeURIComponent(username)}`;

/** Tells the rest of the page what has changed, so that it can update what it shows. */
interface EmployeeChanges {
  balanceMoved(teamBalance: number): void;
  noteSaved(): void;
  deleted(): void;
}

export class Employees {
  /** The team's employees, or null if they haven't been read yet. */
  list: TeamEmployee[] | null = null;
  pending: TeamCreditOperation | null = null;
  busy = false;
  message = NO_MESSAGE;
  /** What is typed in the amount field of each employee. */
  readonly amounts = new Map<string, string>();
  /** Goes up with every read and every change, so that an older answer doesn't bring the old balances back. */
  #revision = 0;
  #polling = false;

  constructor(
    private readonly page: TeamPage,
    private readonly changes: EmployeeChanges,
  ) {}

  get locked(): boolean {
    return this.busy || this.pending !== null;
  }

  say(message: Message): void {
    this.message = message;
    this.page.draw();
  }

  async load(): Promise<void> {
    const revision = ++this.#revision;
    const { customers = [] } = await request<{ customers?: TeamEmployee[] }>('/api/agent/customers');
    if (revision !== this.#revision) return;
    this.list = customers;
    this.page.draw();
  }

  async poll(): Promise<void> {
    if (this.busy || this.#polling) return;
    this.#polling = true;
    await this.load().catch(() => {});
    this.#polling = false;
  }

  /** Shows an unfinished operation of an earlier page. It isn't sent without a click. */
  recoverPending(owner: string): void {
    this.pending ??= pendingSlot(owner).read();
  }

  async move(username: string, mode: TeamCreditOperation['mode']): Promise<void> {
    const owner = this.page.profile?.username;
    if (this.locked || !owner) return;
    const typed = this.amounts.get(username) ?? '';
    // This is a second press after a transfer. An error message would look as if nothing had been moved.
    if (!typed && this.message.kind === 'ok') return;
    const amount = Number(typed);
    if (!Number.isSafeInteger(amount) || amount < 1 || amount > LARGEST_AMOUNT) {
      return this.say(failed('请输入大于 0 且不超过 1000000 的整数余额'));
    }
    const operation = { id: operationId(), username, mode, amount };
    try {
      pendingSlot(owner).write(operation);
    } catch (error) {
      this.recoverPending(owner);
      return this.say(failed(error));
    }
    this.pending = operation;
    await this.submitPending({ sentBefore: false });
  }

  async submitPending({ sentBefore = true } = {}): Promise<void> {
    const operation = this.pending;
    const owner = this.page.profile?.username;
    if (this.busy || !operation || !owner) return;
    this.busy = true;
    this.say({ text: '正在确认余额操作…' });
    try {
      const { credits, wallet } = await sendOperation(owner, operation, sentBefore);
      this.pending = null;
      // The next press must not move the same amount again.
      this.amounts.delete(operation.username);
      this.#change(operation.username, { credits });
      this.message = { text: `员工“${operation.username}”余额已更新`, kind: 'ok' };
      this.changes.balanceMoved(wallet);
    } catch (error) {
      if (isSettledBy(error, sentBefore)) this.pending = null;
      this.message = failed(error, '操作未确认，请重试原操作');
    }
    this.busy = false;
    this.page.draw();
  }

  async saveNote(employee: TeamEmployee, typed: string): Promise<void> {
    const { teamNote } = await request<{ teamNote: string }>(pathOf(employee), { method: 'PUT', json: { teamNote: typed } });
    this.#change(employee.username, { teamNote });
    this.say({ text: '员工备注已保存', kind: 'ok' });
    this.changes.noteSaved();
  }

  async remove(employee: TeamEmployee): Promise<void> {
    if (this.locked || !this.page.manager) return;
    this.busy = true;
    this.page.draw();
    try {
      const agreed = await window.siteConfirm?.({
        variant: 'danger',
        title: '删除员工账号',
        description: `确定删除“${loginOf(employee)}”？该账号将无法登录，剩余余额将收回团队，历史账单保留。`,
        confirmText: '确认删除',
      });
      if (!agreed) return;
      const { replayed, reclaimed } = await request<{ replayed?: boolean; reclaimed?: number }>(pathOf(employee), {
        method: 'DELETE',
      });
      this.#revision++;
      this.list = this.list?.filter(({ username }) => username !== employee.username) ?? null;
      this.message = {
        text: replayed ? '该员工账号已删除。' : `员工账号已删除，收回余额 ${amountText(reclaimed)}。`,
        kind: 'ok',
      };
      this.changes.deleted();
    } catch (error) {
      this.message = failed(statusOf(error) ? notice.error(failed(error).text) : '删除结果未确认，请刷新员工列表核对后重试。');
    } finally {
      this.busy = false;
      this.page.draw();
    }
  }

  #change(username: string, change: Partial<TeamEmployee>): void {
    this.#revision++;
    this.list = this.list?.map(employee => (employee.username === username ? { ...employee, ...change } : employee)) ?? null;
  }
}
