import { IDBFactory } from 'fake-indexeddb';
import { expect, test, vi } from 'vitest';
import { LocalProjectDocument } from '../../kit/stored.ts';
import type { AssistantConversation, AssistantTurn } from '../assistant/conversation.ts';
import type { ChatIndex, ChatThreadEntry } from './chat-index.ts';
import { keepPaidRequest, recoverPaidRequests } from './paid-requests.ts';

const turnWith = (jobId: string, status: string): AssistantTurn => ({
  ...{ id: 't', question: '画', answer: '灯', mode: 'chat', createdAt: 0 },
  image: { payload: { jobId, prompt: '灯', ratio: '1:1', count: 1, steps: 6 }, status },
});

test.each([
  ['replaces a refused job that is still in the conversation', 'refused', 'processing'],
  ['doesn’t reset its own job, which has ended since', 'paid', 'completed'],
])('after a power cut, the record of a paid image %s', async (_, jobId, status) => {
  vi.stubGlobal('indexedDB', new IDBFactory());
  Object.assign(navigator, {
    locks: { request: async (_name: string, _options: object, work: (lock: object) => unknown) => work({}) },
  });
  localStorage.setItem('k', JSON.stringify({ history: [turnWith(jobId, status)] }));
  const entry = { id: 'thread', title: '' } as ChatThreadEntry;
  await keepPaidRequest('demo', entry, { turn: turnWith('paid', 'processing') });
  await recoverPaidRequests({
    owner: 'demo',
    allThreads: () => [entry],
    isInView: () => true,
    keyOf: () => 'k',
  } as unknown as ChatIndex);
  const { history } = new LocalProjectDocument<AssistantConversation>('k').value;
  expect(history?.[0]).toEqual(turnWith('paid', status));
});
