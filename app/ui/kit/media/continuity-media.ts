// Media that keep shots consistent: a character's voice, and the last frame of an earlier video.
import { databases, recordKeys } from '../../../rules/databases.ts';
import { deadline } from '../../../rules/deadline.ts';
import { Failure } from '../../../rules/failure.ts';
import type { CharacterAudioRef } from '../../../rules/workflow/video-run.ts';
import { abortedAs, database } from '../database.ts';
import { packageRecord } from '../projects/package-cache.ts';
import { draw, waitForEvent, seek, unload, withMedia } from './media.ts';

const LOAD_MS = 30_000;
const SEEK_MS = 15_000;
const BEFORE_END_S = 0.08;
const LONGEST_SIDE = 1920;
const LARGEST_AUDIO = 25 * 1024 * 1024;
const AUDIO_MS = 15_000;

export interface CharacterAudio {
  owner: string;
  projectId: string;
  id: string;
  blob: Blob;
}

const store = database<{ audio: CharacterAudio & { key: string } }>(databases.workflowAudio, { durable: true });

/** True for the address of one version of a library asset. The bytes at such an address never change. */
export const isVersionedContent = (address: unknown): address is string =>
  typeof address === 'string' && /^\/api\/library\/assets\/[\w-]+\/content\?version=\d+$/.test(address);

/** Recognises the type by the first bytes, not by the file's name. */
async function audioTypeOf(file: Blob): Promise<string> {
  const head = new Uint8Array(await file.slice(0, 16).arrayBuffer());
  const text = String.fromCharCode(...head);
  if (text.startsWith('RIFF') && text.startsWith('WAVE', 8)) return 'audio/wav';
  // An MPEG audio frame starts with eleven set bits: 0xff, then a byte of at least 0xe0, as in ff
  // fb. An ID3 tag may come before the first frame. A one-byte file counts its missing second byte
  // as 0 and is refused.
  if (text.startsWith('ID3') || (head[0] === 0xff && (head[1] ?? 0) >= 0xe0)) return 'audio/mpeg';
  throw new Failure('文件内容不是有效的 MP3 或 WAV 音频');
}

async function durationOf(sound: Blob): Promise<number> {
  // Made in advance so that the catch can recognise it by identity. A timeout keeps its own
  // message, and other failures are reported as undecodable with their cause.
  const late = new Failure('音频读取超时');
  const measured = withMedia(sound, 'audio', AUDIO_MS, async ({ duration }) => duration, { timeout: () => late });
  const duration = await measured.catch(cause => {
    throw cause === late ? late : new Failure('音频无法解码，请使用 MP3 或 WAV', { cause });
  });
  if (!Number.isFinite(duration) || duration <= 0) throw new Failure('音频时长无效');
  return duration;
}

/** Fails if the id already has a voice: existing shots refer to their voice by its id. */
export async function saveCharacterAudio(
  file: File | null | undefined,
  owner: string,
  projectId: string,
  id: string,
): Promise<CharacterAudioRef & { duration: number }> {
  if (!file?.size || file.size > LARGEST_AUDIO) throw new Failure('请选择不超过 25 MB 的 MP3 或 WAV 音频');
  const mimeType = await audioTypeOf(file);
  // The copy carries the type found in the bytes instead of the one that the file claims.
  const blob = new Blob([await file.arrayBuffer()], { type: mimeType });
  // Measured before anything is stored, so a file that can't be decoded leaves no record.
  const duration = await durationOf(blob);
  const key = recordKeys.workflowAudio(owner, projectId, id);
  // `add` fails on an existing key where `put` would overwrite it, and that failure aborts the
  // transaction.
  const added = store.run(
    ['audio'],
    'readwrite',
    tx => void tx.raw.objectStore('audio').add({ key, blob, owner, projectId, id }),
  );
  await added.catch(abortedAs('音频保存失败'));
  return { id, owner, projectId, fileName: file.name, mimeType, size: blob.size, duration };
}

/** The project's stored voices, and those that only a restored package still has. */
export async function exportProjectAudio(owner: string, projectId: string): Promise<CharacterAudio[]> {
  const records = await store.run(['audio'], 'readonly', tx => tx.all('audio'));
  const ofProject = records.filter(record => record.owner === owner && record.projectId === projectId);
  const voices = new Map(ofProject.map(({ id, blob }) => [id, blob]));
  const cache = await packageRecord(owner, projectId);
  for (const { id, name } of cache?.metadata.audio ?? []) {
    const blob = cache?.files[name];
    // Stored voices went in first, so a packaged one only fills an id that is still free.
    if (blob && !voices.has(id)) voices.set(id, blob);
  }
  return [...voices].map(([id, blob]) => ({ owner, projectId, id, blob }));
}

export async function readCharacterAudio(ref: CharacterAudioRef, owner: string, projectId: string): Promise<Blob> {
  // A reference from another account or project is refused before any read.
  if (ref.owner !== owner || ref.projectId !== projectId) throw new Failure('人物音频不属于当前账号或项目', { status: 409 });
  const record = await store.run(['audio'], 'readonly', tx =>
    tx.get('audio', recordKeys.workflowAudio(owner, projectId, ref.id)),
  );
  // A record whose size differs from the reference counts as lost, like a missing one. The
  // restored package is tried next, and its file must match the size as well.
  if (record?.blob.size === ref.size) return record.blob;
  const cache = await packageRecord(owner, projectId);
  const packaged = cache?.files[cache.metadata.audio?.find(({ id }) => id === ref.id)?.name ?? ''];
  if (packaged?.size === ref.size) return packaged;
  throw new Failure('人物音频文件已丢失，请在生成视频步骤重新导入并建立新批次', { status: 409 });
}

/**
 * `work` is already running when it gets here: the limit ends the waiting, not the work.
 */
async function within(totalMs: number, late: string, work: Promise<void>): Promise<void> {
  const limit = deadline(undefined, { totalMs, total: () => new Failure(late) });
  try {
    // The catch sits on the work itself, so the decoding message covers only its failures, and
    // running out of time is reported with `late`.
    await limit.wait(() => work.catch(cause => Promise.reject(new Failure('接力视频无法解码', { cause }))));
  } finally {
    limit.close();
  }
}

export async function extractRelayFrame({ dataUrl }: { dataUrl: string }): Promise<{ blob: Blob; time: number }> {
  if (!isVersionedContent(dataUrl)) throw new Failure('接力视频地址无效', { status: 422 });
  const video = Object.assign(document.createElement('video'), { muted: true, preload: 'auto', src: dataUrl });
  try {
    // Starts in the same synchronous run that sets `src`, so the event can't come before the wait.
    await within(LOAD_MS, '接力视频读取超时', waitForEvent(video, 'loadeddata'));
    // An endless stream has an infinite duration and a file with sound alone has no picture width;
    // neither has a last frame to take.
    if (!Number.isFinite(video.duration) || video.duration <= 0 || !video.videoWidth)
      throw new Failure('接力视频没有可读取的画面');
    // An 8 s video is read at 7.92 s, one shorter than 0.08 s at 0.
    const time = Math.max(0, video.duration - BEFORE_END_S);
    await within(SEEK_MS, '尾帧定位超时', seek(video, time));
    const blob = await draw(video, { maxSide: LONGEST_SIDE, type: 'image/png' });
    if (!blob) throw new Failure('尾帧提取失败');
    return { blob, time };
  } finally {
    unload(video);
  }
}
