/*
 * Drives the restart gate through whole preparations, with short time limits and fake writers,
 * pages and transfers. `setUp` returns a log of calls and a `state` object that the fakes read at
 * each call, so a test can change their behaviour while a preparation is running. Successful runs
 * are checked by the order of the log, failed ones by their message and by `usable`, which shows
 * that the gate accepts writes again.
 */
import { expect, it, vi } from 'vitest';
import { createUpdateRestart, type UpdateRestartOptions } from './restart-gate.ts';

/** A restart gate with stand-ins for all parts that write files, and with a page that agrees to everything. */
function setUp(changes: Partial<UpdateRestartOptions> = {}) {
  const calls: string[] = [];
  const hooks = (name: string) => ({
    pauseForUpdate: () => void calls.push(`pause ${name}`),
    resumeAfterUpdate: () => void calls.push(`resume ${name}`),
    // Setting `state.busy` to a writer's name keeps just that writer busy. `state` is declared
    // further down, which works because this runs only after `setUp` has reached it.
    updateBusy: () => state.busy === name,
  });
  const state = {
    busy: '',
    failures: 0,
    transfers: new Map<string, { operation: Promise<unknown> }>(),
    page: async (step: string): Promise<object> => ({ answer: step !== undefined }),
  };
  const gate = createUpdateRestart({
    session: { flush: async () => void calls.push('flush') },
    getWindow: () => ({
      isDestroyed: () => false,
      run: async (_source, step) => {
        // The gate passes no step when it releases the page, so a missing step is logged as
        // `release`.
        calls.push(`page ${step ?? 'release'}`);
        return state.page(String(step));
      },
    }),
    localFirst: {
      results: { ...hooks('results'), updateSaveFailures: 0, journalUpdates: new Set() },
      library: {
        resultTransfers: state.transfers,
        imageTransfers: new Map(),
        assetTransfers: new Map(),
        exclusive: (task: () => Promise<unknown>) => task(),
      },
    } as never,
    downloadPreferences: { ...hooks('downloads'), updateFailures: () => state.failures },
    jianying: hooks('jianying'),
    timeoutMs: 300,
    ...changes,
  });
  return { gate, calls, state };
}

const post = () => new Request('https://cloud.example/api/x', { method: 'POST' });
const answer = async () => new Response('done');
const usable = async ({ gate, calls }: ReturnType<typeof setUp>) => {
  // Only the last four calls count, because the calls before them depend on where the preparation
  // failed.
  expect(calls.slice(-4)).toEqual(['resume results', 'resume downloads', 'resume jianying', 'page release']);
  expect(await (await gate.handle(post(), answer)).text()).toBe('done');
};

it('refuses new writes, waits for running work and then flushes', async () => {
  const { gate, calls, state } = setUp();
  let reply = (_reply: Response) => {};
  // `handle` calls the dispatcher at once, so `reply` already holds the real resolver when this
  // line is done.
  const write = gate.handle(post(), () => new Promise(done => (reply = done)));
  let saved = (_value?: unknown) => {};
  state.transfers.set('a', { operation: new Promise(done => (saved = done)) });
  const prepared = gate.prepare();
  // The second call joins the running preparation, which is why `page prepare` appears only once
  // in the log below.
  const again = gate.prepare();
  // `pendingWrites` is 1 although two things are running: it counts requests, not the library's
  // transfers.
  await vi.waitFor(() => expect(gate.info()).toEqual({ preparing: true, locked: true, ready: false, pendingWrites: 1 }));

  const refused = await gate.handle(post(), answer);
  expect([refused.status, refused.headers.get('cache-control'), await refused.text()]).toEqual([
    409,
    'no-store',
    '{"ok":false,"error":"正在准备重启更新，请稍后再操作。","code":"desktop_update_preparing","video_submitted":false,"pre_submit_validation":true}',
  ]);
  // Reading stays possible while the gate is locked.
  expect((await gate.handle(new Request('https://cloud.example/'), answer)).status).toBe(200);

  reply(new Response());
  await write;
  // The entry has to go before `saved()` is called: the gate looks at the map again after waiting,
  // and an entry left there would keep it from coming to rest.
  state.transfers.clear();
  expect(calls).not.toContain('page verify');
  saved();
  expect([await prepared, await again]).toEqual([true, true]);
  const pauses = ['pause results', 'pause downloads', 'pause jianying'];
  expect(calls).toEqual(['page prepare', ...pauses, 'page verify', 'flush']);
  // A gate that is ready answers at once, without asking the page or flushing again, so the log
  // stays at six calls.
  expect(await gate.prepare()).toBe(true);
  expect(calls).toHaveLength(6);
});

const SAVE_FAILED = '本次文件保存未成功，已取消重启。请检查保存结果后再更新。';
type State = ReturnType<typeof setUp>['state'];
it.each<[string, string, (state: State) => void]>([
  ['a page refuses', '请先保存', state => (state.page = async () => ({ refusal: '请先保存' }))],
  [
    'a page has no checks',
    '工作区尚未完成重启检查，请先保存草稿并重试。',
    state => (state.page = async () => ({ answer: false })),
  ],
  ['the page is gone', '工作区尚未就绪，请稍后再试。', state => (state.page = () => Promise.reject(new Error('gone')))],
  [
    'a page has changed after its first check',
    '草稿保存状态发生变化，请稍后重试。',
    state => (state.page = async step => ({ answer: step === 'prepare' })),
  ],
  [
    'a save fails',
    SAVE_FAILED,
    state => {
      const operation = Promise.reject(new Error('disk full'));
      // Without this handler, Node would report an unhandled rejection before the gate looks at
      // the operation. The gate still sees `operation` itself as rejected.
      operation.catch(() => {});
      state.transfers.set('a', { operation });
    },
  ],
  [
    'a download is broken off',
    SAVE_FAILED,
    state => {
      state.busy = 'downloads';
      // The gate looks about every 50 ms. At first the writer is busy and the failures read `0 0`,
      // as at the start; after 70 ms they read `0 1`, and that difference ends the preparation.
      setTimeout(() => Object.assign(state, { busy: '', failures: 1 }), 70);
    },
  ],
  ['a transfer does not end', '仍有任务或文件正在保存，请完成后再点“重启更新”。', state => (state.busy = 'jianying')],
])('stays usable when %s', async (_what, message, arrange) => {
  const all = setUp();
  arrange(all.state);
  // `prepare` rejects only after its own release has finished, so `usable` can check the log right
  // away.
  await expect(all.gate.prepare()).rejects.toMatchObject({ message, code: 'update_restart_busy' });
  all.state.page = async () => ({ answer: true });
  await usable(all);
});

it('stops preparing the restart when `release` is called', async () => {
  const all = setUp();
  all.state.busy = 'downloads';
  const prepared = all.gate.prepare();
  // The rejection can arrive while `release` is still being awaited, before the expectation below
  // is attached.
  prepared.catch(() => {});
  // Once locked, the preparation is past the page's first answer and is waiting for the busy
  // writer.
  await vi.waitFor(() => expect(all.gate.info().locked).toBe(true));
  await all.gate.release();
  await expect(prepared).rejects.toThrow('重启准备已取消，请重新尝试。');
  await usable(all);
});
