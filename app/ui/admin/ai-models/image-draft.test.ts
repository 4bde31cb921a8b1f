/*
 * Checks the round trip from stored image settings to form texts and back to the request body,
 * including when the API key must be typed again.
 */
import { expect, test } from 'vitest';
import { imageBody, imageDraftOf } from './image-draft.ts';

const tier = (enabled: boolean, price: number) => ({
  enabled,
  price,
  model: '',
  sizes: { '1:1': '2048x2048', '5:4': '1280x1024' },
});
const SAVED = {
  provider: 'openai',
  endpoint: 'https://one.example/v1',
  apiKeyConfigured: true,
  resolutionPricingSupported: true,
  resolutionSettings: { '1k': tier(false, 0), '2k': tier(true, 0.3) },
};

test('saving without edits keeps the tiers, and the first enabled tier is the main one', () => {
  expect(imageBody(imageDraftOf(SAVED), SAVED)).toMatchObject({ apiKey: '', price: 0.3 });
  // The disabled 1k tier survives because its price 0 becomes the text '0', which counts as a
  // price; 5:4 survives although no preset has it.
  expect(imageBody(imageDraftOf(SAVED), SAVED).resolutionSettings).toEqual(SAVED.resolutionSettings);
});

test('a new address needs the key again, and a switch to Cloudflare clears the stored key', () => {
  const draft = imageDraftOf(SAVED);
  expect(() => imageBody({ ...draft, endpoint: 'https://two.example/v1' }, SAVED)).toThrow('请重新填写 API Key');
  expect(imageBody({ ...draft, provider: 'cloudflare', apiKey: 'typed' }, SAVED)).toMatchObject({
    clearApiKey: true,
    apiKey: '',
  });
});

test('settings of an older cloud are shown with their only tier, but cannot be saved', () => {
  const old = { price: 0.1, sizes: { '1:1': '1024x1024' } };
  const shown = imageDraftOf(old).tiers.map(({ enabled, sizes }) => [enabled, sizes.filter(size => size.chosen).length]);
  // 1k has the one stored ratio; without stored sizes, 2k ticks its seven presets and 4k only its
  // two wide ones.
  expect(shown).toEqual([
    [true, 1],
    [false, 7],
    [false, 2],
  ]);
  expect(() => imageBody(imageDraftOf(old), old)).toThrow('尚未支持分档定价');
});
