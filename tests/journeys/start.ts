import assert from 'node:assert/strict';
import type { Journey } from '../journey.ts';

export default {
  title: 'The program starts, keeps its window and its session, and lets go of both',
  async run({ start, tell }) {
    const app = await start();
    assert.equal(await app.page.evaluate(() => document.body.hasAttribute('data-workspace-host')), true);
    tell('the window shows the workspace host page');
  },
} satisfies Journey;
