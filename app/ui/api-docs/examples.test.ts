/*
 * Checks the catalogue filter, the cost estimate and the generated request with one sample model
 * row.
 */
import { expect, test } from 'vitest';
import { catalogModels, curlExample, examplePayload, modelFacts } from './examples.ts';

const ROW = {
  id: "it's",
  billing_mode: 'per_second',
  durations: ['15'],
  resolutions: [{ resolution: '720p', price: 0.18, apiPrice: null }, { value: '4k' }],
};

test('makes examples only for offered models and resolutions with a price, and escapes quotes for the shell', () => {
  // The text '0' still means not archived; the other three rows must be dropped.
  const rows = [{ archived: '0' }, { archived: '1' }, { apiEnabled: false }, { modelEnabled: 0 }].map(more => ({
    ...ROW,
    ...more,
  }));
  const [model, ...others] = catalogModels(rows);
  expect(others).toEqual([]);
  // 0.18 per second for 15 seconds is 2.7.
  expect(modelFacts(model!, '720p', 15)).toContain('预计 2.7 余额');
  expect(curlExample('https://site.example', examplePayload(model, '720p', '15', '1:1'))).toContain(`"model": "it'"'"'s"`);
  // The 4k tier has no price, so it is not listed.
  expect(() => examplePayload(model, '4k', 15, '1:1')).toThrow('完整参数');
  expect(() => examplePayload({ ...model!, requiresMedia: true, maxImages: 0 }, '720p', 15, '1:1')).toThrow('未配置可用素材类型');
});
