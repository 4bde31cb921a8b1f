// Loads videos and sounds, reads video frames, and unloads the media elements afterwards. An element that isn't unloaded keeps
// its file open, and Windows can't move an open file to the recycle bin.
import { deadline } from '../../../rules/deadline.ts';
import { Failure } from '../../../rules/failure.ts';

/** Makes the element release its source. The address stays valid, because others may still use it. */
export function unload(element: HTMLMediaElement): void {
  element.pause();
  element.removeAttribute('src');
  element.srcObject = null;
  element.load();
}

/** Like `unload`, but also frees the bytes behind a `blob:` address. Only for an address that nothing else uses. */
export function release(element: HTMLMediaElement): void {
  const address = element.currentSrc || element.src;
  unload(element);
  if (address.startsWith('blob:')) URL.revokeObjectURL(address);
}

/** The code of a failure where retrying can't help: this browser can't decode the video or sound. */
export const UNDECODABLE = 'media_undecodable';
const DECODE_ERROR = 3;

/** Waits for one of the element's events; fails when the element can't play its source. */
export const waitForEvent = (element: HTMLMediaElement, name: string): Promise<void> =>
  new Promise((resolve, reject) => {
    const ended = new AbortController();
    const once = (event: string, end: () => void) =>
      element.addEventListener(
        event,
        () => {
          ended.abort();
          end();
        },
        { signal: ended.signal },
      );
    once(name, resolve);
    once('error', () => reject(new Failure('媒体无法读取', element.error?.code === DECODE_ERROR ? { code: UNDECODABLE } : {})));
  });

/**
 * Passes `use` an element whose length and size are known, and unloads the element afterwards. Fails if loading and `use` take
 * longer than `ms` together.
 */
export async function withMedia<T, Kind extends 'video' | 'audio'>(
  source: string | Blob,
  kind: Kind,
  ms: number,
  use: (element: HTMLElementTagNameMap[Kind]) => Promise<T>,
  options: { signal?: AbortSignal; timeout?: () => Error } = {},
): Promise<T> {
  const element = document.createElement(kind);
  const limit = deadline(options.signal, { totalMs: ms, total: options.timeout ?? (() => new Failure('媒体读取超时')) });
  element.preload = 'auto';
  element.muted = true;
  if (element instanceof HTMLVideoElement) element.playsInline = true;
  try {
    const ready = waitForEvent(element, 'loadedmetadata');
    element.src = typeof source === 'string' ? source : URL.createObjectURL(source);
    await limit.wait(() => ready);
    return await limit.wait(() => use(element));
  } finally {
    limit.close();
    if (typeof source === 'string') unload(element);
    else release(element);
  }
}

/** Moves to a time and waits until its frame can be drawn. */
export async function seek(video: HTMLVideoElement, at: number): Promise<void> {
  const there = video.currentTime === at && video.readyState >= HTMLMediaElement.HAVE_CURRENT_DATA;
  if (there) return;
  const sought = waitForEvent(video, 'seeked');
  video.currentTime = at;
  await sought;
  if (video.readyState < HTMLMediaElement.HAVE_CURRENT_DATA) await waitForEvent(video, 'loadeddata');
}

interface FrameOptions {
  at: number;
  /** Greatest length of the longer side. Smaller pictures aren't enlarged. */
  maxSide: number;
  type: string;
  quality?: number;
}

/** Draws what the element shows now. */
export function draw(video: HTMLVideoElement, options: Omit<FrameOptions, 'at'>): Promise<Blob | null> {
  const scale = Math.min(1, options.maxSide / Math.max(video.videoWidth, video.videoHeight));
  const canvas = document.createElement('canvas');
  canvas.width = Math.max(1, Math.round(video.videoWidth * scale));
  canvas.height = Math.max(1, Math.round(video.videoHeight * scale));
  canvas.getContext('2d')?.drawImage(video, 0, 0, canvas.width, canvas.height);
  return new Promise(resolve => canvas.toBlob(resolve, options.type, options.quality));
}

export async function frameOf(video: HTMLVideoElement, options: FrameOptions): Promise<Blob> {
  await seek(video, options.at);
  const image = await draw(video, options);
  if (!image) throw new Failure('视频画面读取失败');
  return image;
}
