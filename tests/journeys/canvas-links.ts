// Adds two cards with the tool bar, and draws a link between them with the mouse, in windows of several sizes.
import assert from 'node:assert/strict';
import { act, middleOf, openCanvas, saved, storedBoard } from '../canvas-page.ts';
import type { Journey } from '../journey.ts';

const SIZES = [
  [960, 680],
  [1280, 800],
  [1440, 940],
] as const;

export default {
  title: 'A link can be drawn from a card to its neighbour in small and large windows',
  async run({ start, tell }) {
    const app = await start({ as: 'demo' });
    await app.request('POST', '/api/library/projects', { id: 'inn', name: '临江客栈' });
    const page = await openCanvas(app, 'inn');
    const { mouse } = app.page;
    for (const [width, height] of SIZES) {
      await app.page.setViewport({ width, height });
      await act(page, 'new');
      await saved(page);
      for (const type of ['image', 'video']) await act(page, type, '#toolBar');
      const target = await middleOf(page, '[data-type="video"]');
      const port = await middleOf(page, '[data-type="image"] [data-port="out"]');
      await mouse.move(port.x, port.y);
      await mouse.down();
      await mouse.move(target.x, target.y, { steps: 5 });
      await mouse.up();
      // Drawing a link selects the card where it starts. When the link is finished, that card's settings appear.
      await page.waitForSelector('#nodeInspector', { visible: true });
      assert.equal((await storedBoard(page)).edges.length, 1, `${width} × ${height}`);
      await act(page, 'boards', '#canvasHeader');
    }
    tell(SIZES.map(([width, height]) => `${width} × ${height}`).join(', '));
  },
} satisfies Journey;
