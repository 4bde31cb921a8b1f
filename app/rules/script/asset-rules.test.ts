/*
 * Checks how script assets are recognised, merged and described, how a script is cut into chunks,
 * and what a failed extraction reports. The tests call the rules directly with small literal
 * inputs. Many expectations hold the exact Chinese wording, so a changed prompt or message needs a
 * change here as well.
 */
import { describe, expect, it } from 'vitest';
import { type AssetFacts, consolidateAssets, sameAsset, validateAssetDesign } from './asset-identity.ts';
import { assetPrompt, isolatedAssetPrompt } from './asset-prompts.ts';
import { extractionFailure } from './extraction-failure.ts';
import { mergeAssets, splitScript } from './script-chunks.ts';

/**
 * The id and the only evidence repeat the name, so a merged asset shows which inputs it came from
 * and in which order.
 */
const named =
  (kind: string) =>
  (name: string, ...aliases: string[]): AssetFacts => ({ id: name, kind, name, aliases, evidence: [name] });
const [scene, character] = [named('scene'), named('character')];

describe('identity', () => {
  // Full-width letters, spaces and case don't count: both names become 'annlee'. '宫门外长廊' is
  // shortened to '宫外长廊' and so meets the alias. The last two pairs share a name but differ: one is
  // outside and the other inside, or the shared name is only an alias on both sides.
  it.each([
    [character('阿青', '青儿'), character('青儿'), true],
    [character('Ａｎｎ Lee'), character('annlee'), true],
    [character('长剑'), named('prop')('长剑'), false],
    [scene('宫门外长廊'), scene('回廊', '宫外长廊'), true],
    [scene('皇宫殿外', '皇宫殿内'), scene('皇宫殿内'), false],
    [scene('大殿', '皇宫'), scene('花园', '皇宫'), false],
  ])('%j and %j are the same asset: %s', (a, b, same) => expect(sameAsset(a, b)).toBe(same));

  it('keeps a short name separate if it fits two assets, and merges it if it fits only one', () => {
    // The five-character name is handled first, then '皇宫大殿', and '皇宫' last. By then it fits both
    // kept scenes, so it stays separate, and sorting by position restores the input order.
    const twice = consolidateAssets([scene('皇宫'), scene('皇宫大殿', '皇宫'), scene('皇宫后花园', '皇宫')]);
    expect(twice.map(asset => asset.name)).toEqual(['皇宫', '皇宫大殿', '皇宫后花园']);

    const inputs = [scene('皇宫'), scene('皇宫后花园'), scene('皇宫大殿', '皇宫')];
    const before = structuredClone(inputs);
    // Without the alias on '皇宫后花园', only '皇宫大殿' fits. It takes over position 0 from '皇宫' and so
    // moves to the front, with its own evidence first.
    expect(consolidateAssets(inputs)).toMatchObject([{ id: '皇宫大殿', evidence: ['皇宫大殿', '皇宫'] }, { id: '皇宫后花园' }]);
    // Merging changes its target, so this guards the copy that `consolidateAssets` makes of each
    // asset it keeps.
    expect(inputs).toEqual(before);
  });

  it('lets a later result raise a role but not lower it, and never changes a role that the user chose', () => {
    // Both names are equally long and the sort is stable, so `first` is always the target and the
    // second asset is merged into it.
    const roleAfter = (first: Partial<AssetFacts>, role: AssetFacts['role']) =>
      consolidateAssets([
        { ...character('林雪'), ...first },
        { ...character('林雪'), role, roleReason: '后' },
      ]).map(asset => [asset.role, asset.roleReason])[0];
    expect(roleAfter({ role: 'supporting', roleReason: '先' }, 'extra')).toEqual(['supporting', '先']);
    expect(roleAfter({ role: 'supporting', roleReason: '先' }, 'lead')).toEqual(['lead', '后']);
    // The reason stays undefined too: a role chosen by the user doesn't take over the model's
    // reason.
    expect(roleAfter({ role: 'extra', roleEdited: true }, 'lead')).toEqual(['extra', undefined]);
  });

  it('refuses a design that is incomplete or too long', () => {
    validateAssetDesign(undefined);
    // These two calls pass by not throwing. 1800 characters is the longest prompt allowed, and
    // 1801 below is the first refused.
    validateAssetDesign({ prompt: '红'.repeat(1800), notes: '补' });
    for (const design of [null, [], { prompt: '红'.repeat(1801), notes: '补' }, { prompt: '以已知描述为准', notes: '补' }])
      expect(() => validateAssetDesign(design)).toThrow('资产视觉设计不完整，请重新提取');
  });
});

