// The content of a task's card, from left to right: references, prompt, video.
import type { ComponentChildren, VNode } from 'preact';
import { useLayoutEffect, useRef } from 'preact/hooks';
import { customerErrorMessage } from '../../../rules/notice.ts';
import { isObject, stringOf } from '../../../rules/records.ts';
import { savedVideoUrl } from '../../../rules/task-presentation.ts';
import { Button, type ButtonProps, pressedOnce } from '../../kit/design/button.tsx';
import { Badge } from '../../kit/design/marks.tsx';
import { bindImageFallback, safeImageUrl } from '../assets/pictures.ts';
import { openTaskDownloadFolder, taskManualDownloadRecord } from '../downloads/records.ts';
import { downloadVideo } from '../downloads/single.ts';
import { modelDisplayName } from '../models/catalog.ts';
import { openEditPromptModal } from '../player/regenerate.tsx';
import { restoreTask } from '../player/restore.ts';
import { projectWorkspaceEnabled } from '../project.ts';
import { writeClipboard } from '../status-line.ts';
import { regenerationAsked, checkAndRegenerate } from '../submit/regeneration.ts';
import { hasEnded, type ReferenceImageItem, type VideoTaskRecord } from '../tasks/record.ts';
import { restartTaskPolling, submissionLookupTasks } from '../tasks/recovery.ts';
import { deleteVersion, deletion, isDeletable } from '../versions/changes.ts';
import { openVersionDialog } from '../versions/dialog.tsx';
import type { VersionGroup } from '../versions/groups.ts';
import { playbackOf, TaskVideo } from './preview.tsx';
import { SavingButton, savingControl } from './saving.tsx';
import { type CardContext, isSavedAutomatically, type TaskStatus } from './status.ts';

export interface CardBodyProps {
  task: VideoTaskRecord;
  /**
   * Shown after the # sign and also passed on to the player and the download.
   */
  number: string;
  status: TaskStatus;
  /**
   * Settings and services shared by the cards. Optional services such as upscale may be absent, so
   * they are called with ?. here.
   */
  context: CardContext;
  /** The task is already being generated again. Another try would be charged too. */
  resubmitted: boolean;
  /** All versions of the task's video. Absent if the task belongs to no project. */
  group: VersionGroup | undefined;
  /** The current day, as `dayOf` returns it. */
  today: string;
}

/**
 * Used for drawing and in shownValues() alike, so a change to the fourth image doesn't redraw the
 * card.
 */
const MAX_THUMBNAILS = 3;

/** Every value that a card shows. The card is redrawn only when one of them has changed. */
export function shownValues({ task, number, status, context, resubmitted, group, today }: CardBodyProps): unknown[] {
  const { options, localResult: saved } = task;
  // The delivered, upscaled result, whose resolution factsOf() shows in place of the requested
  // one.
  const delivery = context.services.upscale?.primary?.(task);
  const saving = savingControl(task, context);
  // A value that the card starts to show must be added here too, or the card keeps its old
  // content. Where the card needs less than the full value, less is listed: pollFailureCount is
  // turned into a Boolean, so a rise from 1 to 2 failures doesn't cause a redraw.
  return [
    ...[number, resubmitted, regenerationAsked.has(task), today, status.text, status.badge, status.hint, status.worksLink],
    ...[task.status, task.prompt, task.error, task.time, task.parentTaskId, task.localOnly],
    ...[task.resultPending, task.restorePending, Boolean(task.pollFailureCount), task.submissionRecovering],
    ...[task.historyArchived, task.mediaExpired, task.billing?.refunded, submissionLookupTasks.has(task)],
    ...[task.videoUrl, task.localVideoUrl, task.coverUrl, saved?.state, saved?.localVideoUrl, saved?.assetId],
    ...[group?.versions.length, group?.main === task, deletion.busy],
    ...[saved?.id, saving?.text, saving?.title],
    ...[delivery?.status, delivery?.attempt, delivery?.contentUrl, isSavedAutomatically(task, context)],
    ...(context.downloads ? [taskManualDownloadRecord(task).state] : []),
    ...[modelDisplayName(options.model || options.modelId, options.modelName), options.video_aspect_ratio],
    ...[options.duration_ms, options.resolution],
    ...task.images.slice(0, MAX_THUMBNAILS).flatMap(({ id, name, preview, url, src }) => [id, name, preview || url || src]),
  ];
}

// ---- Parts of a card

