/*
 * Checks how names in a shot's text become assets, and how a draft becomes the payload for the
 * batch. The matching table calls the matcher directly, while the later tests go through
 * `handOver`, which builds a one-episode draft around the given shots. Refusals are compared by a
 * part of their message, because it tells the user what to do. The last test also sends a payload
 * and leaves it waiting in the inbox.
 */
import { expect, it, vi } from 'vitest';
import type { LibraryAsset } from '../../../kit/contracts/projects.ts';
import type { StudioAsset, StudioShot } from '../../core/types.ts';
import { imageIdentity } from '../images/character-reference.ts';
import { asset, draftWith, item, versionOf } from '../test-studio.tsx';
import { sendStudioBatch, studioBatchPayload } from './payload.ts';
import { matchStudioShotAssetsWithContext } from './shot-assets.ts';

const scene = (name: string, more = {}) => asset(name, { kind: 'scene', ...more });
const [xue, inn] = [asset('林雪'), scene('客栈', { evidence: ['檐下挂着灯'] })];
/**
 * The names overlap on purpose. 林雪 is the beginning of 林雪儿, and 儿时雨 begins with the last character
 * of 林雪儿 but is a prop. Kinds are matched separately, so that overlap isn't an error.
 */
const CAST = [xue, asset('林雪儿'), asset('Ann'), asset('儿时雨', { kind: 'prop' }), inn, scene('长街')];

// Results follow the order of CAST, not of the text. In the eighth row the quoted 长街 isn't
// selected, but it still counts as found, so the evidence 檐下挂着灯 no longer brings in 客栈. In the
// last row one heading names two places, so no scene is taken from it.
it.each([
  ['林雪儿走来', [], ['林雪儿']],
  ['林雪儿走向林雪', [], ['林雪', '林雪儿']],
  ['林雪儿时雨', [], ['林雪儿', '儿时雨']],
  ['Anna、ann_2', [], []],
  ['ＡＮＮ笑了', [], ['Ann']],
  ['他说：“林雪”。林雪儿不出现\n负向提示词：Ann', [], []],
  ['檐下挂着灯', [], ['客栈']],
  ['檐下挂着灯。“长街”', [], []],
  ['林雪望着长街', ['第1场 客栈 夜 内'], ['林雪', '客栈']],
  ['长街', ['第1场 客栈与长街'], []],
])('in a shot with the text %j and the scene headings %j, it finds the assets %j', (text, headings, ids) =>
  expect(matchStudioShotAssetsWithContext(CAST, text, text, headings).map(shown => shown.id)).toEqual(ids),
);

/**
 * Missing images are allowed by default, so that a case can fail for its own reason without a
 * library picture for each asset.
 */
function handOver(cast: StudioAsset[], shots: Partial<StudioShot>[], library: LibraryAsset[] = [], allowMissingImages = true) {
  const draft = draftWith(cast);
  const episode = draft.episodes[0]!;
  // The defaults come before the spread, so a case only states the fields that it is about.
  episode.shots = shots.map((shot, index) => ({ id: `shot${index}`, title: '镜', text: '', prompt: '', ...shot }));
  episode.script = episode.shots.map(shot => shot.text).join('');
  return studioBatchPayload(draft, [episode], library, { owner: 'demo', projectId: 'inn', allowMissingImages });
}

const red = versionOf(xue, '红衣', { libraryId: 'red' });
// In the first row, 林雪 covers positions 0 to 2 of 林雪儿 and 雪儿 covers 1 to 3, so neither contains
// the other. The row with 10,001 characters is one over the limit.
it.each<[StudioAsset[], Partial<StudioShot>, string]>([
  [[xue, asset('雪儿')], { text: '林雪儿' }, '「林雪 / 雪儿」名称交叉重叠，无法确定引用，请手动选择本镜资产'],
  [[xue, asset('阿雪', { aliases: ['林雪'] })], { text: '林雪' }, '第1集 / 镜 有同名或别名歧义，请手动选择本镜资产版本'],
  [[xue, red], { text: '林雪' }, '同一镜头关联了「林雪」的多个版本'],
  [[inn, versionOf(inn, '烧毁')], { text: '第1场 客栈 夜 内\n雨' }, '所属场景有多个版本'],
  [[xue, red], { text: '@林雪红衣版' }, '「林雪红衣版」尚未确认人物一致性'],
  [[xue], { text: '@林雪', assetIds: [] }, '「林雪」的 @ 与本镜手选资产不一致'],
  [[xue], { text: '夜', assetIds: ['gone'] }, '第1集 / 镜 的关联资产已删除，请重新选择'],
  [[asset('裴青', { voiceId: 'gone' })], { text: '裴青' }, '裴青 的音色不可用，请重新关联'],
  [[], { text: '夜'.repeat(10_001) }, '需 1–10000 字'],
  [[asset('林雪', { manual: false })], { text: '夜' }, '已变化，请在“管理本集资产”中点击“提取本集全部资产”'],
])('refuses a shot that cannot be handed over safely (%#)', (cast, shot, message) =>
  expect(() => handOver(cast, [shot], [item('red')])).toThrow(message),
);

