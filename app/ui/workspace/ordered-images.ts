// Images that were paid for reach their project's folder, although the user has left the page that ordered them, or closed the
// program. Here jobs are only asked for, never ordered.
import { resourceOf } from '../../rules/cloud-paths.ts';
import { pool } from '../../rules/queue.ts';
import { objectOf } from '../../rules/records.ts';
import type { RozudovuLibrary } from '../kit/contracts/projects.ts';
import { localMode } from '../kit/desktop.ts';
import { copyImage, GONE } from '../kit/image-copy.ts';
import { type ImageGenerationJob, readImageJob } from '../kit/image-job.ts';
import { forgetOrderedImages, type OrderedImage, orderedImages } from '../kit/ordered-images.ts';
import { request } from '../kit/request.ts';

/** The program's start comes first. */
const FIRST_MS = 10_000;
const EVERY_MS = 60_000;
/** So long the page that ordered the image looks after it alone. */
const GRACE_MS = 60_000;
/** After that the cloud has no image any more, and an order that was still on its way has long arrived. */
const DAY_MS = 86_400_000;
/** An order that the cloud doesn't know was most likely refused. It is asked for ever more rarely. */
const UNKNOWN_MOST_MS = 30 * 60_000;
const AT_ONCE = 2;
const ENDED = ['completed', 'failed', 'rejected', 'cancelled'];

const library: Pick<RozudovuLibrary, 'request'> = {
  request: (path, { body, ...options } = {}) => request(`/api/library${path}`, { ...options, text: body }),
};

/** When to ask again, by job. */
const unknown = new Map<string, number>();

/** A clock that was set back must not make an image wait. */
const ageOf = ({ orderedAt }: OrderedImage): number => Math.abs(Date.now() - orderedAt);

/** Forgets what can't come any more. A project that isn't found may lie on a disk that is away just now. */
async function giveUp(images: OrderedImage[], error: unknown): Promise<void> {
  const { status } = objectOf(error);
  const isHopeless = (image: OrderedImage) => (status === 400 || status === 404) && ageOf(image) > DAY_MS;
  await forgetOrderedImages(images.filter(image => status === GONE || isHopeless(image)));
}

async function bringHome(image: OrderedImage, { status = '', images, deletedIndexes }: ImageGenerationJob): Promise<void> {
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
    if (isCurrent()) for (const image of images) await bringHome(image, state);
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

/** Follows the images of whoever is signed in; those of other accounts wait for them. */
export function followOrderedImages(signedIn: () => string): void {
  if (!localMode()) return;
  const look = async () => {
    const owner = signedIn();
    if (owner) await followAll(owner, () => signedIn() === owner).catch(() => {});
    setTimeout(look, EVERY_MS);
  };
  setTimeout(look, FIRST_MS);
}
