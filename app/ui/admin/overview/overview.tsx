// The platform's figures, read again every five seconds while the tab is in view.
import { Notice } from '../../kit/design/marks.tsx';
import { onViewChange, poll } from '../../kit/page/visible.ts';
import { latestRunOnly } from '../../kit/scope.ts';
import { localClock } from '../../kit/times.ts';
import type { AdminConsole, ConsoleTab } from '../frame/console.ts';
import type { ConsoleData } from '../frame/data.ts';
import { type Figure, Metrics, number } from '../frame/parts.tsx';
import type { OperationsReport, PlatformStats } from '../frame/records.ts';
import { refusesSignIn, request } from '../frame/request.ts';

const EVERY_MS = 5000;
/**
 * Time limit for one refresh, shared by both of its requests. It is longer than the interval, so a
 * slow reply isn't cut off merely because five seconds have passed.
 */
const LIMIT_MS = 12_000;

/** Shows a dash for figures that haven't been read, because 0 would be wrong. */
const figuresOf = (read: unknown, rows: [label: string, value: number | undefined, id?: string][]): Figure[] =>
  rows.map(([label, value, id]) => ({ id, label, value: read ? number(value) : '—' }));

/**
 * Accepts null while no report has been read; the two empty defaults then keep the lookups from
 * failing, and every figure shows a dash.
 */
function todayFigures(report: OperationsReport | null): Figure[] {
  const { today = {}, totals = {} } = report ?? {};
  // Decides figure by figure, unlike `figuresOf`, which looks at the report as a whole. A value of
  // 0 is finite and shows as a number. With a report that lacks `signins`, the note says that the
  // figure is unavailable; with no report yet, the usual note stays.
  const optional = (label: string, value: number | undefined, note: string): Figure =>
    Number.isFinite(value) ? { label, value: number(value), note } : { label, value: '—', note: report ? '统计暂不可用' : note };
  return [
    ...figuresOf(report, [
      ['今日任务', today.tasks],
      ['今日成功', today.succeeded],
      ['今日失败', today.failed],
      ['今日任务生成中', today.processing],
      ['今日净扣款余额', today.net],
      ['今日退款余额', today.refunds],
    ]),
    optional('今日签到人数', today.signins, '北京时间 · 每人每天计一次'),
    optional('累计受邀用户', totals.invitedUsers, '通过邀请注册 · 每位用户计一次'),
  ];
}

/**
 * Tells three cases apart: no refresh finished yet, the last one succeeded, or it failed. The
 * failure text gives no time, because `at` is then the time of the attempt and not of the figures
 * shown.
 */
function statusText(status: ConsoleData['overviewRefreshStatus']): string {
  if (!status) return '每 5 秒自动更新';
  return status.ok ? `每 5 秒自动更新 · 最近更新 ${localClock(status.at)}` : '自动更新暂未成功，保留上次数据，稍后自动重试';
}

export function createOverviewTab(admin: AdminConsole): ConsoleTab {
  const { data } = admin;
  const refreshes = latestRunOnly();
  const cancelAdminOverviewRequest = refreshes.end;

  // Reads both sources in the background and stores what arrived. A failed read leaves its earlier
  // figures in place.
  async function refreshAdminOverview(): Promise<void> {
    const turn = refreshes.begin();
    // Remembered so that replies are dropped if the console's data has moved to another revision
    // while they were under way.
    const { revision } = data;
    // The requests stop when this run is ended or when time is up. A timeout doesn't end the run
    // itself, so it's still recorded below as a failed refresh.
    const signal = AbortSignal.any([turn.signal, AbortSignal.timeout(LIMIT_MS)]);
    // `allSettled` waits for both, so one failing request doesn't discard the other's figures.
    const reads = await Promise.allSettled([
      request<{ stats?: PlatformStats }>('/api/admin/stats', { signal }),
      request<OperationsReport>('/api/admin/operations?summary=1', { signal }),
    ]);
    if (!turn.current() || revision !== data.revision) return;
    // One refused sign-in is enough to show the login, and nothing from the other reply is stored.
    if (reads.some(read => read.status === 'rejected' && refusesSignIn(read.reason))) return admin.showLogin();
    const [stats, report] = reads;
    if (stats.status === 'fulfilled') data.stats = stats.value.stats ?? {};
    if (report.status === 'fulfilled') data.takeReport(report.value);
    // Counts as successful only if both reads were, even though one half of the figures may just
    // have been updated.
    data.overviewRefreshStatus = { ok: reads.every(read => read.status === 'fulfilled'), at: Date.now() };
    admin.redraw();
  }

  // The condition also holds back polling while `adminDataScope` is set.
  const polling = poll(refreshAdminOverview, { everyMs: EVERY_MS, when: () => admin.tab === 'overview' && !data.adminDataScope });
  admin.signal.addEventListener('abort', polling.stop);
  // `onViewChange` starts listening at once, and the function it returns becomes the abort
  // listener that stops it. Hiding the page ends a running refresh.
  admin.signal.addEventListener(
    'abort',
    onViewChange(shown => shown || cancelAdminOverviewRequest()),
  );

  return {
    load() {
      // A background refresh still under way could otherwise deliver its figures in the middle of
      // the full load.
      cancelAdminOverviewRequest();
      return data.loadData({ reuse: true, scope: 'overview' });
    },
    leave: cancelAdminOverviewRequest,
    // Each group is gated by its own source. The models use `modelsLoadedAt`, because their list
    // has a length even before loading and would show that as a real count.
    View: () => (
      <div class="admin-scroll">
        <Metrics
          figures={figuresOf(data.stats, [
            ['账号总数', data.stats?.total, 'total'],
            ['普通用户', data.stats?.users, 'users'],
            ['管理员', data.stats?.admins, 'admins'],
            ['普通用户总余额', data.stats?.credits, 'credits'],
          ])}
        />
        <div class="admin-group">
          <p class="hint number" id="overviewRefreshStatus">
            {statusText(data.overviewRefreshStatus)}
          </p>
          {data.reportFailed ? (
            <Notice kind="fail">运营统计暂时无法加载，不影响用户管理和充值。</Notice>
          ) : (
            <Metrics id="todayMetrics" figures={todayFigures(data.report)} />
          )}
        </div>
        <Metrics
          id="platformSummary"
          figures={[
            ...figuresOf(data.apis, [
              ['接口总数', data.apis?.length],
              ['启用接口', data.apis?.filter(api => api.enabled).length],
            ]),
            ...figuresOf(data.modelsLoadedAt, [['已配置模型', data.models.length]]),
          ]}
        />
        <p class="hint">
          任务统计包含上游已受理的任务，按北京时间计算。历史记录可能缺少最终状态，因此成功、失败、生成中的数量之和可能小于任务总数。
        </p>
      </div>
    ),
  };
}
