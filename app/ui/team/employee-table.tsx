/*
 * Shows the team's employees in a searchable table, with buttons to move balance, delete an
 * account, edit a note or jump to someone's videos or usage. The list, typed amounts, lock and
 * message live in the Employees object, which also makes the requests; the component itself keeps
 * only the search text. A click calls a method there, and the outcome shows when the page is drawn
 * again. An unconfirmed balance operation appears above the table and keeps the balance controls
 * disabled until it is settled. The note editor is a dialog with its own state.
 */
import type { VNode } from 'preact';
import { useState } from 'preact/hooks';
import { failed, MessageLine, NO_MESSAGE, Section } from '../kit/account/account-page.tsx';
import { Button, pressedOnce } from '../kit/design/button.tsx';
import { giveFocusBack, openDialog } from '../kit/design/dialog.tsx';
import { Field } from '../kit/design/field.tsx';
import { Notice } from '../kit/design/marks.tsx';
import { type Column, Table } from '../kit/design/table.tsx';
import { localTime } from '../kit/times.ts';
import { type Employees, LARGEST_AMOUNT } from './employees.ts';
import { amountText, loginOf, type TeamEmployee } from './team.ts';

/**
 * The state lives in local variables, not hooks, so nothing redraws by itself: after each change
 * that must be seen, dialog.update gets a fresh body(). The handlers mention dialog before its
 * declaration, which works because they run only after openDialog has returned.
 */
function editNote(employees: Employees, employee: TeamEmployee): void {
  let note = employee.teamNote ?? '';
  let saving = false;
  let message = NO_MESSAGE;

  async function save(event: Event): Promise<void> {
    event.preventDefault();
    // A second submit, for example by the Enter key, stops here while the first request runs.
    if (saving) return;
    saving = true;
    dialog.update(body());
    try {
      await employees.saveNote(employee, note);
      // saveNote puts a new object into the list and leaves this employee unchanged, so after an
      // edit unsaved() still answers true here, and saving is still true as well.
      dialog.finish();
    } catch (error) {
      message = failed(error);
      // The typed text stays in note, so the same form can be sent again.
      saving = false;
      dialog.update(body());
    }
  }
  const body = () => (
    <form class="account-section" onSubmit={save}>
      <h2>编辑员工备注</h2>
      <p class="muted">{loginOf(employee)}</p>
      <Field label="备注（支持中文，最多 500 字符）">
        <textarea
          class="input"
          rows={4}
          maxLength={500}
          value={note}
          onInput={event => {
            // No redraw is needed, as the textarea already shows what was typed; save and unsaved
            // read the variable.
            note = event.currentTarget.value;
          }}
        />
      </Field>
      <MessageLine message={message} />
      <div class="actions">
        <Button onClick={() => dialog.close()}>取消</Button>
        <Button type="submit" kind="primary" busy={saving}>
          保存备注
        </Button>
      </div>
    </form>
  );
  const dialog = openDialog({
    id: 'employeeNoteDialog',
    label: '编辑员工备注',
    body: body(),
    busy: () => saving,
    unsaved: () => note !== (employee.teamNote ?? ''),
    dismiss: 'escape',
  });
}

/** A button loses the focus while it is disabled. Give the focus back after the work, so that keyboard users keep their place. */
const restoringFocus = (work: () => Promise<void>) => async (event: Event) => {
  // Read this before the await: the browser clears currentTarget once the event has been
  // dispatched.
  const button = event.currentTarget as HTMLElement;
  await work();
  // The body is the active element only if nothing else has the focus. Someone who has moved to
  // another field meanwhile is left there.
  if (document.activeElement === document.body) giveFocusBack(button);
};

interface Props {
  employees: Employees;
  unlimited: boolean;
  showVideos(employee: TeamEmployee): void;
  showUsage(employee: TeamEmployee): void;
}

