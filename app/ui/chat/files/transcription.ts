// Turns the speech in an attached file into text. The request's id is stored with the file first, so a retry isn't charged again.
import { Failure } from '../../../rules/failure.ts';
import { messageInReply, request } from '../../kit/request.ts';
import type { ChatFileStore } from './store.ts';

export const LONGEST_SOUND_SECONDS = 120;
const REQUEST_MS = 110_000;
const UNCONFIRMED = '转录结果未确认，可用原编号重试';

interface Segment {
  start: number;
  end: number;
  text: string;
}

async function soundOf(file: Blob, seconds: number): Promise<{ blob: Blob; silent: boolean }> {
  // The media reader is large, and few conversations need it.
  const [jobs, speech] = await Promise.all([
    import('../../kit/media/clips/job.ts'),
    import('../../kit/media/clips/speech.ts'),
  ]).catch(cause => Promise.reject(new Failure('媒体组件加载失败', { cause })));
  const job = jobs.createJob('chat-transcription');
  try {
    return await speech.extractFileAudioWindow(file, 0, seconds, job);
  } finally {
    jobs.dispose(job);
  }
}

async function segmentsOf(owner: string, wav: Blob, seconds: number, requestId: string): Promise<Segment[]> {
  const form = new FormData();
  form.append('file', wav, 'speech.wav');
  form.append('duration', String(seconds));
  form.append('requestId', requestId);
  const texts = { message: messageInReply, fallback: UNCONFIRMED, unreadableText: UNCONFIRMED };
  const options = { method: 'POST', form, owner, timeoutMs: REQUEST_MS, ...texts };
  return (await request<{ segments?: Segment[] }>('/api/editing/transcribe', options)).segments ?? [];
}

/** Transcribes the file's sound and stores the text. Call this only while holding the file's lock. */
export async function transcribeFile(store: ChatFileStore, id: string, guard: () => void, onStart: () => void): Promise<void> {
  const record = await store.get(id);
  if (!record) throw new Failure('文件已移除');
  if (record.transcribed) return;
  onStart();
  const seconds = record.duration ?? 0;
  const sound = await soundOf(record.blob, seconds);
  guard();
  const named = await store.change(id, ({ audioRequestId = crypto.randomUUID() }) => ({ audioRequestId }));
  if (!named?.audioRequestId) throw new Failure('文件已移除');
  const segments = sound.silent ? [] : await segmentsOf(store.owner, sound.blob, seconds, named.audioRequestId);
  guard();
  const lines = segments.map(({ start, end, text }) => `[${Number(start).toFixed(1)}–${Number(end).toFixed(1)} 秒] ${text}`);
  const saved = await store.change(id, ({ reading }) => ({
    transcribed: true,
    text: lines.join('\n') || '音轨转录未识别到语音',
    reading: `${reading.replace(/ · (?:未转录声音|尚未转录)/, '')} · 已转录声音`,
  }));
  if (!saved) throw new Failure('文件已移除，未重新保存');
}
