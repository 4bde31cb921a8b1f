import { afterEach, expect, test, vi } from 'vitest';
import { LibrarySession } from '../assets/library-session.ts';
import { createCloudCopy } from './cloud-copy.ts';

afterEach(() => void vi.useRealTimers());

test.each([
  ['another device wrote first', 409, '将自动重试', ['skill-a'], ['skill-a', 'skill-b']],
  ['one entry is refused', 400, '请处理后重新打开个人库重试。 「skill-a」不行', ['skill-a', 'skill-b'], []],
])('when %s', async (_what, status, said, sent, sentLater) => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const written: string[] = [];
  let isRefusing = true;
  vi.stubGlobal('RozudovuLocalFiles', { enabled: true, info: async () => ({ owner: 'lin' }) });
  vi.stubGlobal('fetch', async (_path: string, { body }: { body?: string }) => {
    const id = body && JSON.parse(body).asset.id;
    if (id) written.push(id);
    if (isRefusing && id === 'skill-a') return Response.json({ ok: false, error: '不行' }, { status });
    return Response.json({ ok: true, protocol: 2, revision: 1, count: 2, incremental: true });
  });
  const session = new LibrarySession({ owner: 'lin', draw() {}, endedText: '', otherAccount: () => '' });
  const assets = ['skill-a', 'skill-b'].map(id => ({ id, name: id, kind: 'prompt' }));
  const show = vi.fn();
  const host = { root: document.body, session, refresh: async () => {}, getAssets: () => assets };
  await createCloudCopy(host, { show, isDirty: () => false })();
  expect([show.mock.lastCall?.[0], written.splice(0)]).toEqual([expect.stringContaining(said), sent]);

  isRefusing = false;
  vi.advanceTimersByTime(20_000);
  await vi.waitUntil(() => !session.busy, 30_000);
  expect([written, vi.getTimerCount()]).toEqual([sentLater, 0]);
});
