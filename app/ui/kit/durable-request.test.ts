/*
 * Runs `sendDurable` against a scripted page: `setUp` supplies the replies, logs the requests in
 * `calls` and keeps the last saved copy of the holder in `disk`. `calls` shows whether a request
 * was posted or only read, and `disk.holder` shows what a later run would start from. A further
 * `send` on the same holder plays that later run. Fake timers let a test jump to an exact point in
 * a wait.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import {
  type Answer,
  type DurableOptions,
  EXTRACT_PATH,
  mayResubmit,
  type RequestHolder,
  recoverableStudioError,
  STORYBOARD_PATH,
  StudioRequestError,
  sendDurable,
} from './durable-request.ts';

type Body = { requestId: string };
const refusal = (fields: ConstructorParameters<typeof StudioRequestError>[1]) => new StudioRequestError('refused', fields);
const MISSING = refusal({ code: 'script_request_missing', status: 404 });
const READ = 'GET /api/script-assets/requests/id-1?legacy=1';
const POST = `POST ${STORYBOARD_PATH} id-1`;

/** A page whose cloud gives these replies one after another, and then repeats the last one. */
function setUp(replies: (Answer | Error)[], holder: RequestHolder<Body> = {}) {
  const calls: string[] = [];
  const disk = { holder: structuredClone(holder), full: false };
  let made = 0;
  const page = {
    guard() {},
    flush: async () => {},
    async save() {
      // The copy is taken at the call but reaches the disk a microtask later, so posting without
      // awaiting the save would fail the check in `request`.
      const copy = structuredClone(holder);
      await Promise.resolve();
      if (disk.full) throw new Error('disk full');
      disk.holder = copy;
    },
    async request(path: string, body?: object) {
      if (body) expect(disk.holder.request).toEqual(body);
      calls.push(body ? `POST ${path} ${(body as Body).requestId}` : `GET ${path}`);
      // `calls` already contains the current call. With two replies, the first call takes index 0
      // and the fifth takes min(5, 2) - 1 = 1.
      const reply = replies[Math.min(calls.length, replies.length) - 1];
      if (!reply || reply instanceof Error) throw reply;
      return reply;
    },
  };
  function send(options: Partial<DurableOptions<Body, Answer>> = {}) {
    const stop = new AbortController();
    const create = async () => ({ requestId: `id-${++made}` });
    const base = { kind: 'studio', path: STORYBOARD_PATH, holder, page, signal: stop.signal, create } as const;
    // A rejection becomes the value of `ended`, so a test can advance the timers before awaiting
    // it without an unhandled rejection.
    const ended = sendDurable({ ...base, accept: answer => answer, ...options }).catch((error: Error) => error);
    return { ended, stop: () => stop.abort() };
  }
  return { calls, disk, holder, page, send };
}

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

// A closed request outranks everything, then the error's name decides, then a code outranks the
// status: a 503 alone would be read again, but not with `not_configured`.
test.each([
  ['a gateway error', refusal({ status: 502 }), true],
  ['a connection lost in the desktop program', refusal({ status: 502, code: 'desktop_network_error' }), true],
  ['a network failure', new TypeError('Failed to fetch'), true],
  ['a time-out', new DOMException('late', 'TimeoutError'), true],
  ['a body that is no JSON', new SyntaxError('end of input'), true],
  ['an uncertain answer of the provider', refusal({ code: 'upstream_unconfirmed' }), true],
  ['an uncertain request that the cloud has closed', refusal({ code: 'upstream_unconfirmed', requestState: 'failed' }), false],
  ['a 503 whose code is final', refusal({ status: 503, code: 'not_configured' }), false],
  ['a 400', refusal({ status: 400 }), false],
  ['a stop by the user', new DOMException('stop', 'AbortError'), false],
])('decides whether to read again after %s', (_, error, expected) => expect(recoverableStudioError(error)).toBe(expected));

test('after a lost answer, the page reads it at growing intervals and does not post the request again', async () => {
  const { calls, send } = setUp([...Array(15).fill(refusal({ status: 502 })), { shots: 1 }]);
  const waits: number[] = [];
  const { ended } = send({ onWaiting: () => waits.push(Date.now()) });
  await vi.runAllTimersAsync();
  expect(await ended).toEqual({ shots: 1 });
  expect(calls).toEqual([POST, ...Array(15).fill(READ)]);
  // The failed post doesn't call `onWaiting`. Of the 15 readings, 14 fail and are timed, which
  // gives 13 gaps.
  expect(waits.slice(1).map((at, index) => (at - (waits[index] ?? 0)) / 1000)).toEqual([
    3, 3, 3, 6, 6, 6, 9, 9, 9, 12, 12, 12, 15,
  ]);
});

test('a request that could not be stored is neither sent nor kept', async () => {
  const { calls, disk, holder, send } = setUp([{}]);
  disk.full = true;
  expect(await send().ended).toMatchObject({ message: 'disk full' });
  expect({ calls, holder }).toEqual({ calls: [], holder: {} });
});

