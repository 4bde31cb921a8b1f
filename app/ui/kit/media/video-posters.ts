// Still pictures for lists of videos. The videos in view get a small picture: from the caches, from the local library, or from an
// early frame that a hidden element reads.
import { HEADER_NAMES, resourceOf } from '../../../rules/cloud-paths.ts';
import { databases, recordKeys } from '../../../rules/databases.ts';
import { deadline } from '../../../rules/deadline.ts';
import { onPageEvent } from '../../../rules/events.ts';
import { Failure } from '../../../rules/failure.ts';
import { BlobCache } from '../blob-cache.ts';
import { database } from '../database.ts';
import { desktop } from '../desktop.ts';
import { draw, seek, UNDECODABLE, withMedia } from './media.ts';
import { dataAddress } from './picture.ts';
import { inView, onViewChange } from '../page/visible.ts';

const MIB = 1024 * 1024;
/**
 * Used for the cache in memory and for the stored rows. Characters count the length of the data
 * addresses.
 */
const CACHE_LIMITS = { entries: 240, characters: 12 * MIB };
const KEPT_MS = 7 * 24 * 3_600_000;
const DATABASE_MS = 1_500;
const FAILED_MS = 30_000;
const RETRY_AFTER_MS = 500;
/** The first attempt gives up early: a slow video must not hold up the others. */
const FRAME_MS = [5_000, 12_000];
const LIBRARY_LIMITS = { ms: 10_000, bytes: MIB };
const AT_ONCE = 2;

// ---- Caches

interface PosterRow {
  key: string;
  /** A data address. */
  value: string;
  time: number;
}

const store = database<{ posters: PosterRow }>(databases.videoPosters);

/**
 * Fails when the database takes longer than `DATABASE_MS`. Callers treat that as a missing
 * picture, so a stuck database only delays the work.
 */
async function inTime<T>(work: () => Promise<T>): Promise<T> {
  const limit = deadline(undefined, { totalMs: DATABASE_MS, total: () => new Failure('封面缓存暂不可用') });
  try {
    return await limit.wait(work);
  } finally {
    limit.close();
  }
}

const isFresh = ({ time }: PosterRow) => Date.now() - time < KEPT_MS;

/**
 * Gives an empty string for a missing or outdated row, which `advance` takes as "must be made".
 */
const readPoster = (key: string): Promise<string> =>
  inTime(async () => {
    const row = await store.run(['posters'], 'readonly', tx => tx.get('posters', key));
    return row && isFresh(row) ? row.value : '';
  });

const writePoster = (key: string, value: string): Promise<void> =>
  inTime(() =>
    store.run(['posters'], 'readwrite', async tx => {
      await tx.put('posters', { key, value, time: Date.now() });
      // Newest first, and the total never falls, so once the limit is passed all older rows go
      // too. With three rows of 5 MiB characters the totals are 5, 10 and 15, and the third is
      // deleted. Reading doesn't renew `time`, so age counts from the writing.
      const rows = (await tx.all('posters')).sort((a, b) => b.time - a.time);
      let characters = 0;
      for (const [index, row] of rows.entries()) {
        characters += row.value.length;
        if (index >= CACHE_LIMITS.entries || characters > CACHE_LIMITS.characters || !isFresh(row))
          await tx.delete('posters', row.key);
      }
    }),
  );

/** Shared by every list of the page. */
const memory = new BlobCache<string>({ maxEntries: CACHE_LIMITS.entries, maxSize: CACHE_LIMITS.characters });
/** For each video that gave no picture: when it may be tried again. */
const failures = new Map<string, number>();

function dropFirst(map: Map<string, unknown>): void {
  // A Map iterates in insertion order, so this removes the key that was inserted earliest.
  for (const key of map.keys()) {
    map.delete(key);
    return;
  }
}

// ---- Making a picture

class PosterFailure extends Failure {
  /**
   * `retryable` tells `make` whether a second attempt is worthwhile.
   */
  constructor(
    message: string,
    readonly retryable: boolean,
  ) {
    super(message);
  }
}

const RETRYABLE_STATUSES = new Set([408, 425, 429]);

