// Shared steps for journeys of the batch runner: make a project with pictures and a voice, and use the batch panel.
import assert from 'node:assert/strict';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { ElementHandle, Frame } from 'puppeteer-core';
import type { BatchRecord } from '../app/ui/video/batch/records/batch.ts';
import type { VideoPageState } from '../app/ui/video/published.ts';
import { enter } from './fields.ts';
import type { App } from './harness.ts';
import { filesBelow } from './kills/index.ts';

export const POST = { method: 'POST', path: '/api/derodo/v1/videos' };
export const PROJECT = { id: 'inn', name: '长安夜行录' };

/** The window of the video page, for functions that run in that page. */
export interface VideoWindow {
  state: VideoPageState;
}

export interface Order {
  model: string;
  automation?: boolean;
  sourceTaskId: string;
  input: { prompt: string; styleRef?: object; media?: { type: string; name: string; url: string }[] };
  parameters: { resolution: string; ratio: string; duration: number };
}

export const orders = (app: App): Order[] => app.cloud.log.find(POST).map(entry => entry.body as Order);

const PICTURES: [id: string, kind: string, name: string][] = [
  ['inn', 'scene', '临江客栈'],
  ['lady', 'character', '沈青梧'],
  ['hat', 'character', '斗笠客'],
  ['lamp', 'prop', '红灯笼'],
];

/** A quarter of a second of silence. */
export function voiceFile(): Buffer {
  const file = Buffer.alloc(44 + 8_000);
  file.write('RIFF');
  file.writeUInt32LE(file.length - 8, 4);
  file.write('WAVEfmt ', 8);
  for (const [index, field] of [16, 0x10001, 16_000, 32_000, 0x100002].entries()) file.writeUInt32LE(field, 16 + 4 * index);
  file.write('data', 36);
  file.writeUInt32LE(file.length - 44, 40);
  return file;
}

async function addAsset(app: App, asset: object, type: string, file: Buffer): Promise<void> {
  const dataUrl = `data:${type};base64,${file.toString('base64')}`;
  const { status, body } = await app.request('POST', '/api/library/assets', { ...asset, projectId: PROJECT.id, dataUrl });
  assert.equal(status, 200, JSON.stringify(body));
}

/** `sample`: one of the simulated cloud's pictures. */
export const addPicture = (app: App, id: string, kind: string, name: string, sample = id): Promise<void> =>
  addAsset(app, { id, kind, name }, 'image/jpeg', readFileSync(join(import.meta.dirname, `../cloud/media/${sample}.jpg`)));

export async function createProjectWithAssets(app: App): Promise<void> {
  await app.request('POST', '/api/library/projects', PROJECT);
  for (const [id, kind, name] of PICTURES) await addPicture(app, id, kind, name);
  await addAsset(app, { id: 'voice', kind: 'audio', name: '斗笠客音色' }, 'audio/wav', voiceFile());
}

export async function enterProject(app: App): Promise<Frame> {
  const page = await app.open(`/?project=${PROJECT.id}#generate`);
  await page.waitForFunction(() => {
    const { state } = window as unknown as VideoWindow;
    return state?.projectEditorScope?.projectId && !state.projectEditorRestoring && state.taskStorageReadyKey;
  });
  await page.waitForSelector('.model-trigger:enabled');
  return page;
}

export const textOf = (page: Frame, selector: string): Promise<string> =>
  page.$eval(selector, element => element.textContent ?? '');

/** Waits until the element contains the text. */
export async function says(page: Frame, selector: string, text: string): Promise<void> {
  try {
    await page.waitForFunction(
      (selector, text) => document.querySelector(selector)?.textContent?.includes(text),
      {},
      selector,
      text,
    );
  } catch (cause) {
    const [said, notice] = await Promise.all([selector, '#batchNotice'].map(one => textOf(page, one).catch(() => 'nothing')));
    throw new Error(`${selector} should say "${text}" and says "${said}"; the notice is "${notice}"`, { cause });
  }
}