test('after a stop before the request was sent, the next run sends a new one instead of waiting for an answer', async () => {
  const { calls, disk, page, send } = setUp([{}]);
  const stop = new AbortController();
  // The stop comes after id-1 was stored and before it is posted, so `sendDurable` has to take it
  // off the disk again. The next run then creates id-2.
  page.flush = async () => stop.abort();
  expect(await send({ signal: stop.signal }).ended).toMatchObject({ name: 'AbortError' });
  expect({ calls, holder: disk.holder }).toEqual({ calls: [], holder: {} });
  page.flush = async () => {};
  await send().ended;
  expect(calls).toEqual([`POST ${STORYBOARD_PATH} id-2`]);
});

test('a stored extraction request is only read, without `legacy=1`', async () => {
  const { calls, send } = setUp([{}], { request: { requestId: 'a/b' } });
  await send({ path: EXTRACT_PATH }).ended;
  expect(calls).toEqual(['GET /api/script-assets/requests/a%2Fb']);
});

test.each([
  ['studio', { code: 'insufficient_credits' }, 1],
  ['studio', { code: 'script_output_incomplete' }, 1],
  ['studio', { code: 'anything', requestState: 'failed' }, 1],
  ['adaptation', { code: 'script_output_incomplete' }, 2],
  ['studio', { code: 'request_conflict' }, 0],
  ['studio', { status: 400 }, 0],
] as const)('%s: %o ends the request in run %i (0: never)', async (kind, fields, endingRun) => {
  const { calls, disk, send } = setUp([refusal(fields)]);
  // Run 1 posts, later runs only read. An adaptation request therefore survives
  // `script_output_incomplete` in run 1 and ends in run 2, when the code is reread. Rows with 0
  // get three runs.
  for (let run = 1; run <= (endingRun || 3); run++) {
    await send({ kind }).ended;
    expect(disk.holder).toEqual({ [run === endingRun ? 'failedRequest' : 'request']: { requestId: 'id-1' } });
  }
  expect(calls.filter(call => call !== READ)).toEqual([POST]);
});

test('a later run reads an unusable answer once more, and then a new request is possible', async () => {
  const { calls, disk, send } = setUp([{}]);
  const accept = () => {
    throw new Error('changed text');
  };
  await send({ accept }).ended;
  expect(disk.holder).toEqual({ request: { requestId: 'id-1' } });
  expect(await send({ accept }).ended).toMatchObject({ message: 'changed text' });
  // The second run posted nothing, so the same error now ends the request. That frees the holder
  // for id-2.
  expect(disk.holder).toEqual({ failedRequest: { requestId: 'id-1' } });
  await send().ended;
  expect(calls).toEqual([POST, READ, `POST ${STORYBOARD_PATH} id-2`]);
});

describe('a request that the cloud does not know', () => {
  async function stoppedWait(replies: (Answer | Error)[]) {
    const world = setUp(replies, { request: { requestId: 'id-1' } });
    // The holder has no `resubmit` yet, so even the user's click only reads.
    const { ended, stop } = world.send({ resubmit: true });
    // The readings happen at 0 s and 3 s, and the third would come at 6 s, so the stop falls into
    // a pause.
    await vi.advanceTimersByTimeAsync(4000);
    stop();
    expect(await ended).toMatchObject({ name: 'AbortError' });
    // `splice(0)` also empties the log, so the next run gets the replies from the first one again.
    expect(world.calls.splice(0)).toEqual([READ, READ]);
    return world;
  }

  test('is posted again with the same id after a stop, a click, and one more reading', async () => {
    const { calls, disk, holder, send } = await stoppedWait([MISSING, MISSING, {}]);
    expect(mayResubmit(disk.holder)).toBe(true);
    const { ended } = send({ resubmit: true });
    await vi.runAllTimersAsync();
    await ended;
    // The first reading finds the request missing, which permits the post. The post's own reply is
    // uncertain, so the outcome is read once more.
    expect(calls).toEqual([READ, POST, READ]);
    expect(mayResubmit(holder)).toBe(false);
  });

  test.each([
    ['the cloud has found it by now', { shots: 1 }, true],
    ['the reading fails', new TypeError('offline'), true],
    ['the user did not ask to post it again', MISSING, false],
  ])('is not posted when %s', async (_, reply, resubmit) => {
    const replies: (Answer | Error)[] = [MISSING];
    const { calls, send } = await stoppedWait(replies);
    // `setUp` holds this same array, so the next run gets `reply` first and `MISSING` afterwards.
    // After a failed first reading, even a later `MISSING` must not cause a post.
    replies.splice(0, 1, reply, MISSING);
    const { ended, stop } = send({ resubmit });
    await vi.advanceTimersByTimeAsync(60_000);
    stop();
    await ended;
    expect(new Set(calls)).toEqual(new Set([READ]));
  });

  test('is not offered for posting again when the last reading gave another answer', async () => {
    const { disk } = await stoppedWait([MISSING, refusal({ code: 'request_processing' })]);
    // Only the latest reading counts: `request_processing` clears the earlier missing state, so
    // the stop doesn't set `resubmit`.
    expect(mayResubmit(disk.holder)).toBe(false);
  });
});