// The same text is refused above when the assets are matched by name. With `assetIds` set, no
// names are matched, and only the picked asset is delivered.
it('uses the assets that the user picked when names overlap', () => {
  const cast = [asset('林雪', { libraryId: 'a' }), asset('雪儿', { libraryId: 'b' })];
  const { shots } = handOver(cast, [{ text: '林雪儿', assetIds: ['雪儿'] }], [item('a'), item('b')]);
  expect(shots[0]?.selection).toEqual([{ assetId: 'b', name: 'b' }]);
});

it('lets the batch choose the assets of a shot when the episode has no assets and the user made no choice', () => {
  const automatic = (cast: StudioAsset[], shot: Partial<StudioShot>) =>
    handOver(cast, [{ text: '夜', ...shot }]).shots[0]?.automatic;
  // An empty `assetIds` is a choice of no assets, so it differs from a missing one.
  expect([automatic([], {}), automatic([], { assetIds: [] }), automatic([xue], {})]).toEqual([true, undefined, undefined]);
});

it('hands over pictures, voices and library names, and lists each missing picture only once', () => {
  const approved = { ...red, voiceId: 'soft', voiceSpeed: 1.2, identityApprovedImage: imageIdentity(red) };
  // 甲 has a library picture, but its staged image is newer, so it counts as missing just like 乙,
  // which has none.
  const cast = [
    xue,
    approved,
    asset('甲', { voiceId: 'low', libraryId: 'a', stagedImageKey: 'newer' }),
    asset('乙', { voiceId: 'low' }),
  ];
  const library = [item('red', { name: '红 衣' }), item('a'), ...['soft', 'low'].map(id => item(id, { mimeType: 'audio/wav' }))];
  const shots = [{ text: '林雪 @林雪红衣版 回头' }, { text: '甲和乙' }, { text: '甲' }];
  const payload = handOver(cast, shots, library);
  // 甲 and 乙 share the voice `low`, which is delivered once per shot. In the first shot, the @
  // mention replaces the base version with the red one.
  expect(payload.shots.map(shot => shot.selection.map(bound => bound.assetId))).toEqual([['red', 'soft'], ['low'], ['low']]);
  expect(payload.shots[0]).toMatchObject({
    text: '林雪 @{红 衣} 回头\n\n角色「林雪」音色参考：目标语速 1.2 倍；',
    styleRef: { id: 'ink', version: 1 },
  });
  // `low` has no role because two characters speak with it.
  expect(payload.voiceRoles).toEqual({ soft: '林雪' });
  expect(payload.missingImages?.map(missing => missing.name)).toEqual(['甲', '乙']);
  expect(() => handOver(cast, shots, library, false)).toThrow('甲 还没有可用的资产库图片，请完成入库');
});

it('hands over at most 2,000 shots, and refuses a second transfer while the first one waits', () => {
  const shots = Array.from({ length: 2001 }, () => ({ text: '夜' }));
  expect(() => handOver([], shots)).toThrow('本次批量过大');
  // Without its first entry the list has exactly 2,000 shots, which is still accepted.
  const payload = handOver([], shots.slice(1));
  vi.stubGlobal('RozudovuWorkspace', { navigate: () => true });
  sendStudioBatch(payload);
  expect(() => sendStudioBatch(payload)).toThrow('还有一份待接收的批量导入');
});
