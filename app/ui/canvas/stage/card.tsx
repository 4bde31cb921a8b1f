// One card. `card-boxes.ts` sets its place, and `motion.ts` adds the classes that show the state of its job.
import { Component, type ComponentChildren, type VNode } from 'preact';
import { useEffect, useState } from 'preact/hooks';
import { Button } from '../../kit/design/button.tsx';
import { Icon } from '../../kit/design/icon.tsx';
import { Viewfinder } from '../../kit/design/pictures.tsx';
import { type CanvasJob, type CanvasNode, isPending, KINDS, type NodeType } from '../board/document.ts';
import type { Editor } from '../board/editor.ts';
import { widthOf } from '../board/geometry.ts';
import type { ImagePreviews } from '../board/result-media.ts';
import type { BoardStore } from '../board/store.ts';
import { elements, MASCOT, TYPE_ICONS } from '../page/elements.ts';

/** Redraws its content only if `shows` has changed, so editing one card doesn't redraw hundreds of others. */
export class Memo extends Component<{ shows: string; draw(): ComponentChildren }> {
  /**
   * A skipped update also keeps the event handlers of the last drawing, so values that they
   * capture must stay valid or be part of `shows`.
   */
  override shouldComponentUpdate(next: { shows: string }): boolean {
    return next.shows !== this.props.shows;
  }

  render(): ComponentChildren {
    return this.props.draw();
  }
}

/**
 * Has three states: an empty object while loading, `url` once the preview has arrived, and
 * `failed` after an error.
 */
function ResultPreview({ previews, address, name }: { previews: ImagePreviews; address: string; name: string }): VNode {
  const [state, setState] = useState<{ url?: string; failed?: true }>({});
  const fail = () => setState({ failed: true });
  // Clears the state first, so a retry replaces the button with the loading text. A rejected
  // promise ends in `fail`.
  const load = () => {
    setState({});
    previews.get(address).then(url => setState({ url }), fail);
  };
  useEffect(load, [address]);
  // The browser may still be unable to show the address it was given. `onError` then leads to the
  // same retry button as a failed request.
  if (state.url) return <img src={state.url} alt={name} draggable={false} onError={fail} />;
  return (
    <div class="node-placeholder">
      {state.failed ? (
        <Button size="s" onClick={load}>
          重新加载预览
        </Button>
      ) : (
        '正在加载预览…'
      )}
    </div>
  );
}

function Media({ node, store }: Pick<CardProps, 'node' | 'store'>): VNode {
  const { type, name, asset } = node;
  // Without an address, `asset` tells the two cases apart: an id means that the media is missing,
  // and no id means that the card is still empty.
  const address = store.mediaURL(node);
  if (!address)
    return (
      <div class="node-placeholder">
        <Viewfinder ratio={type === 'audio' ? '3:1' : node.ratio} />
        <Icon name={TYPE_ICONS[type]} />
        {asset ? '素材缺失，请重新上传' : `空${KINDS[type]}节点`}
      </div>
    );
  // Loads just enough for the length and dimensions, so a board with many films doesn't ask for
  // them in full.
  const player = { src: address, controls: true, controlsList: 'nodownload', preload: 'metadata', draggable: false } as const;
  if (type === 'audio') return <audio {...player} />;
  if (type === 'video') return <video {...player} />;
  // With no file in the store, the image comes through the previews. The key gives a new address a
  // new component, so a late answer for the old address can't end up in it.
  if (!store.getMedia(asset)) return <ResultPreview key={address} previews={store.previews} address={address} name={name} />;
  return <img class="own" src={address} alt={name} decoding="async" draggable={false} />;
}

/**
 * A job that is not pending passes its own status on to the styles. Among those, `completed` gets
 * the tick and the rest get the warning sign.
 */
function JobStatus({ job }: { job: CanvasJob }): VNode {
  const pending = isPending(job);
  // The job's own message comes first. Without one, a pending job has a standard text and a
  // finished job just its icon.
  const label = job.message || (pending ? '正在生成图片…' : '');
  return (
    <div class="node-generation-status" data-state={pending ? 'pending' : job.status} role="status" aria-live="polite">
      {pending ? (
        <span class="loader" aria-hidden="true">
          <img src={MASCOT} alt="" draggable={false} />
        </span>
      ) : (
        <Icon name={job.status === 'completed' ? 'check' : 'triangle-alert'} />
      )}
      <span>{label}</span>
      {pending && (
        <span class="dots" aria-hidden="true">
          <i />
          <i />
          <i />
        </span>
      )}
    </div>
  );
}

interface CardProps {
  node: CanvasNode;
  job: CanvasJob | undefined;
  store: BoardStore;
  editor: Editor;
  /** The body of a configuration card. */
  children?: ComponentChildren;
}

/**
 * The text lives in the node and not in this component: input goes to the editor, and the new
 * value comes back with the next render. Saving waits until the field loses the focus.
 */
function Text({ node, store, editor }: CardProps): VNode {
  const beginTyping = () => {
    editor.beginTyping();
    editor.select([node.id]);
  };
  return (
    <textarea
      aria-label="文字内容"
      placeholder="写下提示词、对白，或一个灵感…"
      value={node.text ?? ''}
      onFocus={beginTyping}
      onInput={event => editor.type(node.id, { text: event.currentTarget.value })}
      onKeyDown={event => {
        // While an input method is composing, Escape belongs to it and must not leave the field.
        // Otherwise the focus moves to the viewport, which blurs the field and so also saves;
        // `preventScroll` keeps the page from jumping.
        if (event.key === 'Escape' && !event.isComposing) elements.viewport.focus({ preventScroll: true });
      }}
      onBlur={() => store.saveQuietly()}
    />
  );
}

/**
 * The `Record` type makes the compiler ask for a body when a new node type is added.
 */
const BODIES: Record<NodeType, (props: CardProps) => ComponentChildren> = {
  text: Text,
  image: Media,
  video: Media,
  audio: Media,
  // A configuration card has no body of its own and shows what the caller passes as children.
  config: ({ children }) => children,
};

/**
 * `data-node` must hold the node's id, because `CardBoxes` finds the cards by it. The flags for
 * selection and link source become `undefined` instead of false, which removes the attribute, so a
 * style that tests for its presence works. The type's label is left out of the header while the
 * name is still the same as it, so it doesn't appear twice.
 */
export function Card(props: CardProps): VNode {
  const { node, job, editor } = props;
  const { id, type, name } = node;
  const Body = BODIES[type];
  return (
    <article
      class="node"
      style={{ width: `${widthOf(node)}px` }}
      aria-label={`${KINDS[type]}：${name}`}
      data-node={id}
      data-type={type}
      data-selected={editor.selected.has(id) || undefined}
      data-link-source={editor.linkSource === id || undefined}
    >
      <header>
        <Icon name={TYPE_ICONS[type]} />
        {name !== KINDS[type] && <span class="muted">{KINDS[type]}</span>}
        <b class="one-line" title={name}>
          {name}
        </b>
        <span class="drop-hint">松开，连在一起</span>
      </header>
      <Body {...props} />
      {node.asset && <p class="caption one-line">{name}</p>}
      {job && <JobStatus job={job} />}
      <span class="port" data-port="in" title="连接到此节点" />
      <span class="port" data-port="out" title="从这里开始连线" data-hint="拖到另一张卡片" />
    </article>
  );
}
