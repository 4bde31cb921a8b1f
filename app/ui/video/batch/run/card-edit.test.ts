/*
 * Checks how `shotOfCard` turns numbered tags back into library names, drops leading rows that
 * only list references, and removes the fixed prompt from the end. The cases share their
 * references, so the expected selection is the same whatever the prompt mentions.
 */
import { expect, test } from 'vitest';
import type { ReferenceImageItem, ReferenceMediaItem } from '../../tasks/record.ts';
import { shotOfCard } from './card-edit.ts';

/**
 * Position gives the number: 昼=夜 is third, hence 图3. Without `assetId`, the expected id is built
 * from `id`.
 */
const images = [
  { id: 'a', assetId: 'inn', name: '临江客栈' },
  { id: 'b', name: '沈青梧，红衣' },
  { id: 'd', name: '昼=夜' },
] as ReferenceImageItem[];
const media = [{ id: 'c', assetId: 'voice', type: 'audio', name: '旁白' }] as ReferenceMediaItem[];

test.each([
  [
    '图片参考：临江客栈=@图1，沈青梧，红衣=@图2\n音色参考：旁白=@旁白\n@图1 里，@图2 走来。',
    '@临江客栈 里，@{沈青梧，红衣} 走来。',
  ],
  ['图片参考：临江客栈=@图1，昼=夜=@图3，a=b=\n@图3 交替。', '@{昼=夜} 交替。'],
  ['图片参考：夜色\n雨停了。\n不出字幕', '图片参考：夜色\n雨停了。'],
  ['图片参考：临江客栈=@图1 的夜里\n雨停了。', '图片参考：临江客栈=@临江客栈 的夜里\n雨停了。'],
  ['图片参考：临江客栈=@图1，斗笠客=\n雨停了。', '雨停了。'],
  ['雨停了。\n图片参考：临江客栈=@图1', '雨停了。\n图片参考：临江客栈=@临江客栈'],
])("turns a card's edited prompt %j into the text of its shot", (prompt, text) => {
  expect(shotOfCard({ prompt, fixedPrompt: '不出字幕', images, media })).toEqual({
    text,
    selection: [
      { assetId: 'inn', name: '临江客栈' },
      { assetId: 'manual-b', name: '沈青梧，红衣' },
      { assetId: 'manual-d', name: '昼=夜' },
      { assetId: 'voice', name: '旁白' },
    ],
  });
});
