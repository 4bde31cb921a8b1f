import { afterEach, expect, test } from 'vitest';
import { createCloud, type SimulatedCloud } from './index.ts';
import { client } from './test-client.ts';

let cloud: SimulatedCloud;
afterEach(() => cloud.close());

test('a person signs in, makes a video and pays once', async () => {
  cloud = createCloud();
  const demo = await client(cloud, 'demo');
  const key = 'web:j2:1700000000000:abc';
  const order = {
    model: 'yunjing-2-pro',
    input: { prompt: '雨夜长街' },
    parameters: { resolution: '720p', ratio: '16:9', duration: 5 },
  };
  const [first, second] = await Promise.all(
    [1, 2].map(() => demo.post('/api/derodo/v1/videos', order, { 'Idempotency-Key': key })),
  );
  expect(first.body.task_id).toBe(second.body.task_id);
  const { body } = await demo.get(`/api/derodo/v1/videos/${first.body.task_id}`);
  expect(body).toMatchObject({ status: 'SUCCEEDED', video_url: expect.stringContaining('https://') });
  expect((await demo.get('/api/credits')).body.credits).toBe(498.25);
  expect((await demo.get('/api/user/tasks')).body.tasks).toMatchObject([{ status: 'succeeded', clientRequestKey: key }]);
});
