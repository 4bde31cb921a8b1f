// Short-lived effects: paw prints at the pointer, the entrance of a card, the arrival of a result.
import './motion.css';
import { onPageEvent } from '../../../rules/events.ts';
import { type CanvasNode, isPending, type Point } from '../board/document.ts';
import { overlaps } from '../board/geometry.ts';
import type { Jobs } from '../jobs/index.ts';
import { elements } from '../page/elements.ts';
import type { CardBoxes } from './card-boxes.ts';
import { closest, pointOf } from './input.ts';

/** How long each effect stays: a little longer than its animation. */
const LIFE_MS = { ring: 800, particle: 1000, trail: 650, 'node-enter': 650, 'generation-arrived': 1000 };
/**
 * How many particles fly, and how many pixels far.
 */
const BURSTS = { small: { count: 4, distance: 52 }, large: { count: 7, distance: 95 } };
/**
 * Each particle starts this much after the one before, so the last of seven starts 6 * 18 = 108 ms
 * late. `LIFE_MS.particle` has to cover that delay too.
 */
const PARTICLE_GAP_MS = 18;
const TRAIL_GAP_MS = 130;
/**
 * Applied only before a burst, so the layer can exceed it for a while: a large burst adds a ring
 * and seven particles, up to 44.
 */
const MAX_EFFECTS = 36;
const MAX_SEEN = 2500;

interface CanvasMotion {
  sync(nodes: readonly CanvasNode[]): void;
}

/**
 * Keeps what it saw at earlier syncs, and compares the cards and jobs with that to find what is
 * new.
 */
export function createCanvasMotion(cards: CardBoxes, jobs: Jobs): CanvasMotion {
  const layer = elements.effects;
  const reduced = matchMedia('(prefers-reduced-motion: reduce)');
  const seen = new Set<string>();
  // The last seen status of each job, by the id of the job and not of the card.
  const states = new Map<string, string>();
  let lastTrail = 0;

  // The point is in window coordinates. Nothing is added while the page is hidden or the user
  // prefers reduced motion, which is asked anew each time.
  function add(kind: 'ring' | 'particle' | 'trail', { x, y }: Point, style = ''): void {
    if (reduced.matches || document.hidden) return;
    const effect = layer.appendChild(document.createElement('i'));
    effect.className = kind;
    effect.style.cssText = `left: ${x}px; top: ${y}px; ${style}`;
    setTimeout(() => effect.remove(), LIFE_MS[kind]);
  }

  function burst(point: Point, { count, distance }: typeof BURSTS.small): void {
    // Effects are appended in order, so the first child is the oldest.
    while (layer.childElementCount > MAX_EFFECTS) layer.firstElementChild?.remove();
    add('ring', point);
    for (let index = 0; index < count; index++) {
      // Spreads the particles evenly around the circle, turned a little so that none flies exactly
      // sideways. The first of a small burst goes about 49 pixels right and 18 down.
      const angle = (2 * Math.PI * index) / count + 0.35;
      const flight = `--to: ${Math.cos(angle) * distance}px ${Math.sin(angle) * distance}px`;
      add('particle', point, `${flight}; --turn: ${index % 2 ? 35 : -30}deg; animation-delay: ${index * PARTICLE_GAP_MS}ms`);
    }
  }

  function mark(card: HTMLElement, name: 'node-enter' | 'generation-arrived'): void {
    card.classList.add(name);
    setTimeout(() => card.classList.remove(name), LIFE_MS[name]);
  }

  function arrive(card: HTMLElement): void {
    mark(card, 'generation-arrived');
    if (card.classList.contains('away')) return;
    const box = card.getBoundingClientRect();
    // A card wholly outside the window gets the class but no burst.
    if (overlaps(box, { x: 0, y: 0, width: innerWidth, height: innerHeight }))
      burst({ x: box.x + box.width / 2, y: box.y + box.height / 2 }, BURSTS.large);
  }

  function forget(): void {
    seen.clear();
    states.clear();
  }

  /** Forgets the cards that have left the board. The others stay known, so that their entrance isn't shown again. */
  function forgetAllBut(nodes: readonly CanvasNode[]): void {
    // Read before the memory is emptied. A card that had no element yet isn't in it, and so still
    // gets its entrance later.
    const shown = nodes.filter(({ id }) => seen.has(id));
    const kept = shown.flatMap(node => jobs.state(node) ?? []);
    forget();
    for (const { id } of shown) seen.add(id);
    for (const { id, status } of kept) states.set(id, status);
  }

  function pressed(event: PointerEvent): void {
    const counts = closest(event.target, '#canvasApp, dialog') && !closest(event.target, 'input, textarea, select, video, audio');
    if (counts && (event.button === 0 || event.button === 2)) burst(pointOf(event), event.button ? BURSTS.large : BURSTS.small);
  }

  function moved(event: PointerEvent): void {
    // No trail during a drag or over a card. The gap is measured in event times.
    if (event.buttons || event.timeStamp - lastTrail < TRAIL_GAP_MS || closest(event.target, '.node')) return;
    lastTrail = event.timeStamp;
    add('trail', pointOf(event));
  }

  document.addEventListener('pointerdown', pressed, { passive: true });
  elements.viewport.addEventListener('pointermove', moved, { passive: true });
  document.addEventListener('visibilitychange', () => document.hidden && layer.replaceChildren());
  // Forgetting the cards lets those of the next session enter with the effect again.
  onPageEvent(window, 'workspace:session-end', () => {
    layer.replaceChildren();
    forget();
  });

  return {
    sync(nodes) {
      for (const node of nodes) {
        const card = cards.elementOf(node.id);
        // Without an element the card isn't marked as seen, so a later sync shows its entrance.
        if (!card) continue;
        if (!seen.has(node.id)) mark(card, 'node-enter');
        seen.add(node.id);
        const job = jobs.state(node);
        const pending = job !== undefined && isPending(job);
        card.classList.toggle('is-generating', pending);
        card.classList.toggle('generation-failed', job?.status === 'failed');
        if (card.ariaBusy !== String(pending)) card.ariaBusy = String(pending);
        if (!job) continue;
        // A job first seen as completed counts as unchanged, so finished results don't burst when
        // a board opens. Only a change such as 'processing' to 'completed' does.
        if (job.status === 'completed' && (states.get(job.id) ?? job.status) !== job.status) arrive(card);
        states.set(job.id, job.status);
      }
      if (seen.size > MAX_SEEN) forgetAllBut(nodes);
    },
  };
}
