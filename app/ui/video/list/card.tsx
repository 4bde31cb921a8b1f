// One task as a card of the list. Thousands may be listed, so only cards near the view are filled and kept up to date. Their
// content is redrawn only when it has changed, so that a playing video isn't interrupted and the focus stays.
import { Component, createRef, type VNode } from 'preact';
import type { VideoTaskRecord } from '../tasks/record.ts';
import type { VersionGroup } from '../versions/groups.ts';
import { CardBody, type CardBodyProps, shownValues } from './card-body.tsx';
import { taskStatusMeta } from './status.ts';

export interface CardProps extends Omit<CardBodyProps, 'status' | 'resubmitted' | 'group'> {
  groupOf(task: VideoTaskRecord): VersionGroup | undefined;
  isResubmitted(task: VideoTaskRecord): boolean;
  /** True if the card is filled at the first drawing, so that the list looks complete when it appears. */
  first: boolean;
  hidden: boolean;
  selected: boolean;
  toggle(task: VideoTaskRecord): void;
}

/** The browser sends this event when a card comes near the view or leaves it. */
const NEAR_VIEW_EVENT = 'contentvisibilityautostatechange';
const reportsVisibility = typeof ContentVisibilityAutoStateChangeEvent === 'function';

/** Clicks on these elements don't select the card. */
const CONTROLS = 'button, a, input, textarea, select, summary, video, audio';

const near = new Set<Card>();

/** Lets other features update the controls that they add to cards. */
export function decorateCards(): void {
  for (const card of near) card.decorate();
}

export class Card extends Component<CardProps, { near: boolean }> {
  override state = { near: this.props.first || !reportsVisibility };
  private readonly element = createRef<HTMLDivElement>();
  private shown: unknown[] = [];
  private body: VNode | null = null;

  constructor(props: CardProps) {
    super(props);
    if (this.state.near) this.refresh(props);
  }

  /** Returns true if the card's content has changed. */
  private refresh(props: CardProps): boolean {
    const { task, number, context, today } = props;
    const resubmitted = props.isResubmitted(task);
    const body = { task, number, context, today, resubmitted, group: props.groupOf(task), status: taskStatusMeta(task, context) };
    const shown = shownValues(body);
    if (shown.length === this.shown.length && shown.every((value, index) => Object.is(value, this.shown[index]))) return false;
    this.shown = shown;
    this.body = <CardBody {...body} />;
    return true;
  }

  decorate(): void {
    const { task, context } = this.props;
    const card = this.element.current;
    if (!card) return;
    context.services.upscale?.decorate?.(task, card);
  }

  override componentDidMount(): void {
    if (this.state.near) near.add(this);
    this.element.current?.addEventListener(NEAR_VIEW_EVENT, event => {
      const isNear = !(event as ContentVisibilityAutoStateChangeEvent).skipped;
      if (isNear) near.add(this);
      else near.delete(this);
      this.setState({ near: isNear });
    });
  }

  override componentDidUpdate(): void {
    if (this.body) this.decorate();
  }

  override componentWillUnmount(): void {
    near.delete(this);
  }

  override shouldComponentUpdate(next: CardProps, state: { near: boolean }): boolean {
    const changed = (state.near || (next.first && !this.body)) && this.refresh(next);
    return changed || next.hidden !== this.props.hidden || next.selected !== this.props.selected;
  }

  override render({ task, hidden, selected, toggle }: CardProps): VNode {
    return (
      <div
        ref={this.element}
        class={`card task status-${task.status || 'processing'} ${selected ? 'task-selected' : ''}`.trim()}
        data-selected={selected || undefined}
        hidden={hidden}
        // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard chooses cards too
        tabIndex={0}
        role="group"
        aria-label={`视频任务，${selected ? '已选中' : '未选中'}，按空格切换选择`}
        onClick={event => {
          const pressed = event.target instanceof Element && event.target.closest(CONTROLS);
          if (!pressed && !getSelection()?.toString()) toggle(task);
        }}
        onKeyDown={event => {
          if (event.target !== event.currentTarget || (event.key !== ' ' && event.key !== 'Enter')) return;
          event.preventDefault();
          toggle(task);
        }}
      >
        {this.body}
      </div>
    );
  }
}
