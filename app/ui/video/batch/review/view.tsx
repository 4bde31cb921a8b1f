// The shots of a batch, one page at a time, each with its references, reminders and task status.
import './review.css';
import type { VNode } from 'preact';
import { ASSET_KIND_LABELS } from '../../../../rules/asset-kinds.ts';
import { own } from '../../../../rules/records.ts';
import { Button } from '../../../kit/design/button.tsx';
import { Checkbox } from '../../../kit/design/checkbox.tsx';
import { Icon } from '../../../kit/design/icon.tsx';
import { Pager } from '../../../kit/design/table.tsx';
import type { PageAsset } from '../../assets/state.ts';
import { batchMediaType, bindingTags, inferredVoiceRoles, type ShotPlan } from '../../planning/shot-plan.ts';
import { HEADER_LABELS, sentReferences } from '../../submit/batch/references.ts';
import type { VideoTaskRecord } from '../../tasks/record.ts';
import { shotStatus } from '../panel/controls.ts';
import { TextArea, TextField, Thumb } from '../panel/parts.tsx';
import { hasFailed, isExpired } from '../records/attempts.ts';
import type { BatchRecord, BatchShot } from '../records/batch.ts';
import { taskFinder } from '../records/page-tasks.ts';
import type { ShotReview } from './review.tsx';

/**
 * `ShotReview.open` divides by the same number to find the page of a shot: index 45 gives floor(45
 * / 20) + 1 = 3. If the two differed, it could turn to a page that doesn't hold the shot, and
 * would find no card to scroll to.
 */
export const PAGE_SIZE = 20;
/**
 * Used for an asset whose kind has no label of its own, so the keys must cover what
 * `batchMediaType` returns.
 */
const MEDIA_LABELS = { image: '图片', audio: '音色', video: '视频' };
const EXPIRED = '云端视频已过期，未能保存到本项目。重新生成会产生新费用。';
/**
 * Stands in for the task's own error when a shot has a task id but `taskFinder` gives no record
 * for it.
 */
const UNREAD = '当前任务记录未读到，为避免重复计费不会重新提交。请先同步任务记录。';

/**
 * What one card is drawn from. A shot without a task has a plan. A shot with a task has none, and
 * its `task` is undefined too if the record wasn't found, so code that reads either must allow for
 * both being absent.
 */
interface CardProps {
  review: ShotReview;
  shot: BatchShot;
  /**
   * Counted from 1 through the whole batch, not the page. It is also the card's `data-shot`, by
   * which `ShotReview.open` finds the card.
   */
  number: number;
  task: VideoTaskRecord | undefined;
  /** Undefined for a shot that already has a task. */
  plan: ShotPlan<PageAsset> | undefined;
  fallbackError: string | undefined;
}

/** The lines that list a shot's references, under the names that its request uses or will use. */
function referenceLines({ task, plan }: CardProps): { label: string; entries: { assetId: string; text: string }[] }[] {
  // A plan's references form a single line without a label.
  if (plan) return [{ label: '', entries: bindingTags(plan.bindings) }];
  // A shot with a task lists what its record says was sent, not what the library would match now.
  // Without a record nothing is listed.
  const sent = task ? sentReferences(task.automationReferences, task.images, task.media) : [];
  return Object.entries(HEADER_LABELS).map(([type, label]) => ({
    label,
    entries: sent.filter(one => one.type === type).map(({ assetId, name, tag }) => ({ assetId, text: `${name}=@${tag}` })),
  }));
}

function References(props: CardProps): VNode {
  // The library only supplies the thumbnails. If an asset is no longer in it, the text stays and
  // `Thumb` gets undefined.
  const { library } = props.review.session.plans;
  // Must come before the check for no lines, because `referenceLines` also returns lines without
  // entries.
  const lines = referenceLines(props).filter(({ entries }) => entries.length);
  if (!lines.length) return <p class="batch-bound muted">尚无引用素材</p>;
  return (
    <>
      {lines.map(({ label, entries }) => (
        <p key={label} class="batch-bound">
          {label}
          {entries.map(({ assetId, text }, index) => (
            <span key={assetId}>
              <Thumb asset={library.find(({ id }) => id === assetId)} />
              {index < entries.length - 1 ? `${text}，` : text}
            </span>
          ))}
        </p>
      ))}
    </>
  );
}

