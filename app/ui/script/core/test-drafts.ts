// Small records for the tests of the studio's rules.
import { emptyDraft } from '../draft/draft.ts';
import { bindSharedAssets } from './catalog.ts';
import { newEpisode } from './episode-split.ts';
import type { NovelScriptDraft, StudioAsset, StudioEpisode, StudioRequest } from './types.ts';

export const PROJECT = 'project-1';

/**
 * `fields` comes last and can replace the defaults.
 */
export const episodeOf = (script: string, fields: Partial<StudioEpisode> = {}): StudioEpisode =>
  newEpisode({ title: '第 1 集', script, inputKind: 'script', ...fields });

export const draftOf = (...episodes: StudioEpisode[]): NovelScriptDraft => bindSharedAssets({ ...emptyDraft(), episodes });

/**
 * The name serves as its own evidence, and the random id keeps two assets with the same name apart
 * unless `fields` sets one.
 */
export const assetOf = (name: string, fields: Partial<StudioAsset> = {}): StudioAsset => ({
  id: crypto.randomUUID(),
  kind: 'character',
  name,
  description: '',
  evidence: [name],
  prompt: '',
  ...fields,
});

/**
 * The request id is fixed, so that tests can compare whole records; two requests made here differ
 * only in their text.
 */
export const splitRequestOf = (text: string): StudioRequest => ({
  action: 'split',
  text,
  knownAssets: [],
  requestId: 'request-0001',
  projectId: PROJECT,
});

/** Shots with these texts, as the language model returns them. */
export const shotsOf = (...texts: string[]) => texts.map(text => ({ title: '镜', text, prompt: '中景。' }));
