// The accounts that a search has found, and the records of the chosen one. While they are being read, further reads are ignored.
import { messageOf } from '../../../rules/failure.ts';
import { messageInReply, request, withUserMessage } from '../../kit/request.ts';
import type { Message } from '../frame/parts.tsx';
import { statusOf, withQuery } from '../frame/request.ts';

/** `cents` are hundredths of a yuan, `units` millionths. */
export interface RewardAccountDetail {
  username: string;
  /** The account has become an administrator: only its old recharges can still be refunded. */
  refundOnly?: boolean;
  frozen?: boolean;
  reason?: string;
  sources?: { source: string; amount: number }[];
  orders?: { id: string; cents: number; units: number; refundable_cents: number }[];
  refunds?: { id: string; cents: number; state: string; proof?: string }[];
  grants?: { id: string; source: string; created_at: string; units: number; revoked_units: number; recovery: number }[];
  referrals?: { order_id: string; invitee: string; units: number; state: string; risk?: string; registration_risk?: string }[];
  relations?: { inviter: string; invitee: string; risk?: string }[];
  events?: { created_at: string; wallet: string; kind: string; delta_units: number; balance_units: number; reference?: string }[];
  audit?: { created_at: string; actor: string; action: string; reason: string }[];
}

interface Reply {
  ok?: boolean;
  canManage?: boolean;
  users?: { name: string; username: string }[];
  detail?: RewardAccountDetail | null;
}

export const REWARDS_PATH = '/api/admin/rewards';
const LIMIT_MS = 20_000;
const NOT_OPENED = '账务界面已就绪，服务端尚未开通本次活动。';

export type Accounting = ReturnType<typeof createAccounting>;

export function createAccounting(redraw: () => void) {
  const ending = new AbortController();
  const state = {
    search: '',
    chosen: '',
    books: {} as Reply,
    noUsersText: '等待读取用户列表',
    status: { text: '正在核验管理员权限…' } as Message,
  };
  let reading: Promise<void> | undefined;

  function tell(status: Message): void {
    state.status = status;
    redraw();
  }

  async function readBooks(chosen: string): Promise<void> {
    state.chosen = chosen;
    tell({ text: '正在读取账务…' });
    try {
      const reply = await request<Reply>(withQuery(REWARDS_PATH, { q: state.search, username: chosen }), {
        timeoutMs: LIMIT_MS,
        signal: ending.signal,
        message: messageInReply,
        unreadableText: NOT_OPENED,
        fallback: status => (status === 404 ? NOT_OPENED : '读取失败'),
      });
      if (reply.ok !== true) throw new Error('读取失败');
      state.books = reply;
      state.noUsersText = '没有找到匹配的用户';
      state.status = {
        text: reply.canManage
          ? '分账已核对。操作留痕，赠送余额不参与现金退款。'
          : '可查看分账与授权期间的流水；冻结、审核与退款由超级管理员处理。',
      };
    } catch (error) {
      const status = statusOf(error);
      if ([401, 403, 404].includes(status)) Object.assign(state, { books: {}, chosen: '' });
      state.noUsersText = '暂未读取到用户列表';
      state.status = { text: [405, 410].includes(status) ? NOT_OPENED : messageOf(withUserMessage(error)), kind: 'fail' };
    }
    redraw();
  }

  /** Does nothing while another read is running. */
  function read(chosen = state.chosen): Promise<void> {
    reading ??= readBooks(chosen).finally(() => {
      reading = undefined;
    });
    return reading;
  }

  return {
    state,
    signal: ending.signal,
    redraw,
    tell,
    read,
    /** Reads again after a read that is already running: that one may have begun before an action was booked. */
    async refresh(): Promise<void> {
      await reading;
      await read();
    },
    end() {
      ending.abort();
      state.books = {};
      redraw();
    },
  };
}