function AssetChoice({ review, shot, plan }: CardProps & { plan: ShotPlan<PageAsset> }): VNode {
  const { busy, plans } = review.session;
  // These are the assets that `setBound` starts from when a box is changed, so the ticks show
  // automatic matches as well as the user's own choice.
  const bound = new Set(plan.assets.map(({ id }) => id));
  // Found by the identity of the plan object. A copy of the plan, even with equal content, would
  // find no message.
  const feedback = review.feedback.get(plan);
  return (
    <>
      {!plans.library.length && <p class="hint">项目素材库暂无素材，请先添加。</p>}
      <div class="batch-library">
        {plans.library.map(asset => {
          // The kind's label comes first, then the media type. An audio asset named 旁白 whose kind
          // has no label reads 音色 · 旁白.
          const label = `${own<string>(ASSET_KIND_LABELS, asset.kind ?? '') ?? MEDIA_LABELS[batchMediaType(asset)]} · ${asset.name}`;
          // An asset that is still uploading or has lost its media can't be switched, whether or
          // not it is bound at the moment.
          return (
            <Checkbox
              key={asset.id}
              title={label}
              checked={bound.has(asset.id)}
              disabled={busy || asset.mediaMissing || asset.uploading}
              onChange={isBound => review.setBound(shot, asset, isBound)}
            >
              <Thumb asset={asset} />
              <span class="one-line">{label}</span>
            </Checkbox>
          );
        })}
      </div>
      <div class="row">
        <Button
          size="s"
          title="取消本镜手动勾选，按当前提示词重新匹配素材"
          disabled={busy}
          onClick={() => review.restoreShotMatching(shot)}
        >
          恢复自动匹配
        </Button>
        <p class={feedback?.isError ? 'hint batch-wrong' : 'hint'} role="status">
          {feedback?.text}
        </p>
      </div>
    </>
  );
}

function ShotCard(props: CardProps): VNode {
  const { review, shot, number, task, plan, fallbackError } = props;
  const { busy } = review.session;
  const status = shotStatus(shot, task, plan);
  // The first part shows one reason only: an unread record, then expiry, which replaces the task's
  // own error, then that error. The error of the fallback retry is added on a line of its own, so
  // both can show at once.
  const taskError = [
    shot.taskId && !task ? UNREAD : isExpired(task) ? EXPIRED : task?.error,
    fallbackError && `备用重试：${fallbackError}`,
  ]
    .filter(Boolean)
    .join('\n');
  // Needs `||`, not `??`: with no task error the joined text is an empty string, which must give
  // way to the preparation error.
  const error = taskError || shot.preparationError;
  // Decides whether the retry button is shown. `ShotReview.retry` checks again with `canRetry`, so
  // a click doesn't always start a run.
  const isLost = hasFailed(task) || isExpired(task);
  // Only chooses the look of the error. Without a task, the error is a failure; with one, it
  // counts as a failure only if the task failed or expired, and otherwise shows as information.
  const isFailure = isLost || !shot.taskId;
  // Kept in the review, so an open card is still open after a redraw or a change of page. The
  // details are built only while open. Opening them from here also fires `toggle`, which adds an
  // id that is already in the set, so the redraw that follows changes nothing.
  const isOpen = review.opened.has(shot.id);
  return (
    <li class="card batch-shot" data-shot={number}>
      <header>
        <h3 class="one-line number" title={shot.title}>
          {number}. {shot.title}
        </h3>
        <span class={`badge ${status.badge}`}>{status.text}</span>
      </header>
      <References {...props} />
      {error && (
        <p class={isFailure ? 'batch-issue batch-wrong' : 'batch-issue'}>
          <Icon name={isFailure ? 'triangle-alert' : 'info'} />
          {error}
        </p>
      )}
      {plan && plan.issues.length > 0 && (
        <p class="batch-issue">
          <Icon name="info" />
          {plan.issues.join('\n')}
        </p>
      )}
      <details open={isOpen} onToggle={event => review.toggle(shot, event.currentTarget.open)}>
        <summary class="btn quiet s">
          {shot.taskId ? '查看提示词' : '调整提示词与素材'}
          <Icon name="chevron-right" />
        </summary>
        {isOpen && (
          <div class="batch-detail">
            <TextArea
              text={shot.text}
              aria-label={`第 ${number} 镜提示词`}
              disabled={busy || !plan}
              onCommit={text => review.setText(shot, text)}
            />
            {plan && <AssetChoice {...props} plan={plan} />}
          </div>
        )}
      </details>
      {isLost && (
        <Button size="s" disabled={busy} onClick={() => review.retry(shot)}>
          将此失败分镜设为待重试
        </Button>
      )}
    </li>
  );
}

