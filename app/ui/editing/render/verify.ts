// On a busy machine a recorder drops some frames, or all, and reports no error. So every result is checked before delivery.
import { Failure } from '../../../rules/failure.ts';
import { askContainer, isPositive, readClip } from '../../kit/media/clips/clip.ts';
import { check, type MediaJob } from '../../kit/media/clips/job.ts';
import { clamp } from '../plan/values.ts';
import type { OutputGeometry } from './geometry.ts';
import { NO_FRAMES, readWebmTiming, type WebmTiming } from './webm-timing.ts';

const SMOOTH_FRAME_SHARE = 0.9;

const noPicture = (cause?: unknown) =>
  new Failure('导出结果没有可解码的视频画面，已停止保存本集。请重试或改用另一种导出格式。', { cause });

/** Fails only if the result is too short, not if it is longer than planned. */
export function requireRecordedDuration(actual: number, expected: number, { width, height }: OutputGeometry): void {
  if (isPositive(actual) && actual + clamp(expected * 0.005, 0.08, 0.25) >= expected) return;
  const found = Number.isFinite(actual) ? actual.toFixed(3) : '未知';
  throw new Failure(
    `编码结果时长异常：应保留 ${expected.toFixed(2)} 秒，实际仅 ${found} 秒，已停止保存本集。当前浏览器未能完整录制 ${width} × ${height} 的画面；请关闭占用显卡的任务后重试，或使用本地剪辑软件导出，程序不会自动降低画质。`,
  );
}

/**
 * Warns if an episode is complete but won't run smoothly: on an overloaded machine, clips stall while the recorder continues, or
 * frames are missed. `frames` is null if they couldn't be counted.
 */
export function stallWarnings(
  actual: { duration: number; frames: number | null },
  expected: number,
  frameRate: number,
): string[] {
  const advice = '画面可能卡顿；请预览检查，必要时关闭其他程序后重新导出。';
  const extra = actual.duration - expected;
  if (extra > Math.max(0.5, expected * 0.008)) return [`录制时电脑繁忙，成片比计划长 ${extra.toFixed(1)} 秒，${advice}`];
  const share = actual.frames === null ? 1 : actual.frames / (expected * frameRate);
  return share < SMOOTH_FRAME_SHARE ? [`成片只录到约 ${Math.round(share * 100)}% 的画面帧，${advice}`] : [];
}

/** Returns the times of a WebM recording's frames, or null if its container can't be read. */
export async function recordedTiming(recording: Blob, job: MediaJob): Promise<WebmTiming | null> {
  try {
    return await readWebmTiming(recording, job);
  } catch (error) {
    check(job);
    if (error instanceof Failure && error.code === NO_FRAMES) throw noPicture(error);
    return null;
  }
}

/**
 * Checks that the picture itself is long enough, because a player reports the length of the sound if that is longer. Returns the
 * number of frames, or null if the container can't be read.
 */
export async function verifyPicture(
  recording: Blob,
  timing: WebmTiming | null,
  expected: number,
  geometry: OutputGeometry,
  job: MediaJob,
): Promise<number | null> {
  const picture = timing
    ? { frames: timing.frames.length, duration: timing.duration }
    : await askContainer(recording, job, 20_000, reader => reader.picture());
  if (!picture) return null;
  if (!picture.frames) throw noPicture();
  requireRecordedDuration(picture.duration, expected, geometry);
  return picture.frames;
}

/** Loads the file like a player, and returns its length. */
export async function verifyDelivery(file: Blob, expected: number, geometry: OutputGeometry, job: MediaJob): Promise<number> {
  const { duration, width, height } = await readClip(file, job).catch(error => {
    check(job);
    throw noPicture(error);
  });
  if (width !== geometry.width || height !== geometry.height)
    throw new Failure('编码器改变了项目画面尺寸，已停止保存本集，避免输出与预览不一致。请重试或改用另一种导出格式。');
  requireRecordedDuration(duration, expected, geometry);
  return duration;
}
