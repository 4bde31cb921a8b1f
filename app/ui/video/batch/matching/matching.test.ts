/*
 * Checks how names in a prompt are matched to assets, first by calling the matching rule directly
 * and then by pressing the trial's buttons on the page. The second test carries one prompt through
 * two rounds: the sample assets are refused, then library pictures replace them and reach `apply`.
 * Its steps therefore depend on their order.
 */
import { expect, test, vi } from 'vitest';
import { type MatchMode, matchReferenceCandidates } from '../../../../rules/reference-matching.ts';
import type { PageAsset } from '../../assets/state.ts';
import { referenceMatchLab } from './lab-dialog.tsx';

/**
 * Two assets share the alias 剑客 and two share the name 门, so neither word can point to a single
 * asset.
 */
const ASSETS = [
  { name: '林川', aliases: ['林公子', '剑客'] },
  { name: '林川·黑衣', aliases: ['剑客'] },
  ...['Ann', '剑', '雨 夜', '门', '门'].map(name => ({ name })),
].map((asset, index) => ({ id: `a${index}`, ...asset }));

// In the first row the longer name wins over the 林川 inside it, and Anna doesn't count as Ann. In
// the last row only the strict names are looked up, and 林公子 is missing because aliases don't
// count.
test.each<[string, MatchMode, string[], string[]]>([
  ['林川·黑衣走来，Anna 拔剑', 'full', ['林川·黑衣'], []],
  ['林公子与 ann，剑。剑客', 'full', ['Ann', '林川', '剑'], ['剑客 ambiguous']],
  ['林川 @{雨 夜} @图1，图片2=@，@门 @门 @路人', 'explicit', ['雨 夜'], ['门 ambiguous', '路人 missing']],
  ['@Ann', 'strict', ['林川'], ['林公子 missing']],
])('finds the assets that %j names in mode %s', (text, mode, matches, issues) => {
  const result = matchReferenceCandidates(text, ASSETS, { mode, strictNames: ['林川', '林公子'] });
  expect(result.matches.map(({ asset }) => asset.name)).toEqual(matches);
  expect(result.issues.map(({ name, status }) => `${name} ${status}`)).toEqual(issues);
});

test('the trial applies only library pictures that are still ticked', async () => {
  const library: PageAsset[] = ['林川', '竹林'].map(name => ({ id: name, name }));
  const apply = vi.fn();
  const target = {
    segments: () => [],
    markers: () => ({}),
    assets: () => library,
    reloadAssets: async () => {},
    isLocked: () => false,
  };
  referenceMatchLab({ ...target, apply })();
  const press = (text: string) => [...document.querySelectorAll('button')].find(button => button.textContent === text)?.click();
  const status = () => document.querySelector('[role="status"]')?.textContent;
  for (const text of ['载入示例', '测试关联']) press(text);
  // The three segments match 3, 2 and 3 pictures. In the second, 林川 and his alias 林公子 count as
  // one.
  expect(status()).toContain('测试完成：3 段，共 8 次图片匹配，0 项待处理。');
  press('应用到自动运行');
  await vi.waitFor(() => expect(status()).toContain('示例不能用于生成'));

  for (const text of ['读取当前图片资产', '测试关联']) press(text);
  document.querySelector<HTMLElement>('[type="checkbox"]')?.click();
  press('应用到自动运行');
  await vi.waitFor(() => expect(apply).toHaveBeenCalled());
  // The library lacks 青霜剑, so each segment matches 2 pictures. Unticking the first checkbox leaves
  // 1 in the first segment.
  expect(apply.mock.lastCall?.[0].parts.map(({ images }: { images: PageAsset[] }) => images.length)).toEqual([1, 2, 2]);
});
