/*
 * Checks what `ReplyImages` does with an ordered image whose outcome is unknown: follow it, order
 * it again, keep it or drop it. `conversation` puts one such job into a document in localStorage,
 * and `answer` queues the cloud's replies and notes each job request in `asked`. The tests then
 * compare the requests and the stored turn, since a wrong step would either pay twice or lose a
 * paid image. Locks are granted at once, and each test begins with an empty request list and a new
 * database.
 */
import { IDBFactory } from 'fake-indexeddb';
import { beforeEach, expect, test, vi } from 'vitest';
import type { AssistantConversation, AssistantImageJob } from '../assistant/conversation.ts';
import type { AssistantHost } from '../assistant/host.ts';
import { LocalProjectDocument } from '../../kit/stored.ts';
import type { PaidRequest } from '../threads/paid-requests.ts';
import { ReplyImages } from './reply-images.ts';
import { ChatImageStore } from './store.ts';

const HOUR = 3_600_000;
const PATH = '/api/image-generation/jobs';
const asked: string[] = [];

/** A conversation with one reply, whose picture was ordered and isn't finished. */
function conversation(job: Partial<AssistantImageJob>, createdAt = 0) {
  const payload = { jobId: 'job', prompt: '灯', ratio: '1:1', count: 1, steps: 6 };
  const turn = { id: 't', question: '', answer: '灯', mode: 'chat', createdAt, image: { payload, status: 'processing', ...job } };
  localStorage.setItem('k', JSON.stringify({ history: [turn] }));
  const doc = new LocalProjectDocument<AssistantConversation>('k');
  const host = {
    ...{ owner: 'demo', linkedProjectId: '', key: 'k', doc, dead: false, busy: false, activity: null },
    life: new AbortController().signal,
    // Reads the document at each call, so the tests and the code under test see every save.
    turn: () => doc.value.history![0]!,
    save: (value: AssistantConversation) => doc.save(value),
    ...{ guard() {}, render() {}, redraw() {} },
  } as unknown as AssistantHost;
  // Collects what is handed over for safekeeping. The order matters, because the last entry for
  // the turn is the one that counts.
  const kept: PaidRequest[] = [];
  const images = new ReplyImages(host, new ChatImageStore('demo'), async request => void kept.push(request));
  return { host, images, kept, image: () => doc.value.history![0]!.image! };
}

/** Answers the requests for the job with these replies, one after another. */
function answer(...replies: [status: number, body: object][]): void {
  vi.stubGlobal('fetch', async (path: string, { method = 'GET' }: RequestInit) => {
    // Downloads of the finished picture are answered first, so they neither use up a queued reply
    // nor appear in `asked`.
    if (path.includes('/images/')) return new Response('png', { headers: { 'Content-Type': 'image/png' } });
    asked.push(`${method} ${path}`);
    // A request beyond the queued replies throws here, so it can't pass as a valid answer.
    const [status, body] = replies.shift()!;
    return Response.json(body, { status });
  });
}
const MADE = { status: 'completed', images: [{ index: 0, dataUrl: `${PATH}/job/images/0` }] };

beforeEach(() => {
  asked.length = 0;
  vi.stubGlobal('indexedDB', new IDBFactory());
  const request = async (_name: string, _options: object, work: (lock: object) => unknown) => work({});
  Object.assign(navigator, { locks: { request } });
});

test('an unfinished image completes automatically, and the conversation can be used at the same time', async () => {
  const { host, images, image } = conversation({});
  answer([200, { status: 'queued' }], [200, MADE]);
  images.followUnfinished();
  // The second call must find the job's id in `followed` and skip it. Otherwise two pollers would
  // share the two replies and the list of requests would differ.
  images.followUnfinished();
  await vi.waitFor(() => expect(asked).toHaveLength(1));
  expect(host.busy).toBe(false);
  await vi.waitFor(() => expect(image()).toMatchObject({ status: 'completed', urls: [`${PATH}/job/images/0`] }));
  expect(asked).toEqual([`GET ${PATH}/job`, `GET ${PATH}/job`]);
});

