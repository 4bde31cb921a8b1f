// The links between the cards. A board may have thousands, so each link keeps its elements, and only changed links are updated.
import type { CanvasEdge, Point } from '../board/document.ts';
import type { Editor } from '../board/editor.ts';
import { type Box, inPort, linkPath, outPort } from '../board/geometry.ts';
import { elements } from '../page/elements.ts';

const svg = (tag: 'g' | 'path') => document.createElementNS('http://www.w3.org/2000/svg', tag);

interface DrawnLink {
  /** The visible line, and a wide invisible one that takes the pointer. */
  group: SVGElement;
  path: string;
  state: string;
}

function newLink(id: string): DrawnLink {
  const [group, hit] = [svg('g'), svg('path')];
  hit.dataset.edge = id;
  group.append(svg('path'), hit);
  return { group, path: '', state: '' };
}

export interface Links {
  /**
   * `lifted` cards are being dragged. Their links get layers of their own, so the rest of the board isn't repainted. A link
   * between two lifted cards keeps its shape and is moved as a whole.
   */
  drawEdges(edges: readonly CanvasEdge[], boxes: ReadonlyMap<string, Box>, lifted: ReadonlySet<string>): void;
  /** Updates links whose cards have moved. */
  reshape(edges: readonly CanvasEdge[], boxes: ReadonlyMap<string, Box>): void;
  drawPending(source: Box | undefined, pointer: Point | undefined): void;
}

export function createLinks(editor: Editor): Links {
  let drawn = new Map<string, DrawnLink>();
  const pending = elements.liftedLinks.appendChild(svg('path'));
  pending.classList.add('pending');

  function reshape(edges: readonly CanvasEdge[], boxes: ReadonlyMap<string, Box>): void {
    for (const { id, from, to } of edges) {
      const [link, source, target] = [drawn.get(id), boxes.get(from), boxes.get(to)];
      if (!link || !source || !target) continue;
      const path = linkPath(outPort(source), inPort(target));
      if (path !== link.path) for (const line of link.group.children) line.setAttribute('d', path);
      link.path = path;
    }
  }

  return {
    reshape,
    drawEdges(edges, boxes, lifted) {
      const { selected, selectedEdge } = editor;
      const before = drawn;
      drawn = new Map();
      for (const { id, from, to } of edges) {
        if (!boxes.has(from) || !boxes.has(to)) continue;
        const link = before.get(id) ?? newLink(id);
        before.delete(id);
        drawn.set(id, link);
        const ends = Number(lifted.has(from)) + Number(lifted.has(to));
        const layer = [elements.links, elements.liftedLinks, elements.carriedLinks][ends] ?? elements.links;
        if (link.group.parentNode !== layer) layer.append(link.group);
        const touched = selected.has(from) || selected.has(to) ? 'live' : '';
        const state = id === selectedEdge ? 'selected' : touched;
        if (state !== link.state) link.group.setAttribute('class', state);
        link.state = state;
      }
      for (const { group } of before.values()) group.remove();
      reshape(edges, boxes);
    },
    drawPending(source, pointer) {
      if (source && pointer) pending.setAttribute('d', linkPath(outPort(source), pointer));
      else pending.removeAttribute('d');
    },
  };
}
