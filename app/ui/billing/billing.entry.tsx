// The account's balance, where it came from, and every charge with its refund. The page only reads.
import './billing.css';
import { render, type VNode } from 'preact';
import { onPageEvent } from '../../rules/events.ts';
import { Failure } from '../../rules/failure.ts';
import { notice } from '../../rules/notice.ts';
import { ledgerText } from '../../rules/prices.ts';
import { own } from '../../rules/records.ts';
import { failed, MessageLine, NO_MESSAGE, SOURCE_LABELS } from '../kit/account/account-page.tsx';
import { Button } from '../kit/design/button.tsx';
import { onViewChange } from '../kit/page/visible.ts';
import { messageInReply, request } from '../kit/request.ts';
import { localTime } from '../kit/times.ts';

/**
 * `kind` and the four amounts may be absent, and `status` may hold a value that STATUSES doesn't
 * list.
 */
interface BillingRecord {
  id: string;
  kind?: string;
  status: string;
  createdAt: string;
  expected?: number;
  charged?: number;
  refunded?: number;
  actual?: number;
}

/**
 * One reply of the list. A numeric `nextOffset` says where the next part starts; with null or
 * none, the list is complete.
 */
interface Billing {
  ok?: boolean;
  balance?: number;
  sources?: { source: string; amount: number; wallet?: string }[];
  records?: BillingRecord[];
  nextOffset?: number | null;
}

const SOURCES = { ...SOURCE_LABELS, legacy: '历史余额待核对' };
const KINDS = {
  inference: '推理创作',
  image: '图片生成',
  upscale: '视频超分',
  supply_video: '客户视频供货',
  supply_image: '客户图片供货',
};
const STATUSES = {
  charged: '已扣费',
  refunded: '已退款',
  partial_refund: '部分退款',
  reserving: '扣费待核对',
  pending: '待核对',
};
/**
 * Pairs each label with its record field, in the order they are shown. `as const` keeps the field
 * names as literal types, so `record[field]` is type-checked.
 */
const AMOUNTS = [
  ['预计费用', 'expected'],
  ['原扣费', 'charged'],
  ['已退回', 'refunded'],
  ['实际扣费', 'actual'],
] as const;
const UNREADABLE = '读取明细失败';

const taskInAddress = () => new URLSearchParams(location.search).get('task') ?? '';
/**
 * One signal serves every request of the page. It is aborted when the session ends and not
 * replaced after that.
 */
const session = new AbortController();
/** `parts`: how many replies the list was put together from. */
let shown: (Billing & { records: BillingRecord[]; activeQuery: string; parts: number }) | null = null;
/** The task in the page's address. A link can change it while the page stays open. */
let linkedTask = taskInAddress();
/**
 * The text in the search box, which can differ from the query of the list on screen
 * (`activeQuery`).
 */
let search = linkedTask;
let busy = false;
/** The user has asked for another search while the page was reading. */
let isSearchWaiting = false;
let message = NO_MESSAGE;

/**
 * Two records are the same only if kind, id and time all match, so a shared id alone doesn't merge
 * them.
 */
const keyOf = ({ id, kind, createdAt }: BillingRecord) => `${kind} ${id} ${createdAt}`;

/** New charges shift the list, so the next part may begin with records that are already shown. */
function joined(before: BillingRecord[], more: BillingRecord[]): BillingRecord[] {
  const known = new Set(before.map(keyOf));
  return [...before, ...more.filter(record => !known.has(keyOf(record)))];
}

/**
 * Reads the list from its start (`reset`) or adds the next part to it. `parts` is the number of
 * replies the list should consist of, so a refresh can bring back as much as was shown before. A
 * call during another read does nothing.
 */
async function load(reset: boolean, wanted = search, parts = 1): Promise<void> {
  if (busy) return;
  const query = wanted.trim();
  // A next part must belong to the same search as the list it extends. If the list is for "A1" and
  // the box now says "A2", the user is asked to search first; "A1" with a trailing space still
  // matches, as the query is trimmed.
  if (!reset && query !== shown?.activeQuery) {
    message = { text: '筛选已改变，请先查询。' };
    return draw();
  }
  busy = true;
  message = { text: '正在核对账务记录…' };
  draw();
  try {
    const options = {
      signal: session.signal,
      timeoutMs: 60_000,
      message: messageInReply,
      fallback: UNREADABLE,
      unreadableText: UNREADABLE,
    };
    // The replies gather in this local list, and `shown` changes only once all of them have
    // arrived. If the second of three fails, the page keeps the earlier list.
    let list = reset ? null : shown;
    // Say `parts` is 3 and the first reply gives `nextOffset` 50: the second request starts at 50
    // and the third at the offset that reply names. The loop ends sooner if a reply has no numeric
    // offset. When a next part is loaded, `parts` is 1 and the list already has at least one, so
    // exactly one request is made.
    do {
      const path = `/api/user/billing?offset=${list?.nextOffset ?? 0}&q=${encodeURIComponent(query)}`;
      const reply = await request<Billing>(path, options);
      if (reply.ok !== true) throw new Failure(UNREADABLE);
      const records = joined(list?.records ?? [], reply.records ?? []);
      // The balance, sources and next offset come from the latest reply; only the records add up.
      list = { ...reply, activeQuery: query, records, parts: (list?.parts ?? 0) + 1 };
    } while (list.parts < parts && typeof list.nextOffset === 'number');
    shown = list;
    message = { text: shown.records.length ? '明细已按最新记录核对。' : '暂无扣费记录；管理员免费任务不会产生扣费记录。' };
  } catch (error) {
    // An abort comes from the end of the session, so it isn't reported as an error.
    message = session.signal.aborted ? NO_MESSAGE : failed(notice.error(failed(error).text));
  }
  // Must come before the waiting search starts, as `load` returns at once while `busy` is set.
  busy = false;
  if (isSearchWaiting) return startSearch();
  draw();
}

