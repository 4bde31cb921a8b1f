/*
 * Runs the thumbnail cache in a faked browser, where nothing comes into view and no request is
 * answered until a test says so. The setup before each test replaces the observer, the image
 * functions, `fetch` and object URLs. A test then drives the cache through `seen` and `reads`, and
 * calls `settle` after a step so that the promises it started can finish. The setup doesn't empty
 * the cache's database, so the tests use different picture names to keep their keys apart.
 */
import { Blob as StorableBlob } from 'node:buffer';
import { beforeEach, expect, test, vi } from 'vitest';
import { AssetThumbnails } from './thumbnails.ts';

/** Tells the cache which pictures are in view. */
let seen: (images: readonly Element[], isIntersecting: boolean) => void;
let reads: { address: string; answer(): void }[];
/**
 * Requests that are open at this moment. `most` is the highest value this has reached in the test.
 */
let now = 0;
let most = 0;

beforeEach(() => {
  document.body.replaceChildren();
  reads = [];
  now = most = 0;
  vi.stubGlobal(
    'IntersectionObserver',
    class {
      constructor(tell: (changes: object[]) => void) {
        // Each new cache takes over `seen`, so a test with two caches reaches the observer of the
        // later one.
        seen = (images, isIntersecting) => tell(images.map(target => ({ target, isIntersecting })));
      }
      observe = () => undefined;
      unobserve = () => undefined;
      disconnect = () => undefined;
    },
  );
  vi.stubGlobal('createImageBitmap', async () => ({ width: 640, height: 320, close: () => undefined }));
  vi.stubGlobal(
    'OffscreenCanvas',
    class {
      constructor(
        readonly width: number,
        readonly height: number,
      ) {}
      getContext = () => ({ drawImage: () => undefined });
      convertToBlob = async () => new StorableBlob([`${this.width}×${this.height}`]);
    },
  );
  let urls = 0;
  Object.assign(URL, { createObjectURL: () => `blob:${++urls}`, revokeObjectURL: () => undefined });
  vi.stubGlobal('fetch', (address: string) => {
    most = Math.max(most, ++now);
    return new Promise(resolve => {
      const answer = () => {
        now--;
        resolve(new Response('~'));
      };
      // The promise stays open until `answer` runs, which lets a test hold a read while pictures
      // leave the view.
      reads.push({ address, answer });
    });
  });
});

const address = (id: string, version = '1') => `/api/library/assets/${id}/content?version=${version}`;
function grid(count: number, name: string): HTMLImageElement[] {
  const images = Array.from({ length: count }, (_, index) => {
    const image = new Image();
    // No `src` is set, because `attach` only picks up pictures without one.
    image.dataset.thumbnailSrc = address(`${name}${index}`);
    return image;
  });
  document.body.append(...images);
  return images;
}
/** Waits for a number of turns of the event loop. A fixed time could be too short on a busy machine. */
async function settle(): Promise<void> {
  for (let turn = 0; turn < 100; turn++) await new Promise(resolve => setImmediate(resolve));
}

test('only copies of library pictures with a version number are stored, separately for each account', () => {
  const cache = new AssetThumbnails(() => 'lin');
  // Each address breaks one condition: a version that isn't a number, no version, another origin,
  // and a path outside the library.
  const others = [address('a', 'x'), '/api/library/assets/a/content', `https://other.test${address('a')}`, '/logo.png?version=1'];
  expect(others.map(other => cache.key(other))).toEqual(['', '', '', '']);
  const keys = [cache.key(address('a')), cache.key(address('a', '2')), new AssetThumbnails(() => 'lan').key(address('a'))];
  expect(new Set(keys).size).toBe(3);
  cache.dispose();
  expect(cache.key(address('a'))).toBe('');
});

test('three pictures are read at a time, and none that have left the view', async () => {
  const cache = new AssetThumbnails(() => 'lin');
  const images = grid(9, 'a');
  cache.attach(document.body);
  await settle();
  seen(images, true);
  await settle();
  expect(reads).toHaveLength(3);
  seen(images.slice(0, 8), false);
  // The length is checked again on each pass, because an answer frees a place and can add a read.
  // Here it grows from 3 to 4: pictures 3 to 7 are dropped when their turn comes, and picture 8
  // follows.
  for (let at = 0; at < reads.length; at++) {
    reads[at]?.answer();
    await settle();
  }
  expect([reads.map(read => read.address), most]).toEqual([[0, 1, 2, 8].map(at => address(`a${at}`)), 3]);
  expect(images.map(image => Boolean(image.src))).toEqual([0, 1, 2, 3, 4, 5, 6, 7, 8].map(at => [0, 1, 2, 8].includes(at)));

  // This picture is read only when it comes back into view.
  seen(images.slice(3, 4), true);
  await settle();
  expect(reads.at(-1)?.address).toBe(address('a3'));
});

test('stored copies are shown when the library opens again, and no picture changes after the session has ended', async () => {
  const first = new AssetThumbnails(() => 'lin');
  await first.seed(address('b0'), new Blob(['~']));
  // `seed` doesn't wait for its write to the disk, so the row needs these turns before the second
  // cache looks for it.
  await settle();
  first.dispose();

  const second = new AssetThumbnails(() => 'lin');
  const [kept, other] = grid(2, 'b');
  second.attach(document.body);
  await settle();
  expect([Boolean(kept?.src), Boolean(other?.src), reads.length]).toEqual([true, false, 0]);

  seen([other as Element], true);
  await settle();
  // The read of the second picture is still open here, so its answer comes after the cache has
  // been disposed of.
  window.dispatchEvent(new Event('workspace:session-end'));
  reads[0]?.answer();
  await settle();
  expect(other?.src).toBe('');
});
