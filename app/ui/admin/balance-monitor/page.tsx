/*
 * Draws the balance monitor's page from the state that a `BalanceMonitor` holds. `MonitorPage`
 * shows the navigation, the message and the schedule badge at once, and adds `Content` when a
 * snapshot has been read; `Content` then lays out the counters, one `PlatformCard` per shown
 * platform, and the events. Nothing here sends requests itself: buttons call the monitor's `check`
 * or hand the monitor to a dialog. The components don't subscribe to the monitor either, so the
 * page has to be drawn again after each of its redraws. Only the chosen filter is state of the
 * page's own.
 */
import type { VNode } from 'preact';
import { useState } from 'preact/hooks';
import { BRAND } from '../../../rules/brand.ts';
import { own } from '../../../rules/records.ts';
import { Button } from '../../kit/design/button.tsx';
import { Badge, Blank, Notice } from '../../kit/design/marks.tsx';
import { Filter } from '../../kit/design/tabs.tsx';
import { beijingMinute } from '../../kit/times.ts';
import { Metrics, number, StatusLine } from '../frame/parts.tsx';
import type { BalanceMonitor } from './monitor.ts';
import { openPlatformDialog } from './platform-dialog.tsx';
import { ADAPTERS, type BalanceMonitorEntry, type BalanceMonitorSnapshot } from './records.ts';
import { openNotificationDialog, openPluginDialog } from './service-dialogs.tsx';

/**
 * 15 minutes, three times the 5-minute interval that `scheduleNote` mentions, so a single missed
 * run isn't called a delay.
 */
const SCHEDULE_LATE_MS = 900_000;
/**
 * Keyed by the `status` of an entry. `as const` keeps the badge names as literal types for
 * `Badge`.
 */
const STATES = {
  ok: { label: '余额正常', badge: 'ok' },
  low: { label: '余额不足', badge: 'fail' },
  error: { label: '查询异常', badge: 'fail' },
  paused: { label: '已暂停', badge: 'waiting' },
  unconfigured: { label: '待接入', badge: 'waiting' },
  pending: { label: '等待检测', badge: 'waiting' },
} as const;
/**
 * `all` has no list in `FILTERED_STATES`, so `Content` must test for it before it looks a filter
 * up there.
 */
const FILTERS = [
  { value: 'all', label: '全部' },
  { value: 'attention', label: '需关注' },
  { value: 'other', label: '待接入 / 暂停' },
] as const;
/**
 * A state added to `STATES` has to be added to one of these lists too, or its platforms show only
 * under `all`. `ok` is left out on purpose of both groups.
 */
const FILTERED_STATES = { attention: ['low', 'error'], other: ['paused', 'unconfigured', 'pending'] };

const timeText = (time: unknown) => beijingMinute(time, '尚未检测');

/**
 * The order of the tests matters: a preview gets its own note whatever its last run was, and a
 * missing last run is ruled out before the subtraction.
 */
function scheduleNote({ preview, lastScheduled, serverTime }: BalanceMonitorSnapshot): string {
  if (preview) return '关闭开发版后停止检测。';
  if (!lastScheduled) return '后台定时检测尚未运行。';
  // Both times come from the snapshot, so a wrong clock in the browser has no effect. A gap of
  // 600,000 ms gives the normal note, and so does exactly 900,000; 900,001 counts as late.
  return serverTime - lastScheduled > SCHEDULE_LATE_MS ? '后台定时检测延迟。' : '离开页面后，后台仍每 5 分钟检测。';
}

function Schedule({ monitor: { snapshot, message, checking, checkFailed } }: { monitor: BalanceMonitor }): VNode | null {
  // Before the first snapshot a failure is already told by the status line of `MonitorPage`. A
  // badge that says the state is still being read would contradict it.
  if (!snapshot) return message?.kind === 'fail' ? null : <Badge kind="waiting">正在读取检测状态…</Badge>;
  // `checkFailed` stays set until the next check starts. The promised 30 seconds are those of
  // `CHECK_EVERY_MS`, which `pass` counts from the start of the last check.
  const idle = checkFailed ? <Badge kind="fail">自动更新失败 · 30 秒后重试</Badge> : <Badge kind="ok">自动更新 · 每 30 秒</Badge>;
  return (
    <span title={`此页面可见时，每 30 秒查询上游余额；切换页面、窗口隐藏或编辑设置时暂停。${scheduleNote(snapshot)}`}>
      {checking ? <Badge kind="processing">正在查询上游余额…</Badge> : idle}
    </span>
  );
}

function PlatformCard({ monitor, entry }: { monitor: BalanceMonitor; entry: BalanceMonitorEntry }): VNode {
  // A status that `STATES` doesn't know is shown as pending, while `data-status` above the card's
  // content keeps the raw value for styling.
  const state = own<(typeof STATES)[keyof typeof STATES]>(STATES, entry.status) ?? STATES.pending;
  // Tests the type, not the truth of the value: a balance of 0 is known and must be shown, while
  // null or undefined becomes dashes. `unlimited` takes precedence over either.
  const known = typeof entry.balance === 'number';
  return (
    <article class="card platform" data-status={entry.status}>
      <header class="row">
        <div>
          <h3 class="one-line" title={entry.name}>
            {entry.name}
          </h3>
          <p class="hint one-line">{URL.parse(entry.origin)?.host ?? entry.origin}</p>
        </div>
        <Button class="end" kind="quiet" size="s" onClick={() => openPlatformDialog(monitor, entry)}>
          设置
        </Button>
      </header>
      <div>
        <p class="label">
          {(own(ADAPTERS, entry.adapter) ?? ADAPTERS.custom).balance}
          {entry.status === 'error' && entry.successAt ? ' · 上次成功值' : ''}
        </p>
        <p class="platform-balance">
          <b>{entry.unlimited ? '不限额' : known ? number(entry.balance) : '— —'}</b>
          {known && !entry.unlimited && <span class="muted"> {entry.unit}</span>}
        </p>
      </div>
      <p class="row">
        <Badge kind={state.badge}>{state.label}</Badge>
        <span class="hint">{`预警线 ${number(entry.threshold)} ${entry.unit}`}</span>
      </p>
      {entry.error && (
        <StatusLine
          message={{ text: entry.failures ? `${entry.error} · 连续 ${entry.failures} 次` : entry.error, kind: 'fail' }}
        />
      )}
      <footer class="row">
        <span class="hint">成功更新：{timeText(entry.successAt)}</span>
        <Button
          class="end"
          kind="quiet"
          size="s"
          disabled={!entry.enabled || !entry.configured || monitor.checking}
          onClick={() => monitor.check({ id: entry.id })}
        >
          刷新
        </Button>
      </footer>
    </article>
  );
}

