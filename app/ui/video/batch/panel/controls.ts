// What the panel says about a batch and which buttons work. Computed from the record and the tasks each time the panel is drawn.
import type { ShotPlan } from '../../planning/shot-plan.ts';
import { FINAL_STATUSES } from '../../submit/batch/pacing.ts';
import type { VideoTaskRecord } from '../../tasks/record.ts';
import { hasFailed, isExpired } from '../records/attempts.ts';
import { type BatchRecord, type BatchShot, hasTasks } from '../records/batch.ts';
import { type BatchProgress, runRange } from '../records/progress.ts';
import type { BatchNotice } from '../session.ts';

export interface PanelState extends BatchProgress {
  batch: BatchRecord;
  busy: boolean;
  running: boolean;
  /** Why the run is waiting, or an empty text. */
  delay: string;
  /** True while the video page is clearing its task list. */
  clearing: boolean;
  /**
   * Undefined for a shot without a task, but also if the task of a shot can't be found.
   * `shotStatus` tells the two apart by the shot's `taskId`.
   */
  taskFor(shot: BatchShot): Pick<VideoTaskRecord, 'status' | 'localResult'> | undefined;
}

const continuationHint = (count: number) =>
  `当前范围已全部提交，提示词和素材已保留。点击“继续剩余 ${count} 镜”核对模型后运行，无需重新上传；已有任务自动跳过。`;

export function startButton(panelState: PanelState): { label: string; title: string; disabled: boolean } {
  const { batch, busy, running, clearing, rangeError, waiting, unfinished, needsFallback, failures } = panelState;
  const left = panelState.continuationShots.length;
  const isUnderWay = waiting || unfinished;
  // `dirty` means that the prompt was changed after the last split. The old shots must not be run
  // then.
  const ready = panelState.pending.length > 0 && !batch.dirty;
  // The first entry that applies gives the label, so the order matters: unfinished work comes
  // before remaining shots, and those come before retries of failed ones.
  const labels: [applies: unknown, label: string][] = [
    [busy, '正在准备当前镜…'],
    [running && unfinished, '逐镜运行中'],
    [isUnderWay, '继续后续任务'],
    [left, `继续剩余 ${left} 镜`],
    [ready && hasTasks(batch), '继续添加分镜'],
    [needsFallback, '备用模型重试'],
    [failures.length, '重新运行失败分镜'],
  ];
  // If none of these holds, the button shows its default label and is disabled.
  const hasWork = isUnderWay || ready || needsFallback || failures.length > 0 || left > 0;
  // A run that is on doesn't disable the button by itself. Once nothing waits or is unfinished,
  // the remaining shots can be started from here.
  return {
    label: labels.find(([applies]) => applies)?.[1] ?? '一键自动运行',
    title: left ? continuationHint(left) : rangeError || (isUnderWay ? '' : '选择模型后开始运行'),
    disabled: busy || clearing || Boolean(rangeError) || batch.dirty || !hasWork || (running && isUnderWay),
  };
}

/**
 * Stricter than the start button: waiting or unfinished shots prevent a retry even when the run is
 * paused. An invalid range doesn't.
 */
export const cannotRetry = ({ busy, clearing, batch, waiting, unfinished }: PanelState): boolean =>
  busy || clearing || batch.dirty || waiting || unfinished;

export function planLine({ batch, rangeError, selected, unpaid }: PanelState): string {
  const { from, to } = runRange(batch);
  if (!batch.shots.length) return '切分完成后，选择起点和数量';
  // The largest count runs from the chosen start to the last shot: with 10 shots and a start at 4,
  // it is 10 − 4 + 1 = 7.
  if (rangeError) return `请填写 1–${Math.max(0, batch.shots.length - from + 1)} 之间的整数镜数`;
  const open = new Set(unpaid.tasks.map(({ localId }) => localId));
  // A shot with a task is still to be made only if that task is among the unpaid ones. A shot
  // without a task must be in `unpaid.shots`, as the same object. One that is in neither list,
  // such as a shot whose waiting task was deleted, appears in neither number: of 4 shots, 2 may be
  // left and 1 submitted.
  const left = selected.filter(shot => (shot.taskId ? open.has(shot.taskId) : unpaid.shots.includes(shot)));
  const submitted = selected.filter(({ taskId }) => taskId && !open.has(taskId)).length;
  return `第 ${from}–${to} 镜 · 待生成 ${left.length} 镜${submitted ? ` · 已提交 ${submitted} 镜自动跳过` : ''}`;
}

/**
 * A shot without a task has an empty status, which isn't final, so a single unsent shot keeps
 * `areFinal` false. Expired tasks are subtracted from the succeeded ones, which requires that each
 * expired task has the status `succeed`: 3 succeeded with 1 expired gives 2 done.
 */
function results({ batch, taskFor }: PanelState) {
  const tasks = batch.shots.map(taskFor);
  const expired = tasks.filter(isExpired).length;
  return {
    count: tasks.length,
    areFinal: tasks.length > 0 && tasks.every(task => FINAL_STATUSES.has(task?.status ?? '')),
    failed: tasks.filter(hasFailed).length,
    expired,
    done: tasks.filter(task => task?.status === 'succeed').length - expired,
  };
}

