/*
 * Follows short shot texts from the names found in them to the pictures and voices that a shot
 * ends up with. The library, the voices and one main asset, `identity`, are shared by the tests
 * and must stay unchanged. Shots are built inside the tests, because `applyShotBindings` and
 * `applyVersionToShot` change the shot they are given. Most expected values depend on exact
 * wording and punctuation in the prompts, so edit those with care.
 */
import { expect, test } from 'vitest';
import { applyShotBindings } from './bindings.ts';
import {
  applyVersionToShot,
  type IdentityEdit,
  validateAssetIdentity,
  validateCharacterLook,
  validateSceneArea,
} from './edits.ts';
import { automaticVideoReferences, mentions } from './named-references.ts';
import { bindingCandidates, shotPresence } from './presence.ts';
import { type CharacterVoice, type ContinuityShot, characterKey, keyOf, type Picture } from './records.ts';
import { resolveContinuity } from './resolution.ts';
import { cleanBindingDeclarations } from './shot-lines.ts';

const picture = (id: string, kind: string, name: string): Picture => ({ id, kind, name, projectId: 'p', dataUrl: `/${id}` });
const [lin, zhou, inn] = [
  picture('lin', 'character', '林晚'),
  picture('zhou', 'character', '周衡'),
  picture('inn', 'scene', '客栈'),
];
/**
 * The pictures of kind `image` are general ones: below, `red` is accepted for a character and
 * `hall` for a scene. `sword` is a prop and is refused for a character.
 */
const library = [
  lin,
  zhou,
  inn,
  picture('red', 'image', '红衣'),
  picture('hall', 'image', '大堂'),
  picture('sword', 'prop', '剑'),
];
const voice = (id: string, characterName: string) =>
  ({ id, projectId: 'p', characterName, characterKey: characterKey(characterName) }) as CharacterVoice;
const versions = [
  { id: 'v1', name: 'A', referenceId: 'lin' },
  { id: 'v2', name: 'B', referenceId: 'red' },
];
const edit = { kind: 'character', name: ' 林晚 ', aliases: '晚晚，阿晚、晚晚', versions };
/**
 * Runs while the module loads, so a failure here stops every test in it. The alias text gives 晚晚
 * and 阿晚, as the repeated one is dropped.
 */
const identity = validateAssetIdentity(edit, [], library, 'p');

// The edit has no id, so it counts as a new asset beside `identity`. The third case uses different
// pictures, but `a` and the full-width `Ａ` count as the same name. The last case keeps the
// versions of `identity`, whose pictures are already taken.
test.each<[Partial<IdentityEdit>, string]>([
  [{ name: '阿晚', aliases: '' }, '同类资产的主名称或别名已被其他资产使用'],
  [{ versions: [{ name: 'a', referenceId: 'sword' }] }, '请选择本项目中分类相符的参考图'],
  [
    {
      versions: [
        { name: 'a', referenceId: 'zhou' },
        { name: 'Ａ', referenceId: 'hall' },
      ],
    },
    '版本名称和参考图不能重复',
  ],
  [{}, '这张参考图已属于其他主资产'],
])('refuses a second main asset with %j: %s', (change, message) => {
  expect(() => validateAssetIdentity({ ...edit, name: '周衡', aliases: '', ...change }, [identity], library, 'p')).toThrow(
    message,
  );
});

// Being seen and speaking are separate results: an off-screen speaker speaks unseen, and a name
// inside someone's speech is neither. A blank line ends the voice-over block, so 周衡 is seen after
// it. A line that declares assets shows nobody.
test.each([
  ['林晚推门而入，周衡抬头', '林晚 周衡', ''],
  ['林晚：周衡去哪了', '林晚', '林晚'],
  ['林晚低声说道：“周衡呢？”客栈里无人回答', '林晚 客栈', '林晚'],
  ['林晚（O.S.）：别走', '', '林晚'],
  ['【画外音】\n林晚：别走\n\n周衡回头', '周衡', '林晚'],
  ['林晚想起了周衡，客栈不入画', '林晚', ''],
  ['林晚母亲站在门口', '林晚母亲', ''],
  ['主体：林晚\n周衡\n镜头1 客栈', '客栈', ''],
])('in %j, these are seen: %j, and these speak: %j', (prompt, visible, speaking) => {
  // 林晚母亲 contains 林晚, so this candidate checks that the longer name isn't also read as the shorter
  // one.
  const states = [
    ...shotPresence({ id: 's', prompt }, [lin, zhou, inn, { kind: 'character', name: '林晚母亲' }]).states.values(),
  ];
  const names = (field: 'visible' | 'speaking') => states.flatMap(state => (state[field] ? state.name : [])).join(' ');
  expect([names('visible'), names('speaking')]).toEqual([visible, speaking]);
});

test.each(['没有林晚，', '“', '林晚没有出现'])('quickly reads a line that repeats %j up to 40,000 characters', part => {
  const began = performance.now();
  // `repeat` drops a fraction: the part with six characters is repeated 6666 times, which gives
  // 39,996 characters.
  shotPresence({ id: 's', prompt: part.repeat(40_000 / part.length) }, [lin]);
  // Reading the line takes about 30 ms. It would take seconds if the time grew with the square of the length.
  expect(performance.now() - began).toBeLessThan(1000);
});