// Without `orderedAt`, the age is taken from the reply's `createdAt`, and 0 means 1970. So the
// third case is an hour old and the fourth far too old.
test.each<[string, Partial<AssistantImageJob>, number, string]>([
  ['an hour ago', { orderedAt: Date.now() - HOUR }, 0, 'completed'],
  ['two days ago', { orderedAt: Date.now() - 48 * HOUR }, 0, 'failed'],
  ['by an older version, for a reply of today', {}, Date.now() - HOUR, 'completed'],
  ['by an older version, for an old reply', {}, 0, 'failed'],
])('an image that the cloud doesn’t know is ordered again only within a day: ordered %s', async (_, job, createdAt, status) => {
  const { images, image } = conversation(job, createdAt);
  answer([404, { error: '任务不存在' }], [200, MADE]);
  // The call rejects in the cases that end as failed. The stored status and the requests decide
  // the test, so the error is dropped here.
  await images.generateImage('t').catch(() => {});
  expect(image().status).toBe(status);
  expect(asked).toEqual([`GET ${PATH}/job`, ...(status === 'completed' ? [`POST ${PATH}`] : [])]);
});

const NO_MONEY = [402, { error: '余额不足' }] as const;
const SWITCHED_OFF = [503, { error: '服务已关闭', video_submitted: false }] as const;
// All three jobs were stored before, so an earlier attempt may exist. A 402 drops the job only
// after the ten minutes of `ARRIVAL_MS`: an age of 0 keeps it, an hour doesn't. The 503 says that
// nothing was submitted, so the job stays and its time isn't renewed.
test.each([
  ['stays if the first order may still arrive', 0, NO_MONEY, 'processing'],
  ['is dropped an hour later, so that a new one can be ordered', HOUR, NO_MONEY, undefined],
  ['stays while the service is switched off, but waits no longer than before', HOUR, SWITCHED_OFF, 'processing'],
])('after a lost answer and a refusal, the image’s job %s', async (_, age, [code, refusal], status) => {
  const orderedAt = Date.now() - age;
  const { host, images, kept, image } = conversation({ orderedAt });
  answer([404, { error: '任务不存在' }], [code, refusal]);
  await expect(images.generateImage('t')).rejects.toThrow(refusal.error);
  // An unchanged `orderedAt` shows that the refusal didn't start the waiting time again.
  expect([image()?.status, image()?.orderedAt]).toEqual(status ? [status, orderedAt] : [undefined, undefined]);
  // The next start restores what was kept last.
  expect(kept.at(-1)).toEqual({ turn: host.turn('t') });
});

test('an hour later, a refused image’s job stays if a later attempt with its id may still arrive', async () => {
  const { images, image } = conversation({ orderedAt: Date.now() - HOUR });
  // The 502 leaves open whether the second order arrived, so `orderedAt` is set to now. The 402
  // that follows then falls within the ten minutes, although the first order is an hour old.
  answer([404, {}], [502, {}], [404, {}], [402, { error: '余额不足' }]);
  await expect(images.generateImage('t')).rejects.toThrow();
  await expect(images.generateImage('t')).rejects.toThrow('余额不足');
  expect(image()?.status).toBe('processing');
});

test('the end of a refused job doesn’t end the job that has replaced it', async () => {
  const { images, image, host } = conversation({});
  answer([200, { status: 'failed', error: '余额不足' }]);
  // Another window has dropped the job, and ordered a new one.
  const { locks } = navigator;
  // The job is replaced at the moment the lock is requested: after polling has ended, but before
  // the result is saved. In this gap `followJob` must compare the job ids again.
  const request = async (_name: string, _options: object, work: (lock: object) => unknown) => {
    const { payload } = image();
    host.save({ history: [{ ...host.turn('t'), image: { payload: { ...payload, jobId: 'next' }, status: 'processing' } }] });
    return work({});
  };
  Object.assign(navigator, { locks: { ...locks, request } });
  images.followUnfinished();
  await vi.waitFor(() => expect(image().payload.jobId).toBe('next'));
  // Lets the work under the lock finish first. Otherwise the status could be checked before a
  // wrong save has happened.
  await new Promise(done => setTimeout(done));
  expect(image().status).toBe('processing');
});