/** Clicks a control as soon as it is enabled and no closing dialog covers it. */
export async function press(page: Frame, selector: string): Promise<void> {
  await page.waitForFunction(() => !document.querySelector('dialog[open].is-closing'));
  await page.locator(`${selector}:not(:disabled)`).click();
}

export async function chooseRange(page: Frame, from: number, count: number): Promise<void> {
  await press(page, '#batchCount');
  await page.focus('#batchFrom');
  await page.select('#batchFrom', String(from));
  await enter(page, '#batchCount', String(count));
  await says(page, '#batchPlan', `第 ${from}–${from + count - 1} 镜`);
}

export async function openPanel(page: Frame): Promise<void> {
  await page.evaluate(() => window.DaveduBatchRunner?.open());
  await page.waitForSelector('#batchRunnerDialog[open]');
}

export async function uploadDocument(app: App, page: Frame, name: string, content: string): Promise<void> {
  const file = join(app.home, name);
  writeFileSync(file, content);
  await ((await page.$('#batchFiles')) as ElementHandle<HTMLInputElement>).uploadFile(file);
}

/** Fills in and confirms the dialog that asks for a run's model. Returns the cost estimate shown there. */
export async function chooseModel(page: Frame, model: string, resolution: string, seconds: number): Promise<string> {
  await page.waitForSelector('#batchModelDialog[open]:not([inert])');
  await page.select('#batchModel', JSON.stringify([model, resolution]));
  await page.select('#batchDuration', String(seconds));
  const estimate = await textOf(page, '#batchModelEstimate');
  await press(page, '#batchModelConfirm');
  return estimate;
}

/** Stops the countdown that runs before a shot is sent. Returns a function that continues it. */
export async function holdCountdown(page: Frame): Promise<() => Promise<unknown>> {
  await page.evaluate(() => {
    const now = performance.now();
    performance.now = () => now;
  });
  return () => page.evaluate(() => Reflect.deleteProperty(performance, 'now'));
}

/** Stops the countdown for one shot of a run only. The shots before it are sent. */
export async function holdShot(page: Frame, shot: number): Promise<() => Promise<unknown>> {
  await page.evaluate(name => {
    const { now } = Performance.prototype;
    const isShown = () => document.querySelector('#batchShotNote')?.textContent?.includes(name);
    performance.now = () => (isShown() ? 1 : now.call(performance));
  }, `第 ${shot} 镜`);
  return () => page.evaluate(() => Reflect.deleteProperty(performance, 'now'));
}

/** Checks that no shot is sent while the page is out of view: `away` hides it, `back` shows it again. */
export async function sendsNothingWhileHidden(
  app: App,
  page: Frame,
  away: () => Promise<unknown>,
  back: () => Promise<unknown>,
): Promise<void> {
  const goOn = await holdCountdown(page);
  await says(page, '#batchShotNote', '秒后提交');
  await away();
  const isWaiting = () =>
    page.evaluate(() => {
      const queued = (window as unknown as VideoWindow).state.tasks.find(task => task.status === 'queued');
      return queued !== undefined && window.DaveduBatchRunner?.waitingStatus(queued).text === '等待页面展示';
    });
  await app.until(isWaiting);
  await goOn();
  await app.cloud.log.quiet(2_500, POST);
  assert.deepEqual([await page.$('#batchShotNote'), await isWaiting()], [null, true]);
  await back();
}

export const videosOnDisk = (app: App): string[] =>
  filesBelow(app.library).filter(file => file.includes(PROJECT.name) && file.endsWith('.mp4'));

export const storedBatch = (page: Frame): Promise<BatchRecord> =>
  page.evaluate(key => JSON.parse(localStorage.getItem(key) ?? '{}'), `davedu-batch-v1:demo:${PROJECT.id}`);
