/*
 * Draws the accounting page from the state of one accounting object: a header with the status
 * line, the account search, and the records of the chosen account. The components keep no state of
 * their own here. Submitting the search or clicking a user calls read on that object, and the
 * result shows up at the next redraw from outside. Until a detail is present, an introduction
 * takes the place of the records.
 */
import type { VNode } from 'preact';
import { Button } from '../../kit/design/button.tsx';
import { Blank } from '../../kit/design/marks.tsx';
import { bind, SearchField, StatusLine, submitting } from '../frame/parts.tsx';
import type { Accounting } from './accounting.ts';
import { Books } from './books.tsx';

const EXPLANATIONS = [
  ['实际充值', '核对实付订单与可退额度'],
  ['签到赠送', '查看签到入账与领取记录'],
  ['邀请赠送', '核查邀请关系与异常奖励'],
];

function Accounts({ accounting }: { accounting: Accounting }): VNode {
  const { state, read } = accounting;
  // Without a user list the default gives an empty one, and the text for no users appears. Without
  // a detail no user button is marked as pressed.
  const { users = [], detail } = state.books;
  return (
    <aside class="reward-accounts">
      <p>
        <b>用户账号</b> <span class="hint">搜索并选择要查看的用户</span>
      </p>
      <form class="row" onSubmit={submitting(() => read(''))}>
        <SearchField label="用户账号" placeholder="用户名 / 账号" {...bind(accounting, state, 'search')} />
        <Button type="submit">查找</Button>
      </form>
      <div id="rewardUsers">
        {users.map(({ name, username }) => (
          <Button
            key={username}
            kind="quiet"
            title={name}
            aria-pressed={username === detail?.username}
            onClick={() => read(username)}
          >
            <span class="one-line">{name}</span>
          </Button>
        ))}
        {!users.length && <p class="hint">{state.noUsersText}</p>}
      </div>
    </aside>
  );
}

function NoAccount(): VNode {
  return (
    <section class="reward-intro">
      <Blank title="选择账号，查看余额来源">从左侧查找用户，充值与赠送分开核对。</Blank>
      <dl>
        {EXPLANATIONS.map(([source, text]) => (
          <div key={source}>
            <dt>{source}</dt>
            <dd class="hint">{text}</dd>
          </div>
        ))}
      </dl>
      <p class="hint">退款仅按可退充值核算，赠送余额不参与现金退款。</p>
    </section>
  );
}

/**
 * The records are keyed by username. Choosing another account therefore builds them anew, so that
 * folds opened for one account do not carry over to the next; a redraw for the same account keeps
 * them.
 */
export function AccountingPage({ accounting }: { accounting: Accounting }): VNode {
  const { books, status } = accounting.state;
  return (
    <div class="reward-page">
      <header>
        <nav class="row">
          <a class="btn quiet s" href="/admin">
            ← 运营控制台
          </a>
          <span class="hint">账户管理 / 余额来源</span>
          <a class="btn quiet s end" href="/rewards?view=signin">
            查看用户活动 ↗
          </a>
        </nav>
        <div class="admin-top">
          <h1>奖励与充值账务</h1>
          <span class="muted one-line">签到、邀请与充值独立记账。退款只按真实充值订单核算。</span>
        </div>
        <StatusLine id="rewardStatus" message={status} />
      </header>
      <Accounts accounting={accounting} />
      {books.detail ? <Books key={books.detail.username} accounting={accounting} detail={books.detail} /> : <NoAccount />}
    </div>
  );
}
