/*
 * Checks what the next start restores into a conversation from the record of its latest paid
 * request. Each case saves one stored turn as the whole history, records a request through
 * `keepPaidRequest`, runs `recoverPaidRequests` and reads the conversation back. The database is
 * an in-memory one, while the locks and the chat index are small stubs.
 */
import { IDBFactory } from 'fake-indexeddb';
import { expect, test, vi } from 'vitest';
import { LocalProjectDocument } from '../../kit/stored.ts';
import type { AssistantConversation, AssistantTurn } from '../assistant/conversation.ts';
import type { ChatIndex, ChatThreadEntry } from './chat-index.ts';
import { keepPaidRequest, type PaidRequest, recoverPaidRequests } from './paid-requests.ts';

const turn = { id: 't', question: '画', answer: '灯', mode: 'chat', createdAt: 0 };
/**
 * `createdAt` is 0, so only a fresh `orderedAt` keeps such a turn within the ten minutes that
 * `keepPaidRequest` allows for recent turns.
 */
const withJob = (jobId: string, status = 'processing'): AssistantTurn => ({
  ...turn,
  image: { payload: { jobId, prompt: '灯', ratio: '1:1', count: 1, steps: 6 }, orderedAt: Date.now(), status },
});
/**
 * `paid` and `made` share a job id, so recovery treats them as the same job and keeps the
 * completed status. `refused` has another id and is replaced.
 */
const [refused, paid, made] = [withJob('refused'), withJob('paid'), withJob('paid', 'completed')];
const next: PaidRequest = {
  pending: {
    requestId: 'p',
    question: '然后呢',
    mode: 'chat',
    input: { action: 'creative', task: 'chat', text: '', instructions: '' },
  },
};

test.each<[string, stored: AssistantTurn, request: PaidRequest, recent: AssistantTurn[], restored: AssistantTurn]>([
  ['puts a paid image in the place of a refused one', refused, { turn: paid }, [], paid],
  ['doesn’t reset an image that was made in time', made, { turn: paid }, [], made],
  ['removes a refused image', refused, { turn }, [], turn],
  ['restores an image that was made before the next question', turn, next, [paid], paid],
])('after a power cut, the record of the latest paid request %s', async (_, stored, request, recent, restored) => {
  vi.stubGlobal('indexedDB', new IDBFactory());
  Object.assign(navigator, {
    locks: { request: async (_name: string, _options: object, work: (lock: object) => unknown) => work({}) },
  });
  localStorage.setItem('k', JSON.stringify({ history: [stored] }));
  const entry = { id: 'thread', title: '' } as ChatThreadEntry;
  await keepPaidRequest('demo', entry, request, recent);
  await recoverPaidRequests({
    owner: 'demo',
    allThreads: () => [entry],
    isInView: () => true,
    keyOf: () => 'k',
  } as unknown as ChatIndex);
  const { history } = new LocalProjectDocument<AssistantConversation>('k').value;
  // `toEqual` treats an undefined `image` like a missing one.
  expect(history).toEqual([restored]);
});