function Content({ monitor, snapshot }: { monitor: BalanceMonitor; snapshot: BalanceMonitorSnapshot }): VNode {
  // The filter survives redraws. When `clear` drops the snapshot, `MonitorPage` stops drawing this
  // component, and the next snapshot starts again with `all`.
  const [filter, setFilter] = useState<(typeof FILTERS)[number]['value']>('all');
  const { monitors, events, notifications } = snapshot;
  const count = (...states: string[]) => monitors.filter(entry => states.includes(entry.status)).length;
  // The last figure is the remainder, not a count of its own states, so the four figures add up to
  // the number of platforms even with an unknown status. With 10 platforms, 4 ok, 2 low and 1 in
  // error, it is 10 − 7 = 3.
  const counters = {
    '○ 余额正常': count('ok'),
    '△ 余额不足': count('low'),
    '! 查询异常': count('error'),
    '— 待接入 / 已暂停': monitors.length - count('ok', 'low', 'error'),
  };
  // Narrows only the cards. The counters above and the number in the heading still cover all
  // platforms.
  const shown = monitors.filter(entry => filter === 'all' || FILTERED_STATES[filter].includes(entry.status));
  return (
    <>
      <Metrics figures={Object.entries(counters).map(([label, value]) => ({ label, value: String(value) }))} />
      <section class="admin-group">
        <div class="tools">
          <h2>上游平台 {monitors.length}</h2>
          <span class="hint">不同单位分别展示</span>
          <Filter label="筛选平台" value={filter} choices={FILTERS} onChange={next => setFilter(next)} />
          <div class="end">
            <Button id="pluginBtn" onClick={() => openPluginDialog(monitor)}>
              接入插件
            </Button>
            <Button id="addPlatformBtn" onClick={() => openPlatformDialog(monitor)}>
              ＋ 添加平台
            </Button>
            <Button id="checkAllBtn" kind="primary" icon="refresh-cw" busy={monitor.checking} onClick={() => monitor.check()}>
              刷新余额
            </Button>
          </div>
        </div>
        <div class="platforms">
          {shown.map(entry => (
            <PlatformCard key={entry.id} monitor={monitor} entry={entry} />
          ))}
        </div>
        {monitors.length > 0 && !shown.length && <p class="list-empty">当前筛选下没有平台</p>}
        {!monitors.length && <Blank title="接入你的第一个上游">点击“添加平台”，填写查询凭据与预警线。</Blank>}
      </section>
      <section class="admin-group">
        <div class="row">
          <h2>最近动态</h2>
          <span class="hint">保留 30 天 · 最近 100 条</span>
        </div>
        <ul class="line-list" id="balanceEvents">
          {events.map((event, index) => (
            <li key={index}>
              <div>{event.message}</div>
              <time class="hint number">{timeText(event.created_at)}</time>
            </li>
          ))}
          {!events.length && <li class="hint">还没有动态，连接平台后会记录状态变化。</li>}
        </ul>
      </section>
      <footer class="facts">
        <span>{notifications.enabled ? '微信提醒已开启' : notifications.configured ? '微信提醒已暂停' : '微信提醒未配置'}</span>
        <span>页面更新于 {timeText(snapshot.serverTime)}</span>
      </footer>
    </>
  );
}

/**
 * The notification dialog copies its first values from the snapshot, which is why its button stays
 * disabled until there is one.
 */
export function MonitorPage({ monitor }: { monitor: BalanceMonitor }): VNode {
  const { snapshot } = monitor;
  return (
    <main class="monitor">
      <nav class="row">
        <a class="row monitor-brand" href="/admin">
          <img src="/playful-davedu.svg" alt="" />
          <b>{BRAND.display}</b>
          <span class="muted">余额监控</span>
        </a>
        <Button
          class="end"
          id="notificationBtn"
          disabled={!snapshot}
          onClick={() => snapshot && openNotificationDialog(monitor, snapshot.notifications)}
        >
          微信提醒
        </Button>
        <a class="btn quiet" href="/admin">
          返回后台
        </a>
      </nav>
      <header class="monitor-intro">
        <div>
          <p class="label">UPSTREAM BALANCE</p>
          <h1>你的上游，一目了然。</h1>
          <p class="muted">余额自动检测，需要关注的事，及时提醒你。</p>
        </div>
        <StatusLine id="monitorMessage" message={monitor.message} />
        <Schedule monitor={monitor} />
      </header>
      {snapshot?.preview === true && (
        <Notice>
          开发预览：设置和记录保存在本机，与云端独立。开发版运行期间每 5 分钟检测；关闭软件后暂停。云端版本部署后可全天检测。
        </Notice>
      )}
      {snapshot && <Content monitor={monitor} snapshot={snapshot} />}
    </main>
  );
}
