// What each employee has spent on a chosen day (Beijing time), and in total.
import type { VNode } from 'preact';
import { Failure } from '../../rules/failure.ts';
import { Figure, failed, MessageLine, NO_MESSAGE, Section } from '../kit/account/account-page.tsx';
import { Button } from '../kit/design/button.tsx';
import { Field } from '../kit/design/field.tsx';
import { Select } from '../kit/design/select.tsx';
import { type Column, Pager, Table } from '../kit/design/table.tsx';
import { beijingDay, shiftDay } from '../kit/times.ts';
import { amountText, loginOf, pageCount, request, statusOf, type TeamPage } from './team.ts';

interface Person {
  username: string;
  loginName?: string;
  teamNote?: string;
  deletedAt?: string;
}

type Row = Person & Record<'dayCharged' | 'dayRefunded' | 'dayUsed' | 'totalUsed', number>;

interface Report {
  date: string;
  employees: Person[];
  total: number;
  pageSize: number;
  summary: { dayUsed: number; totalUsed: number };
  rows: Row[];
}

const EVERYBODY = '全部员工（含已删除）';
const amountColumn = (head: string, read: (row: Row) => number): Column<Row> => ({
  head,
  right: true,
  class: 'number',
  cell: row => amountText(read(row)),
});
const COLUMNS: Column<Row>[] = [
  {
    head: '员工账号',
    cell: row => (
      <>
        {loginOf(row)} {row.deletedAt && <span class="muted">已删除</span>}
      </>
    ),
  },
  {
    head: '备注',
    cell: row => (
      <p class="team-text team-note" title={row.teamNote}>
        {row.teamNote || '—'}
      </p>
    ),
  },
  amountColumn('当天扣费', row => row.dayCharged),
  amountColumn('已退金额', row => row.dayRefunded),
  amountColumn('当天使用金额', row => row.dayUsed),
  amountColumn('累计已用额度', row => row.totalUsed),
];

const labelOf = (person: Person) =>
  `${loginOf(person)}${person.teamNote ? ` · ${person.teamNote}` : ''}${person.deletedAt ? '（已删除）' : ''}`;

/**
 * The functions below share the filters, the people, the report and the running read. people
 * outlives the report, so the employee choice keeps its options while report is null.
 */
export function createUsage(team: TeamPage) {
  const query = { date: beijingDay(), employee: '', page: 1 };
  let people: Person[] = [];
  let report: Report | null = null;
  let message = NO_MESSAGE;
  let reading = new AbortController();

  // Stops the running read and removes the report. It doesn't draw, so an outside caller must do
  // that if the change is to be seen.
  function drop(): void {
    reading.abort();
    report = null;
  }

  // Merges the change into the filters and reads the report for them; without a change it reads
  // the same one again. Request errors end up in message, so callers needn't catch them.
  async function loadUsage(change: Partial<typeof query> = {}): Promise<void> {
    Object.assign(query, change);
    drop();
    // This comes after drop, so that a loss of the manager role also removes the report already
    // read.
    if (!team.manager) return;
    reading = new AbortController();
    // Keep this read's own signal: a later call replaces reading, whose new signal wouldn't tell
    // that this read was dropped.
    const { signal } = reading;
    try {
      // A shift by 0 days only tests the date. One that shiftDay can't handle ends in the catch
      // below, without a request.
      if (!shiftDay(query.date, 0)) throw new Failure('请选择有效日期');
      message = { text: '正在读取用量…' };
      team.draw();
      const search = new URLSearchParams({ ...query, page: String(query.page) });
      const reply = await request<Report>(`/api/agent/usage?${search}`, { signal, timeoutText: '用量查询超时，请重试。' });
      // The reply may belong to filters that have changed since, so nothing of it is stored.
      if (signal.aborted) return;
      people = reply.employees;
      const last = pageCount(reply.total, reply.pageSize);
      // The list may have become shorter. With 101 people at 50 a page, last is 3, so page 5 is
      // read again as page 3. The inner call does the drawing.
      if (query.page > last) return loadUsage({ page: last });
      report = reply;
      message = NO_MESSAGE;
    } catch (error) {
      // drop caused this failure, so it is no error to show, and message may already belong to a
      // newer read.
      if (signal.aborted) return;
      message = failed(statusOf(error) === 404 ? '当前服务尚未支持员工用量，或所选员工归属已变化，请刷新核对。' : error);
    }
    team.draw();
  }

  // page comes last, so that a new filter starts at page 1 whatever page was open.
  const choose = (change: Partial<typeof query>) => void loadUsage({ ...change, page: 1 });

  function changeUsageDate(steps: number): void {
    // With no date chosen, the step counts from today. If shiftDay gives no date, the filters stay
    // as they are.
    const date = shiftDay(query.date || beijingDay(), steps);
    if (date) choose({ date });
  }

  // Defined once per createUsage and not inside view: a new function at each draw would make
  // Preact build the whole result again.
  function Results({ shown }: { shown: Report }): VNode {
    const chosen = people.find(({ username }) => username === query.employee);
    const pages = pageCount(shown.total, shown.pageSize);
    return (
      <>
        <p class="hint">{`${shown.date} · 北京时间 · ${chosen ? loginOf(chosen) : EVERYBODY}`}</p>
        <div class="account-figures">
          <Figure label="当天使用金额" value={amountText(shown.summary.dayUsed)} note="已扣除该日消费的退款" />
          <Figure label="累计已用额度" value={amountText(shown.summary.totalUsed)} note="所选员工全部历史净消费" />
        </div>
        <Table
          label="员工每日用量"
          columns={COLUMNS}
          rows={shown.rows}
          page={query.page}
          keyOf={row => row.username}
          empty="暂无员工用量记录"
        />
        <Pager
          page={query.page}
          pages={pages}
          onChange={page => void loadUsage({ page })}
        >{`第 ${query.page} / ${pages} 页 · ${shown.total} 位员工`}</Pager>
      </>
    );
  }

  const view = (): VNode => (
    <Section
      id="teamUsage"
      title="员工每日用量"
      about="选择日期查看当天使用金额，累计已用额度不受日期筛选影响。"
      tools={<Button onClick={() => void loadUsage()}>刷新用量</Button>}
    >
      <div class="team-filters" data-unsaved="false">
        <Field label="员工">
          <Select
            value={query.employee}
            options={[
              { value: '', label: EVERYBODY },
              ...people.map(person => ({ value: person.username, label: labelOf(person) })),
            ]}
            onChange={employee => choose({ employee })}
          />
        </Field>
        <Field label="日期（北京时间）">
          <input
            class="input"
            type="date"
            min="0001-01-01"
            max="9999-12-31"
            value={query.date}
            onChange={event => choose({ date: event.currentTarget.value })}
          />
        </Field>
        <Button onClick={() => changeUsageDate(-1)}>前一天</Button>
        <Button onClick={() => changeUsageDate(1)}>后一天</Button>
        <Button onClick={() => choose({ date: beijingDay() })}>今天</Button>
      </div>
      <MessageLine message={message} />
      {report && <Results shown={report} />}
      <p class="hint">
        金额单位与账户余额一致；只统计实际扣费，充值、分配及收回不计入消费。退款扣回原消费日期，已删除员工的历史用量保留；不含老板本人消费。
      </p>
    </Section>
  );

  return {
    view,
    loadUsage,
    drop,
    show(person: Person) {
      // The person is added first, so that the employee choice has an option for them before the
      // reply replaces people.
      if (!people.some(({ username }) => username === person.username)) people = [...people, person];
      choose({ employee: person.username });
    },
  };
}
