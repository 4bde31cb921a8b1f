/*
 * Opens the model dialog for three shots, leaves one out through its checkbox and follows the
 * button of the reminder about unbound assets.
 */
import { expect, test, vi } from 'vitest';
import type { VideoServiceModel } from '../../../kit/contracts/video.ts';
import { chooseBatchModel } from './model-dialog.tsx';

const MODEL = {
  id: 'a',
  name: 'A',
  durations: [5],
  ratios: ['16:9'],
  variants: [{ resolution: '720p', costs: {} }],
  billingMode: 'second',
} as unknown as VideoServiceModel;

test('the button that names a shot opens this shot, also after other shots were left out', async () => {
  const look = vi.fn();
  const initial = { model: 'a', resolution: '720p', ratio: '16:9', duration: 5, concurrency: 1 };
  const chosen = chooseBatchModel([MODEL], initial, {
    count: 3,
    unbound: { numbers: [1, 3], look },
    earlier: { numbers: [1], leaveOut() {} },
  });
  // Leaving out shot 1 shrinks the unbound numbers from 1 and 3 to 3. The button names shot 3 only
  // after the next render, so the test waits for it.
  document.querySelector<HTMLInputElement>('#batchModelEarlier input')?.click();
  const button = await vi.waitUntil(() =>
    [...document.querySelectorAll('button')].find(({ textContent }) => textContent === '查看第 3 镜'),
  );
  button.click();
  expect(await chosen).toBeUndefined();
  expect(look).toHaveBeenCalledWith(3);
});
