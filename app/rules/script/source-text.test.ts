/*
 * Pins down how quotations are matched to a source, how the source is cut into citable spans, and
 * how a model's JSON answer is unwrapped.
 */
import { expect, test } from 'vitest';
import { modelJson, originalAssetQuote, scriptQuoteMismatchReason, scriptSourceSpans } from './source-text.ts';

const SOURCE = '沈青梧踮脚 摘下灯笼，转身进屋。\n陆无声立在阶下，一言不发';

// The second and third rows sit on either side of `SHORTEST_CORRECTED`: eight characters before
// the full stop are corrected to the source's comma, seven are not.
test.each([
  ['踮脚摘下\n灯笼', '踮脚 摘下灯笼'],
  ['青梧踮脚摘下灯笼。', '青梧踮脚 摘下灯笼，'],
  ['梧踮脚摘下灯笼。', undefined],
  ['沈青梧摘下灯笼', undefined],
  ['S0002：立在阶下', '立在阶下'],
  ['S0001：立在阶下', undefined],
])('looks up the quotation %j and gets %j', (quote, slice) => expect(originalAssetQuote(SOURCE, quote)).toBe(slice));

test('a refusal says whether only the punctuation differs', () => {
  expect(['灯笼、转身', '灯笼进屋'].map(quote => scriptQuoteMismatchReason(SOURCE, quote))).toEqual([
    'punctuation_difference',
    'not_in_source',
  ]);
});

test('spans never cut a character in half, and blank lines get no span', () => {
  // The emoji takes two code units, so 239 + 2 would pass 240 and the first span stops early.
  const spans = scriptSourceSpans(`  \n${'字'.repeat(239)}😀${'字'.repeat(250)}`);
  expect(spans.map(({ id, text, start }) => `${id} ${start} ${text.length}`)).toEqual([
    'S0001 3 239',
    'S0002 242 240',
    'S0003 482 12',
  ]);
});

test('accepts JSON alone or as one fenced block', () => {
  expect(['{"a":1}', '```JSON\n{"a":1}\n```', '```{"a":1}```'].map(modelJson)).toEqual(Array(3).fill({ a: 1 }));
  expect(() => modelJson('```json\n{}\n```\n以上')).toThrow();
});
