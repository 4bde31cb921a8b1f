/*
 * Checks that effects are neither repeated nor lost when the memory of known cards overflows. One
 * element and one job object stand for the card 'kept' throughout, so changing the job's status
 * between two syncs plays the arrival of its result.
 */
import { expect, test, vi } from 'vitest';
import type { CanvasNode } from '../board/document.ts';
import type { Jobs } from '../jobs/index.ts';
import type { CardBoxes } from './card-boxes.ts';
import { createCanvasMotion } from './motion.ts';

vi.mock('../page/elements.ts', () => ({
  elements: { effects: document.createElement('div'), viewport: document.createElement('div') },
}));

test('the entrance of a card and the arrival of its result are shown once, even after thousands of other cards', () => {
  vi.useFakeTimers();
  const card = document.createElement('div');
  const job = { id: 'job', status: 'processing' };
  const motion = createCanvasMotion(
    { elementOf: (id: string) => (id === 'kept' ? card : document.createElement('div')) } as unknown as CardBoxes,
    { state: ({ id }) => (id === 'kept' ? job : undefined) } as Jobs,
  );
  const sync = (...ids: string[]) => motion.sync(ids.map(id => ({ id }) as CanvasNode));
  sync('kept');
  expect(card.className).toContain('node-enter');
  vi.runAllTimers();
  // Together with 'kept' these are 2501 cards, one above the limit, so the memory is rebuilt here
  // and must keep the card and its status.
  sync('kept', ...Array.from({ length: 2500 }, (_, index) => `other-${index}`));
  job.status = 'completed';
  sync('kept');
  // Compares the whole class, so a second entrance would fail the test too.
  expect(card.className).toBe('generation-arrived');
  vi.useRealTimers();
});
