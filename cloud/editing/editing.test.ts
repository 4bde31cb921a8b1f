import { readFileSync } from 'node:fs';
import { afterAll, expect, test } from 'vitest';
import { wav } from '../../app/rules/wav.ts';
import { createCloud } from '../index.ts';
import { sceneFile } from '../media/scenes.ts';
import { client } from '../test-client.ts';

const cloud = createCloud();
const demo = await client(cloud, 'demo');
afterAll(() => cloud.close());

const picture = (name: string) => `data:image/jpeg;base64,${readFileSync(sceneFile(name), 'base64')}`;

test('speech is heard where there is sound', async () => {
  const samples = Float32Array.from({ length: 48_000 }, (_, at) => (at >= 16_000 && at < 32_000 ? Math.sin(at / 5) / 4 : 0));
  const form = new FormData();
  form.set('requestId', 'speech');
  form.set('file', new Blob([wav(samples, { rate: 16_000 })]), 'speech.wav');
  expect((await demo.post('/api/editing/transcribe', form)).body.segments).toMatchObject([{ start: 1, end: 2 }]);
});

test('a place goes on until the frames change, and a repeated id answers only its own request', async () => {
  const frames = ['inn', 'inn', 'snow'].map((name, at) => ({ time: at * 2, dataUrl: picture(name) }));
  const request = {
    requestId: 'look',
    duration: 5,
    frames,
    previousScene: { sceneKey: 'before' },
    previousFrame: picture('inn'),
  };
  const { body } = await demo.post('/api/editing/vision', request);
  expect(body.analysis.scenes).toMatchObject([
    { start: 0, end: 3, sceneKey: 'before', sceneChange: false },
    { start: 3, end: 5, sceneFromKey: 'before', sceneChange: true },
  ]);
  expect((await demo.post('/api/editing/vision', request)).body).toEqual(body);
  expect((await demo.post('/api/editing/vision', { ...request, duration: 6 })).status).toBe(409);
});

test('a window that is sent again while it is being worked on calls the provider once', async () => {
  const request = { requestId: 'again', duration: 5, frames: [{ time: 1, dataUrl: picture('inn') }] };
  await Promise.all([demo.post('/api/editing/vision', request), demo.post('/api/editing/vision', request)]);
  expect(cloud.log.entries.filter(entry => entry.created === 'again')).toHaveLength(1);
});

test('an empty key keeps the stored one, but not for another provider', async () => {
  const { settings } = (await demo.get('/api/editing/settings')).body;
  expect((await demo.send('PUT', '/api/editing/settings', settings)).body.settings).toEqual(settings);
  const moved = { ...settings, vision: { endpoint: 'https://other.example/v1', model: 'm', apiKey: '' } };
  expect((await demo.send('PUT', '/api/editing/settings', moved)).status).toBe(400);
});
