import { beforeEach, expect, it, vi } from 'vitest';
import { normalizeReferenceAudio, prepareReferenceAudioUpload } from './reference-audio.ts';

let jobs: { id: string; inputName: string }[];
/**
 * With null the worker stays silent, and the job remains unfinished.
 */
let answer: (id: string) => object | null;
beforeEach(() => {
  jobs = [];
  answer = id => ({ id, bytes: new ArrayBuffer(4), type: 'audio/mpeg' });
  vi.stubGlobal(
    'Worker',
    class {
      onmessage?: (event: { data: object }) => void;
      terminate() {}
      postMessage(job: { id: string; inputName: string }) {
        jobs.push(job);
        const reply = answer(job.id);
        // The reply is chosen when the job is posted but delivered in a microtask, after
        // `postMessage` has returned, as a real worker would never answer within the call.
        if (reply) queueMicrotask(() => this.onmessage?.({ data: reply }));
      }
    },
  );
});
const sound = (name: string, size = 3) => new File([new Uint8Array(size)], name, { type: 'audio/wav' });

it('converts each file only once, and returns a converted file unchanged', async () => {
  const source = sound('voice.take1.wav');
  // Both calls start before a result exists. The second waits its turn and then finds the first
  // one's file.
  const [first, second] = await Promise.all([normalizeReferenceAudio(source), normalizeReferenceAudio(source)]);
  // Only the last extension is replaced, so the inner dot stays.
  expect(first.name).toBe('voice.take1.mp3');
  expect(second).toBe(first);
  expect(await normalizeReferenceAudio(first)).toBe(first);
  expect(jobs).toHaveLength(1);
});

it('refuses files that are empty or too large, and conversions without a result', async () => {
  const limit = 25 * 1024 * 1024;
  await expect(normalizeReferenceAudio(sound('a', 0))).rejects.toThrow('请选择不超过 25 MB 的有效参考音频');
  await expect(normalizeReferenceAudio(sound('a', limit + 1))).rejects.toThrow('请选择不超过 25 MB 的有效参考音频');
  expect(jobs).toHaveLength(0);
  answer = id => ({ id, bytes: new ArrayBuffer(0), type: 'audio/mpeg' });
  // A file of exactly 26,214,400 bytes passes the size check, so this error comes from the empty
  // result.
  await expect(normalizeReferenceAudio(sound('a', limit))).rejects.toThrow('参考音频转换结果无效');
});

it('continues with the next file when a waiting caller cancels', async () => {
  answer = () => null;
  const caller = new AbortController();
  const running = normalizeReferenceAudio(sound('a'), { signal: caller.signal });
  const waiting = normalizeReferenceAudio(sound('b'), { signal: caller.signal });
  const next = normalizeReferenceAudio(sound('c'));
  // The first job must have been posted while `answer` still gave null. Otherwise it would be
  // answered and couldn't be cancelled while running.
  await vi.waitFor(() => expect(jobs).toHaveLength(1));
  answer = id => ({ id, bytes: new ArrayBuffer(4), type: 'audio/mpeg' });
  caller.abort(new Error('账号已切换'));
  await expect(running).rejects.toThrow('账号已切换');
  await expect(waiting).rejects.toThrow('账号已切换');
  expect((await next).name).toBe('c.mp3');
  // The jobs are `a` and `c`. `b` was cancelled before its turn and never reached the worker.
  expect(jobs).toHaveLength(2);
});

it('converts the sound in an upload, and leaves other uploads unchanged', async () => {
  const form = new FormData();
  form.append('file', sound('memo'));
  form.append('project', 'p1');
  form.append('mediaType', 'video');
  form.append('originalName', 'memo');
  // The file's own type `audio/wav` is enough, although `mediaType` says video.
  expect((await prepareReferenceAudioUpload(form)).profile).toBe('mp3-44100-stereo-192k-v1');
  form.set('file', new File(['x'], 'clip.mp4', { type: 'video/mp4' }));
  expect(await prepareReferenceAudioUpload(form)).toEqual({ form, profile: '' });
  // Now `mediaType` alone makes the upload a sound, despite the file's type `video/mp4`.
  form.set('mediaType', 'audio');
  const { form: sent } = await prepareReferenceAudioUpload(form);
  // The three replaced fields are left out of the copy and appended after the others, so each
  // occurs once.
  expect([...sent].map(([name]) => name)).toEqual(['project', 'file', 'originalName', 'mediaType']);
  expect(sent.get('originalName')).toBe('clip.mp3');
});
