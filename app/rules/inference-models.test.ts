import { expect, test } from 'vitest';
import { isReasoningModel, modelChoices } from './inference-models.ts';

test.each([
  ['my-writer-2', true],
  ['videos-reader', true],
  ['sd35', true],
  ['wanda', true],
  [' Vendor/IMAGE-1 ', false],
  ['sd_3.5', false],
  ['wan2.1', false],
  ['text-embedding_large', false],
  ['chat.audio', false],
  [' ', false],
  [undefined, false],
])('%s is a text model: %s', (id, expected) => expect(isReasoningModel(id)).toBe(expected));

test('a list starts with the chosen model, and shows prices only if the input and output prices are both numbers', () => {
  const catalog = [
    { id: 'a', name: '甲', billingUnit: 'tokens', inputPrice: 0.5, outputPrice: 8 },
    { id: 'b', billingUnit: 'tokens', inputPrice: 2 },
  ];
  expect(modelChoices('b', ['a', '', 'b', 'x-video', 7], catalog)).toEqual([
    { value: 'b', label: 'b · Token 价格待配置' },
    { value: 'a', label: '甲 · 输入 0.5 / 输出 8 余额／百万 Token' },
  ]);
});
