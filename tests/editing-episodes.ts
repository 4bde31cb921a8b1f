// Makes and exports test episodes in few steps. Each episode is one clip. By default, subtitles and analysis are switched off.
import assert from 'node:assert/strict';
import { join } from 'node:path';
import type { Frame } from 'puppeteer-core';
import { type ClipOptions, copyPickedFolder, makeClip, pickOwnFolder } from './clips.ts';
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

/** Runs the export and calls `duringExport` once it has started. Returns the badge and the message shown at the end. */
export async function runExport(page: Frame, duringExport?: () => Promise<unknown>): Promise<[badge: string, message: string]> {
  const { click, shows, text } = editingSteps(page);
  await click('#autoEditRun');
  await shows('#autoEditRun', '取消导出');
  await duringExport?.();
  await shows('#autoEditRun', '选择文件夹并导出', 240_000);
  return [await text('#autoEditStatus'), await text('#autoEditMessage')];
}

/** Exports all episodes and copies them to the disk. Returns the path of their folder. */
export async function exportEpisodes(page: Frame, to: string): Promise<string> {
  const [badge, message] = await runExport(page);
  assert.equal(badge, '全部导出完成', message);
  await copyPickedFolder(page, to);
  return join(to, /剪辑_[\w-]+/.exec(message)![0]);
}

/** A slow machine can spoil one recording, so others are tried. A fault in the program spoils all of them. */
const RECORDINGS = 3;
export class BadTiming extends Error {}

export function assertNear(seen: number, planned: number, what: string, slack: number): void {
  if (!(Math.abs(seen - planned) <= slack)) throw new BadTiming(`${what}: ${seen.toFixed(2)} instead of ${planned.toFixed(2)}`);
}

export async function recordUntilGood(record: () => Promise<void>, tell: (text: string) => void): Promise<void> {
  for (let recording = 1; ; recording++) {
    try {
      return await record();
    } catch (error) {
      if (!(error instanceof BadTiming) || recording === RECORDINGS) throw error;
      tell(`recorded again: ${error.message}`);
    }
  }
}
