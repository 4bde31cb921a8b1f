// One image of the gallery. A card far from the visible part is an empty frame of the right size. That keeps a gallery of
// thousands fast.
import { Component, type ComponentChildren, createRef, type VNode } from 'preact';
import { useLayoutEffect, useRef } from 'preact/hooks';
import { notice } from '../../../rules/notice.ts';
import { Button, IconButton } from '../../kit/design/button.tsx';
import { Checkbox } from '../../kit/design/checkbox.tsx';
import { Icon } from '../../kit/design/icon.tsx';
import { type MenuItem, OPENS_MENU, openMenu } from '../../kit/design/menu.tsx';
import { type ImageResultRecord, isExpired, isMissing, MISSING_FILE } from '../records/record.ts';
import type { CardAction, Gallery } from './gallery.ts';
import { localSaveNote, progressText, subtitleOf } from './texts.ts';

/**
 * The flags arrive as plain props because the card decides by comparing props whether it redraws.
 * A change that the gallery makes in its own sets or fields shows only once the parent passes new
 * values.
 */
export interface CardProps {
  gallery: Gallery;
  /**
   * Calls `onNear` with true when the card comes near the visible part, and with false when it moves away. Returns a function
   * that stops this.
   */
  follow(element: Element, onNear: (near: boolean) => void): () => void;
  /**
   * Compared by identity, so a changed record has to arrive as a new object to redraw the card.
   */
  record: ImageResultRecord;
  /** The image's number in the page's whole list, from 1. */
  position: number;
  /** True for the first cards: they get their content immediately. */
  eager: boolean;
  selected: boolean;
  busy: boolean;
  downloading: boolean;
  retrying: boolean;
  /** The record that replaces this failed one. */
  retry?: ImageResultRecord;
}

/**
 * A failed record counts as waiting too, since both are drawn by `Waiting`. The expiry is looked
 * at only for records that are not waiting.
 */
const isWaiting = (record: ImageResultRecord) => Boolean(record.pending || record.error);
const hasPicture = (record: ImageResultRecord) => !isWaiting(record) && !isExpired(record);
const labelOf = ({ record, position }: CardProps) => record.name || `图片 ${position}`;

/** Width divided by height. The card of a failed image is never narrow, because it needs room for a message and buttons. */
function aspectOf({ ratio = '', width, height, error }: ImageResultRecord): number {
  // The ratio wins over the measured size: "16:9" gives 16 / 9, about 1.78. A missing part becomes
  // 0 and text becomes NaN. Neither is greater than 0, so the card is then square.
  const [across = 0, down = 0] = ratio ? ratio.split(':').map(Number) : [width, height];
  const aspect = across > 0 && down > 0 ? across / down : 1;
  // A failed 9:16 image would have 0.56 and is raised to 1.33, while a failed 16:9 image keeps its
  // 1.78.
  return error ? Math.max(aspect, 4 / 3) : aspect;
}

interface ActionProps {
  card: CardProps;
  action: CardAction;
  title?: string;
  quiet?: boolean;
  disabled?: boolean;
  children: ComponentChildren;
}

/**
 * The `data-action` attribute does more than name the button: `rememberFocus` looks for it to
 * decide whether the focus may move on to another control when this button has gone or stays
 * disabled.
 */
const Action = ({ card, action, quiet, disabled, ...rest }: ActionProps): VNode => (
  <Button
    {...rest}
    size="s"
    kind={quiet ? 'quiet' : undefined}
    data-action={action}
    disabled={card.busy || disabled}
    onClick={() => void card.gallery.act(action, card.record.id)}
  />
);

const Delete = ({ gallery, record, busy }: CardProps): VNode => (
  <IconButton
    icon="trash-2"
    label="删除生成记录"
    size="s"
    class="removes"
    data-action="delete"
    disabled={busy}
    onClick={() => void gallery.act('delete', record.id)}
  />
);

/**
 * Works from the record's id, so `act` looks the record up again when an item is chosen, however
 * long the menu was open.
 */
function More(card: CardProps): VNode {
  const { gallery, record, position } = card;
  const item = (action: CardAction, label: ComponentChildren): MenuItem => ({
    label,
    disabled: gallery.resultActionBusy,
    choose: () => void gallery.act(action, record.id),
  });
  // Built on each click rather than on each drawing, so the disabled state is the one at the
  // moment the menu opens. An expired image can still be renamed, but a copy needs a picture and a
  // local session.
  const items = () => [
    item(
      'details',
      <span role="img" aria-label={`查看 ${record.name || `生成图片 ${position}`} 的详情`}>
        详情
      </span>,
    ),
    ...(isWaiting(record) ? [] : [item('rename', '重命名')]),
    ...(hasPicture(record) && gallery.parts.session.isLocal ? [item('download', '另存副本')] : []),
  ];
  return (
    <IconButton
      {...OPENS_MENU}
      icon="ellipsis"
      label={`更多操作：${labelOf(card)}`}
      size="s"
      class="more"
      onClick={event => openMenu(event.currentTarget, items())}
    />
  );
}

