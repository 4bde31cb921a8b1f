import { expect, test } from 'vitest';
import { authState } from '../../account/state.ts';
import { wayToCloud } from '../../submit/batch/obstacles.ts';
import { freshBatch } from '../records/batch.ts';
import { batchProgress } from '../records/progress.ts';
import { BatchRun } from '../run/run.ts';
import { BatchSession } from '../session.ts';
import { noticeLine } from './controls.ts';

test('a broken line is told of until it is mended, whatever is prepared meanwhile', () => {
  authState.set({ authenticated: true, user: { username: 'demo', role: 'user' } });
  const session = new BatchSession();
  const run = new BatchRun(session, () => {});
  const batch = freshBatch('demo', '', { model: 'a', resolution: '720p', ratio: '16:9', duration: 5, concurrency: 2 });
  batch.shots = [{ id: 's', title: '', text: '雨' }];
  batch.execution = { options: {}, fixedPrompt: '', items: [{ id: 's', fingerprint: '' }], errors: {} };
  session.load(batch);
  run.setRunning(batch, true);
  const line = () => {
    const state = { busy: false, running: true, clearing: false, delay: run.delay(batch), taskFor: () => undefined };
    return noticeLine({ ...batchProgress(batch, session.attempts(batch)), batch, ...state }, session.notice);
  };

  wayToCloud.set({ obstacle: 'line' });
  session.say('第 1 镜已准备好');
  expect(line()).toContain('暂时连不上云端');
  wayToCloud.set({ obstacle: '' });
  expect(line()).toBe('第 1 镜已准备好');
});
