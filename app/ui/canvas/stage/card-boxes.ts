// The drawn cards by id, with their heights. The heights are remembered, so `boxOf` doesn't make the browser lay out the page.
import type { CanvasNode } from '../board/document.ts';
import { ASSUMED_HEIGHT, type Box, overlaps, widthOf } from '../board/geometry.ts';
import { elements } from '../page/elements.ts';

interface DrawnCard {
  element: HTMLElement;
  height: number;
  place: string;
  isAway: boolean;
}

export class CardBoxes {
  private cards = new Map<string, DrawnCard>();
  private readonly observer: ResizeObserver;
  private area?: Box;

  constructor(onResize: () => void) {
    this.observer = new ResizeObserver(entries => {
      for (const { target, borderBoxSize } of entries) {
        const card = this.cards.get(target.getAttribute('data-node') ?? '');
        // On a hidden page every size is 0, so keep the last height.
        if (card) card.height = borderBoxSize[0]?.blockSize || card.height;
      }
      onResize();
    });
  }

  elementOf(id: string): HTMLElement | undefined {
    return this.cards.get(id)?.element;
  }

  boxOf = (node: CanvasNode): Box => {
    const height = this.cards.get(node.id)?.height || ASSUMED_HEIGHT;
    return { x: node.x, y: node.y, width: widthOf(node), height };
  };

  /** Called after the cards were drawn. Adds the new ones and forgets those that are gone. */
  collect(): void {
    const before = this.cards;
    this.cards = new Map();
    for (const element of elements.cards.children as HTMLCollectionOf<HTMLElement>) {
      const id = element.dataset.node ?? '';
      const known = before.get(id);
      if (known?.element === element) before.delete(id);
      else this.observer.observe(element);
      this.cards.set(
        id,
        known?.element === element ? known : { element, height: element.offsetHeight, place: '', isAway: false },
      );
    }
    for (const { element } of before.values()) this.observer.unobserve(element);
  }

  isShown = (id: string): boolean => this.cards.get(id)?.isAway === false;

  /** Hides the cards outside the area and stops moving them. They keep their layout, so that their heights stay known. */
  showWithin(area: Box, nodes: readonly CanvasNode[]): void {
    this.area = area;
    this.place(nodes);
  }

  place(nodes: readonly CanvasNode[]): void {
    for (const node of nodes) {
      const card = this.cards.get(node.id);
      if (!card) continue;
      const isAway = this.area !== undefined && !overlaps(this.area, this.boxOf(node));
      if (card.isAway !== isAway) card.element.classList.toggle('away', isAway);
      card.isAway = isAway;
      const place = `${node.x}px ${node.y}px`;
      if (isAway || card.place === place) continue;
      card.element.style.translate = place;
      card.place = place;
    }
  }
}