/** Gets a frame of a video that is in the local library. Older versions of the library answer 415. */
async function fromLibrary(source: string, owner: string, signal: AbortSignal): Promise<string> {
  const url = new URL(source, location.href);
  // An empty result isn't an error: it makes `make` go on to `fromVideo`. A thrown error skips
  // that step.
  if (desktop.files()?.runtimeReady !== true || resourceOf(url, location.origin)?.kind !== 'libraryAsset') return '';
  url.searchParams.set('thumbnail', '1');
  const limit = deadline(signal, { totalMs: LIBRARY_LIMITS.ms });
  try {
    const reply = await limit.wait(() =>
      fetch(url, {
        credentials: 'same-origin',
        headers: { [HEADER_NAMES.owner]: encodeURIComponent(owner) },
        signal: limit.signal,
      }),
    );
    if (reply.ok && reply.headers.get('content-type')?.startsWith('image/')) {
      const image = await limit.wait(() => reply.blob());
      if (image.size > LIBRARY_LIMITS.bytes) throw new PosterFailure('封面过大', true);
      return await dataAddress(image);
    }
    // Nobody reads this body, so it is cancelled instead of being left open.
    void reply.body?.cancel();
    if (reply.status === 415) return '';
    // A 503 or 429 may be tried again; a 404 is final.
    throw new PosterFailure('封面暂不可用', reply.status >= 500 || RETRYABLE_STATUSES.has(reply.status));
  } finally {
    limit.close();
  }
}

async function fromVideo(source: string, ms: number, signal: AbortSignal): Promise<string> {
  const first = async (video: HTMLVideoElement) => {
    // A clip of 0.1 s is read at 0.05 s, a long one at 0.1 s. Without a finite duration the start
    // is used.
    const at = Number.isFinite(video.duration) ? Math.min(0.1, video.duration / 2) : 0;
    if (video.readyState < HTMLMediaElement.HAVE_CURRENT_DATA) await seek(video, at);
    // A width of 0 means there is no picture to draw, and null becomes a failure below.
    return video.videoWidth ? draw(video, { maxSide: 320, type: 'image/jpeg', quality: 0.72 }) : null;
  };
  const timeout = () => new PosterFailure('封面读取超时', true);
  const frame = await withMedia(source, 'video', ms, first, { signal, timeout });
  if (!frame) throw new PosterFailure('封面暂不可用', true);
  return dataAddress(frame);
}

// ---- The lists' requests

interface Job {
  target: HTMLVideoElement;
  source: string;
  owner: string;
  key: string;
  result(ready: boolean): void;
  visible: boolean;
  /** The cached picture, or a promise of it while the caches are read. Undefined before that. */
  cached?: string | Promise<string>;
  /**
   * Gives the next attempt the longer time limit, and makes its failure final.
   */
  failedBefore: boolean;
  retryAt: number;
  retryTimer?: ReturnType<typeof setTimeout>;
  /**
   * Stays set after an abort until that attempt has ended, so a job never has two attempts
   * running.
   */
  making?: AbortController;
}

/** Gives the videos in view their pictures. At most two pictures are made at the same time. */
export class VideoThumbnails {
  private readonly jobs = new Map<Element, Job>();
  private making = 0;
  private readonly watch: IntersectionObserver;

  constructor(private readonly owner: () => string) {
    const margin = '80px';
    // The second margin counts inside lists that scroll.
    const options: IntersectionObserverInit & { scrollMargin: string } = { rootMargin: margin, scrollMargin: margin };
    this.watch = new IntersectionObserver(seen => {
      for (const { target, isIntersecting } of seen) {
        const job = this.jobs.get(target);
        if (job) job.visible = isIntersecting;
      }
      this.pump();
    }, options);
    onViewChange(() => this.pump());
    // `clear` aborts the running attempts, and `make` drops their results, so they can't refill
    // the emptied caches.
    onPageEvent(window, 'workspace:session-end', () => {
      this.clear();
      memory.clear();
      failures.clear();
    });
    window.addEventListener('pagehide', () => this.clear());
  }

  /** A new request for an element takes the place of the former one, whose `result` is then never called. */
  add(target: HTMLVideoElement, source: string, result: (ready: boolean) => void): void {
    this.remove(target);
    const owner = this.owner();
    if (!source || !owner) return;
    // The absolute address makes relative and full forms of the same source share one picture. The
    // owner in the key keeps accounts apart.
    const key = recordKeys.videoPoster(owner, new URL(source, location.href).href);
    this.jobs.set(target, { target, source, owner, key, result, visible: false, failedBefore: false, retryAt: 0 });
    // The observer reports a new target by itself, and that report starts the first `pump`.
    this.watch.observe(target);
  }

