/*
 * Drives the voice dialog through its buttons and checks what reaches the draft. One test matches
 * voices with a save that fails first and then succeeds; the other types a note that closing drops
 * and "完成" stores.
 */
import { expect, it, vi } from 'vitest';
import { asset, draftWith, item, press, showPanels, shows, type } from '../test-studio.tsx';

// Closing the dialog pauses its players; the stub makes the test independent of the DOM's media
// support.
vi.spyOn(HTMLMediaElement.prototype, 'pause').mockReturnValue();

const voice = (name: string, more = {}) => item(name, { mimeType: 'audio/wav', ...more });

it('gives a character a voice if exactly one fits, keeps chosen voices, and undoes a failed save', async () => {
  // In order: a match by name, a match by alias, two matches, and a stored voice that is no longer
  // listed.
  const cast = [
    asset('林悦'),
    asset('裴青', { aliases: ['少卿'] }),
    asset('陆风'),
    asset('船夫', { voiceId: 'gone', voiceName: '老声' }),
  ];
  const draft = draftWith(cast);
  const before = JSON.stringify(draft);
  const voices = [
    voice('林悦 · 声线.MP3'),
    voice('低音', { characterName: '少卿' }),
    voice('陆风音色'),
    voice('陆风_配音'),
    voice('船夫'),
  ];
  // If this item outside the library counted, 林悦 would have two matches and stay without a voice.
  const { host } = showPanels(draft, [...voices, voice('林悦', { inLibrary: false })]);
  await shows('音色失效：老声');
  await press('角色音色');

  host.save.mockRejectedValueOnce(new Error('磁盘已满'));
  await press('一键关联音色');
  await shows('磁盘已满');
  expect(JSON.stringify(draft)).toBe(before);

  await press('一键关联音色');
  await shows('本次关联 2 位角色；1 位有多个同名音色，请手动选择。');
  expect(cast.map(character => character.voiceId)).toEqual(['林悦 · 声线.MP3', '低音', undefined, 'gone']);
});

it('saves a typed note when "完成" is pressed, and drops the note when the dialog is closed', async () => {
  const character = asset('林悦');
  const { panels } = showPanels(draftWith([character]));
  for (const [button, saved] of [
    ['关闭音色设置', undefined],
    ['完成', '你好'],
  ] as const) {
    await press('角色音色');
    await shows('按角色名匹配');
    type('.voice-row textarea', '你好');
    expect(panels.unsaved()).toBe(true);
    await press(button);
    expect(character.voiceText).toBe(saved);
  }
});
