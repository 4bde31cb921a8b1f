// Conversions that belong to a media job. Each has its own worker, which ends with the conversion or with the job.
import { Failure } from '../../../../rules/failure.ts';
import { type ConvertTexts, convert, MP4_TOO_LONG, type MediaCompatJob } from '../convert.ts';
import { check, guarded, type MediaJob, type OnStatus } from './job.ts';

const LIMIT_MS = 660_000;
let sequence = 0;

async function run(
  request: MediaCompatJob,
  job: MediaJob,
  onStatus: OnStatus,
  texts: ConvertTexts & { empty: string },
): Promise<Blob> {
  const options = { ms: LIMIT_MS, signal: job.controller.signal, onStatus, texts };
  // If the job was cancelled, fail with its own reason, not with the signal's.
  const result = await convert(request, options).finally(() => check(job));
  if (!result.size) throw new Failure(texts.empty);
  return result;
}

/** Converts a recording to H.264 and AAC at a constant frame rate. The picture keeps its size. */
export async function convertMp4(
  recording: Blob,
  job: MediaJob,
  onStatus: OnStatus | undefined,
  about: { frameRate: number; seconds: number },
): Promise<Blob> {
  check(job);
  if (typeof Worker === 'undefined') throw new Failure('当前浏览器不能启动 MP4 转换，请改用 WebM 导出。');
  const bytes = await guarded(recording.arrayBuffer(), job, 120_000, '读取录制结果超时。');
  const id = `auto-edit-${Date.now()}-${++sequence}`;
  return run({ id, kind: 'video', quality: 'editing-original', ...about, bytes }, job, text => onStatus?.(text), {
    broken: 'MP4 转换组件加载或运行失败，请改用 WebM 导出后重试。',
    timeout: MP4_TOO_LONG,
    empty: 'MP4 转换结果为空。',
  });
}

/** Converts to WAV, with the source's channels and sample rate. Reports progress from 0.12 to 0.84, as part of a music import. */
export async function convertAudio(bytes: ArrayBuffer, file: Blob, job: MediaJob, onStatus?: OnStatus): Promise<Blob> {
  check(job);
  if (typeof Worker === 'undefined') throw new Failure('当前浏览器不能转换此音乐格式，请换用 MP3 或 WAV。');
  const id = `auto-edit-audio-${Date.now()}-${++sequence}`;
  const report: OnStatus = (text, progress = Number.NaN) =>
    onStatus?.(text, Number.isFinite(progress) ? 0.12 + 0.72 * Math.min(1, Math.max(0, progress)) : undefined);
  return run(
    { id, kind: 'audio', inputType: file.type, inputName: 'name' in file ? String(file.name) : '', bytes },
    job,
    report,
    {
      broken: '音乐兼容转换组件加载或运行失败，请换用 MP3 或 WAV 后重试。',
      timeout: '音乐兼容转换超过 11 分钟，请换用 MP3 或 WAV。',
      unstarted: '音乐兼容转换组件无法启动，请刷新页面或使用新版 Chrome / Edge 重试。',
      unsent: '无法启动音乐转换，请重新选择文件后重试。',
      empty: '音乐兼容转换结果为空。',
    },
  );
}
