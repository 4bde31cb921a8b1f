// The shortest way to episodes that can be exported: one clip each, named by its episode, and nothing that needs an analysis.
import { join } from 'node:path';
import type { Frame } from 'puppeteer-core';
import { type ClipOptions, makeClip, pickOwnFolder } from './clips.ts';
import { editingSteps } from './editing-steps.ts';
import type { App } from './harness.ts';

const PLAIN = { subtitles: false, detect: false, flash: false, episodeMode: 'filename', format: 'webm' };

export async function openEditing(app: App, settings: object = {}): Promise<Frame> {
  const stored = JSON.stringify({ ...PLAIN, ...settings });
  await app.page.evaluate(text => localStorage.setItem('rozudovu-editing-preferences-v3:demo', text), stored);
  const page = await app.open('editing');
  await pickOwnFolder(page);
  return page;
}

export async function planEpisodes(app: App, page: Frame, clips: Omit<ClipOptions, 'id'>[]): Promise<string[]> {
  const { importClips, click, says, go } = editingSteps(page);
  const paths = clips.map((clip, index) => makeClip(join(app.home, `第${index + 1}集.mp4`), { id: index + 1, ...clip }));
  await go('materials');
  await importClips(...paths);
  await click('#autoEditBuildPlan');
  await says('方案已生成');
  return paths;
}

/** Starts the export, lets `meanwhile` act, and gives the badge and the message that the export ends with. */
export async function runExport(page: Frame, meanwhile?: () => Promise<unknown>): Promise<[badge: string, message: string]> {
  const { click, shows, text } = editingSteps(page);
  await click('#autoEditRun');
  await shows('#autoEditRun', '取消导出');
  await meanwhile?.();
  await shows('#autoEditRun', '选择文件夹并导出', 240_000);
  return [await text('#autoEditStatus'), await text('#autoEditMessage')];
}
