// Cells of the task table.
import type { VNode } from 'preact';
import { own } from '../../../rules/records.ts';
import { Badge } from '../../kit/design/marks.tsx';
import { localClock, localDay, localTime, timeOf } from '../../kit/times.ts';
import { Copyable } from '../frame/copy.tsx';
import { Amount, Excerpt, Fold } from '../frame/parts.tsx';
import {
  type AdminTaskRow,
  type AdminUpscaleJob,
  badgeText,
  completedAtOf,
  createdAtOf,
  isActive,
  isVideo,
  missingUpstreamText,
  modelNameOf,
  normalizeTaskStatus,
  taskElapsed,
  taskErrorText,
  taskSelectionId,
  upstreamIdLabel,
} from './rows.ts';

/**
 * Turns one task row into the contents of its table cells. The cell functions keep no state of
 * their own: they read the row again at each drawing, and the waiting time in statusCell is
 * measured at that moment. Raw statuses go through lookup tables with a fallback, so a status
 * without an entry still gets a text or a badge. identityCell and statusCell are put together from
 * the smaller markup functions for ids and upscaling.
 */
const LONG_WAIT_MS = 3_600_000;
const PROMPT_LIMIT = 120;
const BADGES: Record<string, 'ok' | 'fail' | 'processing' | 'yours'> = {
  pending: 'processing',
  processing: 'processing',
  succeeded: 'ok',
  failed: 'fail',
  cancelled: 'yours',
};
const UPSCALE_LABELS: Record<string, string> = {
  not_enabled: '未启用独立视频超分',
  waiting_source: '视频超分：等待原视频',
  queued: '视频超分：排队中',
  submitting: '视频超分：提交中',
  processing: '视频超分：处理中',
  succeeded: '视频超分成功',
  failed: '视频超分失败',
  uncertain: '视频超分：待核对',
  unknown: '视频超分状态未读取',
};
/**
 * The empty note for succeeded has to stay: `??` keeps an empty string, but a missing key would
 * bring up the note for running jobs.
 */
const UPSCALE_NOTES: Record<string, string> = {
  succeeded: '',
  failed: '自动重试已结束或视频已过期，未交付原片；不自动退还视频生成费用。',
  uncertain: '提交结果待核对，不另建付费任务，未交付原片。',
  waiting_source: '原视频尚未完成，视频超分尚未提交。',
};
const UPSCALE_RUNNING_NOTE = '客户侧显示视频处理中；明确失败最多自动重试 2 次，供应商可能再次计费，客户余额不额外扣除。';

function taskIdMarkup(id: string, label: string): VNode {
  if (!id) return <span>—</span>;
  return (
    <Copyable
      class="one-line"
      text={id}
      label={`复制${label}`}
      title={`点击复制完整${label}：${id}`}
      messages={['已复制完整任务编号', '复制失败，请再次点击编号重试']}
    />
  );
}

function captionOf(row: AdminTaskRow): string {
  if (row.kind === 'image') return `图片 · ${row.count || 1} 张`;
  if (row.kind === 'upscale') return '主动视频超分';
  return row.generationKind === 'canvas' ? '画布生成' : '视频 · 本站编号';
}

function taskUpstreamMarkup(row: AdminTaskRow): VNode {
  const label = row.queueTaskId ? '排队任务编号' : upstreamIdLabel(row);
  // The number belongs to the queue's id, so it is left out when the upstream id is shown. Label,
  // number and id must follow the same choice.
  const place = row.queueTaskId && Number.isSafeInteger(row.queueTaskNumber) ? ` #${row.queueTaskNumber}` : '';
  const id = row.queueTaskId || row.upstreamTaskId;
  return (
    <small class="upstream">
      <span>{label + place}</span>
      {id ? taskIdMarkup(id, label) : missingUpstreamText(row)}
    </small>
  );
}

export const identityCell = (row: AdminTaskRow): VNode => (
  <>
    <small>{captionOf(row)}</small>
    {taskIdMarkup(taskSelectionId(row), '本站任务编号')}
    {row.kind !== 'image' && taskUpstreamMarkup(row)}
    <small>{localTime(createdAtOf(row))}</small>
  </>
);

