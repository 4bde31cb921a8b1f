/*
 * Opens a page, changes the configuration that its cloud returns, and checks what becomes of the
 * choices made before.
 */
import { expect, test } from 'vitest';
import { startWorld } from '../../../../tests/image-world.ts';

test('a tier that lacks the chosen ratio uses the nearest one; a ratio set by the studio is kept and has no size', async () => {
  const world = await startWorld();
  const { settings, composer, bridge } = await world.open();
  composer.choose({ ratio: '16:9' });
  composer.slot.reference = { url: '/api/uploaded-image/uploads/a.png', name: 'a' };
  // Measured by logarithm from 16:9, 4:3 is 0.29 away, 1:1 is 0.58 and 3:4 is 0.86, so 4:3 is
  // chosen.
  const sizes = { '1:1': '9x9', '4:3': '4x3', '3:4': '3x4' };
  world.cloud.arm('image.config', { settings: { resolutions: undefined, sizes, referenceEnabled: false } });
  await settings.loadImageConfig();
  expect([settings.choices.ratio, settings.selectedImageSize, composer.slot.reference]).toEqual(['4:3', '4x3', null]);
  expect(bridge.studioOptions('16:9')).toMatchObject({ ratio: '16:9', size: '' });
});
