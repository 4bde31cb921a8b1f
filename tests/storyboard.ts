// Steps for journeys in which the script workbench hands a storyboard to the batch runner.
import type { Frame } from 'puppeteer-core';
import type { StudioAsset } from '../app/ui/script/core/types.ts';
import { createProjectWithAssets, PROJECT, says } from './batch-page.ts';
import type { App } from './harness.ts';
import { handSplit, openScript, press, storeDraft } from './script-steps.ts';

export const SHOTS = ['镜头1：临江客栈里，沈青梧守着柜台。\n', '镜头2：斗笠客推门而入。\n', '镜头3：沈青梧吹灭了灯。'];
export const SECOND_EPISODE = ['镜头1：沈青梧走进雨里。\n', '镜头2：裴少卿走来。'];

const asset = (libraryId: string, kind: StudioAsset['kind'], name: string, more: Partial<StudioAsset> = {}): StudioAsset => ({
  ...{ id: libraryId, identityId: libraryId, versionName: '基础版', kind, name, libraryId },
  ...{ description: '', prompt: '', evidence: [], manual: true, ...more },
});
const ASSETS = [
  asset('inn', 'scene', '临江客栈'),
  asset('lady', 'character', '沈青梧'),
  asset('hat', 'character', '斗笠客', { voiceId: 'voice' }),
];

const batchFrame = (app: App, studio: Frame): Promise<Frame> =>
  app.page.waitForFrame(frame => frame.parentFrame() === studio && frame.url().includes('/index.html'));

/** Hands the storyboard over, and returns the video page in the workbench's frame. */
export async function handOver(app: App, studio: Frame): Promise<Frame> {
  await press(studio, '#studioBatch');
  await press(studio, '#studioBatchImport');
  return batchFrame(app, studio);
}

/** Goes back to the batch that was handed over before. */
export async function reopenBatch(app: App, studio: Frame): Promise<Frame> {
  await press(studio, '#studioBatch');
  return batchFrame(app, studio);
}

/**
 * Hands over the first of two episodes, a storyboard of three shots. Returns the workbench, and the video page in its frame. No
 * assets have been extracted for the second episode.
 */
export async function handOverStoryboard(app: App): Promise<[studio: Frame, embedded: Frame]> {
  await createProjectWithAssets(app);
  const assetRefs = ASSETS.map(({ id }) => ({ assetId: id, evidence: [], manual: true }));
  const episodes = [{ ...handSplit(SHOTS), assetRefs }, handSplit(SECOND_EPISODE)];
  await storeDraft(app, PROJECT.id, episodes, { projectAssets: ASSETS });
  const studio = await openScript(app, PROJECT.id);
  const embedded = await handOver(app, studio);
  await says(studio, '#studioBatchStatus', '共 3 镜');
  await says(embedded, '#batchSummary', '3 个分镜');
  return [studio, embedded];
}