function Thumbnail({ image }: { image: ReferenceImageItem }): VNode {
  const shown = useRef<HTMLImageElement>(null);
  // The img has no src in its markup, so bindImageFallback gets the element itself, before the
  // browser paints. The effect depends on the address and not on the image object: a new object
  // with the same address doesn't bind again.
  useLayoutEffect(() => bindImageFallback(shown.current, image), [safeImageUrl(image)]);
  return (
    <div class="picture" title={image.name}>
      <img ref={shown} alt={image.name} loading="lazy" />
    </div>
  );
}

/**
 * With h23, five past midnight is 00:05 and not 24:05.
 */
const clock = new Intl.DateTimeFormat('zh-CN', { hour: '2-digit', minute: '2-digit', hourCycle: 'h23' });
const day = new Intl.DateTimeFormat('zh-CN', { month: 'numeric', day: 'numeric' });
const date = new Intl.DateTimeFormat('zh-CN', { year: 'numeric', month: 'numeric', day: 'numeric' });
/**
 * The day in the user's time zone, as text. Time() compares it with another such text and also
 * parses it back into a date.
 */
export const dayOf = (time: number): string => new Date(time).toDateString();

/**
 * Shows a time of today as 今天, another day of this year as month and day, and a day of any other
 * year with the year. The clock time follows in each case.
 */
function Time({ time, today }: { time: number; today: string }): VNode | null {
  const made = new Date(time);
  // Must come before toISOString(), which throws on an invalid date and would break the whole
  // card.
  if (Number.isNaN(made.getTime())) return null;
  const isToday = dayOf(time) === today;
  const near = made.getFullYear() === new Date(today).getFullYear();
  return (
    <time dateTime={made.toISOString()} title={made.toLocaleString()}>
      {isToday ? '今天' : (near ? day : date).format(made)} {clock.format(made)}
    </time>
  );
}

/** In these states the task's id was made by this page, so no bill contains it. */
const NEVER_SENT = new Set(['saving', 'preparing', 'queued', 'submitting', 'paused', 'submit_failed']);

/** The id under which the account's bill lists the task; empty if the cloud never accepted the task. */
function billingId(task: VideoTaskRecord & { taskId?: string }): string {
  // The task's own id is the last choice, and it counts only if the task was really sent.
  const own = task.localOnly || NEVER_SENT.has(task.status) ? '' : task.id;
  // The first id that isn't blank wins. With a parentTaskId of one space, no taskId and the own id
  // 42, the result is 42.
  const id = [task.parentTaskId, task.taskId, own].map(value => String(value ?? '').trim()).find(Boolean) ?? '';
  // Drops placeholders that stand where an id should be: local-7, 提交中 or "失败 3". The two words
  // must be followed by a space or the end of the text, so a longer word that begins with them is
  // kept.
  return /^local-|^(?:提交中|失败)(?:\s|$)/i.test(id) ? '' : id;
}

const COPIED_MS = 1_600;

/** Collapsed, because users need this id only when the support asks for it. */
function TaskId({ id }: { id: string }): VNode {
  const copy = async (button: HTMLButtonElement) => {
    // On failure the label stays as it is. The second text is the one that tells the user to copy
    // by hand.
    if (!(await writeClipboard(id, '任务 ID 已复制', '复制失败，请选中任务 ID 手动复制'))) return;
    // The label is changed on the element itself and not by rendering, so the timer has to put the
    // old one back.
    button.textContent = '已复制';
    setTimeout(() => (button.textContent = '复制'), COPIED_MS);
  };
  return (
    <details class="task-id">
      <summary>任务 ID</summary>
      <code class="one-line" title={id}>
        {id}
      </code>
      <button type="button" aria-label="复制完整任务 ID" onClick={event => void copy(event.currentTarget)}>
        复制
      </button>
    </details>
  );
}

/**
 * For a task that was left behind, the hint replaces the whole line, including the link to the
 * bill and the task id. Otherwise the hint is a button if it leads to the saved works, and plain
 * text if not.
 */
function NextStep({ task, status, context }: CardBodyProps): VNode {
  // The card's task waits until the user follows this hint, so all of it is shown, on two lines if necessary.
  if (status.isLeftBehind) return <p class="note">{status.hint}</p>;
  // Empty for a task the cloud never accepted, and then the link to the bill is left out. The task
  // id beside it depends on parentTaskId alone, so one can appear without the other.
  const bill = billingId(task);
  // The asset is named only once the video is saved. Before that, the works open with the project
  // and the media type alone.
  const openWorks = (button: Element) =>
    void context.works?.open(button, {
      projectId: task.projectId,
      mediaType: 'video',
      ...(task.localResult?.state === 'saved' ? { assetId: stringOf(task.localResult.assetId) } : {}),
    });
  return (
    <p class="next">
      {status.worksLink ? (
        <button
          type="button"
          class="task-works-hint one-line"
          aria-haspopup="dialog"
          onClick={event => openWorks(event.currentTarget)}
        >
          {status.hint}
        </button>
      ) : (
        <span class="one-line" title={status.hint}>
          {status.hint}
        </span>
      )}
      {bill && <a href={`/billing.html?task=${encodeURIComponent(bill)}`}>核对账单</a>}
      {task.parentTaskId && <TaskId id={task.parentTaskId} />}
    </p>
  );
}

