// One row of the history as a card. Thousands may be loaded, so a card is drawn again only when it shows something else.
import { Component, type VNode } from 'preact';
import { useLayoutEffect, useRef } from 'preact/hooks';
import { safePlaybackVideoUrl } from '../../../rules/playback.ts';
import { describe, pageTaskServices, type TaskLike } from '../../../rules/task-presentation.ts';
import { Button } from '../../kit/design/button.tsx';
import { Checkbox } from '../../kit/design/checkbox.tsx';
import { Icon } from '../../kit/design/icon.tsx';
import { Badge } from '../../kit/design/marks.tsx';
import { bindCoverImageFallback, safeCoverImageUrl } from '../assets/pictures.ts';
import { formatDateTime } from '../dates.ts';
import { openVideoPreview } from '../player/player.tsx';
import { downloadUserHistoryVideo } from '../player/results.ts';
import { deleteUserVideoHistoryTasks } from './deletion.ts';
import { chooseHistoryRows, statusFits } from './history.ts';
import { isRefreshable, refreshOneUserVideoHistoryTask } from './reading.ts';
import { historyTaskExpired } from './rows.ts';
import type { HistoryTask } from './state.ts';
import { billingLine, historySourceLabel, historyTaskMetaText, historyTaskPrompt } from './words.ts';

/** The row in the form that functions for tasks expect. */
const asTask = (row: HistoryTask): TaskLike => ({ ...row, parentTaskId: row.taskId });

/** The address at which the row's video plays, or ''. An upscaled video plays only from its finished upscaled version. */
export function historyPlaybackUrl(row: HistoryTask): string {
  // The result '' stands for "nothing to play": the card then has neither a preview button nor a
  // download button. An unfinished, expired or address-less row ends here, before the upscaling
  // service is asked.
  if (row.status !== 'succeeded' || !row.videoUrl || historyTaskExpired(row)) return '';
  // Pages without an upscaling service give undefined here, and so does a service without
  // `primary`. The row's own address is then used.
  const delivery = pageTaskServices().upscale?.primary?.({ parentTaskId: row.taskId });
  // The choice depends on whether there is a delivery, not on whether the delivery has an address.
  // While a delivery has no usable `contentUrl`, the original `videoUrl` is therefore not offered
  // in its place.
  return safePlaybackVideoUrl(delivery ? delivery.contentUrl : row.videoUrl);
}

function Picture({ row, address, expired }: Pick<CardProps, 'row' | 'address' | 'expired'>): VNode {
  const image = useRef<HTMLImageElement>(null);
  const cover = safeCoverImageUrl(row);
  // Needs the drawn element, so it runs after drawing but before the browser paints. `address` is
  // a dependency because the image exists only with an address: when that changes from '' to a
  // real one, the cover must be bound although `cover` is the same. Without a picture,
  // `image.current` is null.
  useLayoutEffect(() => bindCoverImageFallback(image.current, row), [cover, address]);
  // This return must stay below the hooks, which have to run in the same order at each drawing.
  // Expiry wins over the status. '!' also covers `reconciliation_required`, and '…' covers a
  // finished video that is held back as well as a running one.
  if (!address) return <div class="history-thumb muted">{expired ? '已过期' : statusFits(row.status, 'failed') ? '!' : '…'}</div>;
  return (
    <div class="history-thumb">
      <button
        type="button"
        class="task-preview-button"
        aria-label="预览视频"
        onClick={() => openVideoPreview(address, row.taskId)}
      >
        {cover && <img ref={image} alt="视频封面" loading="lazy" />}
        <span class="task-thumb-fallback">{cover ? '加载封面' : '打开预览'}</span>
        <Icon name="play" />
      </button>
    </div>
  );
}

/**
 * Whatever the card shows from outside the row is worked out by the dialog and passed as a prop,
 * so that `shouldComponentUpdate` can notice when it changes.
 */
interface CardProps {
  row: HistoryTask;
  model: string;
  billing: unknown;
  address: string;
  expired: boolean;
  selected: boolean;
  /**
   * Concerns this row alone, while `deleting` is true for all cards during a deletion and locks
   * their checkboxes and delete buttons.
   */
  refreshing: boolean;
  deleting: boolean;
}

/**
 * The download gets a copy of the row with `address` as its `videoUrl`, so it fetches the same
 * version that the preview plays, for example the upscaled one.
 */
function Actions({ row, address, refreshing, deleting }: CardProps): VNode {
  return (
    <div class="history-actions">
      {isRefreshable(row) && (
        <Button kind="quiet" size="s" disabled={refreshing} onClick={() => void refreshOneUserVideoHistoryTask(row)}>
          {refreshing ? '更新中…' : '更新状态'}
        </Button>
      )}
      {address && (
        <Button kind="quiet" size="s" onClick={() => void downloadUserHistoryVideo({ ...row, videoUrl: address })}>
          下载
        </Button>
      )}
      <Button
        kind="quiet"
        size="s"
        class="removes"
        disabled={deleting}
        onClick={() => void deleteUserVideoHistoryTasks([row.taskId])}
      >
        删除
      </Button>
    </div>
  );
}

export class HistoryCard extends Component<CardProps> {
  /**
   * Compares by identity. Ticking one card of 3000 changes `selected` for that card only, and the
   * others are skipped as long as their props are the same values. A row edited in place would not
   * be drawn again, so a changed row has to be a new object.
   */
  override shouldComponentUpdate(next: CardProps): boolean {
    return (Object.keys(next) as (keyof CardProps)[]).some(name => next[name] !== this.props[name]);
  }

  override render(props: CardProps): VNode {
    const { row, model, billing, address, expired, selected, deleting } = props;
    // While upscaling holds the finished video back, the card shows the state of the upscaling.
    const heldBack = row.status === 'succeeded' && row.videoUrl && !address && !expired;
    // Only a held-back row gets a `parentTaskId`, the id by which `historyPlaybackUrl` also looks
    // up the upscaled version. Other rows are described by their own fields.
    const status = describe(heldBack ? asTask(row) : (row as TaskLike));
    const kept = row.expiresAt ? `云端结果保留至 ${formatDateTime(row.expiresAt)}` : '云端结果有保存期限';
    return (
      <li class="card history-card" data-history-card={row.taskId} data-selected={selected || undefined}>
        <Checkbox
          label={`选择任务 ${row.taskId}`}
          checked={selected}
          disabled={deleting}
          onChange={chosen => chooseHistoryRows([row], chosen)}
        />
        <Picture row={row} address={address} expired={expired} />
        <div class="history-words">
          <header class="row">
            <b class="one-line">{model}</b>
            <Badge kind={status.badge}>{status.text}</Badge>
            {expired && <Badge kind="waiting">已过期</Badge>}
            <Actions {...props} />
          </header>
          <p class="said">{historyTaskPrompt(row)}</p>
          {statusFits(row.status, 'failed') && row.error && <p class="history-error">{row.error}</p>}
          <p class="facts number">
            <span>{historyTaskMetaText(row)}</span>
            <span>{formatDateTime(row.createdAt)}</span>
          </p>
          <p class="facts number">
            <span>{historySourceLabel(row.source)}</span>
            <span class="history-id">{row.taskId}</span>
            <span>{kept}</span>
          </p>
          <p class="recorded-billing hint number">{billingLine(billing)}</p>
        </div>
      </li>
    );
  }
}
