/*
 * Tests the asset catalog, the @ references in shot prompts, and the texts that describe a
 * character and its voice. The first group builds small drafts, changes them through the episodes'
 * `assets`, and looks at the catalog behind them. The second shares a base version and a red
 * version of one character, and follows references from finding them to the text that is sent.
 */
import { describe, expect, it } from 'vitest';
import { characterProfileText, voiceDirection } from './asset-profile.ts';
import {
  appearanceAssets,
  assertSingleVersions,
  assetLabel,
  assetTransaction,
  bindSharedAssets,
  newAssetVersion,
} from './catalog.ts';
import {
  applyStudioShotReferences,
  checkStudioManualReferences,
  studioReferenceDelivery,
  studioShotReferences,
} from './shot-references.ts';
import { assetOf, draftOf, episodeOf } from './test-drafts.ts';

describe('the catalog', () => {
  it('takes over assets from episodes in the old format, and stores each asset only once', () => {
    const first = assetOf('林雪');
    const draft = draftOf(
      episodeOf('甲', { assets: [first] }),
      episodeOf('乙', { assets: [{ ...first, evidence: ['乙'] }, assetOf('林 雪')] }),
    );
    // The second episode's copy of `first` differs only in its quotes, so it isn't stored again. 林
    // 雪 has another id but counts as the same character, so it becomes version 2 under the first
    // one's identity.
    expect(draft.projectAssets?.map(asset => [asset.identityId, asset.versionName])).toEqual([
      [first.id, '基础版'],
      [first.id, '历史版本 2'],
    ]);
    expect(appearanceAssets(draft, draft.episodes[1])[0]?.evidence).toEqual(['乙']);
    const copy = structuredClone(draft);
    // The clone has lost the hidden `assets` getters, and must be bound again before its episodes
    // can read the catalog.
    expect(copy.episodes.some(episode => 'assets' in episode)).toBe(false);
    expect(bindSharedAssets(copy).episodes[0]?.assets?.[0]).toBe(copy.projectAssets?.[0]);
    // The same id with a different age is a conflict, because neither record can be chosen without
    // losing the other.
    expect(() => draftOf(episodeOf('甲', { assets: [first] }), episodeOf('乙', { assets: [{ ...first, age: '老' }] }))).toThrow(
      '编号冲突',
    );
  });

  it('changes when an episode’s assets change, and can be restored', () => {
    const [one, two] = [episodeOf('甲'), episodeOf('乙')];
    const draft = draftOf(one, two);
    const base = assetOf('林雪', { libraryId: 'picture', voiceId: 'voice' });
    one.assets = [base];
    // Taken while the catalog holds only `base` and the second episode has no assets.
    const undo = assetTransaction(draft, two);
    const red = newAssetVersion(base, ' 红衣 ');
    // A known id replaces the catalog's record, so the new age also shows in the first episode.
    // `red` is new and is appended.
    two.assets = [{ ...base, age: '十八' }, red];
    expect(red).toMatchObject({ identityId: base.id, identityReferenceId: base.id, voiceId: 'voice' });
    expect(red.libraryId).toBeUndefined();
    expect(two.assetRefs).toEqual([base, red].map(({ id }) => ({ assetId: id, evidence: [], manual: true })));
    expect(one.assets[0]?.age).toBe('十八');
    expect(() => assertSingleVersions([base, red])).toThrow('「林雪」的多个版本');
    // Brings back the original `base`, which has no age, because the edit above was made on a
    // copy.
    undo();
    expect([draft.projectAssets, two.assets]).toEqual([[base], []]);
    // Removing an asset from an episode ends its appearance there, but leaves the catalog alone.
    one.assets = [];
    expect(draft.projectAssets).toEqual([base]);
  });

  it.each([
    ['基础版', '林雪'],
    ['红衣', '林雪红衣版'],
    ['林雪少年版', '林雪少年版'],
    ['历史版本 2', '林雪历史版本 2'],
  ])('labels the version %s', (versionName, label) => expect(assetLabel({ name: '林雪', versionName })).toBe(label));
});

describe('prompts', () => {
  const base = assetOf('林雪', { versionName: '基础版' });
  const red = { ...newAssetVersion(base, '红衣'), stored: { name: '林雪 红衣' } };
  const referenced = (text: string) => studioShotReferences([base, red], text).map(ref => ref.asset);

  // A mention counts once each time it occurs, but not inside closed quotation marks, even across
  // a line break, nor beside words that say the asset isn't seen. An unclosed quotation mark hides
  // nothing, and an unknown name is ignored.
  it.each([
    ['@林雪 走进大殿', [base]],
    ['@林雪红衣版@{林雪 · 红衣}', [red, red]],
    ['他说“不要😀走”@林雪 回头', [base]],
    ['“没有结尾，@林雪', [base]],
    ['“@林雪”「甲\n@林雪」"@林雪"', []],
    ['不出现：@林雪', []],
    ['@林雪 不出现', []],
    ['（@林雪 仅在对白中被提到）', []],
    ['Negative Prompt：雨，@林雪', []],
    ['她想起@林雪', []],
    ['@某人', []],
  ])('references are found correctly in %j', (text, expected) => expect(referenced(text)).toEqual(expected));

  it('references choose the asset version, and are sent with the name of its image in the library', () => {
    const text = '@林雪红衣版 回头，“@林雪红衣版”';
    const refs = studioShotReferences([base, red], text);
    const hall = assetOf('大殿', { kind: 'scene' });
    // `red` takes the place of `base`, which has the same identity, while the unrelated scene
    // stays.
    expect(applyStudioShotReferences([base, hall], refs)).toEqual([hall, red]);
    expect(studioReferenceDelivery(text, refs)).toBe('@{林雪 红衣} 回头，“@林雪红衣版”');
    expect(() => checkStudioManualReferences([base], refs)).toThrow('「林雪红衣版」的 @');
    expect(() => studioShotReferences([base, assetOf('林雪')], '@林雪')).toThrow('有同名资产');
  });

  it('a character and its voice are described', () => {
    expect(characterProfileText({ ...base, gender: 'female', age: '十八岁', role: 'lead' })).toBe('女性；年龄设定：十八岁；主角');
    const voiced = { ...base, voiceId: 'voice' };
    // The first voice has the default speed and no text, so it adds no line.
    expect(voiceDirection([voiced, { ...voiced, voiceSpeed: 1.2 }])).toBe('角色「林雪」音色参考：目标语速 1.2 倍；');
  });
});
