/*
 * Checks which picture addresses are chosen, how an element moves on to the next one after an
 * error, and how the wheel moves a list. The address tests share the signed-in user and the
 * library's list, which hooks set and empty around each test. The element tests dispatch load and
 * error events by hand instead of waiting for real pictures.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { authState } from '../account/state.ts';
import { bindWheelBoost } from '../wheel.ts';
import {
  bindCoverImageFallback,
  bindImageFallback,
  coverImageValues,
  displayImageSources,
  referenceLibraryPreviewUrl,
} from './pictures.ts';
import { assetLibrary } from './state.ts';

const HERE = 'https://cloud.test';
/**
 * The whole address is compared as text, so the parameters must stand in the order in which the
 * code sets them: url, media, inline.
 */
const relayed = (address: string) => `${HERE}/api/derodo-download?url=${encodeURIComponent(address)}&media=image&inline=1`;

// For the published file, `preview` is found before `imageUrl`, yet the blob address comes last.
// The nested cases mark the limit: the outer value is level 0, so the `thumbnail` object is
// searched at level 2, while the `cover` object would be level 3 and is skipped.
test.each([
  ['a video beside its picture', { url: '/a.mp4', thumbnail: '/b.png' }, [`${HERE}/b.png`]],
  ['another host', 'https://cdn.example/a.png?x=1', [relayed('https://cdn.example/a.png?x=1')]],
  ['another host without a scheme', '//cdn.example/a.png', [relayed('https://cdn.example/a.png')]],
  ['another host over http', 'http://cdn.example/a.png', []],
  ['a picked file that is published', { preview: 'blob:x', imageUrl: '/a.png' }, [`${HERE}/a.png`, 'blob:x']],
  ['three objects deep', { image: { thumbnail: { url: '/a.png' } } }, [`${HERE}/a.png`]],
  ['four objects deep', { image: { thumbnail: { cover: { url: '/a.png' } } } }, []],
  ['a video with a query', '/a.MP4?token=1', []],
  ['a script', 'javascript:alert(1)', []],
])('only loadable pictures are found: %s', (_case, value, sources) => {
  expect(displayImageSources(value)).toEqual(sources);
});

test('a plain `url` is not used as a cover', () => {
  expect(coverImageValues({ url: '/a.png', poster: '/b.png', cover: '/c.png' })).toEqual(['/c.png', '/b.png']);
});

beforeEach(() => {
  // The name has to equal `sourceImageOwner` of the asset below, since another owner's asset gives
  // no preview.
  Object.assign(authState, { authenticated: true, user: { username: 'lin', role: 'user' } });
});
afterEach(() => {
  assetLibrary.set({ assets: [] });
});

test.each([
  ['its first version', { version: 1 }, {}, '/api/library/assets/a/content?version=1'],
  ['a newer version than the one referenced', { version: 2 }, {}, ''],
  [
    'the version that was referenced',
    { version: 2 },
    { librarySourceUrl: '/api/library/assets/a/content?version=1' },
    '?version=1',
  ],
  ['a version that is no number', { version: 2 }, { librarySourceUrl: '/api/library/assets/a/content?version=01' }, ''],
  ['another asset', {}, { librarySourceUrl: '/api/library/assets/b/content?version=1' }, ''],
  ['another person', { sourceImageOwner: 'bob' }, {}, ''],
  ['a file that is gone', { mediaMissing: true }, {}, ''],
])('a reference is previewed only from the asset version that it was made from: %s', (_case, asset, item, address) => {
  const dataUrl = '/api/library/assets/a/content?version=1';
  assetLibrary.set({
    assets: [{ id: 'a', name: '斗笠客', version: 1, localSaved: true, sourceImageOwner: 'lin', dataUrl, ...asset }],
  });
  const found = referenceLibraryPreviewUrl({ assetId: 'a', ...item });
  // Every text ends with an empty one, so `endsWith` alone would accept any address in the refused
  // cases. The second half demands that nothing was found there.
  expect(found.endsWith(address) && Boolean(found) === Boolean(address)).toBe(true);
});

test('a picture that fails is replaced by the next, and a new binding ends the old one', () => {
  document.body.innerHTML = '<div class="task-preview-button"><img><span class="task-thumb-fallback"></span></div>';
  const [frame, image] = [document.querySelector('div'), document.querySelector('img')] as [HTMLElement, HTMLImageElement];
  const fail = () => image.dispatchEvent(new Event('error'));
  bindImageFallback(image, ['/old.png', '/older.png']);
  bindImageFallback(image, ['/a.png', '/b.png']);
  fail();
  expect(image.src).toBe(`${HERE}/b.png`);
  image.dispatchEvent(new Event('load'));
  expect(frame.className).toContain('has-poster');
  fail();
  expect([image.className, frame.className, frame.textContent]).toEqual([
    'media-load-failed',
    'task-preview-button',
    '预览封面加载失败',
  ]);
});

test('a video tries its covers one after another', () => {
  const probes: HTMLImageElement[] = [];
  // `new` on a function that returns an object yields that object, here the recorded element.
  vi.stubGlobal('Image', function Probe() {
    const image = document.createElement('img');
    probes.push(image);
    return image;
  });
  const video = document.createElement('video');
  bindCoverImageFallback(video, { url: '/a.mp4', cover: '/a.png', poster: '/b.png' });
  const first = probes[0];
  first?.dispatchEvent(new Event('error'));
  expect(video.poster).toBe(`${HERE}/b.png`);
  bindCoverImageFallback(video, { cover: '/c.png' });
  // This probe belongs to the ended binding. If its error still counted, the old list would be
  // used up and the poster removed.
  probes[1]?.dispatchEvent(new Event('error'));
  expect(video.poster).toBe(`${HERE}/c.png`);
  vi.unstubAllGlobals();
});

test('the wheel scrolls a list faster, and scrolls the page at the end of the list', () => {
  const list = document.createElement('div');
  Object.defineProperties(list, { scrollHeight: { value: 180 }, clientHeight: { value: 100 } });
  bindWheelBoost(list, 1.5);
  const turn = (more: WheelEventInit = {}) => {
    const event = new WheelEvent('wheel', { deltaY: 3, deltaMode: 1, cancelable: true, ...more });
    list.dispatchEvent(event);
    return event.defaultPrevented;
  };
  // With Ctrl held, the event is left to the browser. The next turn gives 72, which is 3 lines ×
  // 16 pixels × 1.5.
  expect([turn({ ctrlKey: true }), turn(), list.scrollTop]).toEqual([false, true, 72]);
  // Another 72 would reach 144, but the list ends at 180 − 100 = 80. The turn after that isn't
  // prevented, so the page scrolls.
  expect([turn(), list.scrollTop, turn()]).toEqual([true, 80, false]);
});