export const modelCell = (row: AdminTaskRow): VNode => (
  <>
    {modelNameOf(row)}
    <small>{[row.resolution, row.ratio, row.duration ? `${row.duration}秒` : ''].filter(Boolean).join(' · ') || '—'}</small>
  </>
);

/**
 * A prompt of 120 characters is shown whole. One of 121 is cut to its first 117 plus an ellipsis,
 * while `text` still carries the full prompt.
 */
export const promptCell = ({ prompt }: AdminTaskRow): VNode => (
  <Excerpt text={prompt} shown={prompt && prompt.length > PROMPT_LIMIT ? `${prompt.slice(0, PROMPT_LIMIT - 3)}…` : prompt} />
);

function adminTaskUpscaleMarkup(job: AdminUpscaleJob): VNode {
  const { status, enabled, attempt = 0 } = job;
  if (status === 'loading')
    return (
      <small role="status" title="正在读取视频超分状态">
        读取中…
      </small>
    );
  // An unknown status on a job that is enabled skips this branch and gets the full details below.
  if (status === 'unknown' && !enabled) {
    const reason = `${job.readError ? '视频超分状态读取失败' : '视频超分状态尚未确认'}，请刷新核对；不会用原片代替最终成片。`;
    return (
      <Fold title={<span title={reason}>待核对</span>}>
        <small>{reason}</small>
      </Fold>
    );
  }
  // A queued job at attempt 2 has been tried before, so it reads as waiting for a retry instead of
  // as queued.
  const label = status === 'queued' && attempt > 1 ? '视频超分：等待重试' : (own(UPSCALE_LABELS, status) ?? '视频超分状态待确认');
  const text = [label, job.resolution].filter(Boolean).join(' · ');
  if (!enabled) return <small>{text}</small>;
  return (
    <>
      <small>
        <b>{text}</b>
      </small>
      <Fold title="视频超分详情">
        <small>{`尝试次数：${attempt}`}</small>
        <small>{`供应商任务：${job.upstreamId || '尚未取得'}`}</small>
        <small>{`最近更新：${localTime(job.updatedAt)}`}</small>
        <small>{taskErrorText(job.error)}</small>
        <small>{own(UPSCALE_NOTES, status) ?? UPSCALE_RUNNING_NOTE}</small>
      </Fold>
    </>
  );
}

export function statusCell(row: AdminTaskRow): VNode {
  const status = normalizeTaskStatus(row.status);
  // If the creation time can't be read, the difference is NaN and the comparison false, so no
  // warning appears. Other kinds of task and other statuses don't get it either.
  const stuck = isVideo(row) && status === 'processing' && Date.now() - timeOf(createdAtOf(row)) > LONG_WAIT_MS;
  return (
    <>
      <Badge kind={own(BADGES, status) ?? 'waiting'}>{badgeText(row)}</Badge>
      {row.upscale && adminTaskUpscaleMarkup(row.upscale)}
      {stuck && <small class="warn">等待超过 1 小时，请核查渠道；可按需终止并退款。</small>}
      {row.kind === 'image' && (
        <small>{`成功 ${row.succeeded ?? row.images?.length ?? 0} / 失败 ${row.failed || 0} / 共 ${row.count || 1} 张`}</small>
      )}
    </>
  );
}

export function taskTimingMarkup(row: AdminTaskRow): VNode {
  const ended = timeOf(completedAtOf(row));
  // `when` also guards the `<time>` element below: toISOString throws a RangeError for an invalid
  // date, so an unreadable completion time must end as null here.
  const when = isActive(row) || Number.isNaN(ended) ? null : `${localDay(ended)} ${localClock(ended)}`;
  return (
    <>
      <span>{taskElapsed(row)}</span>
      {isActive(row) && <small>计时中</small>}
      {when && (
        <time dateTime={new Date(ended).toISOString()} title={`完成于 ${when}`}>
          <small>完成于</small>
          <small>{when}</small>
        </time>
      )}
    </>
  );
}

/**
 * A pending submission without a charge status has no charge to show yet. Once it has a status,
 * the amount appears, marked as returned if it was refunded.
 */
export function amountCell(row: AdminTaskRow): VNode | string {
  if (row.recordKind === 'submission_pending' && !row.chargeStatus) return '尚未扣费';
  return (
    <>
      {row.chargeStatus === 'refunded' && '已退 '}
      <Amount value={row.amount} />
    </>
  );
}
