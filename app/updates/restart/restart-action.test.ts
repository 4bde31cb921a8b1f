/*
 * Runs the restart action with fake parts that add their names to one shared list, so that the
 * tests can compare the exact order of steps. One case lets the program end, the others make it
 * stay open or fail to prepare.
 */
import { expect, it, vi } from 'vitest';
import { createLeaving } from '../../shell/leaving.ts';
import { createRestartAction } from './restart-action.ts';

function setUp(o: { windowStands: boolean; prepare?: () => Promise<true> }) {
  const calls: string[] = [];
  const note = (name: string) => async () => void calls.push(name);
  const leaving = createLeaving();
  const restart = createRestartAction({
    app: {
      quit: note('quit'),
      relaunch: () => {
        calls.push('relaunch');
        return () => void calls.push('withdraw');
      },
    } as never,
    leaving,
    // The window object exists in both cases; `windowStands: false` makes it a destroyed one, not
    // null.
    getWindow: () => ({ isDestroyed: () => !o.windowStands }) as never,
    gate: { prepare: o.prepare ?? (async () => true), release: note('release') },
    handoff: async () => ({ commit: note('commit'), cancel: note('cancel') }),
    survivedMs: 10,
  });
  return { restart, calls, leaving };
}
const order = (kind: 'app' | 'pages') => ({
  kind,
  file: '',
  release: { version: '2.0.0' } as never,
  discardUnsaved: false,
});

it('keeps the restart when no window is left, because then nothing can stop the program from ending', async () => {
  for (const [kind, before] of [
    ['app', 'commit'],
    ['pages', 'relaunch'],
  ] as const) {
    const { restart, calls, leaving } = setUp({ windowStands: false });
    const settled = vi.fn();
    // The promise is expected to stay pending, so awaiting it would hang the test. `settled`
    // catches both outcomes.
    restart(order(kind)).then(settled, settled);
    // 40 ms is well past the 10 ms of `survivedMs`, so the action has already looked at the
    // window.
    await new Promise(done => setTimeout(done, 40));
    expect(settled).not.toHaveBeenCalled();
    expect(calls).toEqual([before, 'quit']);
    expect(leaving.exiting).toBe(true);
  }
});

it('withdraws the restart when a window stays open, and when work could not be saved', async () => {
  const standing = setUp({ windowStands: true });
  await expect(standing.restart(order('pages'))).rejects.toThrow('软件尚未退出，请关闭其他编辑窗口后重试更新。');
  expect(standing.calls).toEqual(['relaunch', 'quit', 'withdraw', 'release']);
  expect(standing.leaving.exiting).toBe(false);

  const busy = setUp({ windowStands: true, prepare: async () => Promise.reject(new Error('busy')) });
  await expect(busy.restart(order('app'))).rejects.toThrow('busy');
  // `prepare` fails before `commit`, so nothing was started: the handoff is cancelled and `quit`
  // is never reached.
  expect(busy.calls).toEqual(['cancel', 'release']);
});
