// Copies paid images into their project's folder, even if the user has left the page that ordered them or has closed the program
// since. This file only queries jobs and never orders anything.
import { resourceOf } from '../../rules/cloud-paths.ts';
import { pool } from '../../rules/queue.ts';
import { objectOf } from '../../rules/records.ts';
import type { RozudovuLibrary } from '../kit/contracts/projects.ts';
import { localMode } from '../kit/desktop.ts';
import { copyImage, GONE } from '../kit/image-copy.ts';
import { type ImageGenerationJob, readImageJob } from '../kit/image-job.ts';
import { forgetOrderedImages, type OrderedImage, orderedImages } from '../kit/ordered-images.ts';
import { request } from '../kit/request.ts';

/** Leaves the program time to start. */
const FIRST_MS = 10_000;
const EVERY_MS = 60_000;
/** During this time after the order, the page that ordered the image saves it itself. */
const GRACE_MS = 60_000;
/** After a day the cloud has deleted the image, and an order that hasn't arrived by then never will. */
const DAY_MS = 86_400_000;
/** The longest pause between queries for an order that the cloud doesn't know. Such an order was probably refused. */
const UNKNOWN_MOST_MS = 30 * 60_000;
const AT_ONCE = 2;
const ENDED = ['completed', 'failed', 'rejected', 'cancelled'];

const library: Pick<RozudovuLibrary, 'request'> = {
  request: (path, { body, ...options } = {}) => request(`/api/library${path}`, { ...options, text: body }),
};

/** Jobs that the cloud doesn't know, and when to query each of them again. */
const unknown = new Map<string, number>();

/** Never negative, so that an image doesn't have to wait when the clock was set back. */
const ageOf = ({ orderedAt }: OrderedImage): number => Math.abs(Date.now() - orderedAt);

/** Forgets images that can't be saved any more. A project that isn't found gets a day: its disk may only be disconnected. */
async function giveUp(images: OrderedImage[], error: unknown): Promise<void> {
  const { status } = objectOf(error);
  const isHopeless = (image: OrderedImage) => (status === 400 || status === 404) && ageOf(image) > DAY_MS;
  await forgetOrderedImages(images.filter(image => status === GONE || isHopeless(image)));
}

async function copyOrForget(image: OrderedImage, { status = '', images, deletedIndexes }: ImageGenerationJob): Promise<void> {
  const index = resourceOf(image.address, location.origin)?.index;
  const isDeleted = deletedIndexes?.some(deleted => deleted === index);
  if (!isDeleted && images?.some(made => made.index === index))
    await copyImage(library, image).catch(error => giveUp([image], error));
  else if (isDeleted || ENDED.includes(status)) await forgetOrderedImages([image]);
}

async function followJob(jobId: string, images: OrderedImage[], isCurrent: () => boolean): Promise<void> {
  if (!isCurrent()) return;
  try {
    const state = await readImageJob(jobId, { owner: images[0]?.owner });
    if (isCurrent()) for (const image of images) await copyOrForget(image, state);
  } catch (error) {
    if (!isCurrent()) return;
    if (objectOf(error)['status'] === 404) unknown.set(jobId, Date.now() + Math.min(UNKNOWN_MOST_MS, ...images.map(ageOf)));
    await giveUp(images, error);
  }
}

async function followAll(owner: string, isCurrent: () => boolean): Promise<void> {
  const due = (await orderedImages(owner)).filter(image => ageOf(image) >= GRACE_MS);
  const jobOf = ({ address }: OrderedImage) => resourceOf(address, location.origin)?.id ?? '';
  const places = pool(AT_ONCE);
  const follow = (id: string) =>
    followJob(
      id,
      due.filter(image => jobOf(image) === id),
      isCurrent,
    );
  const jobs = [...new Set(due.map(jobOf))].filter(id => (unknown.get(id) ?? 0) <= Date.now());
  await Promise.all(jobs.map(id => places.run(undefined, () => follow(id))));
}

/** Follows the images of the signed-in account. Those of other accounts wait until that account signs in. */
export function followOrderedImages(signedIn: () => string): void {
  if (!localMode()) return;
  const look = async () => {
    const owner = signedIn();
    if (owner) await followAll(owner, () => signedIn() === owner).catch(() => {});
    setTimeout(look, EVERY_MS);
  };
  setTimeout(look, FIRST_MS);
}
