/*
 * Draws the screenplay components into detached elements and checks the text they show. A table of
 * lines covers what goes into the margin. The other test clicks the confirm button of a panel with
 * a hand-made studio, changes the episode's state and draws the same panel again.
 */
import { render } from 'preact';
import { expect, test, vi } from 'vitest';
import type { PageParts } from '../page/parts.ts';
import { Line, ScreenplayPanel } from './screenplay.tsx';

test.each([
  ['老霍（低声）：快走。', '老霍（低声）：'],
  ['沈青梧：让开。', '沈青梧：'],
  ['△ 雪又落下来。', '△ '],
  ['他说（很轻）让开。', undefined],
])('puts only a scene number, an action mark or a speaker in the margin: "%s"', (text, head) => {
  const sheet = document.createElement('div');
  render(<Line text={text} />, sheet);
  // The second value shows that splitting a line loses no character; the first is undefined when
  // no `span` was drawn.
  expect([sheet.querySelector('span')?.textContent, sheet.textContent]).toEqual([head, text]);
});

test('the error of a failed confirmation disappears when the screenplay is confirmed', async () => {
  const adaptation = { applied: true, reviewConfirmed: false };
  const confirmReview = async () => {
    throw new Error('保存失败');
  };
  const studio = {
    episode: () => ({ id: 'e', title: '第一集', script: '△ 雪落。', inputKind: 'novel', adaptation }),
    draft: () => ({ id: 'd' }),
    locked: () => false,
    plugins: { adaptation: { busy: () => false, confirmReview }, workbench: { takeReveal: () => false } },
  } as unknown as PageParts['studio'];
  const page = document.createElement('div');
  const draw = () => render(<ScreenplayPanel studio={studio} />, page);
  const error = () => page.querySelector('[role="alert"]')?.textContent;
  draw();
  page.querySelector<HTMLElement>('#screenplayConfirm')!.click();
  await vi.waitFor(() => expect(error()).toBe('保存失败'));
  // The panel's key stays `d e false`, so the component keeps its state and the note has to be
  // cleared by its own effect.
  adaptation.reviewConfirmed = true;
  draw();
  await vi.waitFor(() => expect(error()).toBeUndefined());
  expect(page.textContent).toContain('剧本已确认');
});
