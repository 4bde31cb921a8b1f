/*
 * Checks how an asset's prompt is put together and what replaces its default parts.
 */
import { expect, test } from 'vitest';
import { assetPromptBody, imageAssetPrompt, type PromptedAsset } from './prompts.ts';

/**
 * Both "黑发，红簪" and "黑发 红簪" reduce to the key "黑发红簪", so only the first is kept.
 */
const ASSET: PromptedAsset = { kind: 'character', name: '沈青梧', visual: { appearance: ['黑发，红簪；黑发 红簪。高挑'] } };

test('lists each fact once, and uses the name in place of a missing description', () => {
  const body = assetPromptBody(ASSET);
  expect(body).toContain('\n明确外形：黑发，红簪；高挑。\n剧本参考资料');
  expect(body).toContain('画面）：沈青梧。');
});

// Only the first line, the composition, may differ; `rest` must stay the same.
test('a category prompt replaces the composition, and an edited text replaces all defaults', () => {
  const [first, ...rest] = imageAssetPrompt(ASSET).split('\n');
  expect(first).toContain('三视图');
  expect(imageAssetPrompt(ASSET, ' 水墨 ', { character: ' 半身 ' }).split('\n')).toEqual(['水墨', '半身', ...rest]);
  expect(imageAssetPrompt({ ...ASSET, promptEdited: true, prompt: ' 我的 ' })).toBe('我的');
});
