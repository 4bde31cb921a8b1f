/*
 * Runs the cloud copy with a real `LibrarySession`, while the test answers `fetch` and moves the
 * timers by hand. `library` builds two entries and returns the session, the `show` spy and the
 * copy's functions. The tests call `sync` once, let the retry timer or `resume` start later syncs,
 * and judge them by the requests that arrive and the last text shown.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { LibrarySession } from '../assets/library-session.ts';
import { createCloudCopy } from './cloud-copy.ts';

afterEach(() => void vi.useRealTimers());

// The simulated document's own Blob can't be read.
vi.stubGlobal('Blob', (await new Response('').blob()).constructor);

/** A library of two Skills. `answer` gives the cloud's answers to its requests. */
function library(answer: (id?: string) => Response, isEditing = () => false, skillPackage?: object) {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  vi.stubGlobal('RozudovuLocalFiles', { enabled: true, info: async () => ({ owner: 'lin' }) });
  // A read has no body, so `answer` gets no id. An upsert passes on the id of the entry it writes.
  vi.stubGlobal('fetch', async (_path: string, { body }: { body?: Blob }) =>
    answer(body && (await new Response(body).json()).asset.id),
  );
  const session = new LibrarySession({ owner: 'lin', draw() {}, endedText: '', otherAccount: () => '' });
  const assets = ['skill-a', 'skill-b'].map(id => ({ id, name: id, kind: 'prompt', skillPackage }));
  const show = vi.fn();
  const host = { root: document.body, session, refresh: async () => {}, getAssets: () => assets };
  return { session, show, ...createCloudCopy(host, { show, isEditing }) };
}

// 409 ends the loop before `skill-b`. 400 is collected as a refusal, so `skill-b` is still sent,
// but no retry follows.
test.each([
  ['a sync ends when another device wrote first, and is repeated', 409, '将自动重试', ['skill-a'], ['skill-a', 'skill-b']],
  ['a sync leaves out a refused entry', 400, '请处理后重新打开个人库重试。 「skill-a」不行', ['skill-a', 'skill-b'], []],
])('%s', async (_what, status, said, sent, sentLater) => {
  const written: string[] = [];
  let isRefusing = true;
  const { session, show, sync } = library(id => {
    if (id) written.push(id);
    if (isRefusing && id === 'skill-a') return Response.json({ ok: false, error: '不行' }, { status });
    return Response.json({ ok: true, protocol: 2, revision: 1, count: 2, incremental: true });
  });
  await sync();
  // `splice(0)` also empties the list, so the later check sees just the second sync's writes.
  expect([show.mock.lastCall?.[0], written.splice(0)]).toEqual([expect.stringContaining(said), sent]);

  isRefusing = false;
  vi.advanceTimersByTime(20_000);
  await vi.waitUntil(() => !session.busy, 30_000);
  expect([written, vi.getTimerCount()]).toEqual([sentLater, 0]);
});

test('a failed sync is tried again after longer and longer waits, and never while a form is open', async () => {
  let asked = 0;
  let isEditing = false;
  // The failing read ends a sync at its first request, so `asked` counts syncs.
  const answer = () => Response.json({ ok: false, error: String(++asked) }, { status: 503 });
  const { session, sync, resume } = library(answer, () => isEditing);
  await sync();
  const waits: number[] = [];
  while (waits.length < 7) {
    const before = asked;
    let seconds = 0;
    for (; asked === before; seconds += 20) {
      await vi.advanceTimersByTimeAsync(20_000);
      await vi.waitUntil(() => !session.busy);
    }
    waits.push(seconds);
  }
  // The pause doubles after a failure. 320 would become 640, which is cut to 600.
  expect(waits).toEqual([20, 40, 80, 160, 320, 600, 600]);
  isEditing = true;
  // The pending timer fires within this hour, finds the form open and sets no new one.
  await vi.advanceTimersByTimeAsync(3_600_000);
  const before = asked;
  await vi.advanceTimersByTimeAsync(3_600_000);
  expect(asked).toBe(before);
  isEditing = false;
  resume();
  await vi.waitUntil(() => asked === before + 1);
});

test('a package with a file that could not be read does not replace a good copy', async () => {
  // The read succeeds and a write would fail, but the null `data` stops both entries before their
  // write.
  const answer = vi.fn((id?: string) => Response.json({ ok: id === undefined, protocol: 2, incremental: true }));
  const { sync, show } = library(answer, undefined, { files: [{ path: 'SKILL.md', data: null }] });
  await sync();
  expect(answer).toHaveBeenCalledTimes(1);
  expect(show.mock.lastCall?.[0]).toContain('「skill-a」本地文件已移动或删除');
});