test('adds unknown speakers to the candidates, but no headings', () => {
  // `场景3：` has the form of a speaker's line but is a heading. The stage direction in brackets is
  // not part of the name 掌柜.
  const prompt = '林晚说道：好\n场景3：夜\n掌柜（笑）：请';
  expect(bindingCandidates({ id: 's', prompt }, {}, [lin], 'p').map(({ name }) => name)).toEqual(['林晚', '掌柜']);
});

test('removes a name from the lines that declare assets, and changes no other line', () => {
  // The second line becomes empty but keeps its line break, so later lines don't move up. The last
  // line has neither a label nor an `@`, so it counts as ordinary text and keeps 周衡.
  expect(cleanBindingDeclarations('主体：林晚、周衡、客栈\r\n周衡=@图2\r\n@周衡 @林晚\n周衡、林晚', ['周衡'])).toBe(
    '主体：林晚，客栈\r\n\r\n@林晚\n周衡、林晚',
  );
});

test('a character who is only mentioned loses every binding, and the only voice of a speaker is chosen', () => {
  // 周衡 appears only in the declaration and inside the speech. 客栈 is in the analysis but not in the
  // text, so it counts as present and stays.
  const prompt = '主体：林晚、周衡\n\n林晚：“周衡走了。”';
  const shot: ContinuityShot = {
    id: 's',
    prompt,
    analysis: { assets: [lin, zhou, inn] },
    manualRefs: ['zhou', 'sword'],
    characterVoices: { 'character:周衡': 'z' },
  };
  applyShotBindings(shot, { characterVoices: [voice('l', '林晚'), voice('z', '周衡')] }, library, 'p');
  expect(shot).toMatchObject({
    prompt: prompt.replace('、周衡', ''),
    bindingOriginalPrompt: prompt,
    bindingCleanup: ['周衡'],
    manualRefs: ['sword'],
    analysis: { assets: [lin, inn] },
  });
  // `toEqual` is needed here: `toMatchObject` would let a leftover entry for 周衡 pass.
  expect(shot.characterVoices).toEqual({ 'character:林晚': 'l' });
});

test('uses the pictures that were chosen for a shot, and lists what is missing or must still be chosen', () => {
  const look = validateCharacterLook({ id: 'k', characterName: '林晚', name: '红', referenceId: 'red' }, [], library, 'p');
  const area = validateSceneArea({ id: 'a', sceneName: '客栈', name: '堂', referenceId: 'hall' }, [], library, 'p');
  const resolved = [lin, inn].map(chosen => ({ kind: chosen.kind, name: chosen.name, key: keyOf(chosen), chosen, issue: '' }));
  const data = {
    sceneAreas: [area],
    characterVoices: [voice('1', '林晚'), voice('2', '林晚')],
    effects: [{ id: 'e', name: '剑气', referenceId: 'sword' }],
  };
  // `hall` is both the area's picture and the first frame, yet is expected once. `gone` is in no
  // library, so the last frame is reported as missing.
  const shot: ContinuityShot = {
    id: 's',
    prompt: '客栈里，林晚：来了',
    analysis: { assets: [lin, inn] },
    manualRefs: ['lin'],
    characterLooks: { 'character:林晚': 'k' },
    sceneAreas: { 'scene:客栈': 'a' },
    firstFrameId: 'hall',
    lastFrameId: 'gone',
    effects: ['e'],
  };
  const resolve = () => resolveContinuity(shot, resolved, library, 'p', [look], data);
  expect(resolve().refs).toMatchObject([
    { id: 'red', name: '林晚' },
    { id: 'hall', frameRole: 'first_frame' },
    { id: 'sword', name: '剑气' },
  ]);
  expect(resolve().missing.map(({ issue }) => issue)).toEqual(['有多个音频版本，请选择', '原生尾帧图片已失效']);
  // The area's picture replaced the scene's only in the result. The `resolved` list passed in
  // still holds the original.
  expect(resolved[1]?.chosen).toBe(inn);
  // Choosing a version removes the look `k` and the manual reference `lin`. The picture `lin` then
  // comes back through version `v1`, in place of `red`.
  applyVersionToShot(shot, identity, 'v1');
  expect(resolve().refs.map(({ id }) => id)).toEqual(['hall', 'lin', 'sword']);
});

test('proposes references for the names in a shot, and reports where the user must choose', () => {
  const shots = [
    { id: '1', prompt: '林晚与周衡比剑 @古琴', manualRefs: ['gone'] },
    { id: '2', prompt: '周衡', videoReferenceIds: [] },
  ];
  // 林晚 has two versions, so the user must choose, while 周衡 has one picture and is proposed
  // directly. The 剑 in 比剑 is neither proposed nor reported. Shot 2 names 周衡 but carries an empty
  // `videoReferenceIds`, and nothing is proposed for it.
  expect(automaticVideoReferences(shots, library, 'p', [identity])).toEqual([
    { shotId: '1', refs: [zhou], issues: ['古琴：缺少素材', '林晚（请选择版本）：请选择素材版本', '已选素材失效，请重新选择'] },
    { shotId: '2', refs: [], issues: [] },
  ]);
  // A Latin name must stand as a whole word, in upper or lower case.
  expect([mentions('anna', 'ann'), mentions('ANN, go', 'ann'), mentions('@剑 出鞘', '剑')]).toEqual([false, true, true]);
});
