// Draws the open board: group frames, links and cards.
import { type ComponentChildren, render, type VNode } from 'preact';
import { type CanvasEdge, type CanvasNode, groupsOf, type Point } from '../board/document.ts';
import type { Editor } from '../board/editor.ts';
import { type Box, groupFrame } from '../board/geometry.ts';
import type { BoardStore } from '../board/store.ts';
import type { Jobs } from '../jobs/index.ts';
import { elements } from '../page/elements.ts';
import { Card, Memo } from './card.tsx';
import type { CardBoxes } from './card-boxes.ts';
import { createLinks } from './links.ts';

/** Dragged cards in view get a layer each. With more cards than this, the layers would cost more than repainting the board. */
const MAX_LAYERS = 40;

interface DrawingParts {
  store: BoardStore;
  editor: Editor;
  jobs: Jobs;
  cards: CardBoxes;
  /** Returns the body of a configuration card, and a text that changes whenever the body does. */
  configBody(node: CanvasNode): { shows: string; body: ComponentChildren };
}

export interface Drawing {
  render(): void;
  /** Call this after cards have changed their size. */
  drawEdges(): void;
  /**
   * The pointer is given in board coordinates.
   */
  drawPendingLink(pointer: Point): void;
  /** Prepares the cards for dragging. The returned function draws one step of the drag. */
  lift(nodes: readonly CanvasNode[]): () => void;
  /**
   * Ends the drag: the cards lose their lifted state, and all links are sorted back into the
   * ordinary layer.
   */
  drop(): void;
  stopPlaying(): void;
}

/**
 * A full drawing refreshes the boxes of all cards, and links and frames are made from these. A
 * drag takes a shorter way: it updates the boxes of the lifted cards and touches only what depends
 * on them.
 */
export function createDrawing({ store, editor, jobs, cards, configBody }: DrawingParts): Drawing {
  const links = createLinks(editor);
  // The ids of the cards being dragged, empty outside a drag.
  let lifted = new Set<string>();
  /** The place of the first lifted card when the links were last drawn. */
  let carriedFrom: Point = { x: 0, y: 0 };
  // The boxes by card id from the last full drawing of the links, kept up to date for the lifted
  // cards at each step.
  let boxes = new Map<string, Box>();

  // `shows` gathers what the card displays, so a newly displayed value has to be added to it. The
  // position is left out, because moving a card goes through `cards.place` without a new render.
  function card(node: CanvasNode): VNode {
    const { id, name, text, asset, resultUrl, ratio } = node;
    const job = jobs.state(node);
    const config = node.type === 'config' ? configBody(node) : undefined;
    const marks = [editor.selected.has(id), editor.linkSource === id, job?.status, job?.message];
    // The separator keeps neighbouring values apart: 'ab' and 'c' would otherwise give the same
    // text as 'a' and 'bc'.
    const shows = [name, text, asset, resultUrl, ratio, config?.shows, ...marks].join('\0');
    const draw = () => (
      <Card node={node} job={job} store={store} editor={editor}>
        {config?.body}
      </Card>
    );
    return <Memo key={id} shows={shows} draw={draw} />;
  }

  function frame([id, members]: [string, CanvasNode[]], index: number): VNode {
    const { x, y, width, height } = groupFrame(members.map(cards.boxOf));
    const ids = members.map(member => member.id);
    const title = `编组 ${index + 1} · ${members.length} 个节点`;
    const choose = (event: KeyboardEvent) => {
      if (event.key !== 'Enter' && event.key !== ' ') return;
      event.preventDefault();
      // The title is a span, which the shortcuts' test for a focused button doesn't match. Without
      // this, the space bar would also start to hold the view for panning.
      event.stopPropagation();
      editor.select(ids);
      elements.viewport.focus();
    };
    return (
      <section
        key={id}
        class={ids.some(member => lifted.has(member)) ? 'group lifted' : 'group'}
        style={{ translate: `${x}px ${y}px`, width: `${width}px`, height: `${height}px` }}
        aria-label={title}
        data-group={id}
        data-selected={ids.every(member => editor.selected.has(member)) || undefined}
      >
        <span role="button" tabIndex={0} title="点击选择整组，拖动整体移动，右键查看更多操作" onKeyDown={choose}>
          {title}
        </span>
      </section>
    );
  }

  const drawGroups = () => render([...groupsOf(editor.nodes)].map(frame), elements.groups);

  function drawEdges(): void {
    boxes = new Map(editor.nodes.map(node => [node.id, cards.boxOf(node)]));
    links.drawEdges(store.board?.edges ?? [], boxes, lifted);
    // Without lifted cards the lookup finds nothing, and the old place stays.
    carriedFrom = boxes.get([...lifted][0] ?? '') ?? carriedFrom;
    // The links have just been drawn from the current boxes. An old shift left on their layer
    // would count the movement twice.
    elements.carriedLinks.style.translate = '';
    if (!editor.linkSource) links.drawPending(undefined, undefined);
    drawGroups();
  }

  // The old cards lose the class before the set is replaced, since afterwards their ids are gone.
  // The links come last, because their layer depends on the new set.
  function setLifted(ids: readonly string[]): void {
    for (const id of lifted) cards.elementOf(id)?.classList.remove('lifted');
    lifted = new Set(ids);
    for (const id of lifted) cards.elementOf(id)?.classList.add('lifted');
    // Only cards in view count: of 60 dragged cards with 30 in view, the layers are still used.
    elements.cards.classList.toggle('layered', ids.filter(cards.isShown).length <= MAX_LAYERS);
    drawEdges();
  }

  return {
    drawEdges,
    render() {
      render(editor.nodes.map(card), elements.cards);
      cards.collect();
      cards.place(editor.nodes);
      drawEdges();
    },
    drawPendingLink: pointer => links.drawPending(boxes.get(editor.linkSource), pointer),
    lift(nodes) {
      setLifted(nodes.map(({ id }) => id));
      // Links with exactly one lifted end. Only these change their shape during the drag; links
      // with two lifted ends are shifted together with their layer.
      const stretched: CanvasEdge[] = store.board?.edges.filter(({ from, to }) => lifted.has(from) !== lifted.has(to)) ?? [];
      return () => {
        cards.place(nodes);
        for (const node of nodes) boxes.set(node.id, cards.boxOf(node));
        links.reshape(stretched, boxes);
        const [first] = nodes;
        // All lifted cards move by the same amount, so the first stands for all. Lifted at x 100
        // and now at 130, it shifts the layer by 30 pixels.
        if (first) elements.carriedLinks.style.translate = `${first.x - carriedFrom.x}px ${first.y - carriedFrom.y}px`;
        // A frame follows its members, so frames are redrawn only if a dragged card belongs to a
        // group.
        if (nodes.some(node => node.groupId)) drawGroups();
      };
    },
    drop: () => setLifted([]),
    stopPlaying() {
      for (const player of elements.cards.querySelectorAll<HTMLMediaElement>('video, audio')) player.pause();
    },
  };
}
