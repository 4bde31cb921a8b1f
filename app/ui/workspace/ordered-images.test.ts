/*
 * Runs the follower of ordered images against a faked cloud, library, database and clock, and
 * checks which requests it sends and which images stay noted. The tests note images, start the
 * follower with a function that names the signed-in account, and move the clock. `answer` sets the
 * replies, and `asked` collects the requests for the comparison.
 */
import { IDBFactory } from 'fake-indexeddb';
import { beforeEach, expect, test, vi } from 'vitest';
import { passTime } from '../../../tests/image-world.ts';
import { noteOrderedImages, orderedImages } from '../kit/ordered-images.ts';
import { followOrderedImages } from './ordered-images.ts';

const MINUTE = 60_000;
const DAY = 86_400_000;
const image = (id: string, owner = 'demo') => {
  const address = `/api/image-generation/jobs/${id}/images/0`;
  return { owner, projectId: 'inn', id: `${id}-0`, address, name: '灯', prompt: '灯', kind: 'prop' };
};

let asked: string[];

/** The cloud answers each query of a job with `job`. The library answers each copy with the status `saving`. */
function answer(job: object | number, saving = 200): void {
  vi.stubGlobal('fetch', async (path: string, { method, body }: RequestInit) => {
    asked.push(`${method} ${path}`);
    if (method === 'GET') return typeof job === 'number' ? Response.json({}, { status: job }) : Response.json(job);
    const { id, projectId } = JSON.parse(String(body));
    return Response.json({ ok: saving === 200, asset: { id, projectId, localSaved: true } }, { status: saving });
  });
}

beforeEach(() => {
  // Only these are faked. Whatever else the database is scheduled with goes on in real time, so
  // results are awaited with `waitFor`.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] });
  vi.stubGlobal('indexedDB', new IDBFactory());
  vi.stubGlobal('RozudovuLocalFiles', { enabled: true });
  asked = [];
});

const MADE = { status: 'completed', images: [{ index: 0 }] };

test.each<[string, object | number, number, copied: boolean, kept: boolean]>([
  ['is finished', MADE, 200, true, false],
  ['is finished, while the disk is full', MADE, 507, true, true],
  ['is finished, while the project’s disk isn’t connected', MADE, 404, true, true],
  ['has expired', MADE, 410, true, false],
  ['was deleted', { ...MADE, deletedIndexes: [0] }, 200, false, false],
  ['is being made', { status: 'processing' }, 200, false, true],
  ['was rejected', { status: 'rejected' }, 200, false, false],
  ['has not reached the cloud', 404, 200, false, true],
  ['can’t be queried', 503, 200, false, true],
  ['is gone', 410, 200, false, false],
])('copies, keeps or forgets an image that %s', async (_, job, saving, copied, kept) => {
  answer(job, saving);
  // The follower remembers across tests when to query an unknown job again, so each row needs an
  // id of its own.
  const id = crypto.randomUUID();
  await noteOrderedImages([image(id)]);
  followOrderedImages(() => 'demo');
  // The follower looks after 10 and after 70 seconds. Only at the second look is the image older
  // than a minute, so exactly one query is expected.
  await passTime(2 * MINUTE);
  const expected = [`GET /api/image-generation/jobs/${id}`, ...(copied ? ['POST /api/library/assets'] : [])];
  await vi.waitFor(async () => expect([asked, (await orderedImages('demo')).length > 0]).toEqual([expected, kept]));
});

test('an order that never arrived is queried less and less often, and given up after a day', async () => {
  answer(404);
  await noteOrderedImages([image('lost')]);
  followOrderedImages(() => 'demo');
  await passTime(20 * MINUTE);
  // After each 404 the job rests for as long as the order is old, so the queries come at about 70,
  // 190, 430 and 910 seconds: four in 20 minutes.
  expect(asked.length).toBeLessThan(6);
  // This moves the clock without running timers. The next look then gets a 404 for an order older
  // than a day, which makes it hopeless.
  vi.setSystemTime(Date.now() + DAY);
  await passTime(2 * MINUTE);
  await vi.waitFor(async () => expect(await orderedImages('demo')).toEqual([]));
});

test('an image waits until its account signs in, and for its first minute it is left to the page that ordered it', async () => {
  answer(MADE);
  let owner = '';
  followOrderedImages(() => owner);
  await noteOrderedImages([image('mine'), image('hers', 'lin')]);
  await passTime(2 * MINUTE);
  owner = 'demo';
  await noteOrderedImages([image('new')]);
  // The look at 130 seconds is the first with an account. By then `mine` is old enough, but `new`
  // is only 10 seconds old.
  await passTime(MINUTE);
  await vi.waitFor(async () => expect(await orderedImages('demo')).toMatchObject([{ id: 'new-0' }]));
  expect(asked.filter(request => request.startsWith('GET'))).toEqual(['GET /api/image-generation/jobs/mine']);
  expect(await orderedImages('lin')).toHaveLength(1);
});
