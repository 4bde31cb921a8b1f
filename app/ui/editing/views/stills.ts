// Small pictures of clips for lists and the timeline: made one at a time, and kept as long as their file.
import { useEffect, useState } from 'preact/hooks';
import { Failure } from '../../../rules/failure.ts';
import { pool } from '../../../rules/queue.ts';
import { tries } from '../../../rules/waits.ts';
import { seek, UNDECODABLE, withMedia } from '../../kit/media/media.ts';

const HEIGHT = 108;
const LIMIT_MS = 20_000;
/** While clips are analysed or recorded, a picture may take longer than its limit, so it is tried again. */
const RETRY = {
  count: 10,
  pauseMs: (n: number) => 2000 * n,
  again: (error: unknown) => !(error instanceof Failure && error.code === UNDECODABLE),
};

const turns = pool(1);
const made = new WeakMap<Blob, Map<number, string>>();

async function stillOf(video: HTMLVideoElement, at: number): Promise<string> {
  await seek(video, Math.min(at, video.duration));
  const canvas = document.createElement('canvas');
  canvas.height = HEIGHT;
  canvas.width = Math.max(1, Math.round((HEIGHT * video.videoWidth) / video.videoHeight));
  canvas.getContext('2d')?.drawImage(video, 0, 0, canvas.width, canvas.height);
  return canvas.toDataURL('image/jpeg', 0.7);
}

async function still(file: Blob, at: number, signal: AbortSignal): Promise<string> {
  const known = made.get(file) ?? new Map<number, string>();
  made.set(file, known);
  const address = known.get(at) ?? (await withMedia(file, 'video', LIMIT_MS, video => stillOf(video, at), { signal }));
  known.set(at, address);
  return address;
}

/** The address of the clip's picture at this time, or empty. After a change, the old picture stays until the new one is made. */
export function useStill(file: Blob | undefined, seconds: number): string {
  const at = Math.max(0, Math.floor(seconds * 10) / 10);
  const [address, setAddress] = useState(() => (file && made.get(file)?.get(at)) ?? '');
  useEffect(() => {
    if (!file) return setAddress('');
    const wanted = new AbortController();
    const { signal } = wanted;
    const draw = () => turns.run(signal, () => still(file, at, signal));
    tries({ ...RETRY, signal }, draw).then(setAddress, () => undefined);
    return () => wanted.abort();
  }, [file, at]);
  return address;
}