export function EmployeeTable({ employees, unlimited, showVideos, showUsage }: Props): VNode {
  const [search, setSearch] = useState('');
  // list is null until the first successful read. rows is then empty, and the table shows a dash
  // instead of the text for no match.
  const { list, pending, locked, busy, amounts } = employees;
  const wanted = search.trim().toLowerCase();
  // An empty search keeps everyone, because each username includes the empty string. Missing
  // fields are passed over: "AN" finds "anna" by login name even if there is no email.
  const rows = (list ?? []).filter(one =>
    [one.loginName, one.username, one.email, one.teamNote].some(text => text?.toLowerCase().includes(wanted)),
  );

  const controls = (employee: TeamEmployee) => {
    const { username } = employee;
    // The method in Employees checks the amount again, since min and max on the input don't stop
    // other numbers from being typed and passed on.
    const move = (mode: 'add' | 'deduct') => pressedOnce(restoringFocus(() => employees.move(username, mode)));
    return (
      <div class="team-credit">
        <input
          class="input number"
          type="number"
          min={1}
          max={LARGEST_AMOUNT}
          placeholder="余额"
          aria-label={`给 ${username} 操作的余额数量`}
          disabled={locked}
          value={amounts.get(username) ?? ''}
          onInput={event => amounts.set(username, event.currentTarget.value)}
        />
        <Button size="s" data-mode="add" disabled={locked} {...move('add')}>
          分配
        </Button>
        <Button size="s" data-mode="deduct" disabled={locked} {...move('deduct')}>
          收回
        </Button>
        <Button
          size="s"
          kind="quiet"
          class="removes"
          disabled={locked}
          onClick={restoringFocus(() => employees.remove(employee))}
        >
          删除账号
        </Button>
      </div>
    );
  };
  const columns: Column<TeamEmployee>[] = [
    {
      head: '员工账号',
      cell: one => (
        <>
          <b class="team-text">{loginOf(one)}</b>
          <div class="team-links">
            <Button size="s" kind="quiet" onClick={() => showVideos(one)}>
              看视频
            </Button>
            <Button size="s" kind="quiet" onClick={() => showUsage(one)}>
              看用量
            </Button>
          </div>
        </>
      ),
    },
    { head: '邮箱', class: 'team-text team-mail', cell: one => one.email || '—' },
    {
      head: '备注',
      cell: one => (
        <>
          <p class={one.teamNote ? 'team-text team-note' : 'muted'} title={one.teamNote}>
            {one.teamNote || '未填写'}
          </p>
          <div class="team-links">
            <Button size="s" kind="quiet" onClick={() => editNote(employees, one)}>
              改备注
            </Button>
          </div>
        </>
      ),
    },
    { head: '当前余额', right: true, class: 'number', cell: one => <b>{amountText(one.credits)}</b> },
    { head: '注册时间', class: 'number muted', cell: one => localTime(one.createdAt) },
    { head: '员工操作', width: 264, cell: controls },
  ];
  // The old message goes first, so that it doesn't stand beside the new list. load rejects on
  // failure, and the error is shown here.
  const reload = () => {
    employees.say(NO_MESSAGE);
    employees.load().catch(error => employees.say(failed(error)));
  };

  return (
    <Section
      id="teamEmployees"
      title="我的员工"
      about={
        unlimited
          ? '按需分配员工余额，也可收回员工尚未消费的余额；每笔操作均保留流水。'
          : '先充值团队余额，再按需分配给员工；可收回员工尚未消费的余额。'
      }
      tools={
        <>
          <input
            class="input"
            type="search"
            aria-label="搜索员工"
            placeholder="搜索账号、邮箱或备注"
            value={search}
            onInput={event => setSearch(event.currentTarget.value)}
          />
          <Button onClick={reload}>刷新员工</Button>
        </>
      }
    >
      <div class="team-answers">
        {pending && (
          <div id="teamPending">
            <Notice
              icon="clock"
              action={
                <Button size="s" kind="primary" disabled={busy} onClick={() => void employees.submitPending()}>
                  重试确认原操作
                </Button>
              }
            >
              {`待确认：${pending.mode === 'add' ? '分配给' : '收回自'} ${pending.username} · ${amountText(pending.amount)} 余额。请先确认这笔操作再继续。`}
            </Notice>
          </div>
        )}
        <MessageLine id="teamEmployeeMessage" message={employees.message} />
      </div>
      <Table
        label="我的员工"
        columns={columns}
        rows={rows}
        keyOf={one => one.username}
        rowAttributes={one => ({ 'data-employee': one.username })}
        empty={list ? '没有匹配的员工' : '—'}
      />
    </Section>
  );
}
