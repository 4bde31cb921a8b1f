// Moves credits between the team and an employee, one operation at a time. While the outcome of an operation is unknown, only
// this operation can be sent again, with the same id, so that the credits move only once.
import { Failure } from '../../rules/failure.ts';
import { storedKeys } from '../../rules/stored-keys.ts';
import { operationSlot, sendOnce } from '../kit/one-time.ts';
import { request, UNCONFIRMED } from './team.ts';

export interface TeamCreditOperation {
  id: string;
  username: string;
  mode: 'add' | 'deduct';
  amount: number;
}

interface Balances {
  credits: number;
  wallet: number;
}

const REFUSAL_CODES = ['desktop_update_preparing', 'account_changed'];
const TOO_LOW = ['insufficient_credits', 'team_balance_too_low', 'team_employee_balance_too_low'];
const TOO_LOW_TEXTS = {
  add: '团队可分配余额小于本次分配金额，请减少金额或充值后重试。',
  deduct: '员工可收回余额小于本次收回金额，请减少金额后重试。',
};

export const pendingSlot = (owner: string) =>
  operationSlot<TeamCreditOperation>(storedKeys.teamCreditPending(owner), {
    lasts: 'lasting',
    idOf: operation => operation.id,
    accepts: ({ id, username, mode, amount }) =>
      typeof id === 'string' &&
      typeof username === 'string' &&
      (mode === 'add' || mode === 'deduct') &&
      typeof amount === 'number',
    unwritable: '无法保存操作记录，请允许此站点使用浏览器存储后重试',
  });

/** True if the error proves that the operation wasn't applied. Some errors prove this only if no earlier attempt was sent. */
export function isSettledBy(error: unknown, sentBefore: boolean): boolean {
  if (!(error instanceof Failure)) return false;
  const { status, code } = error;
  if (status === 401 || status === 403 || REFUSAL_CODES.includes(code ?? '')) return !sentBefore;
  return status === 400 || status === 404 || status === 409;
}

/** Without `owner`, a request from another account would get a 404, and `isSettledBy` would take that as a final answer. */
async function send(owner: string, operation: TeamCreditOperation): Promise<Balances> {
  const path = `/api/agent/customers/${encodeURIComponent(operation.username)}/credits`;
  try {
    const reply = await request<Balances>(path, { method: 'POST', json: operation, owner });
    if (typeof reply.credits !== 'number') throw new Failure(UNCONFIRMED);
    return reply;
  } catch (error) {
    const tooLow = error instanceof Failure && error.status === 400 && TOO_LOW.includes(error.code ?? '');
    throw tooLow ? new Failure(TOO_LOW_TEXTS[operation.mode], { status: 400 }) : error;
  }
}

export const sendOperation = (owner: string, operation: TeamCreditOperation, sentBefore: boolean): Promise<Balances> =>
  sendOnce(operation, {
    journal: pendingSlot(owner),
    send: () => send(owner, operation),
    settles: error => isSettledBy(error, sentBefore),
  });