function Retry(card: CardProps): VNode {
  const { retry, retrying } = card;
  // A retry that has failed itself counts as none, so the button offers a new attempt. With a
  // pending retry it shows the progress, with a finished one the result.
  const exists = retry && !retry.error;
  const label = exists ? (retry.pending ? '查看进度' : '查看结果') : retrying ? '正在重试…' : '重新生成';
  return (
    <Action card={card} action={exists ? 'show-retry' : 'retry'} disabled={retrying}>
      {label}
    </Action>
  );
}

function Waiting(card: CardProps): VNode {
  const { record } = card;
  // The reason also chooses the layout: with one, the card shows the failure and perhaps a retry,
  // without one the progress. A retry needs the prompt, so a failed record without it offers only
  // details and deletion here.
  const reason = record.error && notice.error(record.error);
  return (
    <div class="work-state">
      {reason ? <Icon name="triangle-alert" /> : <span class="turning" />}
      <b>{reason ? '生成失败' : progressText(record)}</b>
      <span class="work-reason" title={reason || undefined}>
        {reason || '正在把灵感变成画面'}
      </span>
      <span class={reason ? 'row' : 'work-actions'}>
        {reason && record.prompt && <Retry {...card} />}
        <Action card={card} action="details" quiet>
          查看详情
        </Action>
        <Delete {...card} />
      </span>
    </div>
  );
}

const Expired = (card: CardProps): VNode => (
  <div class="work-state">
    <Icon name="triangle-alert" />
    <b>图片已过期</b>
    <span class="row">
      <Action card={card} action="details" quiet>
        查看详情
      </Action>
      <Delete {...card} />
    </span>
  </div>
);

/** What can be done with the image's file. */
function FileAction(card: CardProps): VNode {
  const { gallery, record } = card;
  const action = (name: CardAction, label: string, more?: { title?: string; disabled?: boolean }) => (
    <Action card={card} action={name} {...more}>
      {label}
    </Action>
  );
  // The order of these checks matters. An image that isn't kept locally gets a plain download,
  // whatever its other fields say. A missing file is checked before `localSaved`, so a record with
  // both gets the disabled button and not one that opens a folder.
  if (!gallery.parts.localSaves.localImageEligible(record)) return action('download', '下载', { disabled: card.downloading });
  if (isMissing(record)) return action('reveal', '文件已移除', { disabled: true, title: '请恢复原文件或在作品中心重新导入' });
  if (record.localSaved) return action('reveal', '打开文件夹');
  if (record.localSaveState === 'error') return action('retry-local-save', '重试保存');
  // What is left is eligible, not missing, not saved and without an error, which is shown as a
  // save in progress.
  return action('retry-local-save', '保存中', { disabled: true, title: '正在自动保存到本地' });
}

/** The media loader fills this element, so redrawing the card doesn't load the picture again. */
function Artwork({ gallery, record }: CardProps): VNode {
  const container = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    const { media } = gallery.parts;
    // Kept in a constant so that the cleanup unmounts the same element that was mounted. The empty
    // dependency list means that a new record alone doesn't mount again; only a new `key` in
    // `Ready` does.
    const element = container.current;
    if (!element) return;
    media.mount(element, record);
    return () => media.unmount(element);
  }, []);
  // The image element is not part of what Preact draws here, so its text is set by hand. This
  // effect has to stay below the mounting one, because effects run in their order. Without an
  // image element it does nothing.
  useLayoutEffect(() => container.current?.querySelector('img')?.setAttribute('alt', record.name || '生成图片'), [record.name]);
  return <div class="picture result-artwork" ref={container} />;
}

function Ready(card: CardProps): VNode {
  const { record } = card;
  const save = record.saved ? '已存入资产库' : '存入资产库';
  return (
    <>
      {/* The key stays the same when the image moves to its local copy, so the loaded preview stays too. */}
      <Artwork key={record.remoteDataUrl || record.dataUrl} {...card} />
      <div class="work-actions">
        <Action
          card={card}
          action="save"
          title={isMissing(record) ? MISSING_FILE : save}
          disabled={record.saved || isMissing(record)}
        >
          {save}
        </Action>
        <FileAction {...card} />
        <Delete {...card} />
      </div>
    </>
  );
}

function Caption({ gallery, record }: CardProps): VNode {
  const title = record.name || record.prompt || '未命名作品';
  // An image that isn't kept locally has no note, which hides both places below. Otherwise a saved
  // image shows the note as a check mark, and an unsaved one shows it as text before the subtitle.
  const note = gallery.parts.localSaves.localImageEligible(record) ? localSaveNote(record) : '';
  return (
    <div class="work-caption">
      <span class="one-line" title={title}>
        {title}
      </span>
      {note && record.localSaved && (
        <span class="work-on-disk" title={note}>
          <Icon name="check" />
          <span class="only-read">{note}</span>
        </span>
      )}
      <small class="one-line number">
        {note && !record.localSaved && (
          <span class="work-save-note" title={note}>
            {note}
            {' · '}
          </span>
        )}
        {subtitleOf(record)}
      </small>
    </div>
  );
}