describe('prompts', () => {
  it('begin with the style, and say what is unknown about a character', () => {
    expect(assetPrompt({ kind: 'character', name: '林雪', description: '身材高大' }, '水墨').split('\n')).toEqual([
      '水墨',
      '人物设定参考图，全身，完整展示形象，简洁背景。',
      '资产：林雪。',
      '剧本视觉描述：身材高大',
      expect.stringMatching(/^长相与体态：以已知描述为准/),
      expect.stringMatching(/^服装与配饰：以已知描述为准/),
      expect.stringMatching(/单一画面，无水印、无文字标注。$/),
    ]);
  });

  it('leave people out if the asset is a prop', () => {
    const prompt = isolatedAssetPrompt({ kind: 'prop', name: '剑', description: '铜制长剑，剑柄缠红绳。侠客手持长剑站在门口' });
    expect(prompt.split('\n')[1]).toBe('道具外形与材质：铜制长剑，剑柄缠红绳');
  });
});

describe('chunks', () => {
  // The text has 25,000 characters wherever the break is, so the starts differ only because of the
  // break.
  const withBreak = (at: number) => `${'字'.repeat(at)}\n${'字'.repeat(24_999 - at)}`;
  // A full chunk has 10,000 characters and the next one starts 400 before its end. A break at 7000
  // ends the chunk at 7001, so the next starts at 6601. A break at 10,000 still counts and gives
  // 9601; one at 4000 is too early and is ignored.
  it.each([
    ['字'.repeat(25_000), [0, 9600, 19_200]],
    [withBreak(7000), [0, 6601, 16_201]],
    [withBreak(10_000), [0, 9601, 19_201]],
    [withBreak(4000), [0, 9600, 19_200]],
  ])('ends a chunk after a line break in its second half, otherwise at full length (%#)', (text, starts) =>
    expect(splitScript(text).map(chunk => chunk.start)).toEqual(starts),
  );

  it('lists each place of a quote once, even if it is in the overlap of two chunks', () => {
    const text = '林雪来了\n雨\n林雪走了';
    // '别处' isn't in the text, so it must leave no entry.
    const found = [{ kind: 'character', name: '林雪', evidence: ['林雪', '别处'] }] as const;
    const list = mergeAssets([], found, { start: 0, text }, text);
    // The alias '林 雪' matches once its space is removed. This chunk starts at 5 and has the quote
    // at 2, which is place 7 again, so no third entry may appear.
    mergeAssets(list, [{ ...found[0], name: '雪儿', aliases: ['林 雪'] }], { start: 5, text: text.slice(5) }, text);
    expect(list).toHaveLength(1);
    expect(list[0]?.evidence).toEqual([
      { quote: '林雪', offset: 0, line: 1 },
      { quote: '林雪', offset: 7, line: 3 },
    ]);
  });
});

describe('a failed extraction', () => {
  const failure = (error: object) => extractionFailure(error, { index: 0, total: 3 }, { requestId: 'R' });
  // 'constructor' is a name that every plain object inherits; it must not pass for a known code.
  it.each([
    ['upstream_timeout', true, false],
    ['insufficient_credits', true, false],
    ['script_request_missing', false, true],
    ['request_conflict', false, false],
    ['constructor', false, false],
    [undefined, false, false],
  ])('after the error %s, a new request is allowed: %s; sending the same one again: %s', (code, retryable, resubmit) =>
    expect(failure({ code })).toMatchObject({ retryable, resubmit }),
  );

  it('tells why quotes were refused', () => {
    // The repeated reason must give one sentence, not two, and the total of 5000 is shown as 4000.
    const issues = [{ reason: 'punctuation_difference' }, { reason: 'other' }, { reason: 'punctuation_difference' }];
    expect(
      failure({ code: 'invalid_upstream', details: { type: 'source_evidence_mismatch', total: 5000, issues } }).message,
    ).toBe(
      '第 1 / 3 批：引用原文校验失败，未接受不实引用。 共 4000 处。标点与原文不同。核对原文或选择其他推理模型后，点击“重试本批”；将重新调用模型，不会自动重试。 已保存原文及 0 批进度。原请求编号：R',
    );
  });
});
