/*
 * Checks how extraction batches, templates and settings are kept apart for each asset kind. The
 * first tests call the functions directly: storing and undoing a batch, building the request, and
 * switching between kinds. The last two drive the rendered panel by its button labels and read the
 * result from the same draft object that the panel changes.
 */
import { expect, it } from 'vitest';
import { storedKeys } from '../../../../rules/stored-keys.ts';
import { validateStudioState } from '../../core/draft-validation.ts';
import { studioSettings } from '../../core/settings.ts';
import type { StudioBatch, StudioEpisode, StudioStageSnapshot } from '../../core/types.ts';
import { draftWith, item, press, showPanels, shows, type } from '../test-studio.tsx';
import { assetBatchFor, extractionRequestSettings, storeAssetBatch } from './core.ts';
import { changedSettings } from './settings.ts';

// A batch of scenes goes into `assetBatches` beside the props. A batch without a kind needs
// `assetBatch`, so the props move to `assetBatches` until the undo.
it.each(['scene', undefined] as const)('keeps the batch of props when a batch of kind %s is stored and undone', kind => {
  const older = { assetKind: 'prop' } as StudioBatch;
  const episode: Partial<StudioEpisode> = { assetBatch: older };
  const batch = { assetKind: kind } as StudioBatch;
  const undo = storeAssetBatch(episode, kind, batch);
  expect(assetBatchFor(episode, kind)).toBe(batch);
  expect(assetBatchFor(episode, 'prop')).toBe(older);
  undo();
  // The strict comparison also fails if the undo leaves an empty `assetBatches` behind.
  expect(episode).toStrictEqual({ assetBatch: older });
});

const file = { source: 'file', name: '文件', prompt: '文件的' } as const;
/**
 * There is no `extraction_character` here, so characters fall back to the general `extraction`
 * prompt.
 */
const styleChoice = { type: 'custom', name: '我的', prompts: { base: '墨', extraction: '画风的' } } as const;
// In order: no template means the admin's, sent as version 2 without text; a saved file wins over
// the art style; a saved 'default' counts as no choice, so the style applies; without a version in
// the snapshot, only the kinds and the mode are sent.
it.each<[StudioStageSnapshot, object]>([
  [{}, { extractionConfigVersion: 2 }],
  [
    { styleChoice, extractionTemplates: { character: file } },
    { extractionConfigVersion: 1, instructions: '文件的' },
  ],
  [
    { styleChoice, extractionTemplates: { character: { ...file, source: 'default' } } },
    { extractionConfigVersion: 1, instructions: '画风的' },
  ],
  [{ extractionConfigVersion: undefined, extractionTemplate: file }, {}],
])('sends the template that is in use (%#)', (settings, sent) =>
  expect(
    extractionRequestSettings({ scope: 'key', extractionKind: 'character', extractionConfigVersion: 1, ...settings }),
  ).toEqual({
    kinds: ['character'],
    mode: 'key',
    ...sent,
  }),
);

it('keeps the source, scope and shots of each kind apart', () => {
  const draft = draftWith([]);
  const own = { scope: 'key' as const, extractionSource: 'shots' as const, extractionShotIds: { first: ['a'] } };
  draft.studio = changedSettings(draft, 'character', own);
  draft.studio = changedSettings(draft, 'character', { extractionKind: 'prop' });
  // Props have no options of their own yet, so they start from the defaults instead of taking over
  // those of the characters.
  expect(studioSettings(draft)).toMatchObject({ scope: 'all', extractionSource: 'script' });
  expect(studioSettings(draft).extractionShotIds).toBeUndefined();
  draft.studio = changedSettings(draft, 'prop', { extractionKind: 'character' });
  expect(draft.studio).toMatchObject(own);
});

it('accepts a valid template from the Skills or the editor, and refuses an invalid one', async () => {
  const draft = draftWith([], []);
  const skill = (id: string, prompt: string, more = {}) => item(id, { kind: 'prompt', prompt, ...more });
  const skills = [
    skill('skill-old', '【本站Skill】'),
    skill('skill-new', '只找人'),
    skill('skill-x', '待审', { reviewState: 'pending' }),
  ];
  const { host } = showPanels(draft, skills);
  const template = () => draft.studio?.extractionTemplates?.character;
  host.view.filter = 'character';
  await press('选择模板');
  await shows('2 项可选');
  await press('skill-old');
  await shows('此历史本站 Skill 已停用');
  await press('skill-new');
  expect(template()).toMatchObject({ source: 'library', prompt: '只找人' });
  // The refused skill was pressed first but isn't among the recent ones.
  expect(JSON.parse(localStorage.getItem(storedKeys.studioSkillPicker('demo'))!).recent).toEqual(['skill-new']);

  await press('调整提示词');
  type('#studioExtractionSettings textarea', ' ');
  await press('保存提示词');
  await shows('分类提取提示词无效');
  await press('恢复默认');
  // The dialog compares the current place with the one captured when it opened. Going back to the
  // first episode makes the same dialog valid again.
  draft.selected = 1;
  await press('保存提示词');
  await shows('项目或提取类型已变化，请重新选择');
  draft.selected = 0;
  await press('保存提示词');
  expect(template()?.source).toBe('admin');
});

it('keeps each prompt that the user wrote or uploaded, until the user edits it', async () => {
  const draft = draftWith([]);
  const studio = () => draft.studio!;
  const write = async (prompt: string) => {
    await press('调整提示词');
    type('#studioExtractionSettings textarea', prompt);
    await press('保存提示词');
  };
  const choose = async (template: string) => {
    await press('当前类型提取模板');
    await press(template);
  };
  studio().extractionTemplates = { character: file };
  const { host } = showPanels(draft);
  host.view.filter = 'character';
  await choose('默认模板');
  await write('只找人');
  await write('只找主角');
  await press('调整提示词');
  await press('恢复默认');
  type('#studioExtractionSettings textarea', '只找配角');
  await press('保存提示词');
  // The second text was an edit of the first, so 只找人 is gone. Restoring the default first makes
  // 只找配角 a new template, so 只找主角 is kept, ahead of the older file.
  expect(studio().ownTemplates?.character?.map(({ prompt }) => prompt)).toEqual(['只找主角', '文件的']);
  await choose('文件：文件的');
  expect(studio().extractionTemplates).toEqual({ character: file });
  // The file left this list when it was chosen, and the template that it replaced went to the
  // front.
  expect(studio().ownTemplates?.character?.map(({ prompt }) => prompt)).toEqual(['只找配角', '只找主角']);
  await press('人物');
  expect(() => validateStudioState(structuredClone(draft), 'inn')).not.toThrow();
});