/**
 * If a read is running, this only sets the flag, and `load` calls here again when it finishes. By
 * then `busy` is false, which clears the flag. Several searches asked for meanwhile become one,
 * with the text in the box at that moment.
 */
function startSearch(): Promise<void> {
  isSearchWaiting = busy;
  return load(true);
}

/**
 * The last known balance stays visible during a refresh and after a failed one. The loading text
 * and the dash appear only when nothing has been read.
 */
function balanceText(): string {
  if (shown) return `当前余额 ¥${ledgerText(shown.balance)}`;
  return busy ? '正在加载余额…' : '当前余额 —';
}

/**
 * A kind or status without a label gets a general text, so new values from the server still show
 * as an entry.
 */
const Entry = ({ record }: { record: BillingRecord }): VNode => (
  <article class="billing-record">
    <div>
      <h3>{`${own(KINDS, record.kind ?? '') ?? '生成任务'} · ${own(STATUSES, record.status) ?? '状态待核对'}`}</h3>
      <p class="hint number">{`${localTime(record.createdAt)} · 编号 ${record.id}`}</p>
    </div>
    <p class="billing-amounts number">
      {AMOUNTS.map(([label, field]) => (
        <span key={field}>
          <span class="label">{label}</span> ¥{ledgerText(record[field])}
        </span>
      ))}
    </p>
  </article>
);

/**
 * Redraws the whole page from the variables above. Nothing watches them, so code that changes them
 * must call this to show the change.
 */
function draw(): void {
  const sources = (shown?.sources ?? []).map(
    ({ source, amount, wallet }) =>
      `${own(SOURCES, source) ?? source} ¥${ledgerText(amount)}${wallet === 'team' ? '（团队）' : ''}`,
  );
  const submit = (event: Event) => {
    event.preventDefault();
    void startSearch();
  };
  const main = document.querySelector('main');
  if (!main) return;
  render(
    <>
      <header>
        <div>
          <h1>余额与消费明细</h1>
          <p class="hint">使用现有扣费记录核对，不重复扣费。</p>
        </div>
        <nav class="row">
          <a class="btn quiet" href="/rewards.html?view=signin">
            每日签到
          </a>
          <a class="btn quiet" href="/rewards.html?view=invite">
            邀请有奖
          </a>
          <a class="btn quiet" href="/#projects">
            返回首页
          </a>
        </nav>
      </header>
      <section class="card billing-balance">
        <h2 id="billingBalance" class="number">
          {balanceText()}
        </h2>
        <p id="billingSources" class="number">
          {sources.join(' · ')}
        </p>
        <p class="hint">金额最多显示小数点后六位。预计费用、实际扣费与退款分别列出；退款状态以账务记录为准。</p>
      </section>
      <section class="account-section">
        <form class="row billing-search" onSubmit={submit}>
          <input
            id="billingSearch"
            class="input"
            type="search"
            aria-label="按任务编号查询账单"
            placeholder="粘贴任务编号，关联扣款与退款"
            value={search}
            onInput={event => {
              // No redraw is needed: the box already shows what was typed, and the next draw
              // passes the same text back.
              search = event.currentTarget.value;
            }}
          />
          <Button type="submit">查询任务账单</Button>
          <Button id="billingRefresh" class="end" icon="refresh-cw" busy={busy} onClick={() => void load(true)}>
            刷新明细
          </Button>
        </form>
        <MessageLine id="billingStatus" message={message} />
        <div id="billingRecords">
          {shown?.records.map((record, index) => (
            <Entry key={index} record={record} />
          ))}
        </div>
        {typeof shown?.nextOffset === 'number' && (
          <Button id="billingMore" busy={busy} onClick={() => void load(false)}>
            加载更多
          </Button>
        )}
      </section>
    </>,
    main,
  );
}

function followAddress(): void {
  // Moving through the history can change other parts of the address. Without this check, that
  // would replace the user's search with the linked task and read again.
  if (taskInAddress() === linkedTask) return;
  linkedTask = taskInAddress();
  search = linkedTask;
  void startSearch();
}
window.addEventListener('popstate', followAddress);
// The page stays open in the background, where the balance and the records get old. Read again what is shown: the same search,
// even if the user is typing another, and as much of the list.
onViewChange(inView => inView && void load(true, shown?.activeQuery ?? linkedTask, shown?.parts));
// Clears the account's data from the screen when the session ends. Aborting first stops a running
// read from filling the list again.
onPageEvent(window, 'workspace:session-end', () => {
  session.abort();
  shown = null;
  draw();
});
// The first read uses the default query, which is the task in the page's address, or an empty
// search if it names none.
void load(true);