/**
 * In these states an error on the task isn't final, so notes() doesn't show it. The comparison is
 * made in lower case.
 */
const WORKING = new Set(['queued', 'submitting', 'processing', 'restoring']);

/**
 * Returns up to three notes: the final error, a problem with reading or restoring the task, and
 * the fate of an archived task. A failed reading takes precedence over the note about restoring.
 */
function notes({ task, status, context }: CardBodyProps): ComponentChildren[] {
  const saved = savedVideoUrl(task, context.services);
  // A failed submission whose badge says waiting will be tried again, so its error would be
  // misleading now.
  const isTriedAgain = task.status === 'submit_failed' && status.badge === 'waiting';
  // For example, a task with status processing and an error shows no error text, while the same
  // error appears once the status is failed and no result is pending.
  const isFinal = !task.resultPending && !isTriedAgain && !WORKING.has(task.status.toLowerCase());
  const error = task.error && isFinal && customerErrorMessage(task.error);
  // Missing billing data or a value that isn't a number counts as 0 points.
  const refunded = isObject(task.billing) ? Number(task.billing.refunded) || 0 : 0;
  return [
    error && (
      <p key="error" class="error">
        {error}
      </p>
    ),
    isUnread(task, context) ? (
      <p key="poll" class="note one-line" title={customerErrorMessage(task.error)}>
        暂时无法读取任务状态，正在自动重试；请勿重复生成。
      </p>
    ) : (
      task.restorePending && (
        <p key="poll" class="note">
          正在从任务 JSON 恢复详情
        </p>
      )
    ),
    task.historyArchived && !(saved && task.mediaExpired) && (
      <p key="archive" class="note one-line">
        {task.mediaExpired ? '云端视频已超过保存期限；如已下载，请在本地文件中查看。' : `已退回 ${refunded} 积分。`}
      </p>
    ),
  ];
}

/**
 * True if the last attempts to read the status failed while the task is being generated. A video
 * that is already saved makes the warning pointless. A missing pollFailureCount becomes NaN, which
 * isn't greater than 0.
 */
const isUnread = (task: VideoTaskRecord, { services }: CardContext): boolean =>
  task.status === 'processing' && Number(task.pollFailureCount) > 0 && !savedVideoUrl(task, services);

/**
 * The given properties come last, so a caller can replace the kind and the size.
 */
function Action({ children, ...button }: ButtonProps) {
  return (
    <Button kind="quiet" size="s" {...button}>
      {children}
    </Button>
  );
}

/**
 * Any other state, such as that of a video not downloaded yet, gets the label 下载视频.
 */
const DOWNLOAD_LABELS: Record<string, string> = {
  completed: '打开文件夹',
  downloading: '下载中…',
  failed: '重试下载',
  missing: '重试下载',
};

/** Download buttons, for videos that aren't saved automatically. */
function Downloads({ task, number, context }: CardBodyProps): VNode | null {
  // Without an address there is nothing to download. Treating an automatically saved video the
  // same way hides the buttons for it too.
  const address = isSavedAutomatically(task, context) ? '' : playbackOf(task, context);
  if (!address) return null;
  const { state } = taskManualDownloadRecord(task);
  const download = (saveAs = false) => void downloadVideo(address, number, undefined, { saveAs });
  // After a completed download, the first button opens the folder. A second button then offers to
  // save the video again under another name.
  const done = state === 'completed';
  return (
    <>
      <Action disabled={state === 'downloading'} onClick={() => (done ? void openTaskDownloadFolder(task) : download())}>
        {DOWNLOAD_LABELS[state] ?? '下载视频'}
      </Action>
      {done && <Action onClick={() => download(true)}>另存为</Action>}
    </>
  );
}

/**
 * In these states the user can ask for the status again even if no reading has failed.
 */
const ASK_AGAIN = new Set(['retry', 'reconciliation_required']);

/**
 * Each button has its own condition, so several can appear together. Those that submit a task or
 * delete a version are also disabled while such work is running, to prevent a second order or a
 * conflicting change.
 */
