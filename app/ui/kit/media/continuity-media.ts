// What carries over from shot to shot beside the library's pictures: a character's voice, and the last frame of the shot before.
import { databases, recordKeys } from '../../../rules/databases.ts';
import { deadline } from '../../../rules/deadline.ts';
import { Failure } from '../../../rules/failure.ts';
import type { CharacterAudioRef } from '../../../rules/workflow/video-run.ts';
import { database } from '../database.ts';
import { readPackageCache } from '../projects/package-cache.ts';
import { draw, happens, seek, unload } from './media.ts';

const LOAD_MS = 30_000;
const SEEK_MS = 15_000;
const BEFORE_END_S = 0.08;
const LONGEST_SIDE = 1920;

/** An address that names one version of a library asset, so its bytes never change. */
export const isVersionedContent = (address: unknown): address is string =>
  typeof address === 'string' && /^\/api\/library\/assets\/[\w-]+\/content\?version=\d+$/.test(address);

export async function readCharacterAudio(ref: CharacterAudioRef, owner: string, projectId: string): Promise<Blob> {
  if (ref.owner !== owner || ref.projectId !== projectId) throw new Failure('人物音频不属于当前账号或项目', { status: 409 });
  const store = database<{ audio: { blob: Blob } }>(databases.workflowAudio);
  const record = await store.run(['audio'], 'readonly', tx =>
    tx.get('audio', recordKeys.workflowAudio(owner, projectId, ref.id)),
  );
  if (record?.blob.size === ref.size) return record.blob;
  const cache = await readPackageCache(owner, projectId);
  const packaged = cache?.files[cache.metadata.audio.find(({ id }) => id === ref.id)?.name ?? ''];
  if (packaged?.size === ref.size) return packaged;
  throw new Failure('人物音频文件已丢失，请在生成视频步骤重新导入并建立新批次', { status: 409 });
}

async function within(totalMs: number, late: string, work: Promise<void>): Promise<void> {
  const limit = deadline(undefined, { totalMs, total: () => new Failure(late) });
  try {
    await limit.wait(() => work.catch(cause => Promise.reject(new Failure('接力视频无法解码', { cause }))));
  } finally {
    limit.close();
  }
}

export async function extractRelayFrame({ dataUrl }: { dataUrl: string }): Promise<{ blob: Blob; time: number }> {
  if (!isVersionedContent(dataUrl)) throw new Failure('接力视频地址无效', { status: 422 });
  const video = Object.assign(document.createElement('video'), { muted: true, preload: 'auto', src: dataUrl });
  try {
    await within(LOAD_MS, '接力视频读取超时', happens(video, 'loadeddata'));
    if (!Number.isFinite(video.duration) || video.duration <= 0 || !video.videoWidth)
      throw new Failure('接力视频没有可读取的画面');
    const time = Math.max(0, video.duration - BEFORE_END_S);
    await within(SEEK_MS, '尾帧定位超时', seek(video, time));
    const blob = await draw(video, { maxSide: LONGEST_SIDE, type: 'image/png' });
    if (!blob) throw new Failure('尾帧提取失败');
    return { blob, time };
  } finally {
    unload(video);
  }
}
