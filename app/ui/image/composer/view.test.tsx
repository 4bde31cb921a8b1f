/*
 * Presses the button of the drawn composer and counts the orders.
 */
import { render } from 'preact';
import { expect, test } from 'vitest';
import { passTime, startWorld } from '../../../../tests/image-world.ts';
import { IDS } from '../gallery/elements.ts';
import { ComposerView } from './view.tsx';

test('somebody who keeps pressing pays for one order; after a pause or a change, the button orders again', async () => {
  const world = await startWorld();
  const page = await world.open();
  page.composer.setPrompt('夜雨');
  render(<ComposerView {...page} />, document.body);
  const press = () => {
    document.getElementById(IDS.generate)?.click();
    return passTime(1_000);
  };
  // The presses are one second apart and each restarts the three-second pause, so it can't run out
  // within the loop.
  for (let second = 0; second < 8; second++) await press();
  expect(world.orders()).toHaveLength(1);
  await passTime(3_000);
  await press();
  expect(world.orders()).toHaveLength(2);
  // A changed prompt ends the pause at once, so no waiting is needed here.
  page.composer.setPrompt('晨雾');
  await press();
  expect(world.orders()).toHaveLength(3);
});