const Content = (card: CardProps): VNode => (
  <>
    <div class={hasPicture(card.record) ? 'work-frame' : 'work-frame viewfinder'}>
      <Checkbox
        checked={card.selected}
        label={`选择 ${labelOf(card)}`}
        disabled={card.busy}
        onChange={() => card.gallery.toggle(card.record.id)}
      />
      {hasPicture(card.record) ? <Ready {...card} /> : isWaiting(card.record) ? <Waiting {...card} /> : <Expired {...card} />}
      <More {...card} />
    </div>
    <Caption {...card} />
  </>
);

/**
 * The outer element is always drawn with its aspect, so the layout holds and `follow` has
 * something to watch. Only the content inside comes and goes with `near`.
 */
export class Card extends Component<CardProps, { near: boolean }> {
  /**
   * Read once, when the card is created. Later changes of `eager` have no effect.
   */
  override state = { near: this.props.eager };
  private readonly element = createRef<HTMLDivElement>();
  private stopFollowing?: () => void;

  override componentDidMount(): void {
    const element = this.element.current;
    if (!element) return;
    // Coming near always draws the content. Moving away is ignored while the card is in use,
    // because removing the content would drop the focus or the button that the open menu belongs
    // to. The content then stays until a later report.
    this.stopFollowing = this.props.follow(element, near => {
      // A card that holds the focus or an open menu keeps its content.
      if (near !== this.state.near && (near || !element.matches(':focus-within, :has([aria-expanded="true"])')))
        this.setState({ near });
    });
  }

  override componentWillUnmount(): void {
    this.stopFollowing?.();
  }

  override shouldComponentUpdate(next: CardProps, { near }: { near: boolean }): boolean {
    const { props } = this;
    if (near !== this.state.near || next.record !== props.record || next.selected !== props.selected) return true;
    const shownInside = ['busy', 'downloading', 'retrying', 'retry', 'position'] as const;
    // A far card with a name skips these changes: if `busy` turns true, nothing is redrawn, and
    // the card uses the current props when it comes near. Without a name the position is part of
    // the label on the outer element, so even a far card has to follow it.
    return (near || !props.record.name) && shownInside.some(name => next[name] !== props[name]);
  }

  /** Opens the card's image. A card without an image is selected or deselected instead. */
  private press(): void {
    const { gallery, record } = this.props;
    if (!hasPicture(record)) gallery.toggle(record.id);
    else gallery.openPreview(record.id);
  }

  private readonly onClick = ({ target }: MouseEvent): void => {
    // Clicks on the controls inside bubble up to the card and must not open the preview as well. A
    // click that ends a text selection is ignored for the same reason.
    const isControl = target instanceof Element && target.closest('button, a, input, label');
    if (!isControl && !getSelection()?.toString()) this.press();
  };

  private readonly onKeyDown = (event: KeyboardEvent): void => {
    // Keys pressed on a button or checkbox inside also arrive here. Only those pressed on the card
    // itself count.
    if (event.target !== event.currentTarget || (event.key !== 'Enter' && event.key !== ' ')) return;
    // Space would otherwise scroll the page.
    event.preventDefault();
    if (event.key === 'Enter') this.press();
    else this.props.gallery.toggle(this.props.record.id);
  };

  render(): VNode {
    const { record, selected } = this.props;
    // A missing file counts as a failed save only if the record isn't marked as saved locally.
    const saveFailed = !record.localSaved && (record.localSaveState === 'error' || isMissing(record));
    const marks = {
      saved: record.saved,
      pending: record.pending,
      failed: record.error,
      selected,
      'local-save-error': saveFailed,
    };
    // Keeps the names whose value is truthy: a saved and selected image gets "work saved
    // selected".
    const classes = Object.entries(marks).flatMap(([name, holds]) => (holds ? name : []));
    return (
      <div
        ref={this.element}
        class={['work', ...classes].join(' ')}
        style={{ '--aspect': aspectOf(record) }}
        role="group"
        // biome-ignore lint/a11y/noNoninteractiveTabindex: Enter opens the card and Space selects it
        tabIndex={0}
        aria-label={`${labelOf(this.props)}，${selected ? '已选中' : '未选中'}，回车放大，空格切换选择`}
        data-image-id={record.id}
        data-job-id={record.jobId}
        onClick={this.onClick}
        onKeyDown={this.onKeyDown}
      >
        <div class="work-content">{this.state.near && <Content {...this.props} />}</div>
      </div>
    );
  }
}