/**
 * Says how many shots failed, expired or were completed. Until all shots are final, it mentions only expired ones, and only
 * while nothing runs.
 */
function outcome(panelState: PanelState): string {
  const { areFinal, failed, expired, done } = results(panelState);
  const lost = expired ? `${expired} 镜已过期，云端视频未能保存到本项目，可重新生成。` : '';
  if (!areFinal) return panelState.running ? '' : lost;
  const failures = failed ? `${failed} 镜失败，原因见“查看分镜”。` : '';
  // Empty if no shot failed, expired or was completed. `noticeLine` then falls back to the notice.
  return `${failures}${lost}${done ? `${done} 镜已完成，视频自动保存到本项目，可在“作品中心”查看。` : ''}`;
}

/**
 * Picks one text, in this order: why the run is waiting; an error or the answer to a click; the batch's state; a plain notice.
 * While an operation is busy, a plain notice comes before the state.
 */
export function noticeLine(panelState: PanelState, notice: BatchNotice): string {
  const { batch, busy, delay, continuationShots } = panelState;
  if (delay) return delay;
  if (busy || notice.kind !== 'plain') return notice.text;
  // Comes before the outcome, so that a finished range tells the user how to go on with the
  // remaining shots.
  if (continuationShots.length) return continuationHint(continuationShots.length);
  if (batch.dirty) return '提示词已读取或修改，请选择 AI 识别分镜，或填写首尾标记后手动切分。原有分镜暂未替换。';
  return outcome(panelState) || notice.text;
}

/**
 * The dialog strips " · 点击展开" from the end of this text before it adds its own to the tooltip, so
 * a change to that ending must be made in both places.
 */
export function dockStatus(panelState: PanelState, isRecognising: boolean): string {
  if (panelState.busy) return isRecognising ? '正在识别分镜…' : '正在准备…';
  const { count, areFinal, failed, expired, done: finished } = results(panelState);
  const done = `${finished}/${count}`;
  const failures = `${failed ? ` · ${failed} 个失败` : ''}${expired ? ` · ${expired} 个已过期` : ''}`;
  // Checked before `running`, so a batch whose shots are all final reads as ended even if the run
  // is still on. Until then a running batch doesn't mention its failures.
  if (areFinal) return `已结束 · 完成 ${done}${failures}`;
  if (panelState.running) return `运行中 · 已完成 ${done}`;
  return count ? `已完成 ${done}${failures} · 点击展开` : '草稿已保留 · 点击展开';
}

// ---- One shot

const CATEGORIES = ['就绪', '素材提醒', '排队中', '生成中', '待确认', '完成', '已过期', '失败', '已取消'] as const;

interface ShotStatus {
  text: string;
  /** A CSS class of the badge. */
  badge: string;
  /**
   * Must be one of `CATEGORIES`, because `tallyText` counts only those.
   */
  category: (typeof CATEGORIES)[number];
}

/**
 * `shotStatus` itself chooses the keys `ready`, `issues`, `unread` and `expired`; the others are
 * task statuses. Two keys may share a category: one `failed` and two `submit_failed` shots are
 * tallied as 3 个失败.
 */
const STATUSES: Record<string, ShotStatus> = {
  ready: { text: '准备就绪', badge: 'plain', category: '就绪' },
  issues: { text: '素材提醒', badge: 'yours', category: '素材提醒' },
  unread: { text: '记录待确认', badge: 'waiting', category: '待确认' },
  queued: { text: '等待运行', badge: 'waiting', category: '排队中' },
  submitting: { text: '提交中', badge: 'processing', category: '生成中' },
  succeed: { text: '已完成', badge: 'ok', category: '完成' },
  expired: { text: '已过期', badge: 'fail', category: '已过期' },
  failed: { text: '失败', badge: 'fail', category: '失败' },
  submit_failed: { text: '提交失败', badge: 'fail', category: '失败' },
  cancelled: { text: '已取消', badge: 'waiting', category: '已取消' },
  reconciliation_required: { text: '结果待确认', badge: 'waiting', category: '待确认' },
};

export function shotStatus(
  shot: BatchShot,
  task: Pick<VideoTaskRecord, 'status' | 'localResult'> | undefined,
  plan: ShotPlan | undefined,
): ShotStatus {
  // Expiry is tested first, because such a task would otherwise show as completed. Problems in the
  // plan matter only until the shot has a task.
  const key = isExpired(task) ? 'expired' : shot.taskId ? (task?.status ?? 'unread') : plan?.issues.length ? 'issues' : 'ready';
  // A status without an entry, such as `processing`, is shown as being generated.
  return STATUSES[key] ?? { text: '生成中', badge: 'processing', category: '生成中' };
}

/** Counts the shots by status, for example " · 10 个就绪 · 2 个素材提醒". */
export const tallyText = (statuses: readonly ShotStatus[]): string =>
  CATEGORIES.map(name => {
    const count = statuses.filter(({ category }) => category === name).length;
    // Categories without shots are left out, so an empty list gives an empty text.
    return count ? ` · ${count} 个${name}` : '';
  }).join('');