  remove(target: Element): void {
    const job = this.jobs.get(target);
    if (!job) return;
    this.jobs.delete(target);
    this.watch.unobserve(target);
    this.stopReading(job);
  }

  clear(): void {
    for (const target of this.jobs.keys()) this.remove(target);
  }

  /** Stops the reading for a request. A request whose video is out of view waits until it is in view again. */
  private stopReading(job: Job): void {
    // `retryAt` is kept, so a video that comes back into view waits only for what is left of the
    // pause.
    clearTimeout(job.retryTimer);
    job.making?.abort();
  }

  private isCurrent(job: Job): boolean {
    // False once the request was replaced or removed, the account changed, or the element left the
    // document. Work that ends late checks this before it touches anything.
    return this.jobs.get(job.target) === job && job.owner === this.owner() && job.target.isConnected;
  }

  private finish(job: Job, poster: string): void {
    if (!this.isCurrent(job)) return;
    // Removed before `result` is called, so the callback can add the same element again without
    // losing the new request.
    this.remove(job.target);
    if (poster) job.target.poster = poster;
    job.result(Boolean(poster));
  }

  /**
   * Moves each request on by one step. It may be called at any time: views, cache reads, timers
   * and ended attempts all lead here. Requests are visited in the order they were added, so
   * earlier ones get a free place first.
   */
  pump(): void {
    const shown = inView();
    for (const job of this.jobs.values()) {
      if (!this.isCurrent(job)) this.remove(job.target);
      else if (!shown || !job.visible) this.stopReading(job);
      else this.advance(job);
    }
  }

  private advance(job: Job): void {
    if (job.cached === undefined) {
      const reading = Promise.resolve(memory.get(job.key) ?? readPoster(job.key).catch(() => ''));
      // Set at once, so that another `pump` during the read doesn't start a second one.
      job.cached = reading;
      void reading.then(poster => {
        job.cached = poster;
        this.pump();
      });
      return;
    }
    if (typeof job.cached !== 'string') return;
    const now = Date.now();
    // A cached picture wins over a noted failure. Without one, a recent failure ends the request
    // with `result(false)`.
    if (job.cached || (failures.get(job.key) ?? 0) > now) this.finish(job, job.cached);
    else if (job.retryAt > now) {
      // `pump` may come here several times during the pause; only one timer may remain.
      clearTimeout(job.retryTimer);
      job.retryTimer = setTimeout(() => this.pump(), job.retryAt - now);
    } else if (!job.making && this.making < AT_ONCE) void this.make(job);
  }

  private async make(job: Job): Promise<void> {
    const { source, owner, key } = job;
    const mine = new AbortController();
    job.making = mine;
    // Counted before the first await, so the same round of `pump` already sees the place as taken.
    this.making += 1;
    const wanted = () => !mine.signal.aborted && this.isCurrent(job);
    try {
      const poster =
        (await fromLibrary(source, owner, mine.signal)) ||
        (await fromVideo(source, FRAME_MS[job.failedBefore ? 1 : 0] ?? 0, mine.signal));
      if (!wanted()) return;
      failures.delete(key);
      memory.set(key, poster);
      // Not awaited: a slow database must not hold a place, and a failed write only loses the
      // stored copy.
      void writePoster(key, poster).catch(() => undefined);
      this.finish(job, poster);
    } catch (error) {
      // Being aborted doesn't count as a failure, so scrolling away doesn't use up the second
      // attempt.
      if (!wanted()) return;
      // Other errors, such as a broken connection, get a second attempt, unless the video can't be
      // decoded.
      const hopeless = error instanceof PosterFailure ? !error.retryable : (error as Failure).code === UNDECODABLE;
      if (hopeless || job.failedBefore) {
        failures.set(key, Date.now() + FAILED_MS);
        if (failures.size > CACHE_LIMITS.entries) dropFirst(failures);
        this.finish(job, '');
      } else {
        job.failedBefore = true;
        job.retryAt = Date.now() + RETRY_AFTER_MS;
      }
    } finally {
      if (job.making === mine) job.making = undefined;
      this.making -= 1;
      // Offers the freed place to waiting requests. After a first failure, this call also sets the
      // timer for the retry.
      queueMicrotask(() => this.pump());
    }
  }
}
