// Shows how much each of a provider's keys was used.
import type { VNode } from 'preact';
import { Badge } from '../../../kit/design/marks.tsx';
import { localTime } from '../../../kit/times.ts';
import { number } from '../../frame/parts.tsx';

/**
 * Each name becomes an optional member with the suffix "Count" in KeyUsage. Null and a missing
 * member both appear as a dash on the card, unlike 0.
 */
type Count = 'usage' | 'success' | 'failure' | 'processing' | 'submitting' | 'unrecorded' | 'pending' | 'bindingOnly';

interface KeyUsage extends Partial<Record<`${Count}Count`, number | null>> {
  label: string;
  maskedKey: string;
  current: boolean;
  startedAt?: string | null;
  endedAt?: string | null;
  periodCount?: number;
  usageDurationMs?: number | null;
  durationComplete?: boolean;
}

/**
 * The optional members depend on what the cloud supports. The dialog insists on `supported` and
 * `keys`; without the others the card and the status line say less.
 */
export interface ProviderKeyStats {
  supported?: boolean;
  revision?: string;
  /** Records whose key the cloud is still looking for. */
  pending?: number;
  unassignedSuccessCount?: number;
  usageDetailsSupported?: boolean;
  outcomeDetailsSupported?: boolean;
  keys: KeyUsage[];
}

/**
 * From one minute up, seconds are dropped and units of zero are left out. 90,061,000 ms are 90,061
 * seconds and give "1 天 1 小时 1 分钟"; exactly one hour gives "1 小时". A negative time counts as 0
 * seconds.
 */
export function providerKeyDuration(milliseconds: number | null | undefined): string {
  if (typeof milliseconds !== 'number' || !Number.isFinite(milliseconds)) return '使用时间未记录';
  const seconds = Math.max(0, Math.floor(milliseconds / 1000));
  if (seconds < 60) return `${seconds} 秒`;
  // Hours and minutes are remainders of the next larger unit: 25 full hours become 1 day and 1
  // hour. At least one part is above zero, since shorter times have returned already.
  const parts = { 天: Math.floor(seconds / 86_400), 小时: Math.floor(seconds / 3600) % 24, 分钟: Math.floor(seconds / 60) % 60 };
  return Object.entries(parts)
    .flatMap(([unit, count]) => (count ? `${count} ${unit}` : []))
    .join(' ');
}

/**
 * Joins the sentences that apply. The number of unassigned videos is held back while records are
 * pending, since it may still change, and a 0 is filtered out like false.
 */
export function statsStatus({ pending, unassignedSuccessCount: unassigned, ...stats }: ProviderKeyStats): string {
  const sentences = [
    pending ? `正在核对历史归属，还剩 ${pending} 条，当前计数尚未完整。` : '已更新。',
    !pending && unassigned && `另有 ${unassigned} 个历史成功视频无法确认 Key 归属，未计入任何 Key。`,
    stats.usageDetailsSupported !== true && ' 云端需更新后才能显示使用条数、失败数和使用时间。',
    stats.outcomeDetailsSupported !== true && ' 云端尚未支持逐类核对，剩余条数暂不视为正在生成。',
  ];
  return sentences.filter(Boolean).join('');
}

function countsOf(key: KeyUsage): [label: string, count: number | null | undefined][] {
  const ended = { 使用条数: key.usageCount, 成功: key.successCount, 失败: key.failureCount };
  // Without a count of running tasks, the unfinished records can't be split by kind, so they
  // appear together as not synchronised.
  if (!Number.isFinite(key.processingCount)) return Object.entries({ ...ended, 结果未同步: key.pendingCount });
  // These two are listed when above zero, whereas the regular counts are shown even at 0.
  const rare = Object.entries({ 提交中: key.submittingCount, 记录异常: key.unrecordedCount }).filter(([, count]) => count);
  return [...Object.entries({ ...ended, 进行中: key.processingCount }), ...rare];
}

/** `ageMs` is the time since the figures were read. The current key has been in use for that much longer. */
export function KeyUsageCard({ usage: key, ageMs }: { usage: KeyUsage; ageMs: number }): VNode {
  // A missing `periodCount` counts as one period, so the card speaks of a single use.
  const again = (key.periodCount ?? 1) > 1;
  // 3,590,000 ms read 15 seconds ago become 3,605,000, and the card moves from "59 分钟" to "1 小时".
  // An unrecorded duration stays unrecorded; adding to it would show just the age of the reading.
  // A replaced key's time stands still.
  const duration = key.current && typeof key.usageDurationMs === 'number' ? key.usageDurationMs + ageMs : key.usageDurationMs;
  return (
    <article class="card key-card">
      <div class="row">
        <b>{key.maskedKey}</b>
        <Badge kind={key.current ? 'ok' : 'waiting'}>{key.current ? '当前使用' : '已换下'}</Badge>
        <span class="hint">编号 {key.label}</span>
        <span class="hint end">
          {again ? '累计使用' : '使用时长'} {providerKeyDuration(duration)}
          {key.durationComplete === false && '（历史时间不完整，仅显示已记录时长）'}
        </span>
      </div>
      <dl>
        {countsOf(key).map(([label, count]) => (
          <div key={label}>
            <dt class="label">{label}</dt>
            <dd>{typeof count === 'number' ? `${number(count)} 条` : '—'}</dd>
          </div>
        ))}
      </dl>
      {Boolean(key.bindingOnlyCount) && (
        <p class="hint">另有 {key.bindingOnlyCount} 条仅绑定 Key 的请求，没有任务、提交或账务记录，未计入使用条数。</p>
      )}
      {Boolean(key.unrecordedCount) && <p class="hint">异常记录缺少可用状态，请在任务管理核查；没有按成功或失败结算。</p>}
      <p class="facts">
        <span>
          {again ? '本次启用' : '启用时间'}：{localTime(key.startedAt, '未记录')}
        </span>
        <span>换下时间：{key.current ? '使用中' : localTime(key.endedAt, '未记录')}</span>
      </p>
    </article>
  );
}