function Voices({ review, batch }: { review: ShotReview; batch: BatchRecord }): VNode {
  const { busy, plans } = review.session;
  const voices = plans.library.filter(asset => batchMediaType(asset) === 'audio');
  // The fields show the inferred names together with those stored in the batch. A committed name
  // goes to `batch.voiceRoles` through `setVoiceRole`, which also updates the library.
  const roles = inferredVoiceRoles(voices, batch.voiceRoles);
  return (
    <details class="fold batch-voices">
      <summary>
        <Icon name="chevron-right" />
        人物音色绑定
      </summary>
      <p class="hint">同名音频及“人物名＋音色”会自动匹配。也可填写音频对应的人物名。</p>
      {!voices.length && <p class="hint">素材库暂无音频。上传人物音色后，点击重新匹配。</p>}
      <div>
        {voices.map(voice => (
          <div key={voice.id} class="row">
            <Thumb asset={voice} />
            <span class="one-line">{voice.name}</span>
            <TextField
              text={own(roles, voice.id) ?? ''}
              placeholder="对应人物名"
              aria-label={`${voice.name} 对应人物名`}
              disabled={busy}
              onCommit={role => review.setVoiceRole(voice, role)}
            />
          </div>
        ))}
      </div>
    </details>
  );
}

/**
 * Draws one page of the batch. Plans are requested only for shots without a task, and that absence
 * makes the other cards read-only: their text area is disabled and their asset choices are left
 * out.
 */
export function ReviewView({ review, batch }: { review: ShotReview; batch: BatchRecord }): VNode {
  const { session } = review;
  const total = batch.shots.length;
  // An empty batch still has one page, so `page` can't become 0 and `first` can't become negative.
  const pages = Math.max(1, Math.ceil(total / PAGE_SIZE));
  // Limits the page for this drawing only; `review.page` keeps its value.
  const page = Math.min(review.page, pages);
  // With 45 shots, page 3 starts at index 40. The slice holds the 5 shots left, numbered 41 to 45,
  // and the pager reads 41–45 / 45.
  const first = (page - 1) * PAGE_SIZE;
  const shots = batch.shots.slice(first, first + PAGE_SIZE);
  const taskFor = taskFinder(batch);
  // Keyed by task id, so each card looks up its error with the shot's `taskId`.
  const { fallbackAttempts = {} } = session.controls(batch);
  return (
    <>
      <header tabIndex={-1} autofocus>
        <h2>检查分镜</h2>
        <Button size="s" id="batchReviewBack" onClick={() => review.close()}>
          返回
        </Button>
      </header>
      <div class="batch-tools">
        <Voices review={review} batch={batch} />
        <Button kind="quiet" size="s" icon="refresh-cw" disabled={session.busy} onClick={() => void review.rematch()}>
          重新检查素材
        </Button>
      </div>
      <ol key={page} onPointerDown={review.holdStill}>
        {shots.map((shot, index) => (
          <ShotCard
            key={shot.id}
            review={review}
            shot={shot}
            number={first + index + 1}
            task={taskFor(shot)}
            plan={shot.taskId ? undefined : session.plans.of(shot)}
            fallbackError={own(fallbackAttempts, shot.taskId ?? '')?.error}
          />
        ))}
      </ol>
      {pages > 1 && (
        <Pager label="分镜分页" page={page} pages={pages} onChange={next => review.turnTo(next)}>
          {first + 1}–{first + shots.length} / {total}
        </Pager>
      )}
    </>
  );
}