function Actions(props: CardBodyProps): VNode {
  const { task, context, resubmitted, group } = props;
  // While the lookup runs, its button stays in place but is disabled and shows that it is busy.
  const asking = submissionLookupTasks.has(task);
  // The button is keyed by the saving state, so a new state mounts a fresh button and nothing is
  // carried over from the previous one.
  const saving = savingControl(task, context);
  // Without a finished video this is a new submission. With one, the wording depends on whether
  // the project workspace is in use.
  const again = task.status !== 'succeed' ? '重新提交' : projectWorkspaceEnabled() ? '重新抽卡' : '重新生成';
  return (
    <div class="task-actions">
      {saving && <SavingButton key={task.localResult?.state} task={task} control={saving} />}
      <Downloads {...props} />
      {task.prompt && <Action onClick={() => openEditPromptModal(task)}>修改提示词</Action>}
      <Action onClick={() => restoreTask(task)}>使用提示词</Action>
      {(isUnread(task, context) || ASK_AGAIN.has(task.status)) && (
        <Action disabled={asking} onClick={() => void restartTaskPolling(task)}>
          {asking ? '查询中…' : '重新查询'}
        </Action>
      )}
      {props.status.isLeftBehind && (
        <Action
          title="只提交此任务，按本次价格计费"
          disabled={deletion.busy}
          {...pressedOnce(() => window.DaveduBatchRunner?.authoriseRetry(task))}
        >
          继续提交
        </Action>
      )}
      {hasEnded(task) && (
        <Button
          kind="quiet"
          size="s"
          class="task-regenerate"
          disabled={resubmitted || regenerationAsked.has(task)}
          title={resubmitted ? '已重新提交，等待该次任务结束后可再次提交' : '使用原提示词、素材和参数提交新任务，按本次价格计费'}
          // A double click must not order twice: after its first click, the button of another version may be in this place.
          {...pressedOnce(() => checkAndRegenerate(task))}
        >
          {again}
        </Button>
      )}
      {group && (
        <Action class="task-versions" title="预览重抽结果并选择主视频" onClick={() => openVersionDialog(task)}>
          视频版本 {group.versions.length}
        </Action>
      )}
      {group && isDeletable(task) && (
        <Action
          class="removes"
          title="删除当前视频版本，其他版本保留"
          disabled={deletion.busy}
          onClick={() => void deleteVersion(task)}
        >
          删除
        </Action>
      )}
    </div>
  );
}

/**
 * Returns the short facts in the card's header: model, ratio, length and resolution. Empty ones
 * are filtered out. The card uses each text as its key as well.
 */
function factsOf(task: VideoTaskRecord, { services }: CardContext): string[] {
  const { model, modelId, modelName, video_aspect_ratio: ratio, duration_ms: duration, resolution } = task.options;
  // Rounds milliseconds to tenths of a second: 5260 becomes 53 tenths and so 5.3, and 5040 becomes
  // 5. A missing duration gives NaN, fails the test for more than 0 and is left out.
  const seconds = Math.round(Number(duration) / 100) / 10;
  const delivered = services.upscale?.primary?.(task) as { resolution?: unknown } | null | undefined;
  return [
    modelDisplayName(model || modelId, modelName),
    ratio ?? '',
    seconds > 0 ? `${seconds}s` : '',
    stringOf(delivered?.resolution) || (resolution ?? ''),
  ].filter(Boolean);
}

// ---- The card

export function CardBody(props: CardBodyProps): VNode {
  const { task, number, status, context, group, today } = props;
  // With a single version there is nothing to tell apart, so the mark for the main video appears
  // from two versions on. The task is compared by identity, so `group.main` must be the same
  // object and not a copy.
  const isMain = group && group.versions.length > 1 && group.main === task;
  return (
    <>
      <div class="from">
        {task.images.slice(0, MAX_THUMBNAILS).map(image => (
          <Thumbnail key={image.id} image={image} />
        ))}
      </div>
      <div class="words">
        <header>
          <Badge kind={status.badge}>{status.text}</Badge>
          <b class="number">#{number}</b>
          {isMain && <span class="task-main">主视频</span>}
          <Time time={task.time} today={today} />
          <span class="facts number">
            {factsOf(task, context).map(fact => (
              <span key={fact}>{fact}</span>
            ))}
          </span>
        </header>
        <p class="said" title={task.prompt}>
          {task.prompt}
        </p>
        <NextStep {...props} />
        {notes(props)}
        <Actions {...props} />
      </div>
      <TaskVideo task={task} number={number} context={context} isComing={status.badge === 'processing'} />
    </>
  );
}
