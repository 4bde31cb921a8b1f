import { expect, test } from 'vitest';
import { authState } from '../../account/state.ts';
import { cloudAccess } from '../../submit/batch/obstacles.ts';
import { freshBatch } from '../records/batch.ts';
import { batchProgress } from '../records/progress.ts';
import { BatchRun } from '../run/run.ts';
import { BatchSession } from '../session.ts';
import { noticeLine, type PanelState } from './controls.ts';

test('while the cloud is unreachable, the notice line says so, even after a newer notice', () => {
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

  cloudAccess.set({ obstacle: 'line' });
  session.say('第 1 镜已准备好');
  expect(line()).toContain('暂时连不上云端');
  cloudAccess.set({ obstacle: '' });
  expect(line()).toBe('第 1 镜已准备好');
});

test.each<[ids: (string | undefined)[], running: boolean, said: RegExp]>([
  [['lost', 'saved'], false, /^1 镜已过期.*。1 镜已完成/],
  [['lost', undefined], false, /^1 镜已过期[^。]*。$/],
  [['lost', undefined], true, /^已准备好$/],
])('for the shots %j (running: %s) the notice says %s', (ids, running, said) => {
  const settings = { model: 'a', resolution: '720p', ratio: '16:9', duration: 5, concurrency: 2 };
  const shots = ids.map((taskId, index) => ({ id: String(index), title: '', text: '雨', taskId }));
  const batch = { ...freshBatch('demo', '', settings), shots };
  const taskFor: PanelState['taskFor'] = ({ taskId }) =>
    taskId ? { status: 'succeed', localResult: { state: taskId === 'lost' ? 'expired' : 'saved' } } : undefined;
  const progress = batchProgress(batch, new BatchSession().attempts(batch));
  const panelState = { ...progress, batch, busy: false, running, clearing: false, delay: '', taskFor };
  expect(noticeLine(panelState, { text: '已准备好', kind: 'plain' })).toMatch(said);
});
