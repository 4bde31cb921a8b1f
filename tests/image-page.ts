// Steps and checks that several journeys of the image page share.
import { createHash } from 'node:crypto';
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Frame } from 'puppeteer-core';
import { enter } from './fields.ts';
import type { App } from './harness.ts';

export const CREATE = { method: 'POST', path: '/api/image-generation/jobs' };

export const sha256 = (bytes: Uint8Array): string => createHash('sha256').update(bytes).digest('hex');

/**
 * Opening waits only for the document to load. The composer gets its project later, so this also
 * waits until its context is ready and names `project`; otherwise a step could act before that.
 */
export async function openImages(app: App, project: string): Promise<Frame> {
  const page = await app.open(`/image.html?project=${project}`);
  await page.waitForFunction(
    id => {
      const context = window.DaveduImageComposer?.context();
      return context?.ready && context.projectId === id;
    },
    {},
    project,
  );
  return page;
}

/**
 * Fills in the form but does not submit it. It returns once the generate button is enabled, so the
 * caller can click it right away.
 */
export async function compose(page: Frame, prompt: string, count: number): Promise<void> {
  await enter(page, '#imagePrompt', prompt);
  await page.select('#imageCount', String(count));
  await page.waitForSelector('#generateImageBtn:enabled');
}

/** The gallery's cards, in order. */
export const cardsOf = (page: Frame) =>
  page.$$eval('#imageResults > [data-image-id]', cards =>
    cards.map(card => ({
      id: card.getAttribute('data-image-id') ?? '',
      state: card.matches('.pending') ? 'pending' : card.matches('.failed') ? 'failed' : 'ready',
      label: card.getAttribute('aria-label') ?? '',
    })),
  );

/** The hashes of the files in a project's picture folder, sorted. */
export function picturesIn(projectFolder: string): string[] {
  const folder = join(projectFolder, '图片');
  // A project without a picture folder gives an empty list, not an error.
  const entries = existsSync(folder) ? readdirSync(folder, { recursive: true, withFileTypes: true }) : [];
  const files = entries.filter(entry => entry.isFile() && !entry.name.startsWith('.'));
  // `name` lacks the subfolder, so the path is built from `parentPath`. Equal files stay as
  // repeated hashes, and sorting lets the list be compared directly with that of `picturesMade`.
  return files.map(file => sha256(readFileSync(join(file.parentPath, file.name)))).sort();
}

/** The hashes of all pictures that the cloud has made, sorted. */
export async function picturesMade({ cloud }: App): Promise<string[]> {
  const { images } = cloud.inside;
  // `endsAt` has one entry per picture. With three entries and a failure at index 1, the files of
  // 0 and 2 remain, as the empty array vanishes in `flatMap`.
  const made = [...images.jobs.values()].flatMap(job =>
    job.endsAt.flatMap((_, index) => (job.failures.some(failure => failure.index === index) ? [] : images.file(job, index))),
  );
  return (await Promise.all(made)).map(file => file.sha256).sort();
}
