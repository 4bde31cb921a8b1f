// Finished videos in the simulated cloud, and the steps that journeys about them share.
import { createHash, randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Frame } from 'puppeteer-core';
import type { SimulatedCloud } from '../cloud/index.ts';
import type { VideoTask } from '../cloud/video/tasks.ts';
import { enter } from './fields.ts';
import type { App } from './harness.ts';

export { enter as fill };

export const HOUR = 3_600_000;
export const PROJECT = 'tea-house';

/** Adds videos to the account `demo`, numbered from `first`. The last one finished `ageMs` ago. They cost nothing. */
export function addVideos(
  { inside }: SimulatedCloud,
  count: number,
  { first = 1, ageMs = 60_000, each = (_number: number): Partial<VideoTask> => ({}) } = {},
): VideoTask[] {
  const account = inside.accounts.accounts.get('demo')!;
  return Array.from({ length: count }, (_, index) => {
    const number = first + index;
    const endsAt = inside.clock.now() - ageMs - (count - index - 1) * 1000;
    return inside.tasks.accept(account, {
      ...{ key: `web:${randomUUID()}`, fingerprint: '', source: 'web', modelId: 'yunjing-2-pro', modelName: '云境视频' },
      ...{ prompt: `雨后的长街，第 ${number} 镜`, resolution: '720p', ratio: '16:9', duration: 5, references: [], amount: 0 },
      ...{ projectId: '', versionGroupId: '', sourceTaskId: '', taskNo: String(number) },
      ...{ createdAt: endsAt - 500, generatingAt: endsAt, preparedAt: endsAt, endsAt, ...each(number) },
    });
  });
}

export const hashOf = (file: string): string => createHash('sha256').update(readFileSync(file)).digest('hex');

/** The hash of the cloud's own file, read directly and not through the program. */
export const cloudHash = async ({ inside }: SimulatedCloud, task: VideoTask, upscale = task.upscale): Promise<string> =>
  (await inside.deliveries.file(task, upscale)).sha256;

export const filesIn = (folder: string): string[] =>
  existsSync(folder) ? readdirSync(folder).filter(name => !name.startsWith('.')) : [];

export const holdsFile = (folder: string, hash: string): boolean =>
  filesIn(folder).some(name => hashOf(join(folder, name)) === hash);

/** Makes a folder, and chooses it whenever the program asks where downloads go. */
export function downloadFolder(app: App): string {
  const folder = join(app.home, '成片');
  mkdirSync(folder);
  app.desktop.answer('文件夹', folder);
  return folder;
}

export async function openProject(app: App): Promise<Frame> {
  await app.open(`/?project=${PROJECT}#generate`);
  await app.reload();
  const page = await app.frame('video');
  await page.waitForSelector('#studioGenerateView .model-trigger:enabled', { visible: true });
  return page;
}

/** Shows the page as in a program without projects: it lists every task and saves none automatically. */
export const turnProjectsOff = (page: Frame): Promise<void> =>
  page.evaluate(() => {
    Object.defineProperty(window, 'DaveduProjects', {
      value: Object.create(window.DaveduProjects!, { enabled: { value: false } }),
    });
    window.DaveduProjectTasks?.render();
  });

/** Clicks without the mouse, because a dialog may still be moving into place. */
export async function press(page: Frame, selector: string): Promise<void> {
  await page.waitForSelector(selector);
  await page.$eval(selector, control => (control as HTMLElement).click());
}

export const says = (page: Frame, selector: string, text: string): Promise<unknown> =>
  page
    .waitForFunction((selector, text) => document.querySelector(selector)?.textContent?.includes(text), {}, selector, text)
    .catch(async () => {
      const found = await page.evaluate(selector => document.querySelector(selector)?.textContent, selector);
      throw new Error(`${selector} says "${found}" instead of "${text}"`);
    });

/** Answers the page's question with yes. If `typed` is given, it goes into the question's text field first. */
export async function agree(page: Frame, typed?: string): Promise<void> {
  const question = '.site-confirm[open]:not(.is-closing)';
  await page.waitForSelector(question);
  if (typed !== undefined) await enter(page, `${question} input`, typed);
  await press(page, `${question} .btn:is(.primary, .danger)`);
  await page.waitForSelector('.site-confirm[open]', { hidden: true });
}

export const cardOf = (task: VideoTask): string => `#taskList > .task:has(.task-id code[title="${task.id}"])`;
