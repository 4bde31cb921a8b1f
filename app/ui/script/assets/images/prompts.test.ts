/*
 * Checks the wording of image prompts, first by calling the prompt functions directly and then by
 * using the rendered panels. The direct tests build assets with the helpers and compare the body
 * or the full prompt. The last test types a prefix and a suffix, waits for the preview, and saves
 * twice, where the first save is made to fail.
 */
import { expect, it } from 'vitest';
import { assetPrompt, PROP_IMAGE_SUBJECT } from '../../../../rules/script/asset-prompts.ts';
import { asset, draftWith, press, showPanels, shows, type } from '../test-studio.tsx';
import { presetStyleText, studioAssetImageBody, studioImagePrompt } from './prompts.ts';

it('removes an old art style from a prompt that the user has never edited', () => {
  const draft = draftWith([]);
  const older = asset('林雪', { manual: false });
  older.prompt = assetPrompt(older, presetStyleText(draft, 'character'));
  expect(studioAssetImageBody(draft, older)).toMatch(/^资产：林雪。/);
  expect(studioAssetImageBody(draft, { ...older, promptEdited: true })).toBe(older.prompt);
});

it.each([{}, { prompt: PROP_IMAGE_SUBJECT }, { design: { prompt: '铜剑', notes: '补' } }])(
  'puts the instruction to show only the prop into the prompt exactly once (%j)',
  more => expect(studioImagePrompt({}, asset('剑', { kind: 'prop', ...more })).split(PROP_IMAGE_SUBJECT)).toHaveLength(2),
);

it('adds the prefix and suffix of a kind to its prompts, and changes the draft only if they are saved', async () => {
  // The quotation mark in the name shows that the name is escaped in the prompt.
  const one = asset('林"雪', { prompt: '红衣', role: 'lead' });
  const draft = draftWith([one]);
  const { host } = showPanels(draft);
  await press('批量提示词');
  type('[placeholder="放在每项资产描述之前"]', '前');
  type('[placeholder="放在每项资产描述之后"]', '后');
  await shows('前\n\n主角\n\n红衣\n\n后\n\n当前人物名称（唯一身份）："林\\"雪"。');
  host.save.mockRejectedValueOnce(new Error('磁盘已满'));
  await press('保存配置');
  expect(draft).not.toHaveProperty('imageBatchSettings');
  await press('保存配置');
  expect(draft.imageBatchSettings).toEqual({ character: { prefix: '前', suffix: '后' } });
});
