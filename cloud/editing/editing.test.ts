/*
 * Tests the transcription, the frame analysis and the interface settings of automatic editing,
 * partly through requests to a simulated cloud and partly by calling the functions directly. The
 * tests share one cloud and one signed-in client, so answers and settings stay between them. For
 * this reason each request to the analysis uses its own request id: a reused id with other content
 * would be refused. The cloud is closed after the last test.
 */
import { execFileSync } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import ffmpeg from '@ffmpeg-installer/ffmpeg';
import { afterAll, expect, test } from 'vitest';
import { wav } from '../../app/rules/wav.ts';
import { createCloud } from '../index.ts';
import { encodeClip } from '../media/clips.ts';
import { sceneFile } from '../media/scenes.ts';
import { spokenIn } from '../media/voice.ts';
import { client } from '../test-client.ts';
import { transcribe } from './speech.ts';

const cloud = createCloud();
const demo = await client(cloud, 'demo');
afterAll(() => cloud.close());

/**
 * Turns a stored scene picture into the data URL that the vision route expects for a frame.
 */
const picture = (name: string) => `data:image/jpeg;base64,${readFileSync(sceneFile(name), 'base64')}`;

test('speech is found where there is sound', async () => {
  // At 16,000 samples a second this is three seconds of sound with a tone only in samples 16,000
  // to 31,999, which is the stretch from second 1 to second 2.
  const samples = Float32Array.from({ length: 48_000 }, (_, at) => (at >= 16_000 && at < 32_000 ? Math.sin(at / 5) / 4 : 0));
  const form = new FormData();
  form.set('requestId', 'speech');
  form.set('file', new Blob([wav(samples, { rate: 16_000 })]), 'speech.wav');
  expect((await demo.post('/api/editing/transcribe', form)).body.segments).toMatchObject([{ start: 1, end: 2 }]);
});

test('a clip that this cloud has made is transcribed as the dialogue in its prompt', async () => {
  const prompt = '场景：渡口\n对白：船夫：“姑娘，今夜不开船了。” 沈青禾（轻声）：“我等一个人。”\n声音：水声。';
  const silent = '场景：渡口\n画面：江面起雾。\n声音：水声。';
  const folder = await mkdtemp(join(tmpdir(), 'davedu-speech-'));
  // Makes a real clip whose prompt is `said`, extracts its sound as 16-bit mono PCM, the one
  // format that the transcription reads, and transcribes it.
  const heard = async (said: string) => {
    const clip = join(folder, 'clip.mp4');
    const sound = join(folder, 'speech.wav');
    const scene = { file: sceneFile('river'), drift: 'rising' } as const;
    await encodeClip(clip, { scene, width: 96, height: 64, seconds: 5, seed: said, caption: { prompt: said, label: '' } });
    execFileSync(ffmpeg.path, ['-y', '-v', 'error', '-i', clip, '-ar', '16000', '-ac', '1', '-c:a', 'pcm_s16le', sound]);
    // Both prompts are offered and the silent one comes first, so taking the first video without
    // comparing melodies would fail the second check.
    const made = [silent, prompt].map(prompt => ({ prompt, duration: 5 }));
    return transcribe(await readFile(sound), made);
  };
  expect(await heard(silent)).toEqual([]);
  // The prompt has two speakers, so two cues are expected, without the speakers' names, the stage
  // direction or the quotation marks.
  const [first, second] = await heard(prompt);
  expect([first?.text, second?.text]).toEqual(['姑娘，今夜不开船了。', '我等一个人。']);
  // The cues must not overlap and must lie within the clip's five seconds.
  expect(first!.start > 0.3 && first!.end < second!.start && second!.end < 5).toBe(true);
  await rm(folder, { recursive: true });
});

test('a line may begin with the word for none', () => {
  const spoken = (prompt: string) => spokenIn(prompt, 5).map(({ text }) => text);
  // Both lines start with 无 as part of a longer sentence, so they have to be kept as speech.
  expect(['对白：沈青禾：“无论看见什么，都别回头。”', '对白：无人来过。'].flatMap(spoken)).toEqual([
    '无论看见什么，都别回头。',
    '无人来过。',
  ]);
  // Here 无 stands alone, is followed by a comma or belongs to 无台词, and each of these means that
  // nobody speaks.
  expect(['对白：无', '对白：无，只有雨声。', '对白：无台词。'].flatMap(spoken)).toEqual([]);
});

test('a scene continues until the frames look different, and a request id is refused for another request', async () => {
  // The frames lie at 0, 2 and 4 seconds. The picture changes between 2 and 4, so the new scene is
  // expected to begin half way, at 3.
  const frames = ['inn', 'inn', 'snow'].map((name, at) => ({ time: at * 2, dataUrl: picture(name) }));
  const request = {
    requestId: 'look',
    duration: 5,
    frames,
    previousScene: { sceneKey: 'before' },
    previousFrame: picture('inn'),
  };
  const { body } = await demo.post('/api/editing/vision', request);
  // The first frame equals the previous one, so its scene keeps the key `before`. The second scene
  // names that key as the one it follows.
  expect(body.analysis.scenes).toMatchObject([
    { start: 0, end: 3, sceneKey: 'before', sceneChange: false },
    { start: 3, end: 5, sceneFromKey: 'before', sceneChange: true },
  ]);
  // The same content under the same id returns the stored answer. Another duration changes the
  // content's hash, which gives 409.
  expect((await demo.post('/api/editing/vision', request)).body).toEqual(body);
  expect((await demo.post('/api/editing/vision', { ...request, duration: 6 })).status).toBe(409);
});

test('a request that is sent again while it is being worked on calls the provider once', async () => {
  const request = { requestId: 'again', duration: 5, frames: [{ time: 1, dataUrl: picture('inn') }] };
  // Both requests are sent before either is answered, so the second has to find the first one's
  // unfinished work.
  await Promise.all([demo.post('/api/editing/vision', request), demo.post('/api/editing/vision', request)]);
  // The log entry gets `created` only from the request that did the work. A joined request gets
  // `replayOf` instead.
  expect(cloud.log.entries.filter(entry => entry.created === 'again')).toHaveLength(1);
});

test('an empty key keeps the stored one, but not for another provider', async () => {
  const { settings } = (await demo.get('/api/editing/settings')).body;
  // The settings that the cloud returns contain no key. Sending them back unchanged must therefore
  // not clear the interface.
  expect((await demo.send('PUT', '/api/editing/settings', settings)).body.settings).toEqual(settings);
  // The address has another origin and the key is empty, so the stored key must not be carried
  // over.
  const moved = { ...settings, vision: { endpoint: 'https://other.example/v1', model: 'm', apiKey: '' } };
  expect((await demo.send('PUT', '/api/editing/settings', moved)).status).toBe(400);
});
